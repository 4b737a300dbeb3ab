/** A reporter for the test runner: the files that have a failed test, a line for each failure. */
export default async function* failedFiles(events) {
  for await (const { type, data } of events) if (type === 'test:fail' && data.file) yield `${data.file}\n`
}

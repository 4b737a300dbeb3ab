/** Reports of crashes stay on this computer. A fault in one feature must not take everybody's tabs with it. */
export function keepCrashReports(folder: string): void {
  process.report.directory = folder
  process.report.compact = true
  process.report.reportOnFatalError = true
  // Once nobody reads the output, telling of a fault would be the next one, and so on until the disk is full.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
  process.on('unhandledRejection', error => console.error(error))
  process.on('uncaughtException', error => {
    console.error(error)
    process.report.writeReport(error)
  })
}

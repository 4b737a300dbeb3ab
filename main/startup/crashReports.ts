import { writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Among the variables of the environment are keys and tokens. Each thread's part has them too. */
const withoutEnvironment = (name: string, value: unknown) =>
  name === 'environmentVariables' ? undefined : value

function writeReport(folder: string, error: Error): void {
  const report = JSON.stringify(process.report.getReport(error), withoutEnvironment)
  try {
    writeFileSync(join(folder, `report.${Date.now()}.json`), report, { mode: 0o600 })
  } catch (failure) {
    console.error(failure)
  }
}

/** Reports of crashes stay on this computer. A fault in one feature must not take everybody's tabs with it. */
export function keepCrashReports(folder: string): void {
  process.report.directory = folder
  process.report.compact = true
  process.report.reportOnFatalError = true
  // Only newer versions of Node.js know it.
  Object.assign(process.report, { excludeEnv: true })
  // Once nobody reads the output, telling of a fault would be the next one, and so on until the disk is full.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
  process.on('unhandledRejection', error => console.error(error))
  process.on('uncaughtException', error => {
    console.error(error)
    writeReport(folder, error)
  })
}

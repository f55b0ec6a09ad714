import { accessSync, constants, existsSync, statSync } from 'node:fs'
import { basename, dirname, extname, join, resolve, sep } from 'node:path'
import type { HostApplication } from '#desktop/host.ts'
import { trimmedText } from '#shared/kit/values.ts'
import type { MeasuringOptions } from '#shared/measuring/context.ts'

interface Output {
  readonly outputPath?: string
}

/** With a code, because a failed start is told by its code alone. */
const refusal = (message: string) => Object.assign(new Error(message), { code: 'OUTPUT_PATH_REFUSED' })

function checkReportPath(path: string): string {
  const lowered = path.toLowerCase()
  if (extname(lowered) !== '.json') throw refusal('V3 performance output must be a .json file.')
  if (basename(lowered).endsWith('.kelpflow.json') || lowered.split(sep).includes('.tessary')) {
    throw refusal('V3 performance output cannot target a canvas or project metadata path.')
  }
  return path
}

/** Null: the report goes to its default place. Throws where no report may be written. */
export function configuredReportPath({ outputPath }: Output): string | null {
  const path = trimmedText(outputPath)
  return path ? checkReportPath(resolve(path)) : null
}

/** `2026-12-21T19-31-45-123Z` */
export const safeTimestamp = (now: Date): string => now.toISOString().replace(/[:.]/g, '-')

export function reportPath(
  application: Pick<HostApplication, 'folder'>,
  options: Output & Pick<MeasuringOptions, 'scenarioId' | 'surfaceKind'>,
  now: Date,
): string {
  const folder = options.surfaceKind === 'v3' ? 'canvas-v3-performance-reports' : 'canvas-performance-reports'
  const name = `${options.scenarioId}-${safeTimestamp(now)}.json`
  return configuredReportPath(options) ?? checkReportPath(join(application.folder('userData'), folder, name))
}

/** Throws where the report's folder cannot be written or made: that should not be found out after minutes of measuring. */
export function assertWritable(path: string): void {
  let folder = dirname(path)
  while (!existsSync(folder) && folder !== dirname(folder)) folder = dirname(folder)
  if (!statSync(folder).isDirectory()) throw refusal('The report needs a folder.')
  accessSync(folder, constants.W_OK)
}

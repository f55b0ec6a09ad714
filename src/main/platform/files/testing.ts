import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

/** An empty folder under its real path (owned files refuse links), removed when the running test ends. */
export function temporaryFolder(): string {
  const folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-test-')))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/*
 * Makes the packages once for a whole run and hands them to the tests that need them.
 * `startPackaging` launches a child process and returns the clean-up, while `packageFor` polls for
 * the answer file that is written when the child is done. Success and failure both go through that
 * file, so a waiting test learns of either.
 */
import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { MadePackage, PackageKind } from '../../tools/package/packages.ts'
import { PACKAGES } from '../../tools/package/paths.ts'
import { ensureInstallerTools } from '../../tools/setup/system.js'
import { noteProgress } from './progress.ts'

const VERSION = '1.0.1'
const KINDS = ['linux', 'windows', 'rehearsal'] as const satisfies readonly PackageKind[]
const ANSWER = path.join(PACKAGES, 'for-journeys.json')

interface PackagingAnswer {
  readonly made: readonly MadePackage[]
  readonly error?: string
}

/**
 * Written beside and then renamed, so that a test polling for the file does not read half of it.
 */
function writeAnswer(answer: PackagingAnswer): void {
  mkdirSync(PACKAGES, { recursive: true })
  writeFileSync(`${ANSWER}.new`, JSON.stringify(answer))
  renameSync(`${ANSWER}.new`, ANSWER)
}

/** For a run with journeys of packages. They are made in a process of their own, while other tests run. */
export default async function startPackaging(): Promise<() => Promise<void>> {
  await ensureInstallerTools()
  // An answer left by an earlier run would be taken for this one's.
  rmSync(ANSWER, { force: true })
  const order = JSON.stringify(KINDS.map((kind) => ({ kind, version: VERSION })))
  const packaging = execFile(
    process.execPath,
    [path.join(import.meta.dirname, 'make-packages.js'), order],
    (failure, answer, errors) =>
      writeAnswer(failure ? { made: [], error: errors || failure.message } : { made: JSON.parse(answer) }),
  )
  const ended = once(packaging, 'close')
  // Stops the packaging if it is still going, and waits until the child has closed.
  return async () => {
    packaging.kill()
    await ended
  }
}

/** "rehearsal" runs here and updates itself as on Windows. */
export async function packageFor(kind: PackageKind): Promise<MadePackage & { readonly version: string }> {
  while (!existsSync(ANSWER)) {
    // Waiting for packages counts as progress; otherwise a long build could be reported as a
    // stalled test.
    noteProgress()
    await delay(100)
  }
  const { made, error } = JSON.parse(readFileSync(ANSWER, 'utf8')) as PackagingAnswer
  if (error !== undefined) throw new Error(`The packages could not be made. ${error}`)
  // Packages are found by position: "windows" is second in `KINDS`, so it takes `made[1]`. The
  // answer must keep the order in which the kinds were sent.
  return { ...made[KINDS.indexOf(kind)]!, version: VERSION }
}

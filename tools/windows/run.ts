/*
 * Packages the application, starts Wine in a temporary folder and runs Vitest there with the
 * Windows build of the runtime. The tests see the files from inside Wine, so the installers' paths
 * are translated first and handed over as JSON in an environment variable. The output is gathered
 * in a log and printed at the end, even when the run fails.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { fetchRuntime } from '../package/runtime.ts'
import { PACKAGES } from '../package/paths.ts'
import { createCompanionFolder } from '../setup/companion.js'
import { prepareSources, prepareTrial } from './trial.ts'
import { startWine, windowsPath } from './wine.ts'

/** Gives the exit status of the tests. */
export async function testOnWindows(filters: readonly string[]): Promise<number> {
  console.log('Packaging for Windows…')
  const [trial, sources] = await Promise.all([prepareTrial(), prepareSources()])
  const runtime = await fetchRuntime('win32')
  const updates = Object.entries(trial.updates).map(([version, file]) => [version, windowsPath(file)])
  const packages = {
    installer: windowsPath(trial.installer),
    standIn: windowsPath(trial.standIn),
    updates: Object.fromEntries(updates),
  }
  console.log('Starting Wine…')
  const prefix = createCompanionFolder('tessary-wine-')
  const wine = await startWine(prefix.path)
  const log = path.join(PACKAGES, 'windows-tests.log')
  try {
    console.log(`Tests on Windows. Their output comes to ${path.relative(process.cwd(), log)} and, in the end, here…`)
    const args = ['node_modules/vitest/vitest.mjs', 'run', '--config', 'tests/windows/vitest.config.ts', ...filters]
    // Awaited here, so that Wine is stopped only once the tests have ended.
    return await wine.run(runtime.program, args, log, {
      cwd: sources,
      env: { TESSARY_WINDOWS_PACKAGES: JSON.stringify(packages), TESSARY_BROKEN_VERSION: '1.0.2', NO_COLOR: '1' },
    })
  } finally {
    // Wine goes before its folder, which its programs use while they run.
    await wine.stop()
    await prefix.remove()
    console.log(readFileSync(log, 'utf8'))
  }
}

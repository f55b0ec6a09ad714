import path from 'node:path'
import { PROJECT_ROOT, run, runTool, stopWith } from './project.js'

const CHECKS = {
  Format: () => runTool('oxfmt', ['--check']),
  Types: () => runTool('tsc', ['-b']),
  Lint: () => runTool('oxlint', ['--quiet']),
  'Import order': () => run(process.execPath, [path.join(PROJECT_ROOT, 'tools', 'structure.js')]),
}

/** What can be said of the sources without running them. Ends the process at the first failure. */
export async function checkSources() {
  for (const [title, check] of Object.entries(CHECKS)) {
    console.log(`${title}…`)
    if ((await check()) !== 0) stopWith(`${title}: failed.\n0 passed, 1 failed, 0 skipped`)
  }
}

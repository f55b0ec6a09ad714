/*
 * Runs the `app` and `packages` test projects against a fresh build, inside the test desktop whose
 * environment they are given.
 */
import { ensureBuild } from './setup/build.js'
import { ensurePackages } from './setup/packages.js'
import { runTool } from './setup/project.js'
import { withTestDesktop } from './setup/test-desktop.js'

await ensurePackages()
await ensureBuild()
process.exitCode = await withTestDesktop((env) =>
  runTool('vitest', ['run', '--project', 'app', '--project', 'packages', ...process.argv.slice(2)], env),
)

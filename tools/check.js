/*
 * Checks the sources, then runs the tests of three projects, passing on further arguments and the
 * exit code of the test run.
 */
import { checkSources } from './setup/checks.js'
import { ensurePackages } from './setup/packages.js'
import { runTool } from './setup/project.js'

await ensurePackages()
await checkSources()
console.log('Tests that need no browser…')
const projects = ['node', 'pages', 'faults'].flatMap((name) => ['--project', name])
process.exitCode = await runTool('vitest', ['run', ...projects, ...process.argv.slice(2)])

/*
 * Installs packages, checks the sources and builds, in that order, then runs Vitest on a separate
 * desktop and exits with its code.
 */
import { ensureBuild } from './setup/build.js'
import { checkSources } from './setup/checks.js'
import { ensurePackages } from './setup/packages.js'
import { runTool } from './setup/project.js'
import { withTestDesktop } from './setup/test-desktop.js'

await ensurePackages()
await checkSources()
await ensureBuild()
console.log('Unit tests and journeys…')
process.exitCode = await withTestDesktop((env) => runTool('vitest', ['run', ...process.argv.slice(2)], env))

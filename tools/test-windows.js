// Installs and runs the Windows package under Wine, and the unit tests of what deals with files there.
import path from 'node:path'
import { runnerImport } from 'vite'
import { ensureBuild } from './setup/build.js'
import { ensurePackages } from './setup/packages.js'
import { PROJECT_ROOT, stopWith } from './setup/project.js'
import { ensureInstallerTools, ensureWine } from './setup/system.js'

if (process.platform !== 'linux' || process.arch !== 'x64') stopWith('This runs on Linux x64, where Wine is Windows.')
await ensurePackages()
await ensureBuild()
await ensureInstallerTools()
await ensureWine()
const { module } = await runnerImport(path.join(PROJECT_ROOT, 'tools/windows/run.ts'))
process.exitCode = await module.testOnWindows(process.argv.slice(2))

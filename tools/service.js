/*
 * Brings the packages and the build up to date before it starts the local service, whose exit code
 * becomes its own.
 */
import path from 'node:path'
import { ensureBuild } from './setup/build.js'
import { SERVICE_PROGRAM } from './setup/local-service.js'
import { ensurePackages } from './setup/packages.js'
import { DEVELOPMENT_DATA, run } from './setup/project.js'

const given = process.argv.slice(2)
const args = given.includes('--data') ? given : [...given, '--data', path.join(DEVELOPMENT_DATA, 'service')]

await ensurePackages()
await ensureBuild()
// npm sets `INIT_CWD` to the folder it was called from.
process.exitCode = await run(process.execPath, ['--enable-source-maps', SERVICE_PROGRAM, ...args], {
  cwd: process.env.INIT_CWD,
})

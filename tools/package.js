// Makes the application as a user gets it. Runs on Linux, also for Windows.
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { parseArgs } from 'node:util'
import { runnerImport } from 'vite'
import { ensureBuild } from './setup/build.js'
import { ensurePackages } from './setup/packages.js'
import { PROJECT_ROOT, stopWith } from './setup/project.js'
import { ensureInstallerTools } from './setup/system.js'

const KINDS = ['linux', 'windows', 'rehearsal']
const USAGE = `npm run package -- [linux] [windows] [rehearsal] [--version 1.2.3] [--notes FILE]

Without a kind, the packages for Linux and Windows are made. They come to out/packages.
  rehearsal  runs on Linux and updates itself as on Windows; for tests
  --version  other than the one in package.json
  --notes    a text file that says what is new`

/**
 * `parseArgs` throws on an unknown option, and an unknown kind fails the check, so both `--fast`
 * and `macos` lead to the usage text. An empty list of kinds passes and gets its default further
 * down.
 */
function readCommandLine() {
  try {
    const options = { version: { type: 'string' }, notes: { type: 'string' } }
    const { values, positionals } = parseArgs({ allowPositionals: true, options })
    if (positionals.every((kind) => KINDS.includes(kind))) return { ...values, kinds: positionals }
  } catch {
    // An option that there is not.
  }
  return stopWith(USAGE)
}

const { kinds, version, notes } = readCommandLine()
if (process.platform !== 'linux' || process.arch !== 'x64') stopWith('Packages are made on Linux x64.')
await ensurePackages()
await ensureBuild()
if (!process.env.TESSARY_EXTENSION_KEY) {
  console.log(
    "The built-in extension is signed with this checkout's own key. A release names its key in TESSARY_EXTENSION_KEY.",
  )
}
/**
 * The set drops repeats: `linux linux` makes one package.
 */
const made = [...new Set(kinds.length > 0 ? kinds : ['linux', 'windows'])]
// Only the Windows package needs these, so the other kinds do without them.
if (made.includes('windows')) await ensureInstallerTools()
console.log('Packaging…')
try {
  // The packaging code is TypeScript, which this plain script loads through Vite's runner.
  const { module } = await runnerImport(path.join(PROJECT_ROOT, 'tools/package/packages.ts'))
  // The version on the command line wins over the one in `package.json`. Without `--notes` the
  // release notes stay undefined; a notes file that cannot be read throws, and ends in the message
  // below.
  const order = {
    version: version ?? JSON.parse(readFileSync(path.join(PROJECT_ROOT, 'package.json'), 'utf8')).version,
    releaseNotes: notes && readFileSync(notes, 'utf8').trim(),
  }
  // All kinds of one run share the same version and notes.
  const packages = await module.makePackages(made.map((kind) => ({ kind, ...order })))
  for (const { file } of packages) console.log(path.relative(process.cwd(), file))
} catch (error) {
  stopWith(error.message)
}

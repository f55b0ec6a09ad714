import { ensureBuild } from './setup/build.js'
import { ensurePackages } from './setup/packages.js'
import { runTool, stopWith } from './setup/project.js'
import { withTestDesktop } from './setup/test-desktop.js'

const CHECKS = [
  { title: 'Format', tool: 'oxfmt', args: ['--check'] },
  { title: 'Types', tool: 'tsc', args: ['-b'] },
  { title: 'Lint', tool: 'oxlint', args: ['--quiet'] },
]

await ensurePackages()
for (const { title, tool, args } of CHECKS) {
  console.log(`${title}…`)
  if ((await runTool(tool, args)) !== 0) stopWith(`${title}: failed.\n0 passed, 1 failed, 0 skipped`)
}
console.log('Build…')
await ensureBuild()
console.log('Unit tests and journeys…')
process.exitCode = await withTestDesktop((env) => runTool('vitest', ['run', ...process.argv.slice(2)], env))

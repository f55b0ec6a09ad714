import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { beforeEach } from 'vitest'

// Wine only pretends to make links, so a test that needs one is skipped there.
let skipTest: () => void = () => {}
beforeEach(({ skip }) => {
  skipTest = () => skip('Wine makes no links.')
})
for (const owner of [fs, fs.promises]) {
  for (const name of ['link', 'linkSync', 'symlink', 'symlinkSync']) {
    if (name in owner) Reflect.set(owner, name, () => skipTest())
  }
}
syncBuiltinESMExports()

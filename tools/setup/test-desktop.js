import { createCompanionFolder } from './companion.js'
import { startKeyring } from './keyring.js'
import { startVirtualScreen } from './screen.js'
import { ensureSystem } from './system.js'

/**
 * Runs `work` with the environment of a desktop that is not the user's: on Linux a screen, a keyring and
 * a temporary folder of its own, so that even an interrupted run leaves nothing.
 */
export async function withTestDesktop(work) {
  if (process.platform !== 'linux') return work(process.env)
  await ensureSystem({ virtualScreen: true, ownKeyring: true })
  const parts = await Promise.all([startVirtualScreen(), startKeyring()])
  // A short name: browsers make sockets far below it, whose paths are limited to 107 bytes.
  const temporary = createCompanionFolder('t-')
  try {
    return await work(Object.assign({ ...process.env, TMPDIR: temporary.path }, ...parts.map((part) => part.env)))
  } finally {
    await Promise.all(parts.map((part) => part.stop()))
    await temporary.remove()
  }
}

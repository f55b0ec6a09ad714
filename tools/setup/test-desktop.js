import { startKeyring } from './keyring.js'
import { startVirtualScreen } from './screen.js'
import { ensureSystem } from './system.js'

/** Runs `work` with the environment of a desktop that is not the user's: on Linux a screen and a keyring of its own. */
export async function withTestDesktop(work) {
  if (process.platform !== 'linux') return work(process.env)
  await ensureSystem({ virtualScreen: true, ownKeyring: true })
  const parts = await Promise.all([startVirtualScreen(), startKeyring()])
  try {
    return await work(Object.assign({ ...process.env }, ...parts.map((part) => part.env)))
  } finally {
    await Promise.all(parts.map((part) => part.stop()))
  }
}

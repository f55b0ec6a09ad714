/*
 * Readies the machine for a run and cleans up after it. What is missing is decided first, then
 * packages and system programs are installed and the build follows, so no companion has to be
 * stopped if one of these fails. The companions then start one after another, and their
 * environments are laid over the process's own for `work`. Whether `work` returns or throws, the
 * record is withdrawn and the companions stop.
 */
import path from 'node:path'
import { hasKeyring, startKeyring } from './keyring.js'
import { startServiceProcess } from './local-service.js'
import { ensurePackages } from './packages.js'
import { DEVELOPMENT_DATA } from './project.js'
import { recordRunning } from './running.js'
import { hasScreen, startVirtualScreen } from './screen.js'
import { ensureSystem } from './system.js'

/** Builds, and runs `work` with whatever the application needs and does not find here: a screen, a keyring, a service. */
export async function withSurroundings(build, work) {
  const virtualScreen = !hasScreen()
  const ownKeyring = !hasKeyring()
  await ensurePackages()
  await ensureSystem({ virtualScreen, ownKeyring })
  await build()

  const companions = []
  let service = null
  let forgetRunning = () => {}
  try {
    const screen = virtualScreen ? await startVirtualScreen() : null
    if (screen) companions.push(screen)
    if (ownKeyring) companions.push(await startKeyring(path.join(DEVELOPMENT_DATA, 'keyring')))
    if (!process.env.TESSARY_CLOUD_BASE_URL) service = await startLocalService()
    // Later sources win, so the service's values override a companion's; a missing service adds
    // nothing.
    const found = Object.assign({}, ...companions.map((companion) => companion.env), service?.env)
    if (service) forgetRunning = recordRunning(found)
    return await work({
      screen,
      env: { ...process.env, ...found },
      /** On the same address and data. */
      async restartService() {
        if (!service) return
        await service.stop()
        service = await startServiceProcess(path.join(DEVELOPMENT_DATA, 'service'))
      },
    })
  } finally {
    forgetRunning()
    // `service` is read only now, so one that `restartService` put in place is the one stopped;
    // null is passed over.
    await Promise.all([...companions, service].map(async (companion) => companion?.stop()))
  }
}

async function startLocalService() {
  const service = await startServiceProcess(path.join(DEVELOPMENT_DATA, 'service'))
  console.log(
    `The local cloud service runs at ${service.baseUrl}. It runs no AI model: what it generates is sample material.`,
  )
  if (service.account)
    console.log(`  Account (shown only this once): ${service.account}  Password: ${service.password}`)
  console.log(`  Invite code for new accounts: ${service.inviteCode}`)
  return service
}

import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { runApplication } from './setup/application.js'
import { ensureBuild } from './setup/build.js'
import { hasKeyring, startKeyring } from './setup/keyring.js'
import { startServiceProcess } from './setup/local-service.js'
import { ensurePackages } from './setup/packages.js'
import { DEVELOPMENT_DATA, OUT } from './setup/project.js'
import { hasScreen, savePicture, startVirtualScreen } from './setup/screen.js'
import { ensureSystem } from './setup/system.js'

const PAINTED_LOOKS = 8
const MOST_BRIGHT_VALUES_OF_POINTER = 1500

const virtualScreen = !hasScreen()
const ownKeyring = !hasKeyring()

await ensurePackages()
await ensureSystem({ virtualScreen, ownKeyring })
await ensureBuild()

const companions = []
try {
  const screen = virtualScreen ? await startVirtualScreen() : null
  if (screen) companions.push(screen)
  if (ownKeyring) companions.push(await startKeyring(path.join(DEVELOPMENT_DATA, 'keyring')))
  if (!process.env.TESSARY_CLOUD_BASE_URL) companions.push(await startLocalService())
  process.exitCode = await runOn(screen)
} finally {
  await Promise.all(companions.map((companion) => companion.stop()))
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

async function runOn(screen) {
  const env = Object.assign({ ...process.env }, ...companions.map((companion) => companion.env))
  const running = new AbortController()
  const picture = screen && saveWindowPicture(screen, running.signal)
  const code = await runApplication(process.argv.slice(2), env, { isAttended: !screen })
  running.abort()
  await picture
  return code
}

function isPainted({ pixels }) {
  return pixels.filter((value) => value > 128).length > MOST_BRIGHT_VALUES_OF_POINTER
}

async function saveWindowPicture(screen, signal) {
  const file = path.join(OUT, 'screens', 'start.png')
  console.log(`There is no screen here, so Tessary Hub runs on a virtual one (${screen.env.DISPLAY}). Ctrl+C ends it.`)
  try {
    // A frame or a first flash is bright too, but only a painted page stays so.
    for (let looks = 0; looks < PAINTED_LOOKS; looks = isPainted(screen.capture()) ? looks + 1 : 0) {
      await delay(500, undefined, { signal })
    }
  } catch {
    return
  }
  mkdirSync(path.dirname(file), { recursive: true })
  await savePicture(screen.capture(), file)
  console.log(`A picture of its window: ${file}`)
}

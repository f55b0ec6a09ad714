/*
 * Finds out whether the session has a secret service, or starts a private message bus with a
 * keyring daemon on it. The bus comes first, because the address it prints is how the daemon, the
 * readiness check and the caller's programs reach it. Both processes and their temporary folder
 * are companions, so they also go when this process is killed.
 */
import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { createCompanionFolder, startCompanion } from './companion.js'

const SECRET_SERVICE = 'org.freedesktop.secrets'

function askBus(env, destination, ...call) {
  return spawnSync('dbus-send', ['--session', '--print-reply', `--dest=${destination}`, ...call], {
    env,
    encoding: 'utf8',
  })
}

/**
 * Without `dbus-send` the status is null, which counts as no keyring.
 */
export function hasKeyring() {
  if (process.platform !== 'linux') return true
  if (!process.env.DBUS_SESSION_BUS_ADDRESS) return false
  return askBus(process.env, SECRET_SERVICE, '/org/freedesktop/secrets', 'org.freedesktop.DBus.Peer.Ping').status === 0
}

/** A message bus of its own with an unlocked keyring: kept in `keptFolder`, or thrown away afterwards. */
export async function startKeyring(keptFolder) {
  const { path: runtime, remove } = createCompanionFolder('tessary-keyring-')
  // The bus socket lies in the temporary folder even when the keyring's data is kept elsewhere.
  const folder = keptFolder ?? runtime
  const own = { ...process.env, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: runtime }
  const bus = startCompanion(
    'dbus-daemon',
    ['--session', '--nofork', '--print-address', `--address=unix:dir=${runtime}`],
    { env: own },
  )
  const env = { DBUS_SESSION_BUS_ADDRESS: await bus.firstLine() }
  const daemon = startCompanion('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], {
    env: { ...own, ...env },
    input: keyringPassword(folder),
  })
  await untilServing({ ...own, ...env })
  return {
    env,
    async stop() {
      // In reverse order of starting: the folder goes last, since the daemon and the bus use it
      // while they run.
      await daemon.stop()
      await bus.stop()
      await remove()
    },
  }
}

function keyringPassword(folder) {
  const file = path.join(folder, 'password')
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  // An existing password stays, because a kept keyring opens only with the one it was created
  // with.
  if (!existsSync(file)) writeFileSync(file, randomBytes(24).toString('hex'), { mode: 0o600 })
  return readFileSync(file, 'utf8')
}

// Asking the bus, not the service: a call to the service would start a second, locked one.
async function untilServing(env) {
  // With 300 pauses of 50 ms, it gives up after 15 seconds at the earliest.
  for (let attempt = 0; attempt < 300; attempt += 1) {
    const answer = askBus(
      env,
      'org.freedesktop.DBus',
      '/',
      'org.freedesktop.DBus.NameHasOwner',
      `string:${SECRET_SERVICE}`,
    )
    if (answer.stdout?.includes('true')) return
    await delay(50)
  }
  throw new Error('The keyring did not start.')
}

import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { constants, mkdirSync, openSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Release } from '#shared/kit/disposal.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { pause } from '#shared/kit/waiting.ts'

const MAX_MESSAGE_LENGTH = 65_536
const MAX_SOCKET_PATH_BYTES = 100
const TAKEOVER_PAUSE_MS = 50
const TAKEOVER_ATTEMPTS = 60

interface Address {
  readonly path: string
  /** A name that vanishes with its process: whoever has it may clear a socket away that a killed process left. */
  readonly takeover?: string
}

/** A socket lies where no other user can take its name. On macOS the folder for temporary files is the user's own. */
function addressOf(userDataFolder: string): Address {
  const name = `tessary-${createHash('sha256').update(userDataFolder).digest('hex').slice(0, 32)}`
  if (process.platform === 'win32') return { path: `\\\\.\\pipe\\${name}` }
  if (process.platform !== 'linux') return { path: join(tmpdir(), name) }
  mkdirSync(userDataFolder, { recursive: true, mode: 0o700 })
  const path = join(userDataFolder, 'instance')
  const isShort = Buffer.byteLength(path) <= MAX_SOCKET_PATH_BYTES
  // The system takes only short paths. An open folder has one, for as long as this process lives.
  const shortPath = () => `/proc/self/fd/${openSync(userDataFolder, constants.O_DIRECTORY)}/instance`
  return { path: isShort ? path : shortPath(), takeover: `\0${name}` }
}

function hearLaunch(socket: Socket, onLaunch: (launchArguments: readonly string[]) => void): void {
  let text = ''
  socket.setEncoding('utf8').on('error', () => {})
  socket.on('data', (chunk: string) => {
    text += chunk
    if (text.length > MAX_MESSAGE_LENGTH) socket.destroy()
  })
  socket.on('end', () => {
    if (text !== '') onLaunch(text.split('\0').filter((argument) => argument !== ''))
  })
}

async function listen(server: Server, address: string): Promise<boolean> {
  try {
    await once(server.listen(address), 'listening')
    return true
  } catch (error) {
    if (errorCode(error) === 'EADDRINUSE') return false
    throw error
  }
}

/** Whoever only looks says nothing, which is no launch. */
function isAnswered(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path, () => {
      resolve(true)
      socket.destroy()
    }).on('error', () => resolve(false))
  })
}

function tellFirst(address: string, launchArguments: readonly string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address).on('error', () => resolve(false))
    socket.end(`\0${launchArguments.join('\0')}`, () => resolve(!socket.errored && !socket.pending))
  })
}

/** The release of the claim; null when another process has it, which has then been told of this launch. */
export async function claimSingleInstance(
  userDataFolder: string,
  launchArguments: readonly string[],
  onSecondLaunch: (launchArguments: readonly string[]) => void,
): Promise<Release | null> {
  const { path, takeover } = addressOf(userDataFolder)
  const server = createServer((socket) => hearLaunch(socket, onSecondLaunch))

  /** Removes what a killed process left. Another one may be at it, or have started by now. */
  async function clearLeftover(mayWait: boolean): Promise<void> {
    const turn = createServer()
    const hasTurn = takeover !== undefined && (await listen(turn, takeover))
    await pause(TAKEOVER_PAUSE_MS)
    try {
      if ((takeover === undefined || hasTurn || !mayWait) && !(await isAnswered(path))) await rm(path, { force: true })
    } finally {
      if (hasTurn) turn.close()
    }
  }

  for (let attempt = 1; ; attempt += 1) {
    if (await listen(server, path)) return () => void server.close()
    if (attempt > TAKEOVER_ATTEMPTS || (await tellFirst(path, launchArguments))) return null
    await clearLeftover(attempt < TAKEOVER_ATTEMPTS)
  }
}

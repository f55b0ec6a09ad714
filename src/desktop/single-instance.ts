import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Release } from '#shared/kit/disposal.ts'
import { errorCode } from '#shared/kit/errors.ts'

const MAX_MESSAGE_LENGTH = 65_536

/** On Linux and Windows the name vanishes with its process; elsewhere it is a file that a killed process leaves. */
function addressOf(userDataFolder: string): string {
  const name = `tessary-${createHash('sha256').update(userDataFolder).digest('hex').slice(0, 32)}`
  if (process.platform === 'linux') return `\0${name}`
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name)
}

function hearLaunch(socket: Socket, onLaunch: (launchArguments: readonly string[]) => void): void {
  let text = ''
  socket.setEncoding('utf8').on('error', () => {})
  socket.on('data', (chunk: string) => {
    text += chunk
    if (text.length > MAX_MESSAGE_LENGTH) socket.destroy()
  })
  socket.on('end', () => onLaunch(text.split('\0').filter((argument) => argument !== '')))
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

function tellFirst(address: string, launchArguments: readonly string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address).on('error', () => resolve(false))
    socket.end(launchArguments.join('\0'), () => resolve(!socket.errored && !socket.pending))
  })
}

/** The release of the claim; null when another process has it, which has then been told of this launch. */
export async function claimSingleInstance(
  userDataFolder: string,
  launchArguments: readonly string[],
  onSecondLaunch: (launchArguments: readonly string[]) => void,
): Promise<Release | null> {
  const address = addressOf(userDataFolder)
  const server = createServer((socket) => hearLaunch(socket, onSecondLaunch))
  const release = () => void server.close()
  if (await listen(server, address)) return release
  if (await tellFirst(address, launchArguments)) return null
  if (address.startsWith('/')) await rm(address, { force: true })
  return (await listen(server, address)) ? release : null
}

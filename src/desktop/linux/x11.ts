/*
 * Implements a small X11 client directly on the display's Unix socket. It reads the access cookie,
 * sends the greeting and waits for the setup answer, which holds the root window that later
 * requests need. Replies are matched to requests by a sequence number that both sides count
 * separately, so every request has to go through send. Errors and a lost connection turn into
 * empty results once the setup is done.
 */
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { connect } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { defer, type Deferred } from '#shared/kit/waiting.ts'

/** The few requests of the X11 core protocol that it takes to talk to a window manager. */
export interface X11 {
  readonly root: number
  readonly atom: (name: string) => Promise<number>
  /** A property of 32-bit values; empty when it or its window does not exist. */
  readonly readProperty: (window: number, name: string) => Promise<number[]>
  readonly writeProperty: (window: number, name: string, type: string, values: readonly number[]) => Promise<void>
  readonly tellWindowManager: (window: number, name: string, values: readonly number[]) => Promise<void>
}

const OPCODE = { internAtom: 16, changeProperty: 18, getProperty: 20, sendEvent: 25 }
const PACKET = { error: 0, reply: 1, clientMessage: 33 }
const PACKET_BYTES = 32
const TO_WINDOW_MANAGER = 0x18_0000
const COOKIE_NAME = 'MIT-MAGIC-COOKIE-1'

/**
 * Fills up to a multiple of four, as X11 requires: for 5 bytes, -5 & 3 adds 3; for 8 it adds none.
 */
const padded = (bytes: Buffer) => Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)])

function words(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4)
  values.forEach((value, index) => bytes.writeUInt32LE(value >>> 0, index * 4))
  return bytes
}

/** Each entry of the authority file is a family and four counted fields: address, display, name, data. */
async function readCookie(displayNumber: string): Promise<Buffer | null> {
  // A missing or unreadable file counts as empty, and the greeting then goes out without a cookie.
  const file = await readFile(process.env['XAUTHORITY'] ?? join(homedir(), '.Xauthority')).catch(() => Buffer.alloc(0))
  let offset = 0
  // Reads a big-endian length and moves offset past the field. The start is evaluated before the
  // assignment: at offset 2 with length 4, it returns bytes 4 to 7 and leaves offset at 8.
  const field = () => file.subarray(offset + 2, (offset += 2 + file.readUInt16BE(offset)))
  while (offset < file.length) {
    offset += 2
    // All four must be read, in this order, even the unused address, because each call advances
    // offset to the next field.
    const [, display, name, data] = [field(), field().toString(), field().toString(), field()] as const
    if (name === COOKIE_NAME && (display === displayNumber || display === '')) return data
  }
  return null
}

function greeting(cookie: Buffer | null): Buffer {
  const name = Buffer.from(cookie ? COOKIE_NAME : '')
  const data = cookie ?? Buffer.alloc(0)
  // Little-endian ("l"), protocol 11.0, then the two lengths.
  return Buffer.concat([words(0x6c | (11 << 16), name.length << 16, data.length), padded(name), padded(data)])
}

function rootOfFirstScreen(setup: Buffer): number {
  // The vendor text is padded to four bytes, and 8 bytes per pixmap format follow it. With a
  // 20-byte vendor and 7 formats, the first screen starts at 40 + 20 + 56 = 116, and its root id
  // comes first.
  const vendorBytes = (setup.readUInt16LE(24) + 3) & ~3
  return setup.readUInt32LE(40 + vendorBytes + 8 * setup.readUInt8(29))
}

/** Rejects unless the display is a local one that lets us in. */
export async function connectX11(display = process.env['DISPLAY'] ?? ''): Promise<X11> {
  const displayNumber = /^(?:unix)?:(\d+)/.exec(display)?.[1]
  if (!displayNumber) throw new Error('No local X display.')
  const cookie = await readCookie(displayNumber)
  const socket = connect(`/tmp/.X11-unix/X${displayNumber}`)
  await once(socket, 'connect')

  const setup = defer<Buffer>()
  const replies = new Map<number, Deferred<Buffer | null>>()
  const atoms = new Map<string, Promise<number>>()
  let unread = Buffer.alloc(0)
  let isSetUp = false
  let sequence = 0

  function nextPacketLength(): number {
    // Too few bytes to know the length: Infinity exceeds any buffer size and so ends the read
    // loop.
    if (unread.length < 8) return Infinity
    if (!isSetUp) return 8 + 4 * unread.readUInt16LE(6)
    // Errors and events have 32 bytes; only a reply can be longer, by a count of four-byte units.
    return PACKET_BYTES + (unread[0] === PACKET.reply ? 4 * unread.readUInt32LE(4) : 0)
  }

  function take(packet: Buffer): void {
    if (!isSetUp) {
      isSetUp = true
      return packet[0] === 1 ? setup.resolve(packet) : setup.reject(new Error('The X display refused us.'))
    }
    // Events are skipped, as they answer no request.
    if (packet[0] !== PACKET.reply && packet[0] !== PACKET.error) return
    replies.get(packet.readUInt16LE(2))?.resolve(packet[0] === PACKET.reply ? packet : null)
    replies.delete(packet.readUInt16LE(2))
  }

  function send(opcode: number, detail: number, body: Buffer): void {
    // The server numbers requests from 1, including those without a reply, and reports 16 bits, so
    // 65535 is followed by 0.
    sequence = (sequence + 1) & 0xffff
    // The length counts four-byte units including this header: a body of 16 bytes gives 5. Bodies
    // must therefore be padded.
    socket.write(Buffer.concat([words(opcode | (detail << 8) | ((1 + body.length / 4) << 16)), body]))
  }

  function ask(opcode: number, body: Buffer): Promise<Buffer | null> {
    if (socket.destroyed) return Promise.resolve(null)
    const reply = defer<Buffer | null>()
    send(opcode, 0, body)
    // Stored after send, which sets the sequence number; no reply can be handled between these two
    // synchronous steps.
    replies.set(sequence, reply)
    return reply.promise
  }

  function atom(name: string): Promise<number> {
    const intern = async () =>
      (await ask(OPCODE.internAtom, Buffer.concat([words(name.length), padded(Buffer.from(name))])))?.readUInt32LE(8) ??
      0
    const known = atoms.get(name) ?? intern()
    // Caching the promise lets simultaneous lookups of a name share one request. A failed lookup
    // gives 0, which is kept too.
    atoms.set(name, known)
    return known
  }

  socket.on('data', (chunk: Buffer) => {
    unread = Buffer.concat([unread, chunk])
    for (let length = nextPacketLength(); length <= unread.length; length = nextPacketLength()) {
      take(unread.subarray(0, length))
      unread = unread.subarray(length)
    }
  })
  socket.on('error', () => {})
  socket.on('close', () => {
    setup.reject(new Error('The X display has gone.'))
    // Pending requests end with null rather than hang; readProperty then returns an empty list.
    for (const reply of replies.values()) reply.resolve(null)
  })
  // Unreferenced, so that an open display connection alone does not keep the process running.
  socket.unref().write(greeting(cookie))
  const root = rootOfFirstScreen(await setup.promise)

  return Object.freeze<X11>({
    root,
    atom,
    async readProperty(window, name) {
      // Asks for any type, from the start, and at most 4096 four-byte units, so a longer property
      // is cut off.
      const reply = await ask(OPCODE.getProperty, words(window, await atom(name), 0, 0, 4096))
      if (reply?.[1] !== 32) return []
      return Array.from({ length: reply.readUInt32LE(16) }, (_, index) => reply.readUInt32LE(PACKET_BYTES + 4 * index))
    },
    async writeProperty(window, name, type, values) {
      // Resolves once the request is written, not when the server has applied it; a refusal goes
      // unnoticed.
      send(OPCODE.changeProperty, 0, words(window, await atom(name), await atom(type), 32, values.length, ...values))
    },
    async tellWindowManager(window, name, values) {
      // The event must be exactly 32 bytes: three words of heading and five of data, with absent
      // values sent as 0.
      const data = Array.from({ length: 5 }, (_, index) => values[index] ?? 0)
      const event = [PACKET.clientMessage | (32 << 8), window, await atom(name), ...data]
      send(OPCODE.sendEvent, 0, words(root, TO_WINDOW_MANAGER, ...event))
    },
  })
}

/*
 * Speaks the D-Bus wire protocol over a Unix socket, both as a caller of other programs and as a
 * server of its own objects. Connecting authenticates, switches to binary messages and asks the
 * daemon for a unique name before the bus is handed out. Outgoing calls wait in a map under their
 * serial number; incoming bytes are cut into messages and dispatched to the waiting answer, a
 * served object or the signal listeners. Losing the socket rejects the calls still waiting.
 */
import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import type { Release } from '#shared/kit/disposal.ts'
import { codedError } from '#shared/kit/errors.ts'
import { defer, type Deferred } from '#shared/kit/waiting.ts'
import { createEmitter } from '../emitter.ts'
import { HOST_UNAVAILABLE } from '../host.ts'
import { decodeMessage, encodeMessage, MESSAGE_TYPE, type BusHeaders, type BusMessage } from './bus-format.ts'

export type BusReply = readonly [signature: string, ...body: unknown[]]

/** The methods of one object by name; one that gives nothing answers with an empty reply. */
export type BusObject = Readonly<Record<string, (body: readonly unknown[]) => BusReply | void>>

export interface SessionBus {
  readonly uniqueName: string
  /**
   * Rejects when the other side answers with an error as well as when the connection is lost, both
   * with the same error code.
   */
  readonly call: (method: BusHeaders, signature?: string, body?: readonly unknown[]) => Promise<readonly unknown[]>
  readonly signal: (signal: BusHeaders, signature?: string, body?: readonly unknown[]) => void
  readonly onSignal: (interfaceName: string, member: string, listener: (signal: BusMessage) => void) => Release
  readonly serve: (path: string, object: BusObject) => Release
  readonly close: () => void
}

export const BUS_DAEMON = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}

async function openSocket(address: string): Promise<Socket> {
  // Takes the first path or abstract socket in the address list. The name may be percent-encoded,
  // and an abstract one is marked for the system by a leading NUL byte.
  const [, kind, name] = /unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(address) ?? []
  if (!name) throw codedError(HOST_UNAVAILABLE, 'session bus')
  const socket = connect((kind === 'abstract' ? '\0' : '') + decodeURIComponent(name))
  // The protocol starts with a NUL byte, then the user id as decimal digits in hex: user 1000 is
  // sent as 31303030.
  socket.write(`\0AUTH EXTERNAL ${Buffer.from(String(process.getuid?.())).toString('hex')}\r\n`)
  // A daemon that hangs up without a word ends the wait too; its close event yields no text
  // starting with OK, so it counts as a refusal.
  const [verdict] = await Promise.race([once(socket, 'data'), once(socket, 'close')])
  socket.on('error', () => {})
  if (!String(verdict).startsWith('OK ')) {
    socket.destroy()
    throw codedError(HOST_UNAVAILABLE, 'session bus')
  }
  socket.write('BEGIN\r\n')
  return socket
}

export async function connectSessionBus(address = process.env['DBUS_SESSION_BUS_ADDRESS'] ?? ''): Promise<SessionBus> {
  const socket = await openSocket(address)
  const answers = new Map<number, Deferred<readonly unknown[]>>()
  const objects = new Map<string, BusObject>()
  const signals = createEmitter<Record<string, [BusMessage]>>()
  let unread = Buffer.alloc(0)
  let serial = 0

  // Numbers start at 1, since D-Bus forbids serial 0. The returned serial is the key under which a
  // reply will be found.
  function send(type: number, headers: BusHeaders, signature = '', body: readonly unknown[] = []): number {
    socket.write(encodeMessage({ ...headers, type, serial: (serial += 1), signature, body }))
    return serial
  }

  const call: SessionBus['call'] = (method, signature, body) => {
    if (socket.destroyed) return Promise.reject(codedError(HOST_UNAVAILABLE, 'session bus'))
    const answer = defer<readonly unknown[]>()
    // Registering after sending loses nothing: incoming data is handled in a later turn of the
    // event loop.
    answers.set(send(MESSAGE_TYPE.call, method, signature, body), answer)
    return answer.promise
  }

  function answerCall({ path = '', member = '', sender, serial: replySerial, body }: BusMessage): void {
    const back = { destination: sender, replySerial }
    const object = objects.get(path) ?? {}
    try {
      // Only the object's own methods can be called, so a member such as toString does not reach
      // the prototype. This error and one thrown by the method itself get the same error reply.
      if (!Object.hasOwn(object, member)) throw new Error(member)
      const [signature, ...values] = object[member]?.(body) ?? ['']
      send(MESSAGE_TYPE.answer, back, signature, values)
    } catch {
      send(MESSAGE_TYPE.error, { ...back, errorName: 'org.freedesktop.DBus.Error.UnknownMethod' })
    }
  }

  function dispatch(message: BusMessage): void {
    if (message.type === MESSAGE_TYPE.call) return answerCall(message)
    if (message.type === MESSAGE_TYPE.signal) return signals.emit(`${message.interface}.${message.member}`, message)
    const answer = answers.get(message.replySerial ?? 0)
    // Removed before settling, so the close handler finds only calls that are still open. A reply
    // to an unknown serial is dropped.
    answers.delete(message.replySerial ?? 0)
    if (message.type === MESSAGE_TYPE.answer) answer?.resolve(message.body)
    else answer?.reject(codedError(HOST_UNAVAILABLE, message.errorName))
  }

  socket.on('data', (chunk: Buffer) => {
    unread = Buffer.concat([unread, chunk])
    // A chunk may hold part of a message or several; the incomplete rest stays in unread until
    // more bytes arrive.
    for (let next = decodeMessage(unread); next; next = decodeMessage(unread)) {
      unread = unread.subarray(next.length)
      dispatch(next.message)
    }
  })
  socket.on('close', () => answers.forEach((answer) => answer.reject(codedError(HOST_UNAVAILABLE, 'session bus'))))
  // Hello has to be the first call on a connection; the daemon serves nothing else before it.
  const [uniqueName] = await call({ ...BUS_DAEMON, member: 'Hello' })

  return Object.freeze<SessionBus>({
    uniqueName: String(uniqueName),
    call,
    signal: (signal, signature, body) => void send(MESSAGE_TYPE.signal, signal, signature, body),
    onSignal(interfaceName, member, listener) {
      const rule = `type='signal',interface='${interfaceName}',member='${member}'`
      const changeRule = (change: string) => void call({ ...BUS_DAEMON, member: change }, 's', [rule]).catch(() => {})
      // The local listener is in place before the daemon is asked to forward the signal, so an
      // early one is not missed.
      const stop = signals.on(`${interfaceName}.${member}`, listener)
      changeRule('AddMatch')
      return () => {
        stop()
        changeRule('RemoveMatch')
      }
    },
    serve(path, object) {
      objects.set(path, object)
      return () => void objects.delete(path)
    },
    close: () => void socket.destroy(),
  })
}

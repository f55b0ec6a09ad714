/*
 * Speaks the browser's debugging protocol over a pair of pipes, as JSON messages shared by many
 * sessions. A command gets a number and waits in `pending` until a message with that number
 * settles it; a message without a number is an event and goes to the emitter of its session. The
 * browser's own session is the one stored under the key undefined. When a target detaches or the
 * pipe closes, its session is removed and its waiting commands are rejected, so callers do not
 * wait for answers that cannot come.
 */
import type { Readable, Writable } from 'node:stream'
import { codedError } from '#shared/kit/errors.ts'
import { createEmitter, type Emitter } from '../emitter.ts'
import type { Subscribe } from '../host.ts'
import type { Commands, Events } from './protocol.ts'

/** The browser itself, or one attached page. */
export interface Session {
  readonly send: <Name extends keyof Commands>(name: Name, params: Commands[Name][0]) => Promise<Commands[Name][1]>
  /** For commands that only fail when their target has gone, which is learnt elsewhere. */
  readonly tell: <Name extends keyof Commands>(name: Name, params: Commands[Name][0]) => void
  readonly on: Subscribe<Events>
}

export interface Connection {
  readonly browser: Session
  readonly attach: (targetId: string) => Promise<Session>
  /** For a target that the browser has attached by itself. */
  readonly openSession: (sessionId: string) => Session
  readonly closed: Promise<void>
}

/**
 * Either an answer, with `id` and a result or error, or an event, with `method` and `params`. The
 * type shows both forms as one, so `id` has to be tested first.
 */
interface Incoming {
  readonly id?: number
  readonly result?: unknown
  readonly error?: { readonly message: string }
  readonly sessionId?: string
  readonly method: keyof Events
  readonly params: never
}

interface PendingCommand {
  readonly name: string
  readonly sessionId: string | undefined
  readonly resolve: (result: unknown) => void
  readonly reject: (error: Error) => void
}

const LONGEST_TURN_MS = 8

const commandError = (name: string, text: string) => codedError('DESKTOP_ENGINE_COMMAND', `${name}: ${text}`)

/** Messages on the pipe end with a zero byte. */
function splitMessages(onMessage: (text: string) => void): (chunk: Buffer) => void {
  const unfinished: Buffer[] = []
  return (chunk) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      // Bytes are joined before they are decoded, so a character split between two chunks
      // survives. With chunks "ab" and "c\0d", the first is kept, the second completes "abc", and
      // "d" waits for the next chunk.
      onMessage(Buffer.concat([...unfinished.splice(0), chunk.subarray(start, end)]).toString())
      start = end + 1
    }
    if (start < chunk.length) unfinished.push(chunk.subarray(start))
  }
}

/** However much comes at once, the rest of the process gets its turns in between. */
function listenInTurns(source: Readable, take: (chunk: Buffer) => void): void {
  let turnStart: number | null = null
  function endTurn(): void {
    turnStart = null
    source.resume()
  }
  source.on('data', (chunk: Buffer) => {
    if (turnStart === null) {
      turnStart = performance.now()
      // The turn is measured from its first chunk over all chunks that follow, until the event
      // loop reaches this callback. It also resumes a source that was paused for using up its
      // time.
      setImmediate(endTurn)
    }
    take(chunk)
    if (performance.now() - turnStart >= LONGEST_TURN_MS) source.pause()
  })
}

export function createConnection(toBrowser: Writable, fromBrowser: Readable): Connection {
  const emitters = new Map<string | undefined, Emitter<Events>>()
  const pending = new Map<number, PendingCommand>()
  let lastId = 0

  function openSession(sessionId?: string): Session {
    const events = createEmitter<Events>()
    emitters.set(sessionId, events)
    const send: Session['send'] = (name, params) =>
      new Promise((resolve, reject) => {
        // A throw inside the promise's executor becomes a rejection, so callers have one way of
        // failing to handle.
        if (!emitters.has(sessionId)) throw commandError(name, 'the target has gone')
        pending.set((lastId += 1), { name, sessionId, resolve: resolve as PendingCommand['resolve'], reject })
        // `JSON.stringify` leaves out an undefined `sessionId`, which addresses the command to the
        // browser itself.
        toBrowser.write(`${JSON.stringify({ id: lastId, sessionId, method: name, params })}\0`)
      })
    return Object.freeze<Session>({
      send,
      tell: (name, params) => void send(name, params).catch(() => {}),
      on: events.on,
    })
  }

  function closeSession(sessionId: string | undefined): void {
    emitters.delete(sessionId)
    for (const [id, command] of pending) {
      if (command.sessionId !== sessionId) continue
      pending.delete(id)
      command.reject(commandError(command.name, 'the target has gone'))
    }
  }

  function dispatch(text: string): void {
    const { id, result, error, sessionId, method, params } = JSON.parse(text) as Incoming
    if (id === undefined) {
      // Only the session that attached a target hears that it has gone.
      if (method === 'Target.detachedFromTarget') closeSession((params as Events[typeof method][0]).sessionId)
      // An event for a session that is not open, or is already closed, is dropped.
      return emitters.get(sessionId)?.emit(method, params)
    }
    const command = pending.get(id)
    pending.delete(id)
    if (error) command?.reject(commandError(command.name, error.message))
    else command?.resolve(result)
  }

  const browser = openSession()
  listenInTurns(fromBrowser, splitMessages(dispatch))
  // A broken pipe also closes, and that is what is acted on.
  for (const stream of [toBrowser, fromBrowser]) stream.on('error', () => {})

  return Object.freeze<Connection>({
    browser,
    openSession,
    // With `flatten`, the target's messages travel on this same pipe, marked with their session
    // id, instead of being wrapped in messages of the browser's session.
    attach: async (targetId) =>
      openSession((await browser.send('Target.attachToTarget', { targetId, flatten: true })).sessionId),
    closed: new Promise((resolve) => {
      fromBrowser.once('close', () => {
        resolve()
        // The keys are copied because `closeSession` deletes from the map. Code waiting for
        // `closed` runs after this loop and finds the sessions gone.
        for (const sessionId of Array.from(emitters.keys())) closeSession(sessionId)
      })
    }),
  })
}

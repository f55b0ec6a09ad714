/*
 * Carries messages between the main process and one document. A posted text is split into heading
 * and arguments, handed to `deliver`, and its outcome encoded into pieces: answers to requests are
 * pushed into the page, answers to synchronous calls are laid in `SyncAnswers` for the page to
 * fetch. Events take the same push queue as answers, so the pieces of two messages do not mix.
 * Text pieces go through the debugging pipe and binary ones through a temporary file.
 */
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { createQueue, defer, type Deferred } from '#shared/kit/waiting.ts'
import type { HostFrame } from '../host.ts'
import { JsonList } from '../json-list.ts'
import type { HostMessage, PageMessage } from '../page-side/contract.ts'
import { createWire, type Piece } from '../page-side/wire.ts'
import type { Session } from './connection.ts'
import { handOverFolder, withHandOverFile } from './hand-over.ts'

export const wire = createWire(
  {
    // The offset and length matter because the array may view just part of a larger buffer.
    encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64'),
    decode: (text) => Buffer.from(text, 'base64'),
  },
  undefined,
  (value) => (value instanceof JsonList ? value : undefined),
)

const MOST_UNDER_WAY = 4

/** The answers of one page's synchronous calls. The page may ask for an answer before its call has arrived. */
export interface SyncAnswers {
  readonly put: (callId: string, pieces: Iterable<string>) => void
  readonly nextPiece: (callId: string) => Promise<string | undefined>
}

export function createSyncAnswers(): SyncAnswers {
  const answers = new Map<string, Deferred<Iterator<string, undefined>>>()

  function answerOf(callId: string): Deferred<Iterator<string, undefined>> {
    // Whichever side comes first, `put` or `nextPiece`, creates the entry, and the other finds it.
    const answer = answers.get(callId) ?? defer()
    answers.set(callId, answer)
    return answer
  }

  return {
    put: (callId, pieces) => answerOf(callId).resolve(pieces[Symbol.iterator]()),
    async nextPiece(callId) {
      const piece = (await answerOf(callId).promise).next().value
      // A piece beginning with "M" ends the answer, as does running out of pieces. The entry is
      // then dropped, and asking again under that id would wait for a new `put`.
      if (piece === undefined || piece.startsWith('M')) answers.delete(callId)
      return piece
    },
  }
}

export interface DocumentLinkNeeds {
  readonly session: Session
  readonly context: { readonly id: number; readonly uniqueId: string }
  readonly profileFolder: string
  readonly entranceName: string
  readonly syncAnswers: SyncAnswers
  /** Its result or failure is the answer, where the message wants one. */
  readonly deliver: (message: PageMessage, link: DocumentLink) => unknown
}

/** The main process's end of the bridge to one document in a main frame. */
export interface DocumentLink {
  readonly contextId: number
  readonly frame: HostFrame
  readonly setUrl: (url: string) => void
  readonly receive: (posted: string) => void
  readonly pushEvent: (from: 'application' | 'host', name: string, payload: unknown) => void
  readonly pathOfHeldFile: (index: number) => Promise<string>
  readonly detach: () => void
}

function readHeading(line: string): Omit<PageMessage, 'args'> | null {
  // The name may contain spaces, so the rest is joined again: "request host 7 open file" gives
  // kind request, to host, id 7 and name "open file". An unknown kind or addressee gives null.
  const [kind, to, id = '', ...name] = line.split(' ')
  const isAddressed = isOneOf(kind, ['request', 'send', 'sync']) && isOneOf(to, ['application', 'host'])
  return isAddressed ? { kind, to, id, name: name.join(' ') } : null
}

async function encodeOutcome(id: string, work: () => unknown): Promise<Iterable<Piece>> {
  try {
    // The `await` has to stand inside the `try`, so that a rejected promise becomes a failure
    // answer just as a throw does.
    return wire.encode({ kind: 'answer', id, value: await work() } satisfies HostMessage)
  } catch (error) {
    const failure = { message: errorMessage(error, 'Error'), code: errorCode(error) }
    return wire.encode({ kind: 'answer', id, failure } satisfies HostMessage)
  }
}

export function createDocumentLink(needs: DocumentLinkNeeds): DocumentLink {
  const { session, context, entranceName, syncAnswers } = needs
  const read = wire.createReader()
  const inOrder = createQueue()
  let url = ''
  let detached = false

  // The unique id ties the call to this one document, since plain context ids can be reused. The
  // value travels as an argument and is not built into the source. Only `receiveFile` is awaited
  // in the page, because the file must exist until it has been read.
  const enter = (method: 'receive' | 'heldFile' | 'fileInput' | 'receiveFile', value?: unknown) =>
    session.send('Runtime.callFunctionOn', {
      functionDeclaration: `function (value) { 'use strict'; return ${entranceName}.${method}(value) }`,
      uniqueContextId: context.uniqueId,
      arguments: [{ value }],
      awaitPromise: method === 'receiveFile',
    })

  async function handOver(file: string, groupEnds?: readonly number[]): Promise<void> {
    const { objectId = '' } = (await enter('fileInput')).result
    await session.send('DOM.setFileInputFiles', { objectId, files: [file] })
    session.tell('Runtime.releaseObject', { objectId })
    // An exception in the page does not reject the command but comes back in its result. It is
    // thrown here so that `sendLarge` falls back to the pipe.
    if ((await enter('receiveFile', groupEnds)).exceptionDetails) throw codedError('DESKTOP_HAND_OVER_UNREAD')
  }

  /** Through a file, which is many times faster than the pipe; when that fails (a full disk), through the pipe. */
  function sendLarge(piece: Exclude<Piece, string>): Promise<void> {
    const list = piece instanceof JsonList ? piece : null
    const bytes = list ? list.bytes : (piece as Uint8Array)
    // `asTexts` yields strings, so the fallback goes through the text branch of `sendPieces` and
    // does not come back here.
    return withHandOverFile(handOverFolder(needs.profileFolder), bytes, (file) => handOver(file, list?.ends)).catch(
      () => sendPieces(wire.asTexts([piece])),
    )
  }

  // The pieces of a long message wait for earlier ones, so that the main loop turns in between. A few are under way at
  // once: the page would spend most of its time waiting for the next.
  async function sendPieces(pieces: Iterable<Piece>): Promise<void> {
    const underWay: Promise<unknown>[] = []
    for (const piece of pieces) {
      if (detached) return
      // The first three text pieces go out without waiting. The fourth makes the list four long,
      // so the loop waits for the first before it sends the fifth. A text piece that fails is
      // passed over, and the rest still go out.
      if (typeof piece !== 'string') await sendLarge(piece)
      else if (underWay.push(enter('receive', piece).catch(() => {})) >= MOST_UNDER_WAY) await underWay.shift()
    }
  }

  const push = (pieces: Iterable<Piece>) => void inOrder(() => sendPieces(pieces))

  async function answer(message: PageMessage): Promise<void> {
    const pieces = await encodeOutcome(message.id, () => needs.deliver(message, link))
    // A message of kind "send" gets no answer: its outcome is encoded and dropped, including a
    // failure.
    if (message.kind === 'request') push(pieces)
    if (message.kind === 'sync') syncAnswers.put(message.id, wire.asTexts(pieces))
  }

  // Gives an empty path when the page holds no object at this index or the browser cannot tell its
  // file.
  async function pathOfHeldFile(index: number): Promise<string> {
    const { objectId } = (await enter('heldFile', index)).result
    if (!objectId) return ''
    const info = await session.send('DOM.getFileInfo', { objectId }).catch(() => ({ path: '' }))
    session.tell('Runtime.releaseObject', { objectId })
    return info.path
  }

  const link: DocumentLink = {
    contextId: context.id,
    frame: Object.freeze({ url: () => url, isDetached: () => detached }),
    setUrl: (value) => void (url = value),
    receive(posted) {
      const lineEnd = posted.indexOf('\n')
      const heading = readHeading(posted.slice(0, lineEnd))
      const args = read(posted.slice(lineEnd + 1))?.message
      // `deliver` is called only for a valid heading with an array of arguments; otherwise nothing
      // is answered.
      if (heading && Array.isArray(args)) void answer({ ...heading, args })
    },
    pushEvent: (from, name, payload) => push(wire.encode({ kind: 'event', from, name, payload } satisfies HostMessage)),
    pathOfHeldFile,
    // Pieces already sent are not recalled; `sendPieces` sees the flag before its next piece and
    // stops.
    detach: () => void (detached = true),
  }
  return link
}

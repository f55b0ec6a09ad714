import { codedError, errorMessage } from '#shared/kit/errors.ts'
import { asRecord, withoutAbsent } from '#shared/kit/values.ts'
import type { GenerationFileObservation } from './observation-read.ts'

// A guard call: the worker posts a question with a shared block and sleeps until the main thread has filled it.
// Word 0 of the block says that the answer is there, word 1 gives its length, and its JSON text follows.

export const CALLBACK_BYTES = 65_536

const HEADER_BYTES = 8
const MAX_ANSWER_BYTES = CALLBACK_BYTES - HEADER_BYTES
const MAX_MESSAGE_LENGTH = 4_096
const GUARD_WAIT_MS = 120_000
const [READY, LENGTH] = [0, 1]

export type CallbackName = 'guard' | 'observe' | 'now' | 'createId' | 'canObserve' | 'shouldRetire'

export interface GuardQuestion {
  readonly name: CallbackName
  readonly args: readonly unknown[]
  readonly observation?: GenerationFileObservation
}

export interface GuardCall extends GuardQuestion {
  readonly type: 'callback'
  readonly id: number
  readonly shared: SharedArrayBuffer
}

/** An error as it crosses between the threads. */
export interface CarriedFailure {
  readonly message: string
  readonly code?: unknown
  readonly errorCode?: unknown
  readonly diagnosticEvent?: unknown
  readonly generationFilePhase?: unknown
}

export type GuardAnswer = { readonly ok: true; readonly value: unknown } | ({ readonly ok: false } & CarriedFailure)

export function carryFailure(error: unknown): CarriedFailure {
  const { code, errorCode, diagnosticEvent, generationFilePhase } = asRecord(error)
  return withoutAbsent({ message: errorMessage(error), code, errorCode, diagnosticEvent, generationFilePhase })
}

export function rebuildFailure({ message, ...facts }: CarriedFailure): Error {
  return Object.assign(new Error(message || 'Generation file transaction failed.'), facts)
}

/** Only flags, texts and numbers travel back. */
export function answerOf(callback: () => unknown): GuardAnswer {
  try {
    const value = callback()
    return { ok: true, value: ['boolean', 'string', 'number'].includes(typeof value) ? value : null }
  } catch (error) {
    const { message, code, errorCode } = carryFailure(error)
    return withoutAbsent({ ok: false, message: message.slice(0, MAX_MESSAGE_LENGTH), code, errorCode })
  }
}

export function valueOf(answer: GuardAnswer): unknown {
  if (answer.ok) return answer.value ?? undefined
  const { ok: _ok, ...failure } = answer
  throw rebuildFailure(failure)
}

export const isGuardBlock = (value: unknown): boolean =>
  value instanceof SharedArrayBuffer && value.byteLength === CALLBACK_BYTES

/** False when the answer does not fit; nothing is written then. */
export function writeAnswer(shared: SharedArrayBuffer, answer: GuardAnswer): boolean {
  const bytes = Buffer.from(JSON.stringify(answer))
  if (bytes.length > MAX_ANSWER_BYTES) return false
  const words = new Int32Array(shared, 0, 2)
  new Uint8Array(shared, HEADER_BYTES).set(bytes)
  Atomics.store(words, LENGTH, bytes.length)
  Atomics.store(words, READY, 1)
  Atomics.notify(words, READY)
  return true
}

/** Blocks the calling thread. */
export function awaitAnswer(shared: SharedArrayBuffer): GuardAnswer {
  const words = new Int32Array(shared, 0, 2)
  if (Atomics.wait(words, READY, 0, GUARD_WAIT_MS) === 'timed-out') throw codedError('GENERATION_FILE_GUARD_TIMEOUT')
  const length = Atomics.load(words, LENGTH)
  if (length < 1 || length > MAX_ANSWER_BYTES) throw codedError('GENERATION_FILE_GUARD_INVALID')
  return JSON.parse(Buffer.from(shared, HEADER_BYTES, length).toString()) as GuardAnswer
}

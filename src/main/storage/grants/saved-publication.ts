import { fileError } from '#main/platform/files/failures.ts'
import type { CanvasStorageSnapshot } from './types.ts'

// A save that has just read its own file back lends that evidence to one synchronous callback, so that the page's
// grant moves forward without a second read. Both tables are empty again before control returns.

/** Empty: only the very object that was handed out finds its snapshot. */
export type PublicationToken = object

const tokens = new WeakMap<object, PublicationToken>()
const unusedSnapshots = new WeakMap<PublicationToken, CanvasStorageSnapshot>()

const misuse = () => fileError('SAVED_PUBLICATION_INVALID')
const isObject = (value: unknown) => typeof value === 'object' && value !== null

export function isPending(value: unknown): boolean {
  return typeof (value as { then?: unknown } | null | undefined)?.then === 'function'
}

export function withSavedCanvasPublication<Canvas extends object, Answer>(
  canvas: Canvas,
  snapshot: CanvasStorageSnapshot,
  publish: (canvas: Canvas) => Answer,
): Answer {
  if (!isObject(canvas) || !isObject(snapshot) || typeof publish !== 'function' || tokens.has(canvas)) throw misuse()
  const token = Object.freeze({})
  tokens.set(canvas, token)
  unusedSnapshots.set(token, snapshot)
  try {
    const answer = publish(canvas)
    if (isPending(answer)) throw misuse()
    return answer
  } finally {
    tokens.delete(canvas)
    unusedSnapshots.delete(token)
  }
}

export const publicationForSavedCanvas = (canvas: object): PublicationToken | undefined => tokens.get(canvas)

export function consumeSavedCanvasPublication(token: PublicationToken): CanvasStorageSnapshot {
  const snapshot = unusedSnapshots.get(token)
  if (!snapshot) throw misuse()
  unusedSnapshots.delete(token)
  return snapshot
}

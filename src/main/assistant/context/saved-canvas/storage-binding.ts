import { createHash } from 'node:crypto'
import { isAbsolute, resolve } from 'node:path'
import { utf8Length } from '#primitives'
import { canonicalJson, deepFreeze, plainObjectKeys, RECORD_INVALID } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, matches, refuseBare } from '#shared/kit/records.ts'
import type { CanvasScope, RunScope } from '#shared/kit/runtime-scopes.ts'
import { atOnce, type Steps } from '#shared/kit/steps.ts'
import { asRecord, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { sameRootFolder, snapshotsMatch } from '#main/storage/grants/identity/snapshot.ts'
import type { CanvasStorageSnapshot, SenderEvent } from '#main/storage/grants/types.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import {
  type CanvasFileStorage,
  type CanvasPlace,
  createSavedFactsReader,
  MAX_CANVAS_BYTES,
  type SavedCanvas,
} from './read-canvas.ts'

// Which file a capture is evidence about, and whether it still says the same after the canvas was saved again.

const SCHEMA = 'assistant-canvas-query-storage-binding-v2'
const FACTS_DOMAIN = 'assistant-canvas-query-storage-facts-v2'
const MAX_DEPTH = 64
/** What changes without the canvas changing. Every other field counts, known or not. */
const PASSING = {
  workflow: ['updatedAt'],
  draft: [
    'agentChatMessages',
    'agentProjectSessions',
    'selectedNodeId',
    'selectedAgentId',
    'selectionMode',
    'viewport',
  ],
  canvas: ['activeEditor', 'assistantActionLog', 'assistantTaskLedger', 'updatedAt', 'viewport'],
}

export interface QueryStorageBinding {
  readonly schema: typeof SCHEMA
  readonly canvas: CanvasScope
  readonly authorityEpoch: number
  /** Grows with each save. */
  readonly identityRevision: number
  readonly storage: CanvasStorageSnapshot
  /** Absent in older records, which hold only for the very bytes that they name. */
  readonly canvasFactsDigest?: string
}

const without = (record: UnknownRecord, keys: readonly string[]): UnknownRecord =>
  Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)))

/** A canvas file holds its nodes this deep. Larger parts are written piece by piece. */
const PIECE_DEPTH = 4

/** The canonical text. */
function* canonicalPieces(value: unknown, depth = PIECE_DEPTH): Generator<string, void, undefined> {
  if (depth === 0 || typeof value !== 'object' || value === null) return yield canonicalJson(value)
  if (Array.isArray(value)) {
    for (const [index, item] of value.entries()) {
      yield index === 0 ? '[' : ','
      yield* canonicalPieces(item, depth - 1)
    }
    return yield value.length === 0 ? '[]' : ']'
  }
  const keys = plainObjectKeys(value, RECORD_INVALID, 'record').sort()
  for (const [index, key] of keys.entries()) {
    yield `${index === 0 ? '{' : ','}${JSON.stringify(key)}:`
    yield* canonicalPieces((value as UnknownRecord)[key], depth - 1)
  }
  yield keys.length === 0 ? '{}' : '}'
}

const failLimit = refuseBare('ASSISTANT_CANVAS_QUERY_STORAGE_FACTS_LIMIT')

/** Walks without recursion: the file may be nested deeper than the stack is. */
function* assertWithinLimits(payload: unknown): Steps<void> {
  let level: unknown[] = [payload]
  for (let depth = 0; level.length > 0; depth += 1) {
    if (depth > MAX_DEPTH) failLimit()
    level = level.flatMap((value) => (typeof value === 'object' && value !== null ? Object.values(value) : []))
    yield
  }
  let bytes = 0
  for (const piece of canonicalPieces(payload)) {
    bytes += utf8Length(piece)
    if (bytes > MAX_CANVAS_BYTES) failLimit()
    yield
  }
}

export const digestAssistantCanvasWorkflowFactsV2 = (payload: unknown): string => atOnce(digestFacts(payload))

function* digestFacts(payload: unknown): Steps<string> {
  yield* assertWithinLimits(payload)
  const { draft, workflow } = asRecord(payload)
  if (!isRecord(draft) || !isRecord(workflow)) throw new Error('ASSISTANT_CANVAS_QUERY_STORAGE_FACTS_INVALID')
  const { v2Canvas } = draft
  const facts = {
    ...asRecord(payload),
    workflow: without(workflow, PASSING.workflow),
    draft: {
      ...without(draft, PASSING.draft),
      ...(isRecord(v2Canvas) && { v2Canvas: without(v2Canvas, PASSING.canvas) }),
    },
  }
  // As `digest` would, of a text that is never there as a whole.
  const hash = createHash('sha256').update(`${FACTS_DOMAIN}\0`)
  for (const piece of canonicalPieces(facts)) {
    hash.update(piece)
    yield
  }
  return hash.digest('hex')
}

const MAX_REMEMBERED = 8
/** By the digest of the file's text. A capture is checked many times, and the file rarely changes between two checks. */
const remembered = new Map<string, string>()

type ReadCanvas = Pick<SavedCanvas, 'fileDigest' | 'payload'>

export const canvasFactsDigestOf = (canvas: ReadCanvas): string => atOnce(canvasFactsInSteps(canvas))

/** `fileDigest` is that of the very text that the payload was read from. */
export function* canvasFactsInSteps({ fileDigest, payload }: ReadCanvas): Steps<string> {
  const known = remembered.get(fileDigest)
  if (known !== undefined) return known
  const factsDigest = yield* digestFacts(payload)
  if (remembered.size >= MAX_REMEMBERED) remembered.delete(remembered.keys().next().value!)
  remembered.set(fileDigest, factsDigest)
  return factsDigest
}

export const queryStorageBindingOf = (
  scope: RunScope,
  { context, snapshot }: CanvasPlace,
  canvasFactsDigest: string,
): QueryStorageBinding =>
  deepFreeze<QueryStorageBinding>({
    schema: SCHEMA,
    canvas: canvasScopeOf(scope),
    authorityEpoch: context.authorityEpoch,
    identityRevision: context.identityRevision,
    storage: snapshot,
    canvasFactsDigest,
  })

export function createAssistantCanvasQueryStorageReaderV2(storage: CanvasFileStorage) {
  const facts = createSavedFactsReader(storage, canvasFactsInSteps)
  return Object.freeze({
    readAhead: facts.readAhead,
    read(page: SenderEvent, scope: RunScope): QueryStorageBinding | null {
      const found = facts.read(page, scope)
      return found && queryStorageBindingOf(scope, found, found.facts)
    },
  })
}

const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

function isSamePlace(a: CanvasStorageSnapshot, b: CanvasStorageSnapshot): boolean {
  const facts = ['storageKind', 'canvasId', 'locatorKey', 'workflowFileName'] as const
  const paths = ['rootPath', 'primaryPath', 'markerPath'] as const
  return (
    facts.every((fact) => a[fact] === b[fact]) &&
    paths.every((path) => isAbsolute(a[path]) && resolve(a[path]) === resolve(b[path])) &&
    sameRootFolder(a, b)
  )
}

/** Whether a capture of the first binding still holds: nothing but the passing fields has changed since. */
export function assistantCanvasQueryStorageBindingCurrentV2(
  first: QueryStorageBinding | null,
  current: QueryStorageBinding | null,
): boolean {
  if (!first || !current) return false
  const haveFacts = [first, current].every(({ canvasFactsDigest }) => matches(canvasFactsDigest, HEX64_PATTERN))
  if (!haveFacts) return same(first, current)
  const isSameOwner =
    first.canvasFactsDigest === current.canvasFactsDigest &&
    first.schema === current.schema &&
    same(first.canvas, current.canvas) &&
    first.authorityEpoch === current.authorityEpoch
  const { identityRevision } = current
  if (!isSameOwner || !Number.isSafeInteger(identityRevision) || identityRevision < first.identityRevision) return false
  return identityRevision === first.identityRevision
    ? // The folder's own time is left out: it changes with every file that is put beside the canvas.
      snapshotsMatch(first.storage, current.storage) && isSamePlace(first.storage, current.storage)
    : isSamePlace(first.storage, current.storage)
}

import { isAbsolute, resolve } from 'node:path'
import { utf8Length } from '#primitives'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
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

/** Walks without recursion: the file may be nested deeper than the stack is. */
function assertWithinLimits(payload: unknown): void {
  const limit = () => new Error('ASSISTANT_CANVAS_QUERY_STORAGE_FACTS_LIMIT')
  let level: unknown[] = [payload]
  for (let depth = 0; level.length > 0; depth += 1) {
    if (depth > MAX_DEPTH) throw limit()
    level = level.flatMap((value) => (typeof value === 'object' && value !== null ? Object.values(value) : []))
  }
  if (utf8Length(JSON.stringify(payload)) > MAX_CANVAS_BYTES) throw limit()
}

export const digestAssistantCanvasWorkflowFactsV2 = (payload: unknown): string => atOnce(digestFacts(payload))

function* digestFacts(payload: unknown): Steps<string> {
  assertWithinLimits(payload)
  yield
  const { draft, workflow } = asRecord(payload)
  if (!isRecord(draft) || !isRecord(workflow)) throw new Error('ASSISTANT_CANVAS_QUERY_STORAGE_FACTS_INVALID')
  const { v2Canvas } = draft
  return digest(FACTS_DOMAIN, {
    ...asRecord(payload),
    workflow: without(workflow, PASSING.workflow),
    draft: {
      ...without(draft, PASSING.draft),
      ...(isRecord(v2Canvas) && { v2Canvas: without(v2Canvas, PASSING.canvas) }),
    },
  })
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
  const readFacts = createSavedFactsReader(storage, canvasFactsDigestOf)
  return (page: SenderEvent, scope: RunScope): QueryStorageBinding | null => {
    const read = readFacts(page, scope)
    return read && queryStorageBindingOf(scope, read, read.facts)
  }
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

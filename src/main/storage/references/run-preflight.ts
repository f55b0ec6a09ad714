/*
 * Decides whether a canvas is at rest by weighing four sources of evidence, and searches a saved
 * payload for traces of unfinished work. Evidence is first reduced to a small set of words, then
 * the sources are asked in a fixed order and the first that is not terminal settles the answer.
 * Doubt counts against the canvas: missing, unknown and contradictory evidence block it just as a
 * running task does.
 */
import { asRecord, isOneOf, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'

// A canvas is exported, copied or deleted only while no run of it is in flight.

export type RunState = 'terminal' | 'active' | 'contradictory'

/** In the order in which they decide. */
const SOURCES = ['renderer', 'removal', 'assistant', 'disk'] as const
export type RunEvidence = Readonly<Partial<Record<(typeof SOURCES)[number], unknown>>>

export type RunPreflightResult =
  | {
      readonly ok: true
      readonly status: 'terminal'
      readonly evidence: Readonly<Record<keyof RunEvidence, 'terminal'>>
    }
  | { readonly ok: false; readonly status: 'running-task' | 'state-unverified'; readonly source: keyof RunEvidence }

const ALL_TERMINAL = { renderer: 'terminal', removal: 'terminal', assistant: 'terminal', disk: 'terminal' } as const
const TERMINAL_WORDS = ['terminal', 'idle', 'done', 'completed', 'verified', 'none']
const ACTIVE_WORDS = [
  'active',
  'running',
  'recoverable',
  'submitted',
  'polling',
  'materializing',
  'reconciling',
  'authorized',
  'executing',
  'waiting',
  'waiting-confirmation',
]
/**
 * The three extra words count as live only in a saved canvas. Given as evidence, "queued" is
 * unknown and so leads to state-unverified.
 */
const ACTIVE_STATUS_VALUES = [...ACTIVE_WORDS, 'pending', 'planning', 'queued']
const ORIGIN_KEYS = ['asyncTaskId', 'parentTaskId']
const EXECUTION_IDENTITY_KEYS = [...ORIGIN_KEYS, 'runAsyncTaskId', 'runExecutionKey']
const MAX_VISITS = 100_000

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null
const wordOf = (value: unknown) => trimmedText(value).toLowerCase()

/**
 * An object is judged by its status, however deeply nested, but a contradictory flag wins on the
 * way: { contradictory: true, status: "done" } gives "contradictory".
 */
export function normalizeEvidence(value: unknown): RunState | 'missing' | 'unknown' {
  if (value === undefined || value === null || value === '') return 'missing'
  if (isObject(value)) {
    const { contradictory, status } = asRecord(value)
    return contradictory === true ? 'contradictory' : normalizeEvidence(status)
  }
  const word = wordOf(value)
  if (TERMINAL_WORDS.includes(word)) return 'terminal'
  if (ACTIVE_WORDS.includes(word)) return 'active'
  return word === 'contradictory' ? word : 'unknown'
}

export function combinePortableRunPreflight(evidence: RunEvidence): RunPreflightResult {
  // The first source that is not terminal decides, not the gravest. With an unknown renderer and
  // an active disk the answer is state-unverified from the renderer.
  const source = SOURCES.find((name) => normalizeEvidence(evidence[name]) !== 'terminal')
  if (!source) return { ok: true, status: 'terminal', evidence: ALL_TERMINAL }
  return {
    ok: false,
    status: normalizeEvidence(evidence[source]) === 'active' ? 'running-task' : 'state-unverified',
    source,
  }
}

/** Finished media: its task ids only say where it came from. */
function isPersistedAssetReference(record: UnknownRecord, key: string): boolean {
  // All four conditions must hold. An asset without its content hash is treated like an ordinary
  // record, and its task id then marks a live run.
  return (
    isOneOf(key, ['assets', 'generatedAsset', 'generatedAssets']) &&
    isOneOf(record.type, ['image', 'video', 'audio']) &&
    [record.id, record.path, record.generationAttemptId].every((field) => trimmedText(field) !== '') &&
    /^[0-9a-f]{64}$/.test(wordOf(record.contentSha256))
  )
}

function marksLiveRun(key: string, value: unknown): boolean {
  if (EXECUTION_IDENTITY_KEYS.includes(key)) return trimmedText(value) !== ''
  if (isOneOf(key, ['status', 'phase', 'runStatus'])) return ACTIVE_STATUS_VALUES.includes(wordOf(value))
  return (key === 'pendingGeneratedArtifact' && isObject(value)) || (key === 'needsUserInput' && value === true)
}

/** Walks a saved canvas for the marks of a live run. Never throws. */
export function inspectMainDiskRunEvidence(payload: unknown): RunState {
  const seen = new Set<object>()
  function isLive(value: unknown, key: string): boolean {
    if (!isObject(value)) return false
    // Objects are never taken out of the set, so one reached twice stops the walk even without a
    // cycle. The error ends in the catch below and becomes "contradictory".
    if (seen.has(value) || seen.size === MAX_VISITS) throw new RangeError('not a canvas that can be walked')
    seen.add(value)
    // Items inherit the key of their array, which is how an entry of "assets" is recognized as an
    // asset.
    if (Array.isArray(value)) return value.some((item) => isLive(item, key))
    // Only the two origin ids are excused. A runExecutionKey or an active status on the same asset
    // still counts, and its members are still walked.
    const exempt = isPersistedAssetReference(asRecord(value), key) ? ORIGIN_KEYS : []
    return Object.entries(value).some(
      ([name, member]) => (!exempt.includes(name) && marksLiveRun(name, member)) || isLive(member, name),
    )
  }
  try {
    return isLive(payload, '') ? 'active' : 'terminal'
  } catch {
    return 'contradictory'
  }
}

import { canonicalJson, digest, frozenJsonClone, freezeParsedJson } from '#shared/kit/canonical-json.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { GENERATION_PLAN_SCHEMA } from './plan.ts'

// A generation plan carries the whole canvas that it was made from, and is part of many events. The run's journals
// hold only the digest of that canvas; the canvas itself is written once, as a file of the run's folder, before the
// first event that names it.

export type DraftsByDigest = ReadonlyMap<string, CanvasDraft>

export interface StoredEvent {
  /** Canonical JSON in which each plan names its `originalDraft` by digest. */
  readonly eventJson: string
  /** The drafts that the text names. */
  readonly drafts: DraftsByDigest
}

/** Drafts are frozen all the way down, so one that was measured before keeps its digest. */
const knownDigests = new WeakMap<object, string>()

export function draftDigest(draft: CanvasDraft): string {
  const known = knownDigests.get(draft) ?? digest('assistant-generation-original-draft-v1', draft)
  knownDigests.set(draft, known)
  return known
}

/** Replaces the draft of every plan in the value. What holds no plan is shared, not copied. */
function withDrafts(value: unknown, replace: (draft: unknown) => unknown): unknown {
  if (Array.isArray(value)) {
    const items = value.map((item) => withDrafts(item, replace))
    return items.every((item, index) => item === value[index]) ? value : items
  }
  if (!isPlainObject(value)) return value
  if (value.schema === GENERATION_PLAN_SCHEMA) return { ...value, originalDraft: replace(value.originalDraft) }
  const members = Object.entries(value).map(([key, member]) => [key, withDrafts(member, replace)] as const)
  return members.every(([key, member]) => member === value[key]) ? value : Object.fromEntries(members)
}

export function storeDrafts(event: unknown): StoredEvent {
  const drafts = new Map<string, CanvasDraft>()
  const stored = withDrafts(frozenJsonClone(event), (value) => {
    if (!isPlainObject(value)) return value
    const draft = value as unknown as CanvasDraft
    drafts.set(draftDigest(draft), draft)
    return draftDigest(draft)
  })
  latestText = canonicalJson(stored)
  return { eventJson: latestText, drafts }
}

/** An event is folded right after it was written. */
let latestText: string | undefined

/** What a stored text says. Null unless it is canonical. */
export function readStoredEvent(eventJson: string): unknown {
  const stored: unknown = JSON.parse(eventJson)
  return eventJson === latestText || canonicalJson(stored) === eventJson ? freezeParsedJson(stored) : null
}

/** A draft that is missing stays a digest: its plan then fails its own check, and the rest of the run stays readable. */
export function restoreDrafts(event: unknown, drafts: DraftsByDigest | undefined): unknown {
  return frozenJsonClone(withDrafts(event, (value) => drafts?.get(value as string) ?? value))
}

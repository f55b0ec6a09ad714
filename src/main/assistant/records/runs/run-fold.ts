/*
 * Replays journal records, in their order, into the state of one run. `openRunFold` starts from
 * nothing or from an earlier state; `apply` lets the reducer for the record's kind change a draft
 * held in the closure, then moves the cursor, and `finish` hands out the result. Without an
 * earlier state the first record has to be `run-created`, and that kind is refused while a draft
 * exists.
 */
import { cursorAt, type JournalRecord } from '#main/platform/files/journal-records.ts'
import type { DraftsByDigest } from '../generation/stored-drafts.ts'
import { HARNESS_REDUCERS, type HarnessRecordKind } from '../harness/reducers.ts'
import { createKeyedLog } from '../keyed-log.ts'
import { contentDigestOf } from './clean-item.ts'
import { runStoreError } from './fields.ts'
import { installEvent, RUN_REDUCERS, type RunRecordKind } from './run-reducers.ts'
import type { DerivedItem, DerivedRunState, RunCreation, RunDraft, RunReducer, RuntimeEvent } from './types.ts'

/** Folds records into a working copy of a run's state, which is never seen before it is done. */
export interface RunFold {
  readonly apply: (record: JournalRecord) => void
  /** Ends the fold. Null when no record has created the run. */
  readonly finish: () => DerivedRunState | null
}

interface CreationPayload {
  readonly run: RunCreation
  readonly runDigest: string
  readonly event: RuntimeEvent
}

function createRun({ run, runDigest, event }: CreationPayload, record: JournalRecord): RunDraft {
  const draft: RunDraft = {
    record: {
      ...run,
      runDigest,
      status: 'created',
      cursor: cursorAt(record),
      updatedAt: run.createdAt,
      executionTruthRefs: Object.freeze([]),
      activeItemIds: Object.freeze([]),
    },
    events: createKeyedLog<RuntimeEvent>(({ eventId }) => eventId),
    items: new Map(),
  }
  // The status set above is a starting value that this event may move on.
  installEvent(draft, event)
  return draft
}

function reducerOf(kind: string): RunReducer {
  // The run's own reducers are tried first, then the harness ones. A kind with neither stops the
  // fold, since skipping it would give a state that lacks its effect.
  const reducer = Object.hasOwn(RUN_REDUCERS, kind)
    ? (RUN_REDUCERS[kind as RunRecordKind] as RunReducer)
    : HARNESS_REDUCERS[kind as HarnessRecordKind]
  if (!reducer) throw runStoreError('TAIL_INVALID', 'run journal holds an unknown record')
  return reducer
}

/** Contents grow by many small pieces; their digest is only needed of the last form. */
function withContentDigests(items: ReadonlyMap<string, DerivedItem>): ReadonlyMap<string, DerivedItem> {
  const digested = new Map(items)
  for (const [itemId, { item, goalRevision }] of items) {
    // A cleared digest marks an item that `item-delta` has extended; the others keep theirs
    // without being hashed again.
    if (item.contentDigest !== '') continue
    const whole = Object.freeze({ ...item, contentDigest: contentDigestOf(item.content) })
    digested.set(itemId, Object.freeze({ item: whole, goalRevision }))
  }
  return digested
}

/** `originalDrafts` are the canvases that the run's records name by digest. */
export function openRunFold(state: DerivedRunState | null, originalDrafts?: DraftsByDigest): RunFold {
  // The map is copied because `putItem` writes into it, and the given state must stay as it was.
  let draft: RunDraft | null = state && { ...state, items: new Map(state.items) }
  if (draft && originalDrafts) draft.originalDrafts = originalDrafts
  return Object.freeze<RunFold>({
    apply(record) {
      if (record.kind === 'run-created') {
        if (draft) throw runStoreError('TAIL_INVALID', 'run journal creates its run twice')
        draft = createRun(record.payload as unknown as CreationPayload, record)
        if (originalDrafts) draft.originalDrafts = originalDrafts
        return
      }
      if (!draft) throw runStoreError('TAIL_INVALID', 'run journal does not begin with its run')
      const cursor = cursorAt(record)
      reducerOf(record.kind)(draft, record.payload, cursor)
      // Worked out after the reducer, which may replace `draft.record`. Time doesn't run back:
      // with `updatedAt` at 9, a record from 5 leaves 9.
      const updatedAt = Math.max(draft.record.updatedAt, record.occurredAt)
      draft.record = { ...draft.record, cursor, updatedAt }
    },
    finish() {
      if (!draft) return null
      const done = { ...draft, record: Object.freeze(draft.record), items: withContentDigests(draft.items) }
      // Letting go of the draft ends the fold: a second `finish` gives null.
      draft = null
      return Object.freeze(done)
    },
  })
}

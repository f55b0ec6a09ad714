/*
 * Gathers what displays show of a run and writes nothing. The run is loaded once per call, and the
 * ledgers, the items and the events are projected from that one state, so they agree with each
 * other. Media sources are the exception, as their reader is also given the thread store. Items
 * and events are paged with offsets tied to the digest of the run's scope.
 */
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { MainGenerationState } from '../../records/generation/types.ts'
import type {
  PresentationFacts,
  PresentationLedgers,
  PresentationMethods,
} from '../../records/harness/presentation-methods.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import type { MediaEvidence, MediaUploads } from '../../records/media/types.ts'
import { EMPTY_SESSION } from '../../records/model/session.ts'
import { MODEL_SESSION_PROTOCOL } from '../../records/model/types.ts'
import { projectMessageMediaPreparation } from '../../records/presentation/media-activities.ts'
import { projectPublicProgressNotes } from '../../records/presentation/public-progress.ts'
import { project as projectReply } from '../../records/presentation/public-reply.ts'
import type { MediaPresentationSource } from '../../records/presentation/types.ts'
import { project as projectThoughts } from '../../records/presentation/user-thoughts.ts'
import type { DerivedRunState, RuntimeEvent } from '../../records/runs/types.ts'
import { createPagination, readAllAssistantRuntimeEventsV1 } from '../../store/page-cursors.ts'
import type { RunStorePorts } from '../../store/types.ts'
import { goalSupport } from './goal-methods.ts'
import { journalSnapshot } from './journal-methods.ts'

// What one look at a run needs, all from one load of it. Only displays read this.

export type ReadMediaSources = (
  state: DerivedRunState,
  threadStore: RunStorePorts['threadStore'],
) => Promise<readonly MediaPresentationSource[]>

/**
 * These three fill in for a run that has no record of the kind yet, so a display gets a ledger at
 * version 0 and needs no case for a missing one.
 */
const NO_GENERATIONS: MainGenerationState = Object.freeze({ version: 0, operations: {}, events: [] })
const NO_UPLOADS: MediaUploads = Object.freeze({ version: 0, entries: {}, events: [] })
const NO_EVIDENCE: MediaEvidence = Object.freeze({ version: 0, snapshot: null })

/**
 * Without a reader for media sources the snapshot carries an empty list of them.
 */
export function createPresentationReadMethods(
  { load, threadStore }: Pick<RunStorePorts, 'load' | 'threadStore'>,
  readMediaSources: ReadMediaSources = async () => [],
): PresentationMethods {
  const { page, readPageOffset } = createPagination('RUN_STORE')

  // A missing run comes back as null and is no error here. The callers choose their own empty
  // answer.
  async function loadRun(input: { readonly scope: unknown }): Promise<DerivedRunState | null> {
    return load(runScope(snapshotExact(input, ['scope']).scope))
  }

  // Public progress and input media are left out as keys when there is nothing to show, while the
  // other ledgers are present even if empty.
  async function ledgersOf(state: DerivedRunState): Promise<PresentationLedgers> {
    const inputMedia = projectMessageMediaPreparation(state)
    const publicProgress = projectPublicProgressNotes(state)
    return {
      journal: snapshotOf(journalSnapshot(state), { protocol: MAIN_HARNESS_PROTOCOL }),
      generations: snapshotOf(state.mainGenerations ?? NO_GENERATIONS),
      ...(publicProgress && { publicProgress }),
      userThoughts: projectThoughts(state),
      session: snapshotOf(state.modelSession ?? EMPTY_SESSION, { protocol: MODEL_SESSION_PROTOCOL }),
      mediaUploads: snapshotOf(state.mainMediaUploads ?? NO_UPLOADS),
      mediaEvidence: snapshotOf(state.mainMediaEvidence ?? NO_EVIDENCE),
      mediaSources: snapshotOf(await readMediaSources(state, threadStore)),
      ...(inputMedia.preparations.length > 0 && { inputMedia }),
    }
  }

  // Walks the events of the loaded state through the common paging reader. Its pages are cut from
  // the array in memory, so events added to the run during the walk cannot slip in.
  function eventsOf({ record, events }: DerivedRunState): Promise<readonly RuntimeEvent[]> {
    const owner = scopeDigest(record.scope)
    // The kind and the owner digest must be the same for reading the offset and for cutting the
    // page, because the cursor of one page is the input of the next.
    const readEvents = async ({ limit, before }: { readonly limit: number; readonly before?: string }) =>
      page(events, readPageOffset(before, 'events', owner), limit, 'events', owner)
    return readAllAssistantRuntimeEventsV1({ readEvents }, record.scope)
  }

  return Object.freeze<PresentationMethods>({
    // No run gives undefined here, whereas the thoughts below give an empty list.
    async readHarnessPublicProgress(input) {
      const state = await loadRun(input)
      return state ? projectPublicProgressNotes(state) : undefined
    },
    async readHarnessUserThoughts(input) {
      const state = await loadRun(input)
      return state ? projectThoughts(state) : []
    },
    async readHarnessPresentationSnapshot(input) {
      const keys = ['scope', 'limit', 'before'] as const
      // The field before may be absent, which asks for the first page; scope and limit are
      // required.
      const fields = snapshotExact(input, keys, { requiredKeys: ['scope', 'limit'] })
      const scope = runScope(fields.scope)
      const owner = scopeDigest(scope)
      // The offset is worked out before the run is loaded, so a cursor that is refused costs no
      // load.
      const offset = readPageOffset(fields.before, 'items', owner)
      const state = await load(scope)
      // A missing run, or one of another protocol, has no harness ledgers. The answer then holds
      // just the run, which is undefined when none was found.
      if (state?.record.runtimeProtocol !== MAIN_HARNESS_PROTOCOL) return Object.freeze({ run: state?.record })
      // A run of this protocol must have both its binding and its harness state; projecting one
      // without them would show an incomplete task as a normal one.
      if (!state.bindingDigest || !state.harness) throw codedError('HARNESS_PRESENTATION_OWNER')
      // The map's values are unwrapped in insertion order, and the page offsets count along that
      // order.
      const items = Array.from(state.items.values(), ({ item }) => item)
      const publicReply = projectReply(state)
      return Object.freeze<PresentationFacts>({
        run: state.record,
        items: page(items, offset, fields.limit, 'items', owner),
        events: await eventsOf(state),
        goalSupport: goalSupport(state),
        ...(await ledgersOf(state)),
        ...(publicReply && { publicReply }),
      })
    },
  })
}

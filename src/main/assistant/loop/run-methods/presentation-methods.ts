import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { PublicNote } from '#shared/assistant/presentation/public-progress.ts'
import type { PublicReply } from '#shared/assistant/presentation/public-reply.ts'
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { MainGenerationState } from '../../records/generation/types.ts'
import type { GoalSupport, JournalAnswer, SessionAnswer } from '../../records/harness/run-methods.ts'
import { type Snapshot, snapshotOf } from '../../records/harness/snapshot.ts'
import type { MediaEvidence, MediaUploads } from '../../records/media/types.ts'
import { EMPTY_SESSION } from '../../records/model/session.ts'
import { MODEL_SESSION_PROTOCOL } from '../../records/model/types.ts'
import { projectMessageMediaPreparation } from '../../records/presentation/media-activities.ts'
import { projectPublicProgressNotes } from '../../records/presentation/public-progress.ts'
import { project as projectReply } from '../../records/presentation/public-reply.ts'
import type { MediaPresentationSource, MessageMediaPresentation } from '../../records/presentation/types.ts'
import { project as projectThoughts, type ThoughtRow } from '../../records/presentation/user-thoughts.ts'
import type { AssistantRun, DerivedRunState, RunItem, RuntimeEvent } from '../../records/runs/types.ts'
import { createPagination, readAllAssistantRuntimeEventsV1 } from '../../store/page-cursors.ts'
import type { Page, RunStorePorts } from '../../store/types.ts'
import { goalSupport } from './goal-methods.ts'
import { journalSnapshot } from './journal-methods.ts'

// What one look at a run needs, all from one load of it. Only displays read this.

interface OnRun {
  readonly scope: RunScope
}

/** The ledgers of a run that a display reads, each as the run store's own read answers it. */
export interface PresentationLedgers {
  readonly journal: JournalAnswer
  readonly generations: Snapshot<MainGenerationState>
  readonly publicProgress?: readonly PublicNote[]
  readonly userThoughts: readonly ThoughtRow[]
  readonly session: SessionAnswer
  readonly mediaUploads: Snapshot<MediaUploads>
  readonly mediaEvidence: Snapshot<MediaEvidence>
  readonly mediaSources: Snapshot<readonly MediaPresentationSource[]>
  /** Absent without preparations. */
  readonly inputMedia?: MessageMediaPresentation
}

export interface PresentationFacts extends PresentationLedgers {
  readonly run: AssistantRun
  readonly items: Page<RunItem>
  readonly events: readonly RuntimeEvent[]
  readonly goalSupport: GoalSupport
  readonly publicReply?: PublicReply
}

/** For a run that is not the agent loop's, or does not exist, only the first. */
export type PresentationSnapshot = PresentationFacts | { readonly run: AssistantRun | undefined }

export interface PresentationMethods {
  readonly readHarnessPublicProgress: (input: OnRun) => Promise<readonly PublicNote[] | undefined>
  readonly readHarnessUserThoughts: (input: OnRun) => Promise<readonly ThoughtRow[]>
  readonly readHarnessPresentationSnapshot: (
    input: OnRun & { readonly limit: number; readonly before?: string },
  ) => Promise<PresentationSnapshot>
}

export type ReadMediaSources = (
  state: DerivedRunState,
  threadStore: RunStorePorts['threadStore'],
) => Promise<readonly MediaPresentationSource[]>

const NO_GENERATIONS: MainGenerationState = Object.freeze({ version: 0, operations: {}, events: [] })
const NO_UPLOADS: MediaUploads = Object.freeze({ version: 0, entries: {}, events: [] })
const NO_EVIDENCE: MediaEvidence = Object.freeze({ version: 0, snapshot: null })

export function createPresentationReadMethods(
  { load, threadStore }: Pick<RunStorePorts, 'load' | 'threadStore'>,
  readMediaSources: ReadMediaSources = async () => [],
): PresentationMethods {
  const { page, readPageOffset } = createPagination('RUN_STORE')

  async function loadRun(input: OnRun): Promise<DerivedRunState | null> {
    return load(runScope(snapshotExact(input, ['scope']).scope))
  }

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

  function eventsOf({ record, events }: DerivedRunState): Promise<readonly RuntimeEvent[]> {
    const owner = scopeDigest(record.scope)
    const readEvents = async ({ limit, before }: { readonly limit: number; readonly before?: string }) =>
      page(events, readPageOffset(before, 'events', owner), limit, 'events', owner)
    return readAllAssistantRuntimeEventsV1({ readEvents }, record.scope)
  }

  return Object.freeze<PresentationMethods>({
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
      const fields = snapshotExact(input, keys, { requiredKeys: ['scope', 'limit'] })
      const scope = runScope(fields.scope)
      const owner = scopeDigest(scope)
      const offset = readPageOffset(fields.before, 'items', owner)
      const state = await load(scope)
      if (state?.record.runtimeProtocol !== MAIN_HARNESS_PROTOCOL) return Object.freeze({ run: state?.record })
      if (!state.bindingDigest || !state.harness) throw codedError('HARNESS_PRESENTATION_OWNER')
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

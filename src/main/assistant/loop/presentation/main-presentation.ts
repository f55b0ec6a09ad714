/*
 * Gathers everything the page shows of a run that uses the main harness protocol. The stored parts
 * are read side by side, gaps are filled with empty states, and the journal is replayed into one
 * state. Activities are projected first, because the attention shown on the canvas builds on them;
 * answer, thoughts and references come from the same values, so they all describe one set of
 * reads.
 */
import { clean as cleanThoughts } from '#shared/assistant/presentation/user-thoughts.ts'
import type { MainActivity } from '#shared/assistant/presentation/main-activities.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { generationEditor } from '../../records/generation/editor.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import { EMPTY_SESSION } from '../../records/model/session.ts'
import { activityId } from '../../records/presentation/activity-ids.ts'
import { project as projectReferences } from '../../records/presentation/activity-references.ts'
import { buildMainAnswerPresentation } from '../../records/presentation/answer-presentation.ts'
import { projectMainCanvasAttention } from '../../records/presentation/canvas-attention.ts'
import { projectMainActivities } from '../../records/presentation/main-activities.ts'
import { empty, visibleMediaSources } from '../../records/presentation/media-activities.ts'
import type { MainPresentation } from '../../records/presentation/types.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import type { PresentationStore } from './presentation-reader.ts'

export { projectMainActivities }

/** What the page shows of a run of the agent loop; undefined for every other run. */
export async function readMainPresentation(
  runStore: PresentationStore,
  run: AssistantRun,
): Promise<MainPresentation | undefined> {
  // Decided before any read, so a run of another protocol costs no store access.
  if (run.runtimeProtocol !== MAIN_HARNESS_PROTOCOL) return undefined
  const { scope } = run
  // A store may lack any of these readers; the result is then undefined, just as if nothing had
  // been saved. A reader that fails is different: it rejects the whole presentation.
  const [journal, generations, publicProgress, thoughts, inputMedia, session, uploads, evidence, sources] =
    await Promise.all([
      runStore.readHarnessJournal?.({ scope }),
      runStore.readHarnessGenerations?.({ scope }),
      runStore.readHarnessPublicProgress?.({ scope }),
      runStore.readHarnessUserThoughts?.({ scope }),
      runStore.readHarnessMessageMediaPreparationPresentation?.({ scope }),
      runStore.readHarnessModelSession?.({ scope }),
      runStore.readHarnessMediaUploads?.({ scope }),
      runStore.readHarnessMediaEvidence?.({ scope }),
      runStore.readHarnessMediaPresentationSources?.({ scope }),
    ])
  // An absent journal is replayed as an empty one at version 0, so the projections below need no
  // case for a run that has not started.
  const events = journal?.state ?? { version: 0, events: [] }
  const state = replayHarnessJournal(events, scope.runId)
  const mediaUploads = uploads?.state ?? { version: 0, entries: {}, events: [] }
  // The uploads decide which sources are visible. Activities, references and attention all get
  // this filtered list, so they cannot disagree about a source.
  const mediaSources = visibleMediaSources(sources?.state ?? [], mediaUploads)
  const generationState = generations?.state ?? { version: 0, operations: {}, events: [] }
  const activities = projectMainActivities({
    run,
    journal: events,
    state,
    session: session?.state ?? EMPTY_SESSION,
    generations: generationState,
    sources: mediaSources,
    uploads: mediaUploads,
    evidence: evidence?.state ?? { version: 0, snapshot: null },
    inputMedia: inputMedia ?? empty,
  })
  const editor = generationEditor(run, generationState)
  // Ordinals count journal events from 1, so ordinal 3 reads index 2. A thought whose ordinal does
  // not point to the start of a turn gets an empty turn id instead of failing the page.
  const turnAt = (ordinal: number): string => {
    const event = events.events[ordinal - 1]
    return event?.type === 'turn-started' ? event.payload.id : ''
  }
  // Progress and editor are left out when there are none, while thoughts, media preparations and
  // attention fall back to empty lists.
  return Object.freeze<MainPresentation>({
    activities,
    answer: buildMainAnswerPresentation(state),
    userThoughts: cleanThoughts(
      (thoughts ?? []).map(({ ordinal, ...thought }) => ({
        ...thought,
        activityId: activityId(scope, turnAt(ordinal)),
      })),
    ),
    references: projectReferences(run, generationState, mediaSources),
    mediaPreparations: inputMedia?.preparations ?? [],
    ...(publicProgress && { publicProgress }),
    ...(editor && { generationEditor: editor }),
    attention:
      projectMainCanvasAttention({ run, state, activities, generations: generationState, sources: mediaSources }) ?? [],
  })
}

/**
 * Builds the whole presentation to return one part of it, so it costs the same reads and fails in
 * the same cases.
 */
export const readMainActivities = async (
  runStore: PresentationStore,
  run: AssistantRun,
): Promise<readonly MainActivity[] | undefined> => (await readMainPresentation(runStore, run))?.activities

/*
 * Builds the ordered list of activity rows for a run from its journal turns, tool calls and media.
 * A turn contributes its media, then its own row, then its calls, and the media of the opening
 * message go in front. The rows are numbered, trimmed to the limit and handed on for the context
 * rows, which number them again.
 */
import { MAX_ACTIVITIES, type MainActivity } from '#shared/assistant/presentation/main-activities.ts'
import type { MainGenerationState } from '../generation/types.ts'
import type { HarnessJournalSnapshot, HarnessJournalState, HarnessTurn } from '../journal/types.ts'
import type { MediaEvidence, MediaUploads } from '../media/types.ts'
import type { HarnessModelSession } from '../model/types.ts'
import type { AssistantRun } from '../runs/types.ts'
import { activityId } from './activity-ids.ts'
import { mergeContextActivities, trimSupplementalThoughts } from './activity-rows.ts'
import { projectMediaActivities, publicLabel } from './media-activities.ts'
import { isOver, turnOrdinals } from './streamed-text.ts'
import { describeCall } from './tool-activities.ts'
import type { MediaPresentationSource, MessageMediaPresentation } from './types.ts'

export interface ActivitiesInput {
  readonly run: AssistantRun
  readonly journal: HarnessJournalSnapshot
  readonly state: HarnessJournalState
  readonly session: HarnessModelSession
  readonly generations: MainGenerationState
  /** Without the doubles. */
  readonly sources: readonly MediaPresentationSource[]
  readonly uploads: MediaUploads
  readonly evidence: MediaEvidence
  readonly inputMedia: MessageMediaPresentation
}

/** Everything that a run does, in its order. Of a very long run only the latest is shown. */
export function projectMainActivities(input: ActivitiesInput): readonly MainActivity[] {
  const { run, journal, state, session, generations, inputMedia } = input
  const hasEnded = isOver(run) || state.stopped || state.terminal !== null
  const media = projectMediaActivities(input)
  const ordinals = turnOrdinals({ harness: journal })

  function rowsOf({ id, response }: HarnessTurn): readonly Omit<MainActivity, 'ordinal'>[] {
    // A turn without a response is still thinking unless the run has ended, in which case it
    // counts as stopped.
    const phase = response ? 'model-completed' : hasEnded ? 'model-stopped' : 'model'
    return [
      ...media.filter(({ turnOrdinal }) => turnOrdinal === ordinals.get(id)),
      { id: activityId(run.scope, id), phase, label: '' },
      ...(response?.toolCalls ?? []).map((call) => {
        const shown = describeCall(call, state.toolCalls[call.id], generations, hasEnded)
        return { id: activityId(run.scope, call.id), phase: shown.phase, label: publicLabel(shown.label) }
      }),
    ]
  }

  const rows = [...(inputMedia.activity ? [inputMedia.activity] : []), ...state.turns.flatMap(rowsOf)]
  // Rebuilding the row field by field also drops `turnOrdinal`, which media rows carry for the
  // matching above.
  const numbered = rows.map(({ id, phase, label }, index) => ({ id, ordinal: index + 1, phase, label }))
  // Trimming comes first so that finished turns are given up before anything else. The slice then
  // cuts the oldest rows if the list is still too long, and the context rows are merged into what
  // remains.
  return mergeContextActivities({
    run,
    state,
    session,
    rows: trimSupplementalThoughts(numbered).slice(-MAX_ACTIVITIES),
  })
}

/*
 * Fits a run's rows into the activity limit and inserts a row for each turn whose context was
 * shortened. Trimming works on finished model turns alone and may leave the list too long, so the
 * caller cuts it afterwards. Merging then places its rows in a copy of that list and renumbers the
 * whole.
 */
import { clean, MAX_ACTIVITIES, type MainActivity } from '#shared/assistant/presentation/main-activities.ts'
import type { ActivityPhase } from '#shared/assistant/presentation/activity-phases.ts'
import type { HarnessJournalState } from '../journal/types.ts'
import type { ContextPreparation, HarnessModelSession } from '../model/types.ts'
import type { AssistantRun } from '../runs/types.ts'
import { activityId, contextActivityId } from './activity-ids.ts'

/** Finished turns say least, so they go first, the oldest of them before the others. */
export function trimSupplementalThoughts(
  rows: readonly MainActivity[],
  limit = MAX_ACTIVITIES,
): readonly MainActivity[] {
  let surplus = rows.length - limit
  // The counter falls only on finished turns, since the first test short-circuits for the rest.
  // With 130 rows and a limit of 128, the first two finished turns go and the third stays.
  return surplus <= 0 ? rows : rows.filter(({ phase }) => phase !== 'model-completed' || surplus-- <= 0)
}

export interface ContextActivitiesInput {
  readonly run: AssistantRun
  readonly state: HarnessJournalState
  readonly session: Pick<HarnessModelSession, 'contextPreparations'>
  /** In the order in which they are shown. */
  readonly rows: readonly MainActivity[]
}

function phaseOf({ phase }: ContextPreparation, run: AssistantRun, state: HarnessJournalState): ActivityPhase {
  if (phase === 'completed') return 'context-prepared'
  if (phase === 'failed') return 'context-failed'
  // A stop is tested before the end of the run, so a preparation cut short by the user is not
  // reported as failed.
  if (phase === 'cancelled' || run.stopIntent || state.stopped) return 'context-stopped'
  const hasEnded = run.terminal ?? state.terminal ?? run.status === 'waiting-recovery'
  return hasEnded ? 'context-failed' : 'context-preparing'
}

/** Shows before each turn how its long conversation was shortened, and numbers the rows anew. */
export function mergeContextActivities({ run, state, session, rows }: ContextActivitiesInput): readonly MainActivity[] {
  const { scope } = run
  const merged = [...rows]
  const remove = (matches: (row: MainActivity) => boolean): boolean => {
    const position = merged.findIndex(matches)
    return position >= 0 && merged.splice(position, 1).length > 0
  }
  for (const [index, turn] of state.turns.entries()) {
    const preparation = session.contextPreparations?.[turn.id]
    if (!preparation) continue
    const phase = phaseOf(preparation, run, state)
    // Until the context is ready the turn's own 'model' row would claim that the model is already
    // at work, so the context row takes its place.
    if (phase !== 'context-prepared') remove((row) => row.phase === 'model' && row.id === activityId(scope, turn.id))
    // A full list gives up its oldest finished turn. If there is none, the context row is left out
    // rather than going over the limit.
    const isFull = merged.length >= MAX_ACTIVITIES
    if (isFull && !remove((row) => row.phase === 'model-completed')) continue
    // The row goes before the first surviving row of this turn or a later one, because the turn's
    // own row may have been trimmed or just removed. Without such a row it goes to the end.
    const following = new Set(
      state.turns
        .slice(index)
        .flatMap(({ id, response }) => [id, ...(response?.toolCalls ?? []).map((call) => call.id)])
        .map((key) => activityId(scope, key)),
    )
    const position = merged.findIndex(({ id }) => following.has(id))
    const row = { id: contextActivityId(scope, turn.id), ordinal: 0, phase, label: '' }
    merged.splice(position < 0 ? merged.length : position, 0, row)
  }
  return clean(merged.map((row, index) => ({ ...row, ordinal: index + 1 })))
}

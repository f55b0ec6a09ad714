import type { ProjectedItem, RunProjection } from '#shared/bridge/assistant-projection.ts'
import type { ActivityState } from '#shared/assistant/presentation/activity-phases.ts'
import type { ActivityReference } from '#shared/assistant/presentation/activity-references.ts'
import { describe } from '#shared/assistant/presentation/main-activities.ts'
import { hasEnded } from '../conversation/projection-state.ts'

/** One line of what a task did. */
export interface RunStep {
  readonly id: string
  readonly title: string
  readonly summary: string
  readonly state: ActivityState
  readonly thought: string
  readonly note: string
  readonly references: readonly ActivityReference[]
}

const bare = { thought: '', note: '', references: [] }

function activitySteps(run: RunProjection): readonly RunStep[] {
  return run.activities.map((activity) => {
    const ofActivity = ({ activityId }: { readonly activityId?: string }) => activityId === activity.id
    return {
      id: activity.id,
      ...describe(activity),
      thought:
        run.mainUserThoughts
          ?.filter(ofActivity)
          .map(({ text }) => text)
          .join('\n\n') ?? '',
      note:
        run.mainPublicNotes
          ?.filter(ofActivity)
          .map(({ text }) => text)
          .join('\n') ?? '',
      references: run.activityReferences?.filter(ofActivity) ?? [],
    }
  })
}

/** Runs that list no activities tell their steps by their timeline. */
function timelineSteps({ timeline }: RunProjection): readonly RunStep[] {
  return timeline.map(({ key, label, state }) => ({ id: key, title: label, summary: '', state, ...bare }))
}

const isPlan = ({ kind }: ProjectedItem) => kind === 'plan'

function planSteps({ items }: RunProjection): readonly RunStep[] {
  return items.filter(isPlan).map(({ itemId, content, state }) => ({
    id: itemId,
    title: '计划',
    summary: content,
    state: state === 'started' ? 'running' : 'completed',
    ...bare,
  }))
}

export function runSteps(run: RunProjection): readonly RunStep[] {
  const steps = run.activities.length > 0 ? activitySteps(run) : [...planSteps(run), ...timelineSteps(run)]
  // A task that has ended does nothing any more, whatever its last step said.
  return hasEnded(run) || run.interrupted
    ? steps.map((step) => (step.state === 'running' ? { ...step, state: 'stopped' } : step))
    : steps
}

/** What the task is doing right now, in a few words. */
export function currentDoing(run: RunProjection, steps: readonly RunStep[]): string {
  if (run.stopRequested) return '正在停止…'
  const note = run.mainPublicNotes?.findLast(({ current }) => current)?.text
  const media = run.mainMediaPreparations?.find(({ phase }) => phase === 'preparing')
  if (media) return `正在准备素材（${media.prepared}/${media.total}）`
  // Calls of one turn are carried out one after another: those behind the first only wait for it.
  const step = steps[steps.findLastIndex(({ state }) => state !== 'running') + 1]
  return note || step?.summary || step?.title || '正在思考'
}

/**
 * The reply while it is written: of the agent loop, or of a run of the cloud service. What such a run had said by
 * `askedAt` stands in a message above.
 */
export function streamedReply(
  run: RunProjection,
  askedAt: number,
): { readonly text: string; readonly isGrowing: boolean } | null {
  const { mainPublicReply } = run
  if (mainPublicReply) return { text: mainPublicReply.text, isGrowing: mainPublicReply.current && !hasEnded(run) }
  const item = run.items.findLast(({ source, startedAt }) => source === 'provider-answer' && startedAt >= askedAt)
  return item?.content ? { text: item.content, isGrowing: item.state === 'started' && !hasEnded(run) } : null
}

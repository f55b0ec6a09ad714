import { unique } from '#shared/kit/values.ts'
import { createDeltaCommand } from './commands.ts'
import { equalValues } from './freeze.ts'
import type { HistoryEntry } from './history.ts'
import { recordsOf, SCENE_COLLECTIONS, type SceneRecord } from './snapshot.ts'
import type { SceneDelta, SceneSnapshot, TransactionReceipt } from './types.ts'

export interface StepScenes {
  /** Before the first edit of the step. */
  readonly before: SceneSnapshot
  readonly after: SceneSnapshot
}

function deltaBetween({ before, after }: StepScenes, ids: readonly string[]): SceneDelta {
  const delta: Record<string, unknown> = {}
  for (const collection of SCENE_COLLECTIONS) {
    const [from, to] = [recordsOf(before, collection), recordsOf(after, collection)]
    const changed = ids.filter((id) => !equalValues(from.get(id), to.get(id)))
    const upserts = changed.flatMap((id): [string, SceneRecord][] => (to.has(id) ? [[id, to.get(id)!]] : []))
    if (upserts.length > 0) delta[collection.upserts] = new Map(upserts)
    if (upserts.length < changed.length) delta[collection.removals] = changed.filter((id) => !to.has(id))
  }
  return delta
}

/**
 * The receipt of one edit that does what the begun step and the next edit did together, so that an hour of typing costs
 * the history one text and not thousands. It has no inverse when they took each other back.
 */
export function joinEdits(begun: HistoryEntry, next: TransactionReceipt, scenes: StepScenes): TransactionReceipt {
  const changedIds = unique([...begun.changedIds, ...next.changedIds])
  const delta = deltaBetween(scenes, changedIds)
  const geometryChanged = [...begun.forwardCommands, ...next.commands].some((command) => command.geometryChanged)
  const command = createDeltaCommand({
    id: `${next.transactionId}:joined`,
    family: geometryChanged ? 'scene' : 'content',
    persistence: 'persistent-user',
    changedIds,
    geometryChanged,
    contentChanged: true,
    delta,
  })
  const inverseCommands = Object.keys(delta).length > 0 ? [command.invert!(scenes.before, scenes.after)] : []
  return Object.freeze({ ...next, baseRevision: begun.baseRevision, changedIds, commands: [command], inverseCommands })
}

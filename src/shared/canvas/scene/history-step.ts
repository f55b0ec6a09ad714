import { orNull } from '#shared/kit/records.ts'
import { unique, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { equalFrames } from '../layout/frames.ts'
import { measureMemberBounds, visibleNodeFrame } from '../layout/node-frames.ts'
import { applyDelta } from './commands.ts'
import { equalValues, isPlainRecord } from './freeze.ts'
import type { HistoryDirection, HistoryEntry } from './history.ts'
import { existingSelectionIds, retargetSelection } from './selection.ts'
import { recordsOf, SCENE_COLLECTIONS, withRecords, type SceneCollection, type SceneRecord } from './snapshot.ts'
import type { RuntimeEdge, RuntimeGroup, RuntimeNode, SceneSnapshot } from './types.ts'

// Commands put whole records back, but a node may have received a paid result since the edit, and results are not in
// the history. So a step changes only the members that the recorded edit changed, over the live record.

/** The members of a record whose own fields are told apart; any other member is restored as a whole. */
const MERGED_BY_FIELD = ['frame', 'content']

function mergeFields(live: UnknownRecord, from: UnknownRecord, to: UnknownRecord, nested: readonly string[]) {
  const merged: Record<string, unknown> = { ...live }
  for (const key of unique([...Object.keys(from), ...Object.keys(to)])) {
    const [liveValue, fromValue, toValue] = [live[key], from[key], to[key]]
    if (equalValues(fromValue, toValue)) continue
    const byField =
      nested.includes(key) && isPlainRecord(liveValue) && isPlainRecord(fromValue) && isPlainRecord(toValue)
    merged[key] = byField ? mergeFields(liveValue, fromValue, toValue, []) : toValue
  }
  return withoutAbsent(merged)
}

/** These describe one run and its result together: an older edit (choosing a version) must not touch a newer run. */
const RESULT_FIELD = /^(generated|generationResult|pendingGenerated|artifact|run|route|visualSummary)/
/** One of these differs once a run has begun or ended. */
const RUN_MARKS = ['generatedAt', 'runExecutionKey', 'runStatus']

const isNode = (record: SceneRecord | undefined): record is RuntimeNode => !!record && 'content' in record

function withoutResult(node: RuntimeNode): RuntimeNode {
  return {
    ...node,
    content: Object.fromEntries(Object.entries(node.content).filter(([key]) => !RESULT_FIELD.test(key))),
  }
}

function mergeRecord(live: SceneRecord, from: SceneRecord, to: SceneRecord): SceneRecord {
  if (live === from) return to
  const hasNewerRun =
    isNode(live) && isNode(from) && isNode(to) && RUN_MARKS.some((mark) => live.content[mark] !== from.content[mark])
  const [before, after] = hasNewerRun ? [withoutResult(from), withoutResult(to)] : [from, to]
  return mergeFields({ ...live }, { ...before }, { ...after }, MERGED_BY_FIELD) as unknown as SceneRecord
}

/** The fields of one kind mean nothing to another, so a change of kind counts as a removal and a creation. */
const changesKind = (from: SceneRecord, to: SceneRecord) =>
  isNode(from) && isNode(to) && from.definitionId !== to.definitionId

const hasBothEnds = ({ nodesById, groupsById }: SceneSnapshot, { fromNodeId, toNodeId }: RuntimeEdge) =>
  nodesById.has(toNodeId) && (nodesById.has(fromNodeId) || groupsById.has(fromNodeId))

/** `from` and `to` are the two sides of the edit as it was recorded, in the step's direction. */
type StepScenes = Readonly<Record<'live' | 'applied' | 'from' | 'to', SceneSnapshot>>

/** What the store keeps beside one history entry. */
export interface RecordedEdit {
  /** Corrects `applied`, the scene that the entry's commands made of `live`. */
  readonly merge: (direction: HistoryDirection, live: SceneSnapshot, applied: SceneSnapshot) => SceneSnapshot
}

/** `done` is the scene right after the entry's transaction. */
export function recordEdit(entry: HistoryEntry, done: SceneSnapshot): RecordedEdit {
  /** The live records that a step removed, for the step that brings them back. */
  const removedRecords = new Map<string, SceneRecord>()
  let partedLinks: readonly RuntimeEdge[] = []
  let undone: SceneSnapshot | null = null

  // The scene before the transaction will not do: after a drag it already shows the last preview.
  const revert = () =>
    entry.inverseCommands.reduce(
      (scene, command, commandIndex) =>
        command.apply(scene, { commandIndex, source: entry.source, transactionId: entry.transactionId }),
      done,
    )

  function mergeCollection(collection: SceneCollection, scenes: StepScenes) {
    const live = recordsOf(scenes.live, collection)
    const applied = recordsOf(scenes.applied, collection)
    const upserts = new Map<string, SceneRecord>()
    const removals: string[] = []
    for (const id of applied.changedKeys(live)) {
      const key = `${collection.kind}:${id}`
      const [liveRecord, fromRecord, toRecord] = [scenes.live, scenes.from, scenes.to].map((scene) =>
        recordsOf(scene, collection).get(id),
      )
      if (!liveRecord && fromRecord) removals.push(id)
      else if (liveRecord && fromRecord && toRecord && !changesKind(fromRecord, toRecord)) {
        upserts.set(id, mergeRecord(liveRecord, fromRecord, toRecord))
      } else {
        const kept = removedRecords.get(key)
        if (kept && applied.has(id)) upserts.set(id, kept)
        if (liveRecord) removedRecords.set(key, liveRecord)
      }
    }
    return applied.with(upserts, removals)
  }

  /** A link that came with a result (a video's frames) is in no entry: it goes with its node and comes back with it. */
  function followEnds(live: SceneSnapshot, scene: SceneSnapshot): SceneSnapshot {
    const lostNode = scene.nodesById.changedKeys(live.nodesById).some((id) => !scene.nodesById.has(id))
    const rejoined = partedLinks.filter((link) => hasBothEnds(scene, link))
    partedLinks = lostNode ? [...scene.edgesById.values()].filter((link) => !hasBothEnds(scene, link)) : []
    return applyDelta(scene, {
      edgeUpserts: new Map(rejoined.map((link) => [link.id, link])),
      edgeRemovals: partedLinks.map(({ id }) => id),
    })
  }

  /** A member may have another shape since the edit: a result gives its node its own. */
  function frameGroups({ live, from }: StepScenes, scene: SceneSnapshot): SceneSnapshot {
    const hasKeptShape = (id: string) => {
      const [now, then] = [live.nodesById.get(id), from.nodesById.get(id)]
      return now === then || (now && then && equalFrames(visibleNodeFrame(now), visibleNodeFrame(then)))
    }
    const groupUpserts = new Map<string, RuntimeGroup>()
    for (const id of scene.groupsById.changedKeys(live.groupsById)) {
      const group = scene.groupsById.get(id)
      if (!group || group.memberIds.every(hasKeptShape)) continue
      const frame = measureMemberBounds(scene, group.memberIds)
      if (frame) groupUpserts.set(id, { ...group, frame })
    }
    return applyDelta(scene, { groupUpserts })
  }

  function merge(direction: HistoryDirection, live: SceneSnapshot, applied: SceneSnapshot): SceneSnapshot {
    undone ??= orNull(revert) ?? applied
    const scenes =
      direction === 'undo' ? { live, applied, from: done, to: undone } : { live, applied, from: undone, to: done }
    const restored = SCENE_COLLECTIONS.reduce(
      (scene, collection) => withRecords(scene, collection, mergeCollection(collection, scenes)),
      applied,
    )
    const merged = frameGroups(scenes, followEnds(live, restored))
    // A restored selection carries an old revision, and a kept one may name what the step removed.
    const { selection } = applied
    const ids = existingSelectionIds(selection, merged)
    return { ...merged, selection: retargetSelection(live.selection, ids, selection.primaryTarget) }
  }

  return { merge }
}

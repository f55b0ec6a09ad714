/*
 * Routes every intent to a plan, sends the plan to the scene store as a transaction, and lets a
 * committed result flow on to the spatial index, the draft and the frame scheduler, in that order.
 * Selection, delete and history intents are one step each. Gestures run from begin through updates
 * to commit or cancel, and share one `active` record that must match both the id and the type of
 * later intents. Updates are sent to the store as previews, so a cancel has to restore the scene
 * before it closes the gesture. Unfit intents come back as rejections, while misuse such as a
 * missing gesture id throws.
 */
import { createDeltaCommand } from '#shared/canvas/scene/commands.ts'
import type { CommittedResult, DispatchResult, SceneStore, SceneTransaction } from '#shared/canvas/scene/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { DirtyKind, MarkDirty } from '../frame/frame-scheduler.ts'
import { syncSceneEntries, type SpatialEntryResolver } from '../frame/scene-entries.ts'
import type { SpatialIndex } from '../frame/spatial-index.ts'
import {
  planCommit,
  planPreview,
  planRestore,
  poseAfter,
  recordGesture,
  type ActiveGesture,
  type CommandPlan,
} from './gesture-commands.ts'
import {
  GESTURE_TYPES,
  type DispatchIntent,
  type GestureIntent,
  type Intent,
  type IntentRejection,
  type IntentResult,
  type SelectionIntent,
} from './intents.ts'
import { planSelection, planSelectionDelete, type PrepareSelectionDelete } from './selection-commands.ts'
import type { DraftSync, ViewportDraftSyncOwner } from './viewport-draft-sync.ts'

export interface InteractionControllerNeeds {
  readonly sceneStore: SceneStore
  readonly spatialIndex: Pick<SpatialIndex, 'get' | 'upsert' | 'remove' | 'query'>
  /** The scene session's: the store refuses an id that it has applied before, also from an earlier mount. */
  readonly nextTransactionId: (label: string) => string
  readonly markDirty?: MarkDirty
  readonly viewportDraftSyncOwner?: ViewportDraftSyncOwner
  /** Used only without an owner. */
  readonly onDraftSync?: DraftSync
  readonly resolveSpatialEntry?: SpatialEntryResolver
  readonly prepareSelectionDeleteNodeUpserts?: PrepareSelectionDelete
}

/** Turns intents into scene transactions, and keeps index, draft and frames in step with each committed one. */
export interface InteractionController {
  readonly dispatchIntent: DispatchIntent
  readonly dispose: () => void
}

/**
 * Keyed by the part of the intent type before the first dot: `drag.node` gives `drag` and
 * `connection` types give `edge`. A family without an entry, such as `history`, falls back to
 * `surface`.
 */
const DIRTY_KIND_BY_FAMILY: Readonly<Record<string, DirtyKind>> = {
  viewport: 'viewport',
  drag: 'drag',
  connection: 'edge',
  selection: 'selection',
}

const dirtyKindOf = ({ type }: Intent) => DIRTY_KIND_BY_FAMILY[type.split('.')[0] ?? ''] ?? 'surface'
const isGestureIntent = (intent: Intent): intent is GestureIntent => isOneOf(intent.type, GESTURE_TYPES)
/**
 * Delete is kept out because it needs a persistent plan that removes nodes, whereas the others
 * merely replace the selection.
 */
const isSelectionIntent = (intent: Intent): intent is SelectionIntent =>
  intent.type.startsWith('selection.') && intent.type !== 'selection.delete'

function reject(
  reason: IntentRejection['reason'],
  facts?: Pick<IntentRejection, 'gestureId' | 'type'>,
): IntentRejection {
  return Object.freeze({ status: 'rejected', reason, ...facts })
}

export function createInteractionController(needs: InteractionControllerNeeds): InteractionController {
  const { sceneStore, spatialIndex, viewportDraftSyncOwner: draftOwner } = needs
  if (!sceneStore || !spatialIndex) throw codedError('INTERACTION_CONTROLLER_PORTS_REQUIRED')
  // Held as a bare function, so the store's `getSnapshot` has to work without its receiver. It is
  // called afresh at each use, since a dispatch replaces the snapshot.
  const scene = sceneStore.getSnapshot
  let active: ActiveGesture | null = null
  let disposed = false

  // The step keeps the labels of one intent's transactions apart: an undo without its own id asks
  // for `history.undo:undo`, a cancelled drag for a label ending in `:cancel-preview`.
  const transactionIdOf = (intent: Intent, step: string) =>
    needs.nextTransactionId(`${intent.transactionId ?? intent.type}:${step}`)

  // Plan and base revision are both read within one synchronous call, so they speak of the same
  // scene. An await between planning and this call would break that.
  function transactionOf(intent: Intent, step: string, plan: CommandPlan): SceneTransaction {
    const transactionId = transactionIdOf(intent, step)
    const commands = [createDeltaCommand({ ...plan, id: `${transactionId}:command` })]
    return { transactionId, baseRevision: scene().sceneRevision, source: 'user', commands }
  }

  // With an owner, viewport changes wait for quiet input and all other kinds are written at once.
  // Without one, the plain callback gets both without delay.
  function syncDraft(kind: DirtyKind, { receipt, snapshot }: CommittedResult): void {
    if (!draftOwner) needs.onDraftSync?.(receipt, snapshot)
    else if (kind === 'viewport') draftOwner.deferViewportSync(receipt, snapshot)
    else draftOwner.syncPersistentNow(receipt, snapshot)
  }

  // Shared by single steps, previews, commits, undo and redo, so none of them can skip a follower.
  // A result that did not commit passes through untouched, because there is nothing to catch up
  // with. Frames are marked last, when index and draft have already been handled.
  function follow(intent: Intent, result: DispatchResult): DispatchResult {
    if (result.status !== 'committed') return result
    const { changedIds, geometryChanged, draftSyncRequired } = result.receipt
    const kind = dirtyKindOf(intent)
    // The store's listeners may have edited on since this result, so the index follows the newest scene.
    if (geometryChanged) syncSceneEntries(spatialIndex, scene(), changedIds, needs.resolveSpatialEntry)
    if (draftSyncRequired) syncDraft(kind, result)
    needs.markDirty?.(kind, changedIds)
    return result
  }

  function send(intent: Intent, step: string, plan: CommandPlan): DispatchResult {
    return follow(intent, sceneStore.dispatchTransaction(transactionOf(intent, step, plan)))
  }

  // Records the starting scene before the store opens the gesture, because later previews change
  // that scene. Neither `active` nor the draft owner's count is touched unless the store answers
  // `started`, so a refused begin needs no undoing.
  function begin(intent: GestureIntent): IntentResult {
    if (!intent.gestureId) throw codedError('INTERACTION_GESTURE_ID_REQUIRED')
    const gesture = recordGesture(intent, scene())
    const result = sceneStore.beginGesture({ gestureId: gesture.gestureId, changedIds: gesture.changedIds })
    if (result.status === 'started') {
      draftOwner?.beginGesture()
      active = gesture
    }
    return result
  }

  function update(gesture: ActiveGesture, intent: GestureIntent): IntentResult {
    // The pose is stored before the preview is planned, as the plan is given the gesture record
    // and not the pose itself.
    gesture.final = poseAfter(gesture, intent, scene())
    const result = send(intent, 'preview', planPreview(gesture, intent, scene()))
    // Sticky: once a preview has reached the scene, a later refused one must not make cancel skip
    // the restore.
    gesture.previewApplied ||= result.status === 'committed'
    return result
  }

  // An incomplete plan or a refusal by the store leaves the gesture active, so the caller can
  // still update, retry or cancel it.
  function commit(gesture: ActiveGesture, intent: GestureIntent): IntentResult {
    const { gestureId } = gesture
    const plan = planCommit(gesture, intent, scene())
    if (!plan) return reject('connection-incomplete', { gestureId })
    const result = sceneStore.commitGesture({ gestureId, transaction: transactionOf(intent, 'commit', plan) })
    if (result.status !== 'committed') return result
    // The store has closed the gesture by now, so it must be forgotten here even when a follower
    // throws. Otherwise `active` would point to a gesture that the store no longer has.
    try {
      return follow(intent, result)
    } finally {
      forget(gesture)
    }
  }

  function cancel(gesture: ActiveGesture, intent: GestureIntent): IntentResult {
    // The restore has to go out before `cancelGesture`, while the store still holds the gesture
    // open. Without a committed preview the scene has not moved and no transaction is needed.
    if (gesture.previewApplied) send(intent, 'cancel-preview', planRestore(gesture, scene()))
    const result = sceneStore.cancelGesture(gesture.gestureId)
    forget(gesture)
    return result
  }

  /** A listener that heard of the gesture's end may have begun the next one already. */
  function forget(gesture: ActiveGesture): void {
    if (active === gesture) active = null
    // Runs even when `active` is already the next gesture: the owner counts gestures, so with two
    // begun this takes the count from 2 to 1 and the newer one still holds back the viewport
    // write.
    draftOwner?.endGesture()
  }

  function dispatchGesture(intent: GestureIntent): IntentResult {
    const { type, phase, gestureId } = intent
    if (phase === 'begin') return begin(intent)
    if (!isOneOf(phase, ['update', 'commit', 'cancel'])) return reject('phase-required', { type })
    // The type must match as well as the id, so a `drag.group` update cannot steer a `drag.node`
    // gesture that happens to carry the same id. A late update after commit or cancel ends here
    // too.
    if (active?.gestureId !== gestureId || active.type !== type) return reject('gesture-not-active', { gestureId })
    return { update, commit, cancel }[phase](active, intent)
  }

  function deleteSelection(intent: Intent): IntentResult {
    const plan = planSelectionDelete(scene(), needs.prepareSelectionDeleteNodeUpserts)
    return plan ? send(intent, 'delete', plan) : reject('delete-preparation-failed')
  }

  function stepHistory(intent: Intent, step: 'undo' | 'redo'): IntentResult {
    // Undo and redo go through `follow` like any edit, since they can move nodes and thus leave
    // the index and the draft behind.
    return follow(intent, sceneStore[step]({ transactionId: transactionIdOf(intent, step) }))
  }

  function dispatchIntent(intent: Intent): IntentResult {
    if (disposed) throw codedError('INTERACTION_CONTROLLER_DISPOSED')
    if (typeof intent?.type !== 'string') throw codedError('INTERACTION_INTENT_REQUIRED')
    if (isGestureIntent(intent)) return dispatchGesture(intent)
    if (isSelectionIntent(intent)) return send(intent, 'selection', planSelection(intent, scene(), spatialIndex))
    if (intent.type === 'selection.delete') return deleteSelection(intent)
    if (intent.type === 'history.undo') return stepHistory(intent, 'undo')
    if (intent.type === 'history.redo') return stepHistory(intent, 'redo')
    return reject('unsupported-intent', { type: intent.type })
  }

  function dispose(): void {
    // The cancel goes through `dispatchIntent`, which throws once `disposed` is set, so the flag
    // has to come after it. A second call finds no active gesture and does nothing more.
    if (active) dispatchIntent({ type: active.type, gestureId: active.gestureId, phase: 'cancel' })
    disposed = true
  }

  return Object.freeze({ dispatchIntent, dispose })
}

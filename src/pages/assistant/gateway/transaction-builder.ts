/*
 * Turns an authorised pair of drafts into a transaction for the scene store. The request is
 * checked first, then both drafts become scenes, moved groups are refitted, and the difference is
 * compared with the live scene before a command is made of it. Refusals are returned as values,
 * and the store is just read here: running the transaction is up to the caller.
 */
import { orNull } from '#shared/kit/records.ts'
import { unique } from '#shared/kit/values.ts'
import { RECEIPT_ACTION_TYPES } from '#shared/canvas/assistant/readers.ts'
import { refitMovedNodeGroups } from '#shared/canvas/layout/groups.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import type { SceneStore, SceneTransaction } from '#shared/canvas/scene/types.ts'
import {
  createProductBridgeCommand,
  diffScenes,
  isEmptyPatch,
  scenePartsMatch,
  type ScenePatch,
} from './scene-patch.ts'
import type { AuthorizedTransitionRequest } from './types.ts'

export type BuildRefusal =
  | 'preflight-not-passed'
  | 'not-authorized'
  | 'missing-execution-key'
  | 'missing-proposal-id'
  | 'missing-transaction-id'
  | 'confirmation-required'
  | 'missing-action-types'
  | 'action-types-mismatch'
  | 'required-action-missing'
  | 'invalid-draft'
  | 'no-runtime-change'
  | 'before-scene-mismatch'

export type BuiltTransaction =
  | { readonly status: 'rejected'; readonly reason: BuildRefusal }
  | { readonly status: 'ready'; readonly transaction: SceneTransaction; readonly changeSet: ScenePatch }

const KNOWN_TYPES: readonly string[] = RECEIPT_ACTION_TYPES
const areKnown = (types: readonly string[]) => types.every((type) => KNOWN_TYPES.includes(type))
/**
 * Order and repeats do not matter: [a, b, a] and [b, a] are the same set.
 */
const sameSet = (a: readonly string[], b: readonly string[]) =>
  unique([...a, ...b]).every((type) => a.includes(type) && b.includes(type))

/**
 * The first failed check decides the reason, so a request with several faults reports the earliest
 * one.
 */
function checkRequest(request: AuthorizedTransitionRequest): BuildRefusal | undefined {
  const { actionTypes, expectedActionTypes, requiredActionTypes = [] } = request
  if (request.preflightStatus !== 'passed') return 'preflight-not-passed'
  if (request.authorizationStatus !== 'authorized') return 'not-authorized'
  if (!request.executionKey.trim()) return 'missing-execution-key'
  if (!request.proposalId.trim()) return 'missing-proposal-id'
  if (!request.transactionId.trim()) return 'missing-transaction-id'
  if (request.requiresConfirmation && !request.confirmationGranted) return 'confirmation-required'
  if (actionTypes.length === 0 || expectedActionTypes.length === 0) return 'missing-action-types'
  // An unknown type in one of the three lists gives the same reason as an empty list.
  if (![actionTypes, expectedActionTypes, requiredActionTypes].every(areKnown)) return 'missing-action-types'
  if (!sameSet(actionTypes, expectedActionTypes)) return 'action-types-mismatch'
  // Without required types this passes, as the default is an empty list.
  return requiredActionTypes.every((type) => actionTypes.includes(type)) ? undefined : 'required-action-missing'
}

/** Makes one undoable transaction of an authorised pair of drafts, or says why it cannot. */
export function buildTransaction(
  request: AuthorizedTransitionRequest,
  store: Pick<SceneStore, 'getSnapshot'>,
): BuiltTransaction {
  const refuse = (reason: BuildRefusal) => Object.freeze({ status: 'rejected' as const, reason })
  const fault = checkRequest(request)
  if (fault) return refuse(fault)

  const { restoreInsertedOrder = false, transactionId } = request
  const scenes = orNull(() => ({
    source: sceneFromDraft(request.beforeDraft),
    planned: sceneFromDraft(request.afterDraft),
  }))
  // Drafts that could not be converted and groups that could not be refitted both end as
  // invalid-draft.
  const target = scenes && refitMovedNodeGroups(scenes.source, scenes.planned, restoreInsertedOrder)
  if (!target) return refuse('invalid-draft')
  const { source } = scenes
  // Compared after the refit, so group changes that follow from moved nodes belong to the patch
  // and are undone with it.
  const patch = diffScenes(source, target)
  if (isEmptyPatch(patch)) return refuse('no-runtime-change')

  const live = store.getSnapshot()
  // Just the patched parts have to match; an edit the user made to another node does not block the
  // transaction.
  if (!scenePartsMatch(live, source, patch)) return refuse('before-scene-mismatch')
  const { edgeIds, groupIds, nodeIds } = live.selection
  // Lost means selected now, part of the patch and absent from the target. A selected node that is
  // merely changed does not count.
  const isLost = (ids: ReadonlySet<string>, selected: ReadonlySet<string>, records: { has: (id: string) => boolean }) =>
    [...selected].some((id) => ids.has(id) && !records.has(id))
  const selectionChanged =
    isLost(patch.nodeIds, nodeIds, target.nodesById) ||
    isLost(patch.edgeIds, edgeIds, target.edgesById) ||
    isLost(patch.groupIds, groupIds, target.groupsById)
  // Replaces the false that diffScenes sets, as the live selection was not known there.
  const changeSet = Object.freeze({ ...patch, selectionChanged })
  const command = createProductBridgeCommand({
    commandId: `${transactionId}:apply-authorized-result`,
    inverseCommandId: `${transactionId}:restore-before-result`,
    patch: changeSet,
    source,
    target,
    restoreInsertedOrder,
  })
  // The revision comes from the same snapshot that was compared above, so the check and the
  // transaction refer to one state.
  const transaction: SceneTransaction = Object.freeze({
    transactionId: transactionId.trim(),
    baseRevision: live.sceneRevision,
    source: 'assistant',
    commands: [command],
    executionKey: request.executionKey.trim(),
  })
  return Object.freeze({ status: 'ready', transaction, changeSet })
}

/*
 * Carries out intents that were planned elsewhere, one runner for changes to what is on the canvas
 * and one for a new table, and answers a refusal with a reason. Both read the intent first, then
 * call `prepareDraft`, and only then capture the canvas and compare it with the binding in the
 * intent. The mutation runner plans the operation again from the live capture and commits only
 * when that agrees with the intent. The table runner takes its data from the intent and checks
 * that building the node has not altered it.
 */
import { copyBoundedPlainData } from '#shared/assistant/formats/bounded-copy.ts'
import { buildPrivateGraphPlan, type GraphBinding } from '#shared/assistant/planners/graph-change-plan.ts'
import { planPrivateNodeUpdate, RUNTIME_FRAMES } from '#shared/assistant/planners/node-update-plan.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { DIGEST_PORTS } from '#shared/assistant/plans/plan-checks.ts'
import {
  readProviderMutationIntent,
  UPDATE_TOOL,
  type ProviderMutationIntent,
} from '#shared/assistant/provider/mutation-intent.ts'
import { readProviderTableCreateIntent } from '#shared/assistant/provider/table-intent.ts'
import type { PrivateGraphOperation } from '#shared/canvas/connections/operations/operation.ts'
import { createTableNode } from '#shared/canvas/nodes/default-nodes.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import { exactRecord, literal, orNull, refuseBare } from '#shared/kit/records.ts'
import { buildCanvasBinding } from '../capture/canvas-binding.ts'
import type { CanvasCapture } from '../capture/canvas-capture.ts'
import { matchCreationContext } from '../capture/creation-context.ts'
import type { AssistantCanvasHost, TransitionResult } from '../types.ts'
import { commitChange, refuseChange } from './commit-change.ts'
import { commitAuthorizedPlanDraft, isPlannedChange } from './commit-plan.ts'
import { placeCreatedNode } from './created-node.ts'
import { plannerSourceOf } from './main-mutation.ts'

const fail = refuseBare('PROVIDER_INTENT_INVALID')
const { fact, hash } = createAssistantCanvasMutationUndoV1(DIGEST_PORTS)

/** Only an intent whose authorization was used up for this very run. */
function readAuthorized<Intent>(value: unknown, read: (intent: unknown) => Intent): Intent | null {
  return orNull(() => {
    // Exactly these two keys are accepted, and an authorization such as "granted" fails in the
    // next step before the intent is even read. A refusal comes out of `orNull` as null, so the
    // runners need one check for every kind of malformed input.
    const { authorization, intent } = exactRecord(copyBoundedPlainData(value, fail), ['intent', 'authorization'], fail)
    literal(authorization, 'consumed', fail)
    return read(intent)
  })
}

function captureShown(host: AssistantCanvasHost, capture: CanvasCapture) {
  const captured = capture(host, host.getAssistantCanvasScope?.()?.workflowScopeKey ?? '')
  // A missing capture is passed on as it is, so callers have to read the result with `?.`.
  return captured && { captured, binding: buildCanvasBinding(captured) }
}

/**
 * Pairs the targets with what they name in the live draft, all or nothing. A target that cannot be
 * read, or whose digest has changed, drops out, and the shorter list gives null: with two targets
 * and one changed, 1 is not 2.
 */
function bindTargets(draft: CanvasDraft, { targets }: ProviderMutationIntent): readonly GraphBinding[] | null {
  const bindings = targets.flatMap(({ beforeDigest, id, kind, queryDigest, queryRef }): GraphBinding[] => {
    const expected = orNull(() => fact(draft, kind, id))
    return expected && hash(kind, expected) === beforeDigest ? [{ kind, id, expected, queryRef, queryDigest }] : []
  })
  return bindings.length === targets.length ? bindings : null
}

/** Carries out a change that a cloud run has planned, once it comes to the same here. */
export function runPreparedAssistantMutationPlanV2(
  host: AssistantCanvasHost,
  capture: CanvasCapture,
  value: unknown,
): TransitionResult {
  const intent = readAuthorized(value, readProviderMutationIntent)
  if (!intent) return refuseChange('invalid-mutation-transaction', 'assistant-mutation-binding-invalid')
  const refuse = (reason: string) => refuseChange(intent.canvasTransactionId, `assistant-mutation-${reason}`)
  // Tested before `prepareDraft`, so a host that cannot commit is refused without being asked to
  // do anything.
  if (!host.commitAuthorizedSceneDraft || !host.getAssistantContextSource) return refuse('unavailable')

  // Has to run before the capture, so that whatever it brings into the draft is part of what is
  // compared and planned on.
  host.prepareDraft?.()
  const shown = captureShown(host, capture)
  // A missing capture makes this false as well, which is what the `shown!` below relies on.
  const isCurrent =
    shown?.binding.interactionKind === 'idle' && matchCreationContext(shown.binding.creationContext, intent.binding)
  if (!isCurrent) return refuse('context-stale')
  const { captured } = shown!
  const bindings = bindTargets(captured.draft, intent)
  if (!bindings) return refuse('before-facts-changed')

  const { operation, toolName } = intent
  const source = plannerSourceOf(captured)
  const configurationBundle = captured.mediaBundle
  const [target, ...others] = bindings
  // An update takes exactly one target, and it must be a node. The `target!` assertions and the
  // cast to a node below depend on this line; the graph planner takes the whole list of bindings
  // instead.
  if (toolName === UPDATE_TOOL && (target?.kind !== 'node' || others.length > 0)) return refuse('target-invalid')
  // The intent supplies the operation and the capture supplies the canvas, so the result is worked
  // out afresh and not copied from the changes the intent declares.
  const plan =
    toolName === UPDATE_TOOL
      ? planPrivateNodeUpdate({
          updates: [
            {
              nodeId: target!.id,
              expectedNode: target!.expected as CanvasDraftNode,
              queryNodeRef: target!.queryRef,
              queryNodeDigest: target!.queryDigest,
              operation,
            },
          ],
          source,
          configurationBundle,
          // As the main process has planned it.
          textTableFramePolicy: RUNTIME_FRAMES,
        })
      : buildPrivateGraphPlan({
          source,
          bindings,
          operation: operation as unknown as PrivateGraphOperation,
          configurationBundle,
        })
  if (plan.status === 'rejected') return refuse(plan.reason)
  // The comparison comes before the commit, so a differing plan writes nothing. An intent that
  // declares "old!" but whose operation appends "?" ends here as "plan-changed".
  return isPlannedChange(plan, intent) ? commitAuthorizedPlanDraft(host, plan, intent) : refuse('plan-changed')
}

/** Makes the one table that a cloud run has worked out to the last cell. */
export function runPreparedAssistantTableCreationV2(
  host: AssistantCanvasHost,
  capture: CanvasCapture,
  value: unknown,
): TransitionResult {
  const intent = readAuthorized(value, readProviderTableCreateIntent)
  if (!intent) return refuseChange('invalid-table-transaction', 'assistant-table-create-binding-invalid')
  const refuse = (reason: string) => refuseChange(intent.canvasTransactionId, `assistant-table-create-${reason}`)
  // Handed on as a plain function, so an implementation cannot count on `this` being the host.
  const commit = host.commitAuthorizedSceneDraft
  if (!commit) return refuse('unavailable')

  // One draft serves the id check, the placing of the node and both sides of the commit.
  // `getDraft` is asked only when `prepareDraft` is absent or returns nothing.
  const beforeDraft = host.prepareDraft?.() ?? host.getDraft()
  const { nodeIdentity, tableData } = intent
  const shown = captureShown(host, capture)
  // The node id comes from the intent, so running it twice would put two nodes with one id on the
  // canvas; the last condition prevents that.
  const isCurrent =
    shown?.binding.interactionKind === 'idle' &&
    matchCreationContext(shown.binding.creationContext, intent.binding) &&
    !beforeDraft.nodes.some(({ id }) => id === nodeIdentity)
  if (!isCurrent) return refuse('context-stale')

  const node = placeCreatedNode(beforeDraft, createTableNode(nodeIdentity, { x: 0, y: 0 }, tableData), host, undefined)
  // Creating and placing the node could fill in or change fields, so the outcome is compared with
  // the intent before anything is committed.
  if (!equalValues(node.data, tableData)) return refuse('data-drift')
  const { actionId, canvasTransactionId, executionKey } = intent
  // The new node goes last and the other records are carried over as they are. Confirmation is
  // stated as granted because this point is reached only with an authorization that read as
  // "consumed".
  return commitChange(commit, {
    actionId,
    canvasTransactionId,
    executionKey,
    actionTypes: ['v2_create_node'],
    beforeDraft,
    afterDraft: { ...beforeDraft, nodes: [...beforeDraft.nodes, node] },
    targets: [nodeIdentity],
    createdTargets: [nodeIdentity],
    summary: '已创建表格模式文本节点草稿。',
    confirmationGranted: true,
    requiresConfirmation: true,
  })
}

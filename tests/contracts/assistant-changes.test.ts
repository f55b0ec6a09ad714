import fc from 'fast-check'
import { expect, test } from 'vitest'
import { commitAuthorizedPlanDraft, type RebuiltPlan } from '#pages/assistant/gateway/changes/commit-plan.ts'
import { testCanvasHost } from '#pages/assistant/gateway/testing.ts'
import { mutationFacade } from '#shared/assistant/facades/mutation.ts'
import type { SavedGraphPlan, SavedNodeUpdatePlan } from '#shared/assistant/facades/types.ts'
import { buildPrivateGraphPlan } from '#shared/assistant/planners/graph-change-plan.ts'
import { planPrivateNodeUpdate, RUNTIME_FRAMES } from '#shared/assistant/planners/node-update-plan.ts'
import { createAssistantCanvasMutationProofV2 } from '#shared/assistant/plans/mutation-proof.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { draftAsCommitted } from '#shared/assistant/plans/object-changes.ts'
import { HEX, PORTS } from '#shared/assistant/plans/testing.ts'
import { type MutationIntent, PROJECT_UNDO_POLICY } from '#shared/assistant/plans/types.ts'
import { PRESERVE_UNSELECTED } from '#shared/canvas/connections/operations/operation.ts'
import { V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'
import { testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import { compareCodeUnits, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { captureCanvas, overWire } from './canvas-capture.ts'

const undo = createAssistantCanvasMutationUndoV1(PORTS)
const proof = createAssistantCanvasMutationProofV2(PORTS)
const GRAPH_TYPES = ['layout', 'group', 'connect', 'disconnect', 'delete'] as const

const KINDS = ['text', 'table', 'image', 'video', 'audio', 'text'] as const
const NODE_IDS = KINDS.map((kind, index) => `${kind}-${index}`)

function startingCanvas(): Partial<CanvasDraft> {
  const nodes = KINDS.map((kind, index): CanvasDraftNode => testNode(kind, NODE_IDS[index]!, { x: index * 900 }))
  const edges = [testEdge(NODE_IDS[0]!, NODE_IDS[2]!), testEdge(NODE_IDS[2]!, NODE_IDS[3]!)]
  return { nodes, edges, groups: [testGroup('group', [nodes[1]!, nodes[4]!])] }
}

const nodeId = fc.constantFrom(...NODE_IDS)
const words = fc.string({ minLength: 1, maxLength: 20 })
const onNode = (id: string, model: { readonly [key: string]: fc.Arbitrary<unknown> }) =>
  fc.record({ nodeId: fc.constant(id), operation: fc.record(model) })
const [TEXT, TABLE, IMAGE] = NODE_IDS as [string, string, string]
const anyNodes = (minLength: number) => fc.uniqueArray(nodeId, { minLength, maxLength: 3 })

const operations: fc.Arbitrary<{ readonly nodeId: string; readonly operation: UnknownRecord }> = fc.oneof(
  onNode(TEXT, { type: fc.constant('text-append'), text: words }),
  onNode(TEXT, { type: fc.constant('text-replace'), text: words }),
  onNode(IMAGE, { type: fc.constant('media-update'), prompt: words }),
  onNode(TABLE, { type: fc.constant('switch-mode'), mode: fc.constant('text') }),
  onNode(TABLE, {
    type: fc.constant('table-append-rows'),
    rows: fc.array(fc.record({ 'column-1': words }), { minLength: 1, maxLength: 3 }),
  }),
  onNode(TABLE, { type: fc.constant('table-remove-rows'), rowIds: fc.constant(['row-2']) }),
  onNode('', {
    type: fc.constant('layout'),
    nodeIds: anyNodes(1),
    layout: fc.constantFrom('grid', 'vertical', 'auto'),
  }),
  onNode('', {
    type: fc.constant('layout'),
    nodeIds: anyNodes(1),
    layout: fc.constant('move'),
    direction: fc.constantFrom('left', 'down'),
    distance: fc.integer({ min: 1, max: 240 }),
  }),
  onNode('', {
    type: fc.constant('group'),
    operation: fc.constant('create'),
    nodeIds: anyNodes(2),
    allocatedGroupId: fc.constantFrom('made-1', 'made-2'),
  }),
  onNode('', {
    type: fc.constant('group'),
    operation: fc.constantFrom('add', 'remove'),
    groupId: fc.constant('group'),
    nodeIds: fc.tuple(nodeId),
  }),
  onNode('', {
    type: fc.constant('connect'),
    sourceNodeId: nodeId,
    targetNodeId: nodeId,
    sourcePort: fc.constant(V2_OUTPUT_HANDLE_ID),
    targetPort: fc.constant(V2_INPUT_HANDLE_ID),
  }),
  onNode('', {
    type: fc.constant('delete'),
    nodeIds: fc.tuple(nodeId),
    groupIds: fc.constant([]),
    edgeIds: fc.constant([]),
  }),
)

type Page = ReturnType<typeof testCanvasHost>
const saved = (page: Page) => overWire(page.session.readDraft())

/** The main process plans over the saved file what it read of the page. */
function planFromFile(page: Page, target: string, operation: UnknownRecord) {
  const { descriptor, references, source } = captureCanvas(page)
  const input = {
    draft: saved(page),
    querySource: source,
    descriptor: descriptor as never,
    referenceOwner: references,
    runtimeKey: 'runtime',
    workflowScopeKey: page.scope.workflowScopeKey,
  }
  if (isOneOf(operation.type, GRAPH_TYPES)) {
    const ids = [operation.nodeIds, operation.sourceNodeId, operation.targetNodeId].flat() as string[]
    const targetKeys = ids.filter((id) => input.draft.nodes.some((node) => node.id === id)).map((id) => `node:${id}`)
    const policy = operation.type === 'layout' ? ({ layoutPlacementPolicy: PRESERVE_UNSELECTED } as const) : {}
    return mutationFacade.planCanvasV3AssistantSavedGraphMutationV2({ ...input, targetKeys, operation, ...policy })
  }
  const { nodeDigest = HEX, nodeRef = '' } =
    source.nodes.find(({ privateId }) => privateId === target)?.descriptor ?? {}
  return mutationFacade.planCanvasV3AssistantSavedNodeUpdateV2({ ...input, nodeRef, nodeDigest, operation })
}

/** The page plans the same from what it shows. */
function planFromScene(
  page: Page,
  plan: SavedGraphPlan | SavedNodeUpdatePlan,
  target: string,
  operation: UnknownRecord,
): RebuiltPlan {
  const { draft, projection, runtime } = page.take()!
  const source = { draft, projection, snapshot: runtime, runtimeKey: 'runtime', workflowScopeKey: 'k' }
  const policy = operation.type === 'layout' ? ({ layoutPlacementPolicy: PRESERVE_UNSELECTED } as const) : {}
  const rebuilt =
    'bindings' in plan
      ? buildPrivateGraphPlan({ source, bindings: plan.bindings, operation: operation as never, ...policy })
      : planPrivateNodeUpdate({
          updates: [
            {
              nodeId: target,
              expectedNode: undo.fact(draft, 'node', target) as CanvasDraftNode,
              queryNodeRef: 'ref',
              queryNodeDigest: HEX,
              operation,
            },
          ],
          source,
          textTableFramePolicy: RUNTIME_FRAMES,
        })
  return rebuilt.status === 'ready' ? rebuilt : expect.fail(`the page refuses: ${rebuilt.reason}`)
}

const withoutPlace = (draft: CanvasDraft, ids: readonly string[]) =>
  [...draft.nodes, ...draft.edges, ...draft.groups].filter(({ id }) => ids.includes(id))

test('page and main process plan the same change; it is proven from the file and taken back after a restart', () => {
  const carriedOut = new Set<string>()
  fc.assert(
    fc.property(fc.array(operations, { minLength: 1, maxLength: 4 }), (steps) => {
      let page = testCanvasHost(startingCanvas())
      for (const [index, { nodeId: target, operation }] of steps.entries()) {
        const plan = planFromFile(page, target, operation)
        if (plan.status === 'rejected') continue
        const { actionTypes, afterDraft, beforeDraft, changes, requiresConfirmation } = plan
        const intent: MutationIntent = {
          actionId: `action-${index}`,
          executionKey: `key-${index}`,
          canvasTransactionId: `transaction-${index}`,
          undoTransactionId: `undo-${index}`,
          intentDigest: HEX,
          binding: { sceneRevision: page.scene().sceneRevision },
          actionTypes,
          changes,
          requiresConfirmation,
          undoPolicy: PROJECT_UNDO_POLICY,
          undoSnapshotDigest: undo.snapshotDigest(beforeDraft, draftAsCommitted(beforeDraft, afterDraft), changes),
          safeProjection: { summary: '改好了' },
        }
        const rebuilt = planFromScene(page, plan, target, operation)
        expect(commitAuthorizedPlanDraft(page.host, rebuilt, intent)).toMatchObject({ status: 'committed' })
        const { undoRecovery } = proof.verifyReadback(proof.readDraft(saved(page), intent), intent)
        carriedOut.add(String(operation.type))

        // The user goes on elsewhere, and opens the canvas anew.
        const reopened = testCanvasHost(saved(page))
        reopened.session.insertDraftNode(testNode('text', 'mine', { x: 20_000 }))
        const { canvasTransactionId, executionKey, undoTransactionId } = intent
        const ids = { canvasTransactionId, executionKey, undoTransactionId }
        const workflowScopeKey = reopened.gateway.workflowScopeKey
        const undone = reopened.gateway.undoAuthorizedTransition({ ...ids, workflowScopeKey, recovery: undoRecovery })
        expect(undone).toMatchObject({ status: 'undone' })
        const touched = changes.map(({ id }) => id)
        const after = saved(reopened)
        expect(withoutPlace(after, touched)).toEqual(withoutPlace(beforeDraft, touched))
        expect(after.nodes.some(({ id }) => id === 'mine')).toBe(true)
        page = testCanvasHost(saved(page))
      }
    }),
    { seed: 14, numRuns: 30 },
  )
  expect([...carriedOut].sort(compareCodeUnits)).toEqual([
    'connect',
    'delete',
    'group',
    'layout',
    'media-update',
    'switch-mode',
    'table-append-rows',
    'table-remove-rows',
    'text-append',
    'text-replace',
  ])
})

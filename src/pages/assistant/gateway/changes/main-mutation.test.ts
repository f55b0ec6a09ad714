/*
 * Runs planned changes against a test canvas, playing the main process and the page in turn. The
 * helpers capture the canvas, let the shared planners work out a change, and wrap it in a plan
 * with digests, binding and identity. The page's entry point then has to work out the same change
 * and commit or refuse it. A plan describes the canvas at the moment it is made, so each test
 * depends on whether it plans before or after it alters the page.
 */
import { describe, expect, it } from 'vitest'
import { buildPrivateGraphPlan } from '#shared/assistant/planners/graph-change-plan.ts'
import { planPrivateNodeUpdate, RUNTIME_FRAMES } from '#shared/assistant/planners/node-update-plan.ts'
import { SCHEMA as LAYOUT } from '#shared/assistant/plans/layout-plan.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { createAssistantCanvasMutationProofV2 } from '#shared/assistant/plans/mutation-proof.ts'
import { mutationIdentity } from '#shared/assistant/plans/mutation-plan.ts'
import { diffMutationObjects, draftAsCommitted } from '#shared/assistant/plans/object-changes.ts'
import { description, SCHEMA as SETTINGS } from '#shared/assistant/plans/node-settings-plan.ts'
import { HEX, nodeRef, PORTS, testPlan } from '#shared/assistant/plans/testing.ts'
import type { MutationIntent } from '#shared/assistant/plans/types.ts'
import { PRESERVE_UNSELECTED } from '#shared/canvas/connections/operations/operation.ts'
import { testGroup, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { buildCanvasBinding } from '../capture/canvas-binding.ts'
import { testCanvasHost } from '../testing.ts'
import { runAssistantMainNodeMutation } from './main-mutation.ts'

/**
 * Built on the test ports, while the page builds its own from the real ones. Both must hash alike,
 * or the digests in these plans would match nothing on the page.
 */
const undo = createAssistantCanvasMutationUndoV1(PORTS)
/**
 * A reference of the right shape without a real query: kind "node" and digit "1" give "node-" and
 * forty-eight ones.
 */
const queryRef = (kind: string, digit: string) => `${kind}-${digit.repeat(48)}`

/** A page, and the main process that plans from what it read of it. */
function openCanvas() {
  // The text node stands outside the group, while image and table are its members. Changes of a
  // lone node and of grouped ones can so be tried on the same page.
  const [text, image] = [testNode('text', 'text', { data: { text: '旧' } }), testNode('image', 'image', { x: 900 })]
  const table = testNode('table', 'table', { x: 1800 })
  const page = testCanvasHost({ nodes: [text, image, table], groups: [testGroup('group', [image, table])] })
  const workflowScopeKey = page.scope.workflowScopeKey
  // The round trip through JSON gives a copy that later edits cannot reach, holding only what
  // would survive being saved as JSON.
  const draftOf = () => JSON.parse(JSON.stringify(page.session.readDraft())) as CanvasDraft

  // Takes a new capture at each call, so a plan made after an edit is based on the edited canvas.
  const source = () => {
    const { draft, projection, runtime } = page.take()!
    return { draft, snapshot: runtime, projection, runtimeKey: 'r', workflowScopeKey }
  }
  // The parts that bind a plan to the canvas. Call it before the page changes, since the binding
  // comes from a capture taken here and must belong to the same state as the drafts.
  const planned = ({
    afterDraft,
    beforeDraft,
  }: {
    readonly beforeDraft: CanvasDraft
    readonly afterDraft: CanvasDraft
  }) => {
    // Compares with the planner's own after-draft, as the page does when it checks the plan. The
    // undo digest on the next line uses the committed form instead, because the page makes its
    // undo record from that.
    const changes = diffMutationObjects(beforeDraft, afterDraft)
    const undoSnapshotDigest = undo.snapshotDigest(beforeDraft, draftAsCommitted(beforeDraft, afterDraft), changes)
    return { changes, undoSnapshotDigest, binding: buildCanvasBinding(page.take()!).creationContext }
  }

  interface Update {
    readonly nodeId: string
    readonly schema: string
    readonly toolName: string
    readonly args: UnknownRecord
    readonly operation: object
    readonly summary: string
    /**
     * Spread last into the plan, so these can add to the common fields or replace them.
     */
    readonly fields?: UnknownRecord
  }
  function planUpdate({ args, fields, nodeId, operation, schema, summary, toolName }: Update) {
    // Decides three things that must go together: the frame policy given to the planner, the
    // prefix of the ids, and the way in which the identity is derived.
    const isSettings = schema === SETTINGS
    const expectedNode = page.session.readDraft().nodes.find(({ id }) => id === nodeId)!
    // The reference here differs from the one in the plan. That does no harm, since the page
    // compares action types, changes and confirmation, not the reference.
    const target = { nodeId, expectedNode, queryNodeRef: 'ref', queryNodeDigest: HEX, operation }
    const policy = isSettings ? ({ textTableFramePolicy: RUNTIME_FRAMES } as const) : {}
    const plan = planPrivateNodeUpdate({ updates: [target], source: source(), ...policy })
    // Fails with the planner's own reason, so that a bad setup is not mistaken for a refusal by
    // the page.
    if (plan.status === 'rejected') throw new Error(plan.reason)
    const { actionTypes, requiresConfirmation } = plan
    const prefix = isSettings ? 'main-settings' : 'main-mutation'
    // Settings plans hash the source digest with the node id under a domain of their own; the
    // other updates use the shared mutation identity.
    const identity = (sourceDigest: string) =>
      isSettings
        ? PORTS.digest('assistant-main-node-settings-identity-v1', { sourceDigest, nodeId })
        : mutationIdentity(PORTS, sourceDigest, nodeId)
    const call = { toolName, args: { nodeRef: nodeRef(), ...args }, prefix, workflowScopeKey }
    return testPlan(schema, call, identity, {
      nodeId,
      nodeTitle: nodeId,
      nodeRef: nodeRef(),
      queryNodeRef: queryRef('node', '1'),
      queryNodeDigest: HEX,
      operation,
      actionTypes,
      requiresConfirmation,
      safeProjection: { summary },
      ...planned(plan),
      ...fields,
    })
  }

  const planText = (text: string) =>
    planUpdate({
      nodeId: 'text',
      schema: 'assistant-main-text-replace-plan-v1',
      toolName: 'canvas_replace_text',
      args: { text },
      operation: { type: 'text-replace', text },
      summary: '已替换节点文字并保存。',
    })
  const planPrompt = (prompt: string) =>
    planUpdate({
      nodeId: 'image',
      schema: 'assistant-main-media-prompt-plan-v1',
      toolName: 'canvas_write_prompt',
      args: { prompt },
      operation: { type: 'media-update', prompt },
      summary: '已更新提示词并保存。',
    })
  // The empty configuration fields matter. Their presence marks the plan as one of settings, so
  // the page applies the same frame policy, while the null snapshot makes it skip the comparison
  // with the model catalogue.
  const planMode = (nodeId: string, mode: 'text' | 'table') =>
    planUpdate({
      nodeId,
      schema: SETTINGS,
      toolName: 'canvas_set_node_settings',
      args: { mode },
      operation: { type: 'switch-mode', mode },
      summary: description({ nodeRef: nodeRef(), mode }),
      fields: {
        configurationFacts: null,
        configurationSnapshot: null,
        imageChoices: null,
        expectedConfiguration: null,
        publicSettings: { mode },
        unchanged: false,
      },
    })

  function planMove() {
    // The plan binds more than it moves: the neighbour in the group and the group itself are bound
    // along with the image. The page hashes each bound object, so a change of any of the three
    // would stop the move.
    const seen = ['image', 'table', 'group']
    const draft = source().draft
    const objects = [...draft.nodes, ...draft.groups].filter(({ id }) => seen.includes(id))
    // References are numbered by position, nodes before groups, so each binding gets a digit of
    // its own.
    const bindings = objects.map((expected, index) => {
      const kind = expected.id === 'group' ? ('group' as const) : ('node' as const)
      return { kind, id: expected.id, expected, queryRef: queryRef(kind, String(index + 1)), queryDigest: HEX }
    })
    const choice = { layout: 'move', direction: 'left', distance: 40 } as const
    const operation = { type: 'layout', nodeIds: ['image'], ...choice } as const
    // The placement policy must be the one that the page uses for layouts, or the two could arrive
    // at different positions.
    const plan = buildPrivateGraphPlan({
      source: source(),
      bindings,
      operation,
      layoutPlacementPolicy: PRESERVE_UNSELECTED,
    })
    if (plan.status === 'rejected') throw new Error(plan.reason)
    const call = {
      toolName: 'canvas_layout',
      args: { nodeRefs: [nodeRef()], ...choice },
      prefix: 'main-layout',
      workflowScopeKey,
    }
    const identity = (sourceDigest: string) =>
      PORTS.digest('assistant-main-layout-identity-v1', { sourceDigest, nodeIds: ['image'] })
    // The bound objects themselves are dropped and only their digests are kept. The page has to
    // look the objects up in its own draft and hash them again.
    return testPlan(LAYOUT, call, identity, {
      nodeIds: ['image'],
      nodeTitles: ['图片'],
      bindings: bindings.map(({ expected, ...binding }) => ({
        ...binding,
        beforeDigest: undo.hash(binding.kind, expected),
      })),
      operation,
      actionTypes: plan.actionTypes,
      requiresConfirmation: false,
      safeProjection: { summary: '已整理节点位置并保存。' },
      ...planned(plan),
    })
  }

  const run = (plan: unknown) => runAssistantMainNodeMutation(page.host, page.capture, plan)
  return { ...page, draftOf, planMode, planMove, planPrompt, planText, run }
}

type Page = ReturnType<typeof openCanvas>

describe('a change that the main process planned', () => {
  // The cases cover an ordinary content change, a move inside a group, and a change of mode that
  // also alters the frame of the group.
  it.each<[string, (page: Page) => object]>([
    ['text', (page) => page.planText('新')],
    ['place of a grouped node', (page) => page.planMove()],
    ['mode of a table, whose group is framed anew', (page) => page.planMode('table', 'text')],
  ])('of the %s is carried out just so, and can be undone after a restart', (_name, planFor) => {
    const page = openCanvas()
    const before = page.draftOf()
    const plan = planFor(page) as MutationIntent
    expect(page.run(plan)).toMatchObject({ status: 'committed' })
    const saved = page.draftOf()
    // Asks only that each planned change is among the saved ones, so the saved draft may differ
    // from the earlier one in more than the plan names.
    expect(diffMutationObjects(before, saved)).toEqual(expect.arrayContaining([...plan.changes]))
    // The canvas began without receipts, so the first one belongs to this plan.
    const recovery = undo.reference(saved.assistantTaskLedger!.executionReceipts![0]!, plan)
    const step = {
      recovery,
      actionId: plan.actionId,
      executionKey: plan.executionKey,
      canvasTransactionId: plan.canvasTransactionId,
    }
    // Works from the saved copy and the ids of the plan alone, without the page session, as a
    // restarted program would have to.
    const undone = undo.reverse(saved, step)
    expect(undone.nodes).toEqual(before.nodes)
    // The same plan cannot run twice: its digests describe the state before the change, which is
    // gone.
    expect(page.run(plan)).toMatchObject({ status: 'rejected', stage: 'adapter' })
  })

  it('is carried out while the user types in another node', () => {
    const page = openCanvas()
    const plan = page.planText('新')
    // Stands for the moment at which the commit takes over open editors: the prompt of the image
    // is written only when this hook is called. The plan concerns the text node, so the late
    // change must not stop it.
    const prepareDraft = () => {
      page.session.patchNodeContents(new Map([['image', { prompt: 'typed' }]]))
      return page.session.readDraft()
    }
    const typing = { ...page.host, prepareDraft }
    expect(runAssistantMainNodeMutation(typing, page.capture, plan)).toMatchObject({ status: 'committed' })
  })

  it('is carried out after what was written in another node, whose frame has grown, and can be undone', () => {
    const page = openCanvas()
    const plan = page.planText('新') as unknown as MutationIntent
    // Unlike typing, this edit is already in the draft when the page takes its capture. The plan
    // still holds, because the text node keeps its digest and no node was moved, added or removed.
    page.session.commitNodeEdit('table', { title: '镜头' }, { height: 900 })
    expect(page.run(plan)).toMatchObject({ status: 'committed' })
    const saved = page.draftOf()
    // Finds the receipt through the proof reader rather than by its place in the list, so the
    // proof is checked as well.
    const { receipt } = createAssistantCanvasMutationProofV2(PORTS).readDraft(saved, plan)
    expect(undo.reference(receipt, plan)).toMatchObject({ actionId: plan.actionId })
  })

  it('is refused when the canvas has changed, the node is busy or the plan was altered', () => {
    const page = openCanvas()
    // Falls back to the status, so a commit that should have been refused shows up as "committed"
    // in the failed comparison.
    const reasonOf = (plan: unknown) => {
      const result = page.run(plan)
      return 'reason' in result ? result.reason : result.status
    }
    const plan = page.planPrompt('山')
    // Another node id no longer fits the rest of the plan, so it is refused as invalid before the
    // canvas is looked at.
    expect(reasonOf({ ...plan, nodeId: 'text' })).toBe('main-mutation-invalid')
    // The new node is far from the others and touches none of them, yet its mere presence makes
    // the plan stale.
    page.session.insertDraftNode(testNode('text', 'mine', { x: 5000 }))
    expect(reasonOf(plan)).toBe('main-mutation-stale')
    // The plan is made anew after this patch. The old one would stop at the stale check and never
    // reach the one for busy nodes.
    page.session.patchNodeContents(new Map([['image', { runStatus: 'running' }]]))
    expect(reasonOf(page.planPrompt('山'))).toBe('main-mutation-target-busy')
    // None of the refusals may leave a receipt behind.
    expect(page.draftOf().assistantTaskLedger?.executionReceipts ?? []).toEqual([])
  })
})

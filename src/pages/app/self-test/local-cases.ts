/*
 * Takes a canvas through the life of a text node: create it, append to it, refuse a plan that came
 * too late, undo everything. The cases share the node id, the outdated plan, the committed intents
 * and the first digest through one closure, so they work only in the order of the list. A change
 * runs from a plan through an intent to the commit, then the save, and counts once the saved file
 * proves it. A failure is a thrown sentence, which the runner turns into the result of the case.
 */
import { planPrivateNodeUpdate } from '#shared/assistant/planners/node-update-plan.ts'
import { diffMutationObjects } from '#shared/assistant/plans/object-changes.ts'
import type { MutationIntent } from '#shared/assistant/plans/types.ts'
import { createDefaultTextNode } from '#shared/canvas/nodes/default-nodes.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { commitAuthorizedPlanDraft, type RebuiltPlan } from '#pages/assistant/gateway/changes/commit-plan.ts'
import type { Case, Seat } from './self-test.ts'

const FIRST_TEXT = '自测第一句。'
const ADDED_TEXT = '自测第二句。'

function assert(holds: boolean, failure: string): asserts holds {
  if (!holds) throw new Error(failure)
}

/** The nodes of the file, whose keys may stand in another order. */
const nodesDigest = (nodes: unknown): string => digest('self-test-nodes', JSON.parse(JSON.stringify(nodes)))

/** Without a service: what a task does with the canvas, step by step. */
export function localCases(getSeat: () => Seat): readonly Case[] {
  // Holds the intents in the order of their commits. One enters after the file has proven it, and
  // the undo case takes its ids from here.
  const applied: MutationIntent[] = []
  // Digest of the saved nodes before the first change; the undo case has to reach it again.
  let original = ''
  let nodeId = ''
  let outdated: RebuiltPlan | undefined

  // One random id runs through the action, execution, transaction and undo ids, so two intents for
  // the same plan stay distinct. The scene revision is that of the call, not of the planning: even
  // the outdated plan gets a current one.
  function intentOf(plan: RebuiltPlan): MutationIntent {
    const count = crypto.randomUUID()
    const { assistant } = getSeat()
    return {
      actionId: `self-test-action-${count}`,
      executionKey: `self-test-${count}`,
      canvasTransactionId: `self-test-transaction-${count}`,
      undoTransactionId: `self-test-undo-${count}`,
      intentDigest: digest('self-test-intent', count),
      binding: { sceneRevision: assistant.gateway.captureContextSource()!.projection.sceneRevision },
      actionTypes: plan.actionTypes,
      changes: diffMutationObjects(plan.beforeDraft, plan.afterDraft),
      requiresConfirmation: false,
      safeProjection: { summary: '自测' },
    }
  }

  // Reads with the same scope as the canvas, under a fixed thread and run id. With an intent the
  // bridge is also asked for the proof that `apply` checks; without one only the nodes matter to
  // the callers.
  async function readSaved(plan?: MutationIntent) {
    const { app, assistant } = getSeat()
    const scope = { ...assistant.host.getAssistantCanvasScope!()!, threadId: 'self-test', runId: 'self-test' }
    const saved = await app.bridge.readSelfTestCanvas({
      scope,
      ...(plan && { plan: plan as unknown as UnknownRecord }),
    })
    if (!saved) throw new Error('保存的画布文件无法读取。')
    return saved
  }

  /** Commits and saves, and believes only the file. */
  async function apply(plan: RebuiltPlan): Promise<string> {
    const { assistant, canvas } = getSeat()
    // Kept in one variable, as commit, proof and later undo must carry the same ids.
    const intent = intentOf(plan)
    const result = commitAuthorizedPlanDraft(assistant.host, plan, intent)
    const reason = 'reason' in result ? result.reason : result.status
    assert(result.status === 'committed', `画布没有接受修改（${reason}）。`)
    // Has to come before the reading: the proof is sought in the file, not in the open draft.
    assert(await canvas.saveAll(), '画布没有保存成功。')
    assert((await readSaved(intent)).isProven, '保存的文件里没有这次修改的凭证。')
    applied.push(intent)
    return '已从保存的文件核对。'
  }

  // Plans against the node as it stands at this moment and writes nothing. A plan that is kept
  // while the node changes therefore expects a node that no longer exists.
  function planText(text: string): RebuiltPlan {
    const { assistant } = getSeat()
    const source = assistant.gateway.captureContextSource()!
    const expectedNode = source.draft.nodes.find(({ id }) => id === nodeId)!
    const [queryNodeRef, queryNodeDigest] = ['self-test', digest('self-test-node', nodeId)]
    const operation = { type: 'text-append', text }
    const plan = planPrivateNodeUpdate({
      updates: [{ nodeId, expectedNode, queryNodeRef, queryNodeDigest, operation }],
      source,
    })
    if (plan.status === 'rejected') throw new Error(`修改没有计划成功（${plan.reason}）。`)
    return plan
  }

  return [
    {
      title: '创建文字节点',
      async run() {
        original = nodesDigest((await readSaved()).nodes)
        const beforeDraft: CanvasDraft = getSeat().canvas.session.readDraft()
        nodeId = crypto.randomUUID()
        const empty = createDefaultTextNode(nodeId, { x: 0, y: 0 })
        const node = { ...empty, data: { ...empty.data, text: FIRST_TEXT } }
        const afterDraft = { ...beforeDraft, nodes: [...beforeDraft.nodes, node] }
        return apply({ beforeDraft, afterDraft, actionTypes: ['v2_create_node'], requiresConfirmation: false })
      },
    },
    {
      title: '修改文字',
      async run() {
        // Planned before the second sentence is committed, so it expects a node with the first
        // sentence alone. Planned after `apply`, it would be current and the next case would have
        // nothing to refuse.
        outdated = planText('过时的修改。')
        const detail = await apply(planText(ADDED_TEXT))
        const text = JSON.stringify((await readSaved()).nodes)
        // Both sentences are needed: the second shows that the change arrived, the first that
        // appending did not replace the text.
        assert(text.includes(FIRST_TEXT) && text.includes(ADDED_TEXT), '保存的文件里没有新的文字。')
        return detail
      },
    },
    {
      title: '拒绝过时的修改',
      async run() {
        const { assistant, canvas } = getSeat()
        const { status } = commitAuthorizedPlanDraft(assistant.host, outdated!, intentOf(outdated!))
        assert(status !== 'committed', '过时的修改被写进了画布。')
        // The status alone is not enough. The open draft is searched for a part of the outdated
        // sentence, too.
        assert(!JSON.stringify(canvas.session.readDraft().nodes).includes('过时的修改'), '过时的修改改动了画布。')
        return '画布没有变化。'
      },
    },
    {
      title: '撤销',
      async run() {
        const { assistant, canvas } = getSeat()
        // Latest first: the appended text goes before the node that holds it. `reverse` turns the
        // shared array itself, which nothing reads afterwards.
        for (const { canvasTransactionId, executionKey, undoTransactionId } of applied.reverse()) {
          const { workflowScopeKey } = assistant.gateway
          const ids = { canvasTransactionId, executionKey, undoTransactionId }
          const { status } = assistant.gateway.undoAuthorizedTransition({ ...ids, workflowScopeKey })
          assert(status === 'undone', `修改没有撤销（${status}）。`)
        }
        assert(await canvas.saveAll(), '画布没有保存成功。')
        assert(nodesDigest((await readSaved()).nodes) === original, '撤销后保存的节点与原来不同。')
        return '保存的节点与修改前一致。'
      },
    },
  ]
}

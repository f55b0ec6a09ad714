import { describe, expect, it } from 'vitest'
import { listTableTemplateStructures } from '#shared/assistant/capabilities/renderer-descriptor.ts'
import { planPrivateNodeUpdate } from '#shared/assistant/planners/node-update-plan.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { diffMutationObjects } from '#shared/assistant/plans/object-changes.ts'
import { HEX, PORTS } from '#shared/assistant/plans/testing.ts'
import { MUTATION_INTENT_SCHEMA, UPDATE_TOOL } from '#shared/assistant/provider/mutation-intent.ts'
import { buildProviderTableData, TABLE_INTENT_SCHEMA } from '#shared/assistant/provider/table-intent.ts'
import { TABLE_COLUMN_WIDTH } from '#shared/canvas/constants.ts'
import { testNode } from '#shared/canvas/testing.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { buildCanvasBinding } from '../capture/canvas-binding.ts'
import { testCanvasHost } from '../testing.ts'
import { readAssistantCreationReadbackV2 } from './creation-readback.ts'
import { runPreparedAssistantMutationPlanV2, runPreparedAssistantTableCreationV2 } from './provider-mutation.ts'

const undo = createAssistantCanvasMutationUndoV1(PORTS)
const seal = (schema: string, fields: UnknownRecord) => {
  const body = { schema, ...fields }
  return { ...body, intentDigest: PORTS.digest(schema, body) }
}
const call = {
  requestId: 'request',
  providerRunId: 'provider-run',
  modelCallRef: 'model-call',
  toolCallId: 'tool-call',
  actionId: 'action',
  executionKey: 'key',
  canvasTransactionId: 'transaction',
  undoTransactionId: 'undo',
  assistantModeId: 'low-risk-auto',
  recoveryPolicy: 'receipt-readback-only',
}
const safeProjection = (action: string, summary: string) => ({
  schema: 'assistant-provider-canvas-safe-projection-v2',
  action,
  targetCount: 1,
  summary,
})

function openCanvas() {
  const page = testCanvasHost({ nodes: [testNode('text', 'a', { data: { text: 'old' } })] })
  const run = (name: 'mutate' | 'create', intent: object, authorization = 'consumed') => {
    const runner = name === 'mutate' ? runPreparedAssistantMutationPlanV2 : runPreparedAssistantTableCreationV2
    const result = runner(page.host, page.capture, { intent, authorization })
    return 'reason' in result ? result.reason : result.status
  }
  return { ...page, run, binding: () => buildCanvasBinding(page.take()!).creationContext! }
}

describe('a change that a cloud run has planned', () => {
  function rewriteIntent({ binding, scope, take }: ReturnType<typeof openCanvas>, fields: UnknownRecord = {}) {
    const { draft, projection, runtime } = take()!
    const source = { draft, projection, snapshot: runtime, runtimeKey: 'r', workflowScopeKey: 'k' }
    const operation = { type: 'text-append', text: '!' }
    const [expectedNode] = draft.nodes
    const update = { nodeId: 'a', expectedNode: expectedNode!, queryNodeRef: 'ref', queryNodeDigest: HEX, operation }
    const plan = planPrivateNodeUpdate({ updates: [update], source })
    if (plan.status === 'rejected') throw new Error(plan.reason)
    return seal(MUTATION_INTENT_SCHEMA, {
      ...call,
      scope: { ...scope, threadId: 'thread', runId: 'run' },
      toolName: UPDATE_TOOL,
      capabilityId: 'canvas-update-node-v2',
      permission: 'canvas-update-node-v2',
      binding: binding(),
      snapshotDigest: HEX,
      operation,
      targets: [
        { kind: 'node', id: 'a', queryRef: 'ref', queryDigest: HEX, beforeDigest: undo.hash('node', expectedNode!) },
      ],
      changes: diffMutationObjects(plan.beforeDraft, plan.afterDraft),
      actionTypes: ['v2_update_node'],
      targetNodeIds: ['a'],
      requiresConfirmation: false,
      safeProjection: safeProjection('mutate', '已更新'),
      ...fields,
    })
  }

  it('lands once, and only as it was planned and authorised', () => {
    const page = openCanvas()
    const intent = rewriteIntent(page)
    const invalid = 'assistant-mutation-binding-invalid'
    expect(page.run('mutate', { ...intent, actionId: 'other' })).toBe(invalid)
    expect(page.run('mutate', intent, 'granted')).toBe(invalid)
    expect(page.run('mutate', rewriteIntent(page, { undoSnapshotDigest: HEX }))).toBe(invalid)
    const other = rewriteIntent(page, { operation: { type: 'text-append', text: '?' } })
    expect(page.run('mutate', other)).toBe('assistant-mutation-plan-changed')
    expect(page.run('mutate', intent)).toBe('committed')
    expect(page.session.readDraft().nodes[0]!.data).toMatchObject({ text: 'old!' })
    expect(page.run('mutate', intent)).toBe('assistant-mutation-context-stale')
  })
})

describe('a table that a cloud run has planned', () => {
  function tableIntent({ binding }: ReturnType<typeof openCanvas>, given: UnknownRecord, data: UnknownRecord = {}) {
    const templateStructure = listTableTemplateStructures().find(({ template }) => template === 'blank')!
    const { default: usual, maximum: max, minimum: min } = TABLE_COLUMN_WIDTH
    const columnWidth = { min, max, default: usual }
    const context = binding()
    const args = { kind: 'text', mode: 'table', snapshotDigest: context.contextDigest, ...given }
    const tableData = buildProviderTableData({
      actionId: 'action',
      args,
      template: templateStructure,
      width: columnWidth,
    })
    return seal(TABLE_INTENT_SCHEMA, {
      ...call,
      toolName: 'tessary_canvas_create_node',
      capabilityId: 'canvas-create-node-v2',
      permission: 'canvas-create-node-v2',
      nodeIdentity: 'made',
      arguments: args,
      binding: context,
      tableDefinition: { templateStructure, columnWidth },
      templateStructureDigest: PORTS.digest('assistant-provider-canvas-table-template-v2', templateStructure),
      tableData: { ...tableData, ...data },
      safeProjection: safeProjection('create', '创建表格模式文本节点（草稿）'),
    })
  }

  it('is made to the last cell, and proven as long as it stands', () => {
    const page = openCanvas()
    const given = { title: '镜头', columns: [{ label: '画面' }, { label: '时长', width: 200 }], rows: [['海', '3 秒']] }
    expect(page.run('create', tableIntent(page, given, { textSize: 'large' }))).toBe(
      'assistant-table-create-binding-invalid',
    )
    const intent = tableIntent(page, given)
    expect(page.run('create', intent)).toBe('committed')
    const reference = {
      workflowScopeKey: page.scope.workflowScopeKey,
      actionId: 'action',
      executionKey: 'key',
      nodeIdentity: 'made',
    }
    expect(readAssistantCreationReadbackV2(page.host, reference)).toMatchObject({
      node: { data: { title: '镜头', columns: [{ title: '画面' }, { title: '时长', width: 200 }] } },
    })
    expect(page.run('create', intent)).toBe('assistant-table-create-context-stale')
    page.undo()
    expect(readAssistantCreationReadbackV2(page.host, reference)).toBeNull()
  })
})

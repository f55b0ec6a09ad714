/*
 * Builds the intents that tests hand to the page, for a new text, an appended text and a new
 * table. Each builder takes its binding from the page at the moment it runs, so an intent made
 * before another change to the canvas no longer fits it. The digest is computed over the finished
 * fields, which lets a test choose between a consistent but wrong intent and one whose seal is
 * broken.
 */
import { listTableTemplateStructures } from '#shared/assistant/capabilities/renderer-descriptor.ts'
import { CANVAS_EXECUTION_INTENT } from '#shared/assistant/formats/provider-canvas.ts'
import { planPrivateNodeUpdate } from '#shared/assistant/planners/node-update-plan.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { diffMutationObjects } from '#shared/assistant/plans/object-changes.ts'
import { HEX, PORTS } from '#shared/assistant/plans/testing.ts'
import { MUTATION_INTENT_SCHEMA, UPDATE_TOOL } from '#shared/assistant/provider/mutation-intent.ts'
import { buildProviderTableData, TABLE_INTENT_SCHEMA } from '#shared/assistant/provider/table-intent.ts'
import { TABLE_COLUMN_WIDTH } from '#shared/canvas/constants.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { buildCanvasBinding } from '../capture/canvas-binding.ts'
import type { testCanvasHost } from '../testing.ts'

// What the main process plans for a cloud run on the canvas of a test.

type Page = Pick<ReturnType<typeof testCanvasHost>, 'scope' | 'take'>

const undo = createAssistantCanvasMutationUndoV1(PORTS)
/**
 * The digest covers the schema and every field passed in. Spreading a change over the returned
 * object therefore breaks the seal, while passing the change in through `fields` or `data` gives a
 * digest that fits.
 */
const seal = (schema: string, fields: UnknownRecord) => {
  const body = { schema, ...fields }
  return { ...body, intentDigest: PORTS.digest(schema, body) }
}
/**
 * These values are fixed, and tests repeat some of them: the table test reads its creation back by
 * "action" and "key". Change them in both places.
 */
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
const bindingOf = ({ take }: Page) => buildCanvasBinding(take()!).creationContext!

/** A new text, as the page is shown the intent: without the identity of its call. */
export function nodeIntent(page: Page) {
  // The digest below is taken over this full record, call identity included.
  const core = {
    schema: 'assistant-provider-canvas-create-node-intent-v1',
    binding: bindingOf(page),
    nodeIdentity: 'made',
    arguments: { kind: 'text', title: '海', content: '一片海' },
    toolName: 'tessary_canvas_create_node',
    ...call,
  }
  // Four identity fields are dropped here, so the digest cannot be computed again from the shown
  // fields alone.
  const { modelCallRef: _call, providerRunId: _run, requestId: _request, toolCallId: _tool, ...shown } = core
  return {
    ...shown,
    safeProjection: safeProjection('create', '创建文字节点（草稿）'),
    intentDigest: digest(CANVAS_EXECUTION_INTENT, core),
  }
}

/** Writes "!" behind the text of the first node. */
export function rewriteIntent(page: Page, fields: UnknownRecord = {}) {
  const { draft, projection, runtime } = page.take()!
  // Only the two drafts of the resulting plan are used, so these keys need not be those of
  // `page.scope`.
  const source = { draft, projection, snapshot: runtime, runtimeKey: 'r', workflowScopeKey: 'k' }
  const operation = { type: 'text-append', text: '!' }
  const [expectedNode] = draft.nodes
  const { id } = expectedNode!
  // The same ref and digest go into `targets` below, from which the page makes its own plan.
  const update = { nodeId: id, expectedNode: expectedNode!, queryNodeRef: 'ref', queryNodeDigest: HEX, operation }
  const plan = planPrivateNodeUpdate({ updates: [update], source })
  // Throwing here makes a failed plan show up as a broken fixture and not as a refusal by the
  // page.
  if (plan.status === 'rejected') throw new Error(plan.reason)
  // For a node with the text "old", `changes` takes it to "old!", and `beforeDigest` is the hash
  // of the node as it stands now. `fields` comes last and so replaces what is above it, but
  // `changes` is already computed: overriding `operation` alone leaves the two in disagreement.
  return seal(MUTATION_INTENT_SCHEMA, {
    ...call,
    scope: { ...page.scope, threadId: 'thread', runId: 'run' },
    toolName: UPDATE_TOOL,
    capabilityId: 'canvas-update-node-v2',
    permission: 'canvas-update-node-v2',
    binding: bindingOf(page),
    snapshotDigest: HEX,
    operation,
    targets: [{ kind: 'node', id, queryRef: 'ref', queryDigest: HEX, beforeDigest: undo.hash('node', expectedNode!) }],
    changes: diffMutationObjects(plan.beforeDraft, plan.afterDraft),
    actionTypes: ['v2_update_node'],
    targetNodeIds: [id],
    requiresConfirmation: false,
    safeProjection: safeProjection('mutate', '已更新'),
    ...fields,
  })
}

/** A new table from a model's arguments. `data` changes what these come to. */
export function tableIntent(page: Page, given: UnknownRecord, data: UnknownRecord = {}) {
  const templateStructure = listTableTemplateStructures().find(({ template }) => template === 'blank')!
  // `default` is a reserved word and cannot name a variable, hence the new name here and the way
  // back in the next line.
  const { default: usual, maximum: max, minimum: min } = TABLE_COLUMN_WIDTH
  const columnWidth = { min, max, default: usual }
  const context = bindingOf(page)
  // The context digest of the binding also serves as the snapshot digest. `given` is spread last,
  // so a test can replace any of the fields before it.
  const args = { kind: 'text', mode: 'table', snapshotDigest: context.contextDigest, ...given }
  // The action id has to stay the same as the one in `call`, which goes into the same intent.
  const tableData = buildProviderTableData({
    actionId: 'action',
    args,
    template: templateStructure,
    width: columnWidth,
  })
  // `data` is laid over the finished table but not over the arguments, so the intent is sealed
  // correctly and still contradicts itself.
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

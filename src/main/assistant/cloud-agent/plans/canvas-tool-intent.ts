/*
 * Turns one call of a canvas tool into a frozen intent that states exactly what will change. The
 * call's arguments, scope and assistant mode are read first, then ids are derived from the call,
 * and the run's canvas summary decides whether the tool may run at all. A move, an arrangement or
 * a creation is then planned against a binding made from that summary. The digest seals the plan
 * together with the call's identity, and the page's report must later repeat it. The move helpers
 * at the end tell the report check how many nodes should have changed.
 */
import type { CreationContext } from '#shared/assistant/formats/creation-context.ts'
import { CANVAS_EXECUTION_INTENT } from '#shared/assistant/formats/provider-canvas.ts'
import { ASSISTANT_MODES } from '#shared/assistant/runtime/risk-policy.ts'
import { layoutMoves, planSelectedLayout, type NodeMove } from '#shared/canvas/layout/selected-layout.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { oneOf, plainRecord } from '#shared/kit/records.ts'
import { runScope, type RunScope } from '#shared/kit/runtime-scopes.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import {
  type CanvasScopeBinding,
  cleanAssistantProviderCanvasContextV2,
  createAssistantProviderCanvasCreationBindingV1,
  createAssistantProviderCanvasScopeBindingV1,
  failCanvasContract,
  readAssistantProviderCanvasCapabilityVisibilityV1,
} from '../catalogue/canvas-context.ts'
import { getAssistantToolCapabilityV1 } from '../catalogue/catalogues.ts'
import { ARRANGE_SELECTED_TOOL_NAME, CREATE_NODE_TOOL_NAME, MOVE_SELECTED_TOOL_NAME } from '../catalogue/tool-names.ts'
import type { ToolOwnerSafeProjection } from '../schema/tool-owner.ts'
import {
  type ArrangeSelectedArguments,
  cleanAssistantProviderCanvasToolArgumentsV1,
  CREATE_INTENT_SCHEMA,
  CREATED_KIND_LABELS,
  type CreateNodeArguments,
  type MoveSelectedArguments,
} from './tool-arguments.ts'

// One call of a canvas tool and the summary of its run become an exact change. The same call always gives the same one,
// so a call that is prepared again can never act twice.

export const MOVE_INTENT_SCHEMA = 'assistant-provider-canvas-move-intent-v1'
export const ARRANGE_INTENT_SCHEMA = 'assistant-provider-canvas-arrange-intent-v1'
export { CREATE_INTENT_SCHEMA }

/**
 * Members that the three kinds of intent share, whatever the tool.
 */
interface CommonIntent {
  readonly toolName: string
  readonly capabilityId: string
  readonly permission: string
  readonly recoveryPolicy: string
  readonly assistantModeId: (typeof ASSISTANT_MODES)[number]
  readonly requestId: string
  readonly providerRunId: string
  readonly modelCallRef: string
  readonly toolCallId: string
  readonly actionId: string
  /**
   * Derived without the model call or the tool name, unlike the other ids of this intent.
   */
  readonly executionKey: string
  readonly canvasTransactionId: string
  /**
   * Fixed before anything runs, so a verified report can be held to this very undo.
   */
  readonly undoTransactionId: string
  readonly safeProjection: ToolOwnerSafeProjection
  /**
   * Covers the whole intent except this member and safeProjection, so the wording shown to people
   * is not part of the seal.
   */
  readonly intentDigest: string
}

export interface MoveIntent extends CommonIntent, MoveSelectedArguments {
  readonly schema: typeof MOVE_INTENT_SCHEMA
  readonly binding: CanvasScopeBinding
  readonly deltaX: number
  readonly deltaY: number
  readonly targetNodeId: string
  /**
   * Holds a single entry for targetNodeId, in the list form that an arrangement uses, so later
   * checks can treat both alike.
   */
  readonly moves: readonly NodeMove[]
}
export interface ArrangeIntent extends CommonIntent, ArrangeSelectedArguments {
  readonly schema: typeof ARRANGE_INTENT_SCHEMA
  readonly binding: CanvasScopeBinding
  readonly selectedNodeIds: readonly string[]
  readonly moves: readonly NodeMove[]
  /**
   * True when the layout yields no moves. Only then may a report answer with the status
   * already-arranged.
   */
  readonly alreadyArranged: boolean
}
export interface CreateNodeIntent extends CommonIntent {
  readonly schema: typeof CREATE_INTENT_SCHEMA
  readonly binding: CreationContext
  /**
   * Id of the node to be made, known before it exists. The undo proof of a creation must name the
   * same one.
   */
  readonly nodeIdentity: string
  readonly arguments: CreateNodeArguments
}
export type ProviderCanvasExecutionIntent = MoveIntent | ArrangeIntent | CreateNodeIntent

/**
 * Arguments and summary arrive unread: argumentsText is still the raw text, and safeCanvasSummary
 * has no type until the readers below clean it.
 */
export interface CanvasToolCall extends AcceptedToolIdentity {
  readonly toolName: string
  readonly argumentsText: string
  readonly safeCanvasSummary: unknown
  readonly assistantModeId: string
}

/**
 * Unit steps per direction with the word used in the summary. The y axis grows downwards, so up is
 * -1.
 */
const STEPS = {
  left: [-1, 0, '左'],
  right: [1, 0, '右'],
  up: [0, -1, '上'],
  down: [0, 1, '下'],
} as const
const LAYOUTS = { grid: '网格', horizontal: '横排', vertical: '竖排' } as const

/**
 * Keeps 40 of the digest's 64 hex digits. The domain goes into the digest too, so equal seeds
 * still give different ids for different purposes.
 */
const idOf = (prefix: string, domain: string, seed: object) => `${prefix}-${digest(domain, seed).slice(0, 40)}`

/** Also the key of the request itself, which knows neither tool nor model call. */
export const toolExecutionKey = (call: Omit<AcceptedToolIdentity, 'modelCallRef'>): string => {
  // The four members are picked by name, so a caller may pass a larger object without changing the
  // key.
  const { providerRunId, requestId, scope, toolCallId } = call
  const seed = { scope, requestId, providerRunId, toolCallId }
  return idOf('provider-tool', 'assistant-provider-tool-execution-v1', seed)
}

/**
 * The seed holds the model call and the tool name as well. The same tool call under another model
 * call therefore gets a new action, transaction, undo and node id, while its execution key stays
 * the same.
 */
function deterministicIdentities(scope: RunScope, call: CanvasToolCall) {
  const { modelCallRef, providerRunId, requestId, toolCallId, toolName } = call
  const seed = { scope, requestId, providerRunId, modelCallRef, toolCallId, toolName }
  const canvasId = (kind: string) => idOf(`provider-canvas-${kind}`, `assistant-provider-canvas-${kind}-v1`, seed)
  return {
    ids: {
      actionId: canvasId('action'),
      executionKey: toolExecutionKey({ scope, requestId, providerRunId, toolCallId }),
      canvasTransactionId: canvasId('transaction'),
      undoTransactionId: canvasId('undo'),
    },
    nodeIdentity: canvasId('node'),
  }
}

const projectionOf = (
  action: ToolOwnerSafeProjection['action'],
  targetCount: number,
  summary: string,
): ToolOwnerSafeProjection => ({
  schema: 'assistant-provider-canvas-tool-projection-v1',
  action,
  targetCount,
  summary,
})

function planMove(binding: CanvasScopeBinding, { direction, distance }: MoveSelectedArguments) {
  const [x, y, label] = STEPS[direction]
  // Left by 40 gives deltaX -40 and deltaY 0. The `|| 0` turns a negative zero, such as -1 * 0,
  // into plain 0.
  const [deltaX, deltaY] = [x * distance || 0, y * distance || 0]
  // Relies on the binding naming at least one node. Only the first is moved, which is why the
  // projection counts 1.
  const [targetNodeId] = binding.targetNodeIds as [string]
  const moves: readonly NodeMove[] = [{ type: 'v2_move_node', node: targetNodeId, deltaX, deltaY }]
  return {
    core: { schema: MOVE_INTENT_SCHEMA, binding, direction, distance, deltaX, deltaY, targetNodeId, moves } as const,
    safeProjection: projectionOf('move', 1, `把选中的节点向${label}移动 ${distance}`),
  }
}

/** The page works out the same moves from the same frames, and compares them one by one. */
function planArrangement(binding: CanvasScopeBinding, summary: unknown, { gap, layout }: ArrangeSelectedArguments) {
  // The frames are taken from the cleaned summary, not from the raw value, and each node's ref
  // stands for it in the layout.
  const members = cleanAssistantProviderCanvasContextV2(summary).nodes.map(({ height, nodeRef, width, x, y }) => ({
    id: nodeRef,
    logicalFrame: { x, y, width, height },
    value: nodeRef,
  }))
  const plan = planSelectedLayout({ mode: layout, members, gapWorld: gap })
  // A selection for which the layout finds no plan is refused here, before any intent exists.
  if (!plan) return failCanvasContract('the selected nodes cannot be arranged')
  const moves = layoutMoves(plan)
  const selectedNodeIds = binding.targetNodeIds
  // No moves is a valid outcome and no error: the intent is still built, with this flag set.
  const alreadyArranged = moves.length === 0
  return {
    core: { schema: ARRANGE_INTENT_SCHEMA, binding, layout, gap, selectedNodeIds, moves, alreadyArranged } as const,
    safeProjection: projectionOf(
      'arrange',
      selectedNodeIds.length,
      `把选中的 ${selectedNodeIds.length} 个节点排成${LAYOUTS[layout]}`,
    ),
  }
}

/**
 * The arguments stay nested under their own member here, whereas a move or an arrangement spreads
 * them into the intent.
 */
function planCreation(binding: CreationContext, nodeIdentity: string, args: CreateNodeArguments) {
  return {
    core: { schema: CREATE_INTENT_SCHEMA, binding, nodeIdentity, arguments: args } as const,
    safeProjection: projectionOf('create', 1, `创建${CREATED_KIND_LABELS[args.kind]}节点（草稿）`),
  }
}

/** Refuses arguments that are wrong, and a change that the run's summary does not allow. */
export function createAssistantProviderCanvasExecutionIntentV1(call: CanvasToolCall): ProviderCanvasExecutionIntent {
  // Must come before the destructuring, so that a value that is no record ends in a contract
  // error.
  plainRecord(call, () => failCanvasContract('Canvas tool call is invalid'))
  const { safeCanvasSummary, toolName } = call
  const args = cleanAssistantProviderCanvasToolArgumentsV1(toolName, call.argumentsText)
  const scope = runScope(call.scope)
  const assistantModeId = oneOf(call.assistantModeId, ASSISTANT_MODES, () =>
    failCanvasContract('assistant mode is invalid'),
  )
  // The assertion holds only for tool names that the catalogue knows.
  const { capabilityId, permission, recoveryPolicy } = getAssistantToolCapabilityV1(toolName)!
  const { ids, nodeIdentity } = deterministicIdentities(scope, call)
  const visible = readAssistantProviderCanvasCapabilityVisibilityV1(safeCanvasSummary)
  // Each tool has its own switch in the run's summary. A switch that is off refuses the call even
  // when its arguments are right.
  const isAllowed = {
    [MOVE_SELECTED_TOOL_NAME]: visible.moveSelected,
    [ARRANGE_SELECTED_TOOL_NAME]: visible.arrangeSelected,
    [CREATE_NODE_TOOL_NAME]: visible.createNode,
  }[toolName]
  if (!isAllowed) failCanvasContract('the canvas of this run does not allow the tool')

  const input = { scope, safeCanvasSummary }
  // The casts are sound because toolName, which chose how the arguments were cleaned, also chooses
  // the branch. A creation binds to the creation context, the other two to the selected nodes.
  function plan() {
    if (toolName === CREATE_NODE_TOOL_NAME) {
      const binding = createAssistantProviderCanvasCreationBindingV1(input)
      return planCreation(binding, nodeIdentity, args as CreateNodeArguments)
    }
    const binding = createAssistantProviderCanvasScopeBindingV1(input)
    return toolName === MOVE_SELECTED_TOOL_NAME
      ? planMove(binding, args as MoveSelectedArguments)
      : planArrangement(binding, safeCanvasSummary, args as ArrangeSelectedArguments)
  }
  const { core, safeProjection } = plan()
  const { modelCallRef, providerRunId, requestId, toolCallId } = call
  const identity = { requestId, providerRunId, modelCallRef, toolCallId }
  const common = { toolName, capabilityId, permission, recoveryPolicy, assistantModeId, ...identity, ...ids }
  // This object is what gets digested. safeProjection is added only afterwards and must stay out,
  // or a changed wording would give another digest.
  const intent = { ...core, ...common }
  return deepFreeze({
    ...intent,
    safeProjection,
    intentDigest: digest(CANVAS_EXECUTION_INTENT, intent),
  })
}

/** The moves that change something. */
export const changingMoves = (moves: readonly NodeMove[]): readonly NodeMove[] =>
  moves.filter(({ deltaX, deltaY }) => deltaX !== 0 || deltaY !== 0)

/** How many nodes a verified change has touched. */
export const expectedMutationCount = (intent: ProviderCanvasExecutionIntent): number =>
  intent.schema === CREATE_INTENT_SCHEMA ? 1 : changingMoves(intent.moves).length

/*
 * Composes the second catalogue from the first: it picks the retained entries, gives one of them a
 * new contract, and adds ten tools made from shared sets of facts. The schema for media
 * configuration is taken from the creating tool of the first catalogue and put into the tools that
 * create and update nodes, so both catalogues describe these settings alike. A first list that
 * lacks what is needed here makes the build throw. The result is frozen through and through.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import * as schemas from './argument-schemas.ts'
import { DESCRIPTIONS_V2 } from './descriptions.ts'
import * as names from './tool-names.ts'
import type { AssistantToolCapability, ObjectSchema, ToolSchema } from './types.ts'

// Tools that page through the canvas and change it by what they were shown, beside the four of the first catalogue that
// the main process answers itself.

export const CATALOG_SCHEMA_V2 = CATALOG_V2

export interface AssistantToolCapabilityCatalogV2 {
  readonly schema: typeof CATALOG_SCHEMA_V2
  readonly capabilities: readonly AssistantToolCapability[]
}

/**
 * Four fields that are set together for a kind of action, so that tools of the same kind cannot
 * drift apart.
 */
type Facts = Pick<AssistantToolCapability, 'riskClass' | 'owner' | 'recoveryPolicy' | 'visibility'>

const SNAPSHOT = 'safe-canvas-capability-snapshot-v2'
const MUTATION = 'safe-canvas-mutation-v2'
const RESULT = 'tessary-local-tool-result-v2'

const READ: Facts = { riskClass: 'read-only', owner: 'main', recoveryPolicy: 'idempotent-main', visibility: SNAPSHOT }
const CHANGE: Facts = {
  riskClass: 'reversible-canvas',
  owner: 'renderer-canvas',
  recoveryPolicy: 'receipt-readback-only',
  visibility: MUTATION,
}
/**
 * Owner, recovery policy and visibility are those of any other change; the risk class alone sets
 * removal apart.
 */
const REMOVE: Facts = { ...CHANGE, riskClass: 'destructive-canvas' }
const FOCUS: Facts = {
  riskClass: 'presentation',
  owner: 'renderer-presentation',
  recoveryPolicy: 'discard-on-recovery',
  visibility: SNAPSHOT,
}
const GENERATE: Facts = {
  riskClass: 'paid-external',
  owner: 'generation-owner',
  recoveryPolicy: 'original-task-readback-only',
  visibility: MUTATION,
}

/**
 * Serves as the filter and as the expected count. The order of the result comes from the first
 * catalogue, not from this list.
 */
const RETAINED = [
  names.READ_CONTEXT_TOOL_NAME,
  names.READ_NODE_CAPABILITIES_TOOL_NAME,
  names.THREAD_TITLE_TOOL_NAME,
  names.PRESENT_PROMPT_TOOL_NAME,
]

/**
 * A plain error whose code stands at the start of its message, unlike the coded errors of the
 * first catalogue.
 */
function fail(text: string): never {
  throw new Error(`ASSISTANT_TOOL_CAPABILITY_CATALOG_V2_INVALID: ${text}`)
}

/**
 * Uses the capability id as the permission too. The description is found by tool name, so a new
 * tool needs its text in the second table, or it has none and its declaration fails to clean.
 */
function tool(
  toolName: string,
  capabilityId: string,
  facts: Facts,
  activityLabel: string,
  inputSchema: ObjectSchema,
): AssistantToolCapability {
  const description = DESCRIPTIONS_V2[toolName]!
  return {
    capabilityId,
    toolName,
    description,
    inputSchema,
    permission: capabilityId,
    ...facts,
    resultContract: RESULT,
    activityLabel,
  }
}

/**
 * Copies instead of writing, because the schemas of the first catalogue are frozen. A property
 * that exists is replaced in its old place; a new one goes to the end.
 */
const withProperty = (schema: ObjectSchema, name: string, property: ToolSchema): ObjectSchema => ({
  ...schema,
  properties: { ...schema.properties, [name]: property },
})

/**
 * The tool that reads node capabilities keeps its name, risk, owner and label but gets its own id,
 * permission, text and result contract, and another schema for `kind`. The other entries pass
 * through as the same objects.
 */
const redeclared = (entry: AssistantToolCapability): AssistantToolCapability =>
  entry.toolName === names.READ_NODE_CAPABILITIES_TOOL_NAME
    ? {
        ...entry,
        capabilityId: 'canvas-read-node-capabilities-v2',
        permission: 'canvas-read-node-capabilities-v2',
        visibility: SNAPSHOT,
        resultContract: RESULT,
        description: DESCRIPTIONS_V2[entry.toolName]!,
        inputSchema: withProperty(entry.inputSchema, 'kind', schemas.KINDS_WITH_CAPABILITIES),
      }
    : entry

export function createAssistantToolCapabilityCatalogV2(
  v1Capabilities: readonly AssistantToolCapability[],
): AssistantToolCapabilityCatalogV2 {
  if (!Array.isArray(v1Capabilities) || v1Capabilities.length !== 7) fail('v1 catalog is unavailable')
  const retained = v1Capabilities.filter(({ toolName }) => RETAINED.includes(toolName))
  // If one of the four names has changed, the filter finds three, and the build stops instead of
  // giving a shorter catalogue.
  if (retained.length !== RETAINED.length) fail('retained tools changed')
  const createNode = v1Capabilities.find(({ toolName }) => toolName === names.CREATE_NODE_TOOL_NAME)
  const configuration = createNode?.inputSchema.properties.configuration
  // Also covers a first catalogue without the creating tool, since the optional chain above then
  // gives undefined. The `return` tells the type checker that the schema exists from here on.
  if (!configuration) return fail('shared media configuration is unavailable')
  const configured = (schema: ObjectSchema) => withProperty(schema, 'configuration', configuration)

  const additions = [
    tool(names.QUERY_NODES_TOOL_NAME, 'canvas-query-nodes-v2', READ, '查找画布节点', schemas.QUERY_NODES),
    tool(
      names.READ_NODE_DETAILS_TOOL_NAME,
      'canvas-read-node-details-v2',
      READ,
      '读取节点详情',
      schemas.READ_NODE_DETAILS,
    ),
    tool(
      names.CREATE_NODE_TOOL_NAME,
      'canvas-create-node-v2',
      CHANGE,
      '创建画布草稿',
      configured(schemas.CREATE_DRAFT),
    ),
    tool(names.UPDATE_NODE_TOOL_NAME, 'canvas-update-node-v2', CHANGE, '更新画布节点', configured(schemas.UPDATE_NODE)),
    tool(names.LAYOUT_NODES_TOOL_NAME, 'canvas-layout-nodes-v2', CHANGE, '整理画布节点', schemas.LAYOUT_NODES),
    tool(names.GROUP_NODES_TOOL_NAME, 'canvas-group-nodes-v2', CHANGE, '调整节点编组', schemas.GROUP_NODES),
    tool(names.CONNECT_NODES_TOOL_NAME, 'canvas-connect-nodes-v2', CHANGE, '调整节点连接', schemas.CONNECT_NODES),
    tool(names.DELETE_NODES_TOOL_NAME, 'canvas-delete-nodes-v2', REMOVE, '删除画布对象', schemas.DELETE_NODES),
    tool(names.FOCUS_NODES_TOOL_NAME, 'canvas-focus-nodes-v2', FOCUS, '聚焦画布节点', schemas.FOCUS_NODES),
    tool(names.RUN_GENERATION_TOOL_NAME, 'canvas-run-generation-v2', GENERATE, '生成媒体内容', schemas.RUN_GENERATION),
  ]
  // Retained tools come first, then the additions as listed: 4 + 10 = 14. This order is part of
  // the digests that the tests pin, so a tool cannot be moved freely.
  return deepFreeze({ schema: CATALOG_SCHEMA_V2, capabilities: [...retained.map(redeclared), ...additions] })
}

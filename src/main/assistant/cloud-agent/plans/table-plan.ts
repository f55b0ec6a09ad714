/*
 * Compiles a request for a table node into a sealed plan that holds the finished table, and checks
 * stored plans by compiling them again. Creation reads the bounded input, cleans the arguments,
 * selects the template definition from the run's start and passes all of it to compileCore, which
 * derives the intent. The seal adds the plan digest. A stored plan takes the same path with the
 * definition it carries, and must come out equal. A last check against the start descriptor shows
 * that this definition is the one the run was offered; new plans go through it too.
 */
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import type { PublicDescriptor } from '#shared/assistant/capabilities/descriptor.ts'
import type { CreationContext } from '#shared/assistant/formats/creation-context.ts'
import { assertBoundedTablePlanData } from '#shared/assistant/formats/bounded-plan-data.ts'
import { tableText } from '#shared/assistant/provider/intent-rules.ts'
import { buildProviderTableData, TABLE_INTENT_SCHEMA } from '#shared/assistant/provider/table-intent.ts'
import { TABLE_DISPLAY_MODES } from '#shared/canvas/table/types.ts'
import { ASSISTANT_MODES } from '#shared/assistant/runtime/risk-policy.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import {
  boolean,
  exactRecord,
  hex64,
  list,
  literal,
  matching,
  oneOf,
  optional,
  refuse,
  safeInteger,
} from '#shared/kit/records.ts'
import { asList, asRecord, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import { createAssistantProviderCanvasCreationBindingV1 } from '../catalogue/canvas-context.ts'
import { startDescriptorDigest } from '../catalogue/start-admission.ts'
import { exact, sameCanonical } from '../schema/fields.ts'
import { parseArguments } from './arguments-text.ts'
import {
  cleanCanvasFacts,
  cleanPlanSource,
  CREATE_TOOL,
  type CreationPlanInput,
  type CreationPorts,
  MAX_INPUT_BYTES,
  readCreationInput,
  readStartedDescriptor,
} from './creation-input.ts'
import {
  assertStartOfPlan,
  callId,
  catalogBindingOf,
  cleanPlanCall,
  cleanPlanCatalogBinding,
  PLAN_KEYS,
  type PlanCall,
  type PlanFields,
} from './plan-fields.ts'
import type { CanvasFacts, QueryCreationSource } from './query-source.ts'

// A new text node that is a table, down to its last cell: the page only has to put it on the canvas.

export const TABLE_PLAN_SCHEMA = 'assistant-provider-canvas-table-plan-v2'
const MAX_COLUMNS = 80
/** In one creation, and in a template. */
const MAX_BATCH_ROWS = 100
/**
 * Two mebibytes, 2 × 1024 × 1024.
 */
const MAX_PLAN_BYTES = 2_097_152
const TEMPLATE_DOMAIN = 'assistant-provider-canvas-table-template-v2'
const ROLE = /^[a-z][a-z0-9-]{0,63}$/
/**
 * For the ids of template columns and rows. Upper case and underscores are allowed here, unlike in
 * a role.
 */
const PART_ID = /^[A-Za-z0-9_-]{1,100}$/
const SETTINGS = ['rowDensity', 'textAlign', 'textMode', 'textSize'] as const

const fail = refuse('ASSISTANT_PROVIDER_CANVAS_TABLE_PLAN_V2_INVALID')
/**
 * Kept apart from the plan's refusal, so that bad arguments can be told from a plan or definition
 * that does not hold.
 */
const failArguments = refuse('ASSISTANT_PROVIDER_CANVAS_TABLE_ARGUMENTS_V2_INVALID')

export interface TableArguments {
  readonly kind: 'text'
  readonly mode: 'table'
  readonly snapshotDigest: string
  readonly title?: string
  readonly template?: string
  readonly columns?: readonly { readonly label: string; readonly role?: string; readonly width?: number }[]
  readonly rows?: readonly (readonly string[])[]
}

export interface TableDefinition {
  readonly columnWidth: { readonly min: number; readonly max: number; readonly default: number }
  readonly templateStructure: UnknownRecord & { readonly template: string }
}

/**
 * The scope and the request sequence are left out of the intent. The scope still counts in the ids
 * derived for it, the sequence does not.
 */
export interface TableCreateIntent extends Omit<PlanCall, 'scope' | 'requestSequence'> {
  readonly schema: typeof TABLE_INTENT_SCHEMA
  readonly toolName: string
  readonly capabilityId: string
  readonly permission: string
  readonly recoveryPolicy: 'receipt-readback-only'
  readonly assistantModeId: (typeof ASSISTANT_MODES)[number]
  readonly actionId: string
  readonly executionKey: string
  readonly canvasTransactionId: string
  readonly undoTransactionId: string
  readonly nodeIdentity: string
  readonly arguments: TableArguments
  readonly binding: CreationContext
  readonly tableDefinition: TableDefinition
  readonly templateStructureDigest: string
  readonly tableData: UnknownRecord
  readonly safeProjection: UnknownRecord & { readonly summary: string }
  readonly intentDigest: string
}

export interface TablePlan extends PlanFields {
  readonly schema: typeof TABLE_PLAN_SCHEMA
  readonly arguments: TableArguments
  readonly canvasFacts: CanvasFacts
  readonly primitiveIntent: TableCreateIntent
  readonly querySource?: QueryCreationSource
}

/**
 * Checks shape and lengths alone; whether the template exists is settled later against the
 * catalogue. The given record is returned frozen, with absent members left absent.
 */
function cleanArguments(value: unknown): TableArguments {
  const given = exactRecord(value, ['kind', 'mode', 'snapshotDigest'], failArguments, [
    'title',
    'template',
    'columns',
    'rows',
  ])
  const write = (each: unknown, max: number, allowBlank = false) => tableText(each, max, allowBlank, failArguments)
  literal(given.kind, 'text', failArguments)
  literal(given.mode, 'table', failArguments)
  hex64(given.snapshotDigest, failArguments)
  optional(given.title, (title) => write(title, 48))
  optional(given.template, (template) => write(template, 64))
  const readColumn = (item: unknown) => {
    const column = exactRecord(item, ['label'], failArguments, ['role', 'width'])
    write(column.label, 80)
    optional(column.role, (role) => matching(role, ROLE, failArguments))
    optional(column.width, (width) => safeInteger(width, { min: 1 }, failArguments))
  }
  const columns = optional(given.columns, (each) => list(each, { min: 1, max: MAX_COLUMNS }, readColumn, failArguments))
  // With three columns each row must have exactly three cells. Without columns a row may have 1 to
  // 80, and the rows are not compared with each other here.
  const cells = { min: columns?.length ?? 1, max: columns?.length ?? MAX_COLUMNS }
  // Cells may be blank, while titles and labels may not.
  const readRow = (row: unknown) => list(row, cells, (cell) => write(cell, 1000, true), failArguments)
  optional(given.rows, (rows) => list(rows, { min: 1, max: MAX_BATCH_ROWS }, readRow, failArguments))
  return deepFreeze(given) as unknown as TableArguments
}

/** What is offered is for the catalogue to say, once the plan is made. */
export const cleanAssistantProviderCanvasTableArgumentsV2 = (argumentsText: unknown): TableArguments =>
  cleanArguments(parseArguments(argumentsText, failArguments))

/**
 * Used for a definition from the catalogue and for one out of a stored plan, so nothing about it
 * is taken for granted.
 */
export function cleanTableDefinitionV2(value: unknown): TableDefinition {
  const definition = exactRecord(value, ['columnWidth', 'templateStructure'], fail)
  const range = exactRecord(definition.columnWidth, ['min', 'max', 'default'], fail)
  // Each bound is checked against the one before it: min is at least 1, max lies between min and
  // 4096, and default lies between the two. With min 80 and max 400, a default of 200 passes and
  // one of 500 does not.
  const min = safeInteger(range.min, { min: 1 }, fail)
  const max = safeInteger(range.max, { min, max: 4096 }, fail)
  safeInteger(range.default, { min, max }, fail)
  const keys = ['template', 'title', 'columns', 'rows', 'displayMode', 'rowOutputHandlesEnabled', ...SETTINGS] as const
  const template = exactRecord(definition.templateStructure, keys, fail)
  const write = (each: unknown, length: number, allowBlank = false) => tableText(each, length, allowBlank, fail)
  write(template.template, 64)
  write(template.title, 200)
  oneOf(template.displayMode, TABLE_DISPLAY_MODES, fail)
  boolean(template.rowOutputHandlesEnabled, fail)
  for (const setting of SETTINGS) write(template[setting], 64)
  const readColumn = (item: unknown) => {
    const column = exactRecord(item, ['id', 'title', 'width'], fail, ['role'])
    write(column.title, 200)
    // Template columns must keep to the width range of the same definition, which is why the range
    // is read first.
    safeInteger(column.width, { min, max }, fail)
    optional(column.role, (role) => matching(role, ROLE, fail))
    // The id is what the list gets back from each column, so distinct applies to ids, and two
    // columns may share a title.
    return matching(column.id, PART_ID, fail)
  }
  // The ids are kept because they are the exact keys that the cells of every row must have. With
  // columns a and b, a row that lacks b or adds c is refused.
  const columnIds = list(template.columns, { min: 1, max: MAX_COLUMNS, distinct: true }, readColumn, fail)
  const readRow = (item: unknown) => {
    const row = exactRecord(item, ['id', 'cells'], fail)
    for (const cell of Object.values(exactRecord(row.cells, columnIds, fail))) write(cell, 1000, true)
    return matching(row.id, PART_ID, fail)
  }
  list(template.rows, { min: 1, max: MAX_BATCH_ROWS, distinct: true }, readRow, fail)
  return deepFreeze(definition) as unknown as TableDefinition
}

/** The page works out the same table and refuses any other. */
export function createTableDataV2(args: TableArguments, definition: unknown, actionId: string): UnknownRecord {
  // Cleaned again although compileCore has done so, since this function is exported and takes the
  // definition as unknown.
  const { columnWidth: width, templateStructure } = cleanTableDefinitionV2(definition)
  // Arguments without a template take whatever the definition names. That an absent template means
  // blank is enforced in selectDefinition and compileCore.
  literal(args.template ?? templateStructure.template, templateStructure.template, fail)
  const template = templateStructure as unknown as Parameters<typeof buildProviderTableData>[0]['template']
  // Whatever the builder throws becomes a refusal of this plan, and the original error is not
  // passed on.
  try {
    return deepFreeze(buildProviderTableData({ actionId, args: { ...args }, template, width }))
  } catch {
    return fail('the template does not take these columns or rows')
  }
}

/**
 * A template must be listed among the offered ones and also have a structure of the same name;
 * either one alone is not enough. No template in the arguments means blank.
 */
function selectDefinition({ kinds }: PublicDescriptor, { template = 'blank' }: TableArguments): TableDefinition {
  const table = kinds.find(({ kind }) => kind === 'table')
  const isOffered = table?.create === true && table.mode === 'table' && asList(table.templates).includes(template)
  const { columnWidth, templateStructures } = asRecord(table?.tableStructure)
  const templateStructure = asList(templateStructures).find((each) => asRecord(each).template === template)
  return isOffered && templateStructure
    ? cleanTableDefinitionV2({ columnWidth, templateStructure })
    : fail('template is not offered')
}

interface IntentFacts {
  readonly call: PlanCall
  readonly args: TableArguments
  readonly canvasFacts: CanvasFacts
  readonly definition: TableDefinition
  /**
   * Unknown because it may come from a stored plan; compileIntent tests it against the modes.
   */
  readonly assistantModeId: unknown
}

/**
 * Derives everything from its input, without clock or random values, so that the same facts give
 * the same intent each time.
 */
function compileIntent({ args, assistantModeId, call, canvasFacts, definition }: IntentFacts): TableCreateIntent {
  // The sequence is taken off so that it enters neither the intent nor the ids.
  const { requestSequence: _sequence, scope, ...identity } = call
  const { toolName } = CREATE_TOOL
  const mode = oneOf(assistantModeId, ASSISTANT_MODES, fail)
  const binding = createAssistantProviderCanvasCreationBindingV1({ scope, safeCanvasSummary: canvasFacts })
  // A plan is refused when its facts were taken while an interaction was going on.
  if (binding.interactionKind !== 'idle') fail('the user is changing the canvas')
  // The arguments are not part of the seed: the ids belong to the call, and the same call with
  // other arguments keeps them.
  const seed = { scope, ...identity, toolName }
  // The kind stands in both prefix and digest domain, so the five ids differ although they share
  // one seed.
  const idOf = (kind: string) => callId(`provider-canvas-${kind}`, `assistant-provider-canvas-table-${kind}-v2`, seed)
  // Worked out ahead of the intent because the table data is built with it too.
  const actionId = idOf('action')
  const intent = {
    schema: TABLE_INTENT_SCHEMA,
    ...CREATE_TOOL,
    permission: CREATE_TOOL.capabilityId,
    recoveryPolicy: 'receipt-readback-only',
    assistantModeId: mode,
    ...identity,
    actionId,
    executionKey: idOf('execution'),
    canvasTransactionId: idOf('transaction'),
    undoTransactionId: idOf('undo'),
    nodeIdentity: idOf('node'),
    arguments: args,
    binding,
    tableDefinition: definition,
    templateStructureDigest: digest(TEMPLATE_DOMAIN, definition.templateStructure),
    tableData: createTableDataV2(args, definition, actionId),
    safeProjection: {
      schema: 'assistant-provider-canvas-safe-projection-v2',
      action: 'create',
      targetCount: 1,
      summary: '创建表格模式文本节点（草稿）',
    },
  } as const
  // Taken over the finished intent without the digest itself.
  return { ...intent, intentDigest: digest(TABLE_INTENT_SCHEMA, intent) }
}

type Core = Omit<TablePlan, 'planDigest'>
/**
 * Serves to name the members of Source. Their values are unknown there, because compileCore takes
 * both fresh facts and those of a stored plan.
 */
const CORE_KEYS = [
  'scope',
  'requestId',
  'providerRunId',
  'modelCallRef',
  'toolCallId',
  'requestSequence',
  'arguments',
  'canvasFacts',
  'assistantModeId',
  'catalogBinding',
  'startDescriptorDigest',
] as const
type Source = Readonly<Record<(typeof CORE_KEYS)[number], unknown>> & { readonly querySource?: unknown }

/**
 * The one way to a plan body, for new and for stored plans. Each member is cleaned or derived
 * here, which is what makes the later comparison mean something.
 */
function compileCore(given: Source, tableDefinition: unknown): Core {
  const call = cleanPlanCall(given, fail)
  // Turned into text so that stored arguments go through the same parser and rules as those that
  // the model sent.
  const args = cleanAssistantProviderCanvasTableArgumentsV2(JSON.stringify(given.arguments))
  const canvasFacts = cleanCanvasFacts(given.canvasFacts)
  const querySource = cleanPlanSource(given.querySource, call, canvasFacts, args.snapshotDigest, fail)
  const definition = cleanTableDefinitionV2(tableDefinition)
  // A stored plan brings its own definition, so it must be the one for the template that the
  // arguments ask for.
  literal(definition.templateStructure.template, args.template ?? 'blank', fail)
  const { contextDigest } = canvasFacts.creationContext!
  // With a query source, the intent's arguments carry the digest of the creation context in place
  // of the snapshot digest. The plan's own arguments keep the snapshot digest, which the check of
  // the source needs when the plan is worked out again.
  const primitiveIntent = compileIntent({
    call,
    // The page knows nothing of the query.
    args: querySource ? { ...args, snapshotDigest: contextDigest } : args,
    canvasFacts,
    definition,
    assistantModeId: given.assistantModeId,
  })
  // A plan without a query has no querySource member at all, rather than one that is undefined.
  return withoutAbsent<Core>({
    schema: TABLE_PLAN_SCHEMA,
    ...call,
    ...CREATE_TOOL,
    permission: CREATE_TOOL.capabilityId,
    assistantModeId: primitiveIntent.assistantModeId,
    arguments: args,
    canvasFacts,
    catalogBinding: cleanPlanCatalogBinding(given.catalogBinding, call.scope, fail),
    startDescriptorDigest: hex64(given.startDescriptorDigest, fail),
    primitiveIntent,
    querySource,
  } as Core)
}

/**
 * The digest covers the core alone; planDigest is added after it is taken.
 */
const seal = (core: Core): TablePlan => deepFreeze({ ...core, planDigest: digest(TABLE_PLAN_SCHEMA, core) })

/** Works the plan out again from the definition that it was made with; any other than the very same is refused. */
export function cleanAssistantProviderCanvasTablePlanV2(value: unknown): TablePlan {
  // The size limit comes first, before any of the work that grows with the plan.
  const copy = assertBoundedTablePlanData(value, MAX_PLAN_BYTES)
  const stored = exact(copy, [...PLAN_KEYS, 'canvasFacts'], ['querySource'], 'table plan')
  // Of the stored intent only the table definition is used. Ids, table data and digests are all
  // derived again.
  const plan = seal(compileCore(stored, asRecord(stored.primitiveIntent).tableDefinition))
  // One changed cell in the stored table data is enough for a refusal. On success the newly built,
  // frozen plan is returned, not the value that was passed in.
  return sameCanonical(stored, plan) ? plan : fail('stored plan differs from its facts')
}

/**
 * The cleaner shows only that a plan agrees with itself, because the definition comes out of the
 * plan. Here the start must have the digest the plan names, and the definition is selected afresh
 * from that start's summary and compared.
 */
export function assertTablePlanDescriptorV2(value: unknown, startDescriptor: unknown): TablePlan {
  const plan = cleanAssistantProviderCanvasTablePlanV2(value)
  const start = assertStartOfPlan(plan, assertBoundedTablePlanData(startDescriptor, MAX_INPUT_BYTES), fail)
  const descriptor = readStartedDescriptor(cleanAssistantSafeCanvasSummaryV1(start.safeCanvasSummary), start, fail)
  const definition = selectDefinition(descriptor, plan.arguments)
  return sameCanonical(definition, plan.primitiveIntent.tableDefinition)
    ? plan
    : fail('table definition differs from the frozen template')
}

export function createAssistantProviderCanvasTablePlanV2(input: CreationPlanInput, ports?: CreationPorts): TablePlan {
  const { argumentsText, call, canvasFacts, querySource, start, summary } = readCreationInput(input, ports, {
    fail,
    copyBounded: assertBoundedTablePlanData,
  })
  const args = cleanAssistantProviderCanvasTableArgumentsV2(argumentsText)
  // The definition comes from the descriptor of this start, not from the arguments, which can only
  // name a template.
  const definition = selectDefinition(readStartedDescriptor(summary, start, fail), args)
  const source = {
    ...call,
    arguments: args,
    canvasFacts,
    assistantModeId: start.assistantModeId,
    catalogBinding: catalogBindingOf(start),
    startDescriptorDigest: startDescriptorDigest(start),
    querySource,
  }
  // A new plan must pass the same check as a stored one, so one that could not be worked out again
  // is refused at once instead of when it is next read.
  return assertTablePlanDescriptorV2(seal(compileCore(source, definition)), start)
}

/*
 * Turns one checked tool call into a frozen plan for creating a single canvas node, and checks
 * such plans again when they are read back. Creation ties the prepared draft to its call and
 * scope, takes the binding from the canvas summary, builds the command and works out the digest of
 * the settings that the saved node must have. The finished plan then passes through the same
 * cleaning as a stored one, which rebuilds the command from the source and compares. This works
 * only because the command depends on nothing but the plan's own facts and the registry policy.
 */
import {
  cleanExpectedBasicConfigurationV2,
  type ExpectedBasicConfiguration,
} from '#shared/assistant/capabilities/expected-configuration.ts'
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import {
  canvasV3AssistantNodeConfigurationDigestFromNodeV1,
  resolveCanvasV3AssistantNodeConfigurationV1,
} from '#shared/assistant/catalogue/node-configuration.ts'
import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import {
  cleanAssistantProviderCanvasCreationContextRecordV1 as cleanCreationContext,
  type CreationContext,
} from '#shared/assistant/formats/creation-context.ts'
import { TOOL_SOURCE_SCHEMA, type ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { DraftCommand } from '#shared/assistant/plans/draft-command.ts'
import { clean as cleanTable, type TableDraft } from '#shared/assistant/plans/table-draft.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, hex64 } from '#shared/kit/records.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord, asText, withoutAbsent } from '#shared/kit/values.ts'
import type { ImageCatalogChoices } from '../generation/images/catalog.ts'
import { assertQualifiedImageSelection } from '../generation/images/choices.ts'
import { type CatalogContext, extraConfiguration } from '../generation/purposes.ts'
import { harnessRegistryPolicy } from '../registry/revisions.ts'
import type { CanvasDraftPlan } from './draft-plan.ts'

// One call, one node: every id of a plan follows from the call and from the canvas that it was planned against.

export const DRAFT_TOOL = 'canvas_create_draft'

export function failDraft(): never {
  throw codedError('HARNESS_CANVAS_DRAFT_PLAN_INVALID')
}
/**
 * Returns nothing and narrows no types, so code that needs a value narrowed returns failDraft()
 * instead.
 */
export const demandDraft = (holds: unknown): void => (holds ? undefined : failDraft())
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** What the arguments came to, with the settings that the node will have. */
export interface PreparedDraft {
  readonly taskId: string
  readonly callId: string
  readonly kind: string
  readonly title: string
  readonly content: string
  readonly expectedConfiguration: ExpectedBasicConfiguration
}

export interface DraftContext extends CatalogContext {
  readonly scopeKey: string
  readonly imageChoices?: ImageCatalogChoices
}

const isTable = ({ arguments: args }: ToolSource): boolean => args.kind === 'table'

/**
 * A table is planned with the kind text, so the table has to be looked at first: a table gives
 * tessary-v2-basic-table, an image without one tessary-v2-basic-image.
 */
export const draftNodeType = ({ kind, table }: Pick<DraftCommand, 'kind' | 'table'>): string =>
  `tessary-v2-basic-${table ? 'table' : kind}`

/**
 * The digest covers every field of the source except the digest itself, so a change to the
 * arguments, scope or revision after it was made is refused.
 */
function assertSource({ sourceDigest, ...source }: ToolSource): void {
  const isOwn = source.schema === TOOL_SOURCE_SCHEMA && source.toolName === DRAFT_TOOL
  demandDraft(isOwn && sourceDigest === digest(TOOL_SOURCE_SCHEMA, source))
}

/**
 * Text nodes have no configuration. For the others the extra settings are spread last and win over
 * a selection field of the same name.
 */
function configurationOf(source: ToolSource, expected: ExpectedBasicConfiguration): DraftCommand['configuration'] {
  if (expected.kind === 'text') return undefined
  const { mediaSnapshotDigest: snapshotDigest, selection } = expected
  return { snapshotDigest, ...selection, ...extraConfiguration(source) } as DraftCommand['configuration']
}

/**
 * The schema follows from the source alone, and the table is tested first. A table gives v3, an
 * image under a revision with the qualified catalog v2, and everything else v1, including an image
 * under a revision without it.
 */
function schemaOf(source: ToolSource): CanvasDraftPlan['schema'] {
  if (isTable(source)) return 'assistant-main-canvas-draft-plan-v3'
  const isQualified =
    source.arguments.kind === 'image' && harnessRegistryPolicy(source.registryRevision).qualifiedImageCatalog
  return isQualified ? 'assistant-main-canvas-draft-plan-v2' : 'assistant-main-canvas-draft-plan-v1'
}

function makeCommand(
  source: ToolSource,
  binding: CreationContext,
  expected: ExpectedBasicConfiguration,
  imageChoices: ImageCatalogChoices | undefined,
): DraftCommand {
  const { arguments: args, registryRevision, sourceDigest } = source
  const { workflowLayout, tableDrafts } = harnessRegistryPolicy(registryRevision)
  const choices = imageChoices && { imageChoicesDigest: imageChoices.choicesDigest }
  // All ids of the command share this key, so equal facts give equal ids and a repeated planning
  // names the same node and transaction. A random or time-based part here would make every later
  // cleaning fail.
  const key = digest(schemaOf(source), { sourceDigest, binding, expected, ...choices })
  const [title, content] = [asText(args.title), asText(args.content)]
  let table: TableDraft | undefined
  // A table call under a revision without table drafts is refused, not turned into a text node.
  if (isTable(source)) table = tableDrafts ? cleanTable({ titles: args.titles, rows: args.rows }) : failDraft()
  // Blank content is left undefined, but other content keeps its outer spaces: two spaces count as
  // none, while a word with a space before it stays as it is. A title is dropped only when it is
  // wholly empty. Undefined also means that the later check of the saved node does not compare the
  // field.
  return withoutAbsent<DraftCommand>({
    actionId: `main-action-${key}`,
    assistantModeId: 'low-risk-auto',
    authorization: 'not-required',
    creationLayoutPolicy: workflowLayout,
    binding,
    canvasTransactionId: `main-transaction-${key}`,
    canonicalGoal: '创建节点草稿',
    configuration: configurationOf(source, expected),
    content: !table && content.trim() !== '' ? content : undefined,
    table,
    executionKey: `main-execution-${key}`,
    kind: expected.kind,
    nodeIdentity: `main-node-${key}`,
    title: title === '' ? undefined : title,
    undoTransactionId: `main-undo-${key}`,
  })
}

const PLAN_KEYS = [
  'schema',
  'source',
  'command',
  'expectedConfiguration',
  'expectedConfigurationDigest',
  'planDigest',
] as const

/** Only the structure: whether the call may still act is asked before each step. */
export function cleanCanvasDraftPlan(value: unknown): CanvasDraftPlan {
  const { schema, source } = asRecord(value) as unknown as CanvasDraftPlan
  assertSource(asRecord(source) as unknown as ToolSource)
  demandDraft(schema === schemaOf(source))
  const isQualified = schema === 'assistant-main-canvas-draft-plan-v2'
  // Image choices belong to the v2 key set alone, so the set to check against depends on the
  // schema, which has been matched with the source by now.
  const keys = isQualified ? [...PLAN_KEYS, 'imageChoices'] : PLAN_KEYS
  const plan = exactRecord(value, keys, failDraft) as unknown as CanvasDraftPlan
  const { planDigest, ...facts } = plan
  const { command, expectedConfigurationDigest, imageChoices } = plan
  // Only the form of this digest can be checked here. Working it out again needs the media catalog
  // and the canvas summary, which the plan does not carry.
  hex64(expectedConfigurationDigest, failDraft)
  demandDraft(planDigest === digest(schema, facts))
  const expected = cleanExpectedBasicConfigurationV2(plan.expectedConfiguration)
  if (imageChoices) assertQualifiedImageSelection(imageChoices, expected)
  const kind = isTable(source) ? 'text' : source.arguments.kind
  const binding = cleanCreationContext(asRecord(command).binding)
  // The binding is taken from the stored command, and all the rest is derived again. If a title or
  // an id in the command was altered, it no longer equals the rebuilt one, even when the plan
  // digest was recomputed to fit.
  demandDraft(expected.kind === kind && same(command, makeCommand(source, binding, expected, imageChoices)))
  return plan
}

/** The settings that the canvas itself would store for the choice. */
function configurationDigestOf(
  source: ToolSource,
  expected: ExpectedBasicConfiguration,
  { summary, mediaCatalogFacts }: DraftContext,
  binding: CreationContext,
): string {
  const resolved = resolveCanvasV3AssistantNodeConfigurationV1({
    ...(mediaCatalogFacts as MediaCatalogFacts),
    kind: expected.kind,
    configuration: configurationOf(source, expected),
  })
  if (resolved.status !== 'resolved') return failDraft()
  const { snapshotDigest } = resolved.snapshot
  const { mediaConfiguration } = readAssistantNodeCapabilityDescriptorV2(summary)
  // The catalog, the creation binding and the summary's descriptor must all name the same
  // snapshot. If the catalog has moved on while the summary still names the older one, the plan is
  // refused.
  const isCurrent =
    snapshotDigest === binding.nodeConfigurationSnapshotDigest && snapshotDigest === mediaConfiguration.snapshotDigest
  demandDraft(isCurrent)
  // The empty table serves only to select the node type; its contents are never read.
  const type = draftNodeType({ kind: expected.kind, ...(isTable(source) && { table: {} as TableDraft }) })
  // A bare node with just the type and the settings is enough for the digest. The saved node is
  // later put through the same function, and the two results must be equal.
  const node = { type, data: resolved.configuration?.patch ?? {} } as unknown as CanvasDraftNode
  return canvasV3AssistantNodeConfigurationDigestFromNodeV1(node)
}

export function createCanvasDraftPlan(
  source: ToolSource,
  { taskId, callId, kind, title, content, expectedConfiguration: expected }: PreparedDraft,
  context: DraftContext,
): CanvasDraftPlan {
  assertSource(source)
  const { arguments: args, scope, toolCallId } = source
  // The prepared draft came separately from the source, so each of its fields must agree with the
  // call, and the context must belong to the same run scope.
  const isOfCall =
    context.scopeKey === scopeDigest(scope) &&
    callId === toolCallId &&
    taskId === scope.runId &&
    kind === args.kind &&
    content === asText(args.content) &&
    title === asText(args.title)
  demandDraft(isOfCall)
  const binding = cleanCreationContext(asRecord(context.summary).creationContext)
  const { imageChoices } = context
  if (imageChoices) assertQualifiedImageSelection(imageChoices, expected)
  const schema = schemaOf(source)
  const facts = {
    schema,
    source,
    command: makeCommand(source, binding, expected, imageChoices),
    expectedConfiguration: expected,
    expectedConfigurationDigest: configurationDigestOf(source, expected, context, binding),
    ...(imageChoices && { imageChoices }),
  }
  // The plan digest is taken over the facts before it is added to them, which is how the cleaning
  // computes it too.
  return cleanCanvasDraftPlan(deepFreeze({ ...facts, planDigest: digest(schema, facts) }))
}

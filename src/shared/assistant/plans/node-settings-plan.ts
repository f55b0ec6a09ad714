/*
 * Describes and re-checks the plans by which the assistant changes one canvas node: its display
 * mode, its media configuration, or a prepared Midjourney action. The same tables of setting names
 * feed the JSON schema of the call and the runtime check of its arguments, so the two accept the
 * same names. The codec takes a sealed plan, recovers the tool call from it, reads the arguments
 * by the rules of the plan's schema, and then checks the operation, the changes and the summary.
 * The first mismatch throws; a plan that passes is returned as the same object.
 */
import {
  boolean,
  exactRecord,
  finiteNumber,
  hex64,
  list,
  literal,
  matching,
  oneOf,
  plainRecord,
  refuseBare,
  text,
} from '#shared/kit/records.ts'
import { asRecord, isOneOf, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import { decode } from '#shared/models/midjourney/action-draft.ts'
import {
  cleanOperation as cleanMjOperation,
  cleanSelector,
  parameters as mjParameters,
  type MjActionOperation,
  type MjActionSelector,
} from '#shared/models/midjourney/assistant-action-settings.ts'
import { FIELDS, V1_FIELDS, type ControlField } from '#shared/models/midjourney/image-controls.ts'
import type { ExpectedBasicConfiguration } from '../capabilities/expected-configuration.ts'
import type { MediaCatalogFacts, NodeConfigurationRequest, SafeMediaCatalogSnapshot } from '../catalogue/types.ts'
import {
  COMMON_PLAN_KEYS,
  assertPlanFrame,
  assertPlannedNode,
  assertSameData,
  assertSingleNodeChange,
  assertSummary,
  VISIBLE_NODE_REF,
  without,
} from './plan-checks.ts'
import type { DigestPorts, PlanCodec, PlanFrame } from './types.ts'

export const NAME = 'canvas_set_node_settings'
export const SCHEMA = 'assistant-main-node-settings-plan-v1'
export const CURRENT_SCHEMA = 'assistant-main-node-settings-plan-v2'
export const IMAGE_SCHEMA = 'assistant-main-node-settings-plan-v3'
export const IMAGE_V2_SCHEMA = 'assistant-main-node-settings-plan-v4'
export const MJ_SCHEMA = 'assistant-main-node-settings-plan-v5'
const SCHEMAS = [SCHEMA, CURRENT_SCHEMA, IMAGE_SCHEMA, IMAGE_V2_SCHEMA, MJ_SCHEMA] as const

/**
 * Longest accepted length by setting name, used by both readSetting and parametersFor: an entry
 * added here becomes a text setting in both.
 */
const TEXT_LIMITS = { model: 128, spec: 128, aspectRatio: 16, duration: 24, voice: 128, format: 32, language: 32 }
const NUMBERS = ['speed', 'pitch', 'volume'] as const
/**
 * Optional members of a resolved configuration. Some names differ from those in the arguments: a
 * call may hold `duration` or `voice`, the operation `durationId` or `voiceChoiceId`.
 */
const SELECTION_KEYS = [
  'aspectRatio',
  'durationId',
  'generateAudio',
  'voiceChoiceId',
  'formatChoiceId',
  'language',
  'speed',
  'pitch',
  'volume',
]
const MODES = ['text', 'table'] as const

export interface NodeSettingsArguments {
  readonly nodeRef: string
  /** Exactly one of these three is there. */
  readonly mode?: 'text' | 'table'
  readonly configuration?: UnknownRecord
  readonly midjourneyAction?: MjActionSelector
}

export type NodeSettingsOperation =
  | { readonly type: 'switch-mode'; readonly mode: 'text' | 'table' }
  | { readonly type: 'media-update'; readonly configuration: NodeConfigurationRequest }
  | MjActionOperation

/** Changes how one node is shown, what it generates with, or the follow-up action that it prepares. */
export interface NodeSettingsPlan extends PlanFrame<(typeof SCHEMAS)[number]> {
  readonly nodeId: string
  readonly nodeTitle: string
  readonly nodeRef: string
  readonly queryNodeRef: string
  readonly queryNodeDigest: string
  readonly configurationFacts: MediaCatalogFacts | null
  readonly configurationSnapshot: SafeMediaCatalogSnapshot | null
  /** The qualified image choices of a run of the first schema. */
  readonly imageChoices: UnknownRecord | null
  readonly expectedConfiguration: ExpectedBasicConfiguration | null
  readonly operation: NodeSettingsOperation
  /** What the model is told of the result. */
  readonly publicSettings: UnknownRecord
  /** The node already has these settings: nothing is sent to the page. */
  readonly unchanged: boolean
}

/**
 * `operation` comes in with COMMON_PLAN_KEYS. `clean` reads a plan by exactly these keys, so a new
 * field must be added here as well as to the interface.
 */
const PLAN_KEYS = [
  ...COMMON_PLAN_KEYS,
  'nodeId',
  'nodeTitle',
  'nodeRef',
  'queryNodeRef',
  'queryNodeDigest',
  'configurationFacts',
  'configurationSnapshot',
  'imageChoices',
  'expectedConfiguration',
  'publicSettings',
  'unchanged',
] as const
/**
 * Must be null unless the plan updates media settings; assertNoConfiguration holds mode switches
 * and Midjourney actions to that.
 */
const CONFIGURATION_MEMBERS = [
  'configurationFacts',
  'configurationSnapshot',
  'imageChoices',
  'expectedConfiguration',
] as const

const fail = refuseBare('MAIN_NODE_SETTINGS_INVALID')

/** The image parameters that the arguments may hold: none, those of the first protocol, or all. */
const controlsFor = (imageControls: boolean, v2: boolean): readonly ControlField[] =>
  imageControls ? (v2 ? FIELDS : V1_FIELDS) : []

/**
 * `raw` is itself among the controls when it is admitted, so the boolean test has to come before
 * the numeric one. Object.hasOwn keeps inherited names such as `toString` from passing as text
 * settings. A control that the flags do not admit falls through to the refusal.
 */
function readSetting(key: string, value: unknown, controls: readonly ControlField[]): void {
  if (Object.hasOwn(TEXT_LIMITS, key)) {
    text(value, { maxLength: TEXT_LIMITS[key as keyof typeof TEXT_LIMITS], trimmed: true, noControls: true }, fail)
  } else if (key === 'generateAudio' || (key === 'raw' && controls.includes(key))) boolean(value, fail)
  else if (isOneOf(key, NUMBERS) || isOneOf(key, controls)) finiteNumber(value, {}, fail)
  else fail()
}

/**
 * The flags widen what is accepted and default to the narrowest form; `imageControlsV2` has no
 * effect without `imageControls`. The value is returned as it was given, not as a copy.
 */
export function cleanArguments(
  value: unknown,
  imageControls = false,
  imageControlsV2 = false,
  actions = false,
): NodeSettingsArguments {
  const optional = ['mode', 'configuration', ...(actions ? ['midjourneyAction'] : [])]
  const args: UnknownRecord = exactRecord(value, ['nodeRef'], fail, optional)
  matching(args.nodeRef, VISIBLE_NODE_REF, fail)
  // nodeRef plus one choice makes two keys: `{ nodeRef }` has one and `{ nodeRef, mode,
  // configuration }` has three, so both are refused. The branches below rely on there being a
  // single choice.
  if (Object.keys(args).length !== 2) fail()
  if ('midjourneyAction' in args) cleanSelector(args.midjourneyAction)
  else if ('mode' in args) oneOf(args.mode, MODES, fail)
  else {
    const settings = Object.entries(plainRecord(args.configuration, fail))
    if (settings.length === 0) fail()
    for (const [key, setting] of settings) readSetting(key, setting, controlsFor(imageControls, imageControlsV2))
  }
  return value as NodeSettingsArguments
}

/**
 * The JSON schema counterpart of cleanArguments, with the same flags; a rule changed in one has to
 * change in the other.
 */
export function parametersFor(imageControls = false, imageControlsV2 = false, actions = false): UnknownRecord {
  const typed = (keys: readonly string[], type: string) => keys.map((key) => [key, { type }] as const)
  const controls = controlsFor(imageControls, imageControlsV2)
  const settings = Object.fromEntries<object>([
    ...Object.entries(TEXT_LIMITS).map(
      ([key, maxLength]) => [key, { type: 'string', minLength: 1, maxLength }] as const,
    ),
    ...typed(['generateAudio'], 'boolean'),
    ...typed(NUMBERS, 'number'),
    ...controls.map((key) => [key, { type: key === 'raw' ? 'boolean' : 'number' }] as const),
  ])
  const choices = {
    mode: { type: 'string', enum: MODES },
    configuration: { type: 'object', minProperties: 1, additionalProperties: false, properties: settings },
    ...(actions && { midjourneyAction: mjParameters }),
  }
  const keys = Object.keys(choices)
  // Hides the imported `without` inside this function. With two other choices, `required: others`
  // would match just when both are present, and `not` would then let one of them through beside
  // the chosen key; `anyOf` matches as soon as either is there.
  const without = (others: readonly string[]) =>
    others.length === 1 ? { required: others } : { anyOf: others.map((key) => ({ required: [key] })) }
  return {
    type: 'object',
    additionalProperties: false,
    required: ['nodeRef'],
    properties: { nodeRef: { type: 'string', pattern: VISIBLE_NODE_REF.source }, ...choices },
    oneOf: keys.map((key) => ({ required: [key], not: without(keys.filter((other) => other !== key)) })),
  }
}

export const parameters = parametersFor()

/**
 * assertSummary compares a plan's summary with this text exactly, so a changed wording refuses
 * plans that carry the former one.
 */
export function description({ midjourneyAction, mode }: NodeSettingsArguments): string {
  if (midjourneyAction) return '已准备 MJ 后续动作草稿，生成时仍需确认费用。'
  if (mode) return mode === 'table' ? '已切换为表格显示并保存。' : '已切换为文字显示并保存。'
  return '已更新节点设置并保存。'
}

export const isPlan = (value: unknown): boolean => isOneOf(asRecord(value).schema, SCHEMAS)

export function createCodec(ports: DigestPorts): PlanCodec<NodeSettingsPlan> {
  type Plan = Readonly<Record<(typeof PLAN_KEYS)[number], unknown>>

  function assertNoConfiguration(plan: Plan): void {
    for (const key of CONFIGURATION_MEMBERS) literal(plan[key], null, fail)
  }

  // The intent has to name the action of the call and the same candidate. Candidates count from 1
  // in the call and from 0 in the intent, so candidate 3 needs index 2. Without a candidate the
  // index is not compared.
  function assertAction(plan: Plan, { action, candidate }: MjActionSelector): void {
    assertNoConfiguration(plan)
    const operation = cleanMjOperation(plan.operation)
    const intent = decode(operation.intentJson)
    literal(intent.action, action, fail)
    if (candidate !== undefined) literal(intent.origin.index, candidate - 1, fail)
    // The action has to start from another node than the one that the plan changes.
    if (operation.sourceNodeId === plan.nodeId) fail()
    assertSameData(ports, plan.publicSettings, { kind: 'image', action }, fail)
  }

  function assertConfiguration(plan: Plan): void {
    const operation = exactRecord(plan.operation, ['type', 'configuration'], fail)
    literal(operation.type, 'media-update', fail)
    const controls = controlsFor(
      plan.schema === IMAGE_SCHEMA || plan.schema === IMAGE_V2_SCHEMA,
      plan.schema === IMAGE_V2_SCHEMA,
    )
    const configuration = exactRecord(
      operation.configuration,
      ['snapshotDigest', 'modelChoiceId', 'specChoiceId'],
      fail,
      [...SELECTION_KEYS, ...controls],
    )
    // One digest ties three places together: the operation, the catalogue snapshot and the
    // expected configuration must name the same snapshot.
    const snapshotDigest = hex64(configuration.snapshotDigest, fail)
    const snapshot = plainRecord(plan.configurationSnapshot, fail)
    literal(snapshot.available, true, fail)
    literal(snapshot.snapshotDigest, snapshotDigest, fail)
    plainRecord(plan.configurationFacts, fail)

    const kind = oneOf(plainRecord(plan.publicSettings, fail).kind, MEDIA_KINDS, fail)
    const expected = plainRecord(plan.expectedConfiguration, fail)
    literal(expected.kind, kind, fail)
    literal(expected.mediaSnapshotDigest, snapshotDigest, fail)
    // An image plan of the first schema must carry its choices; with another kind or a later
    // schema the member must be null.
    const needsChoices = plan.schema === SCHEMA && kind === 'image'
    if (needsChoices) plainRecord(plan.imageChoices, fail)
    else literal(plan.imageChoices, null, fail)

    const selection = plainRecord(expected.selection, fail)
    // An operation may leave out the aspect ratio though the expected selection has one; it is
    // then dropped from the comparison. With `1:1` expected, an operation without the key passes
    // and one with `16:9` fails.
    const shown = 'aspectRatio' in configuration ? selection : without(selection, 'aspectRatio')
    assertSameData(ports, configuration, withoutAbsent({ ...shown, snapshotDigest }), fail)
  }

  // The order counts: the schema selects the frame rules, the frame yields the arguments of the
  // call, and the arguments decide which operation and summary are expected.
  function clean(value: unknown): NodeSettingsPlan {
    const plan = exactRecord(value, PLAN_KEYS, fail)
    const schema = oneOf(plan.schema, SCHEMAS, fail)
    const identity = (sourceDigest: string) =>
      ports.digest('assistant-main-node-settings-identity-v1', { sourceDigest, nodeId: plan.nodeId })
    const stored = assertPlanFrame(
      plan,
      { ports, schema, toolNames: [NAME], idPrefix: 'main-settings', identity },
      fail,
    )
    const hasControls = schema === IMAGE_SCHEMA || schema === IMAGE_V2_SCHEMA
    const args = cleanArguments(stored, hasControls, schema === IMAGE_V2_SCHEMA, schema === MJ_SCHEMA)
    text(plan.nodeId, { maxLength: 512, noControls: true }, fail)
    assertPlannedNode(plan, args.nodeRef, fail)
    literal(plan.requiresConfirmation, false, fail)

    // Under this schema a call with `mode` or `configuration` still passes cleanArguments, but is
    // refused here for want of an action.
    if (schema === MJ_SCHEMA) assertAction(plan, args.midjourneyAction ?? fail())
    else if (args.mode) {
      assertNoConfiguration(plan)
      assertSameData(ports, plan.operation, { type: 'switch-mode', mode: args.mode }, fail)
      assertSameData(ports, plan.publicSettings, { mode: args.mode }, fail)
    } else assertConfiguration(plan)

    // The flag and the change list must agree: true requires no changes and no actions, false
    // exactly one change of this node with differing digests and a single `v2_update_node`.
    if (boolean(plan.unchanged, fail)) {
      list(plan.changes, { max: 0 }, () => fail(), fail)
      list(plan.actionTypes, { max: 0 }, () => fail(), fail)
    } else {
      assertSingleNodeChange(plan.changes, plan.nodeId, fail)
      assertSameData(ports, plan.actionTypes, ['v2_update_node'], fail)
    }
    assertSummary(plan, description(args), fail)
    return value as NodeSettingsPlan
  }

  return Object.freeze({ clean })
}

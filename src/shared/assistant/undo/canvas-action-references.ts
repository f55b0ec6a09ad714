/*
 * Checks the records that describe a planned canvas action, and words the timeline from their
 * summaries. A confirmation and a reference take the same path: exact keys, cleaned scope, the row
 * of `KINDS` for the capability, single fields, and last a digest recomputed over everything but
 * the digest itself. The row ties tool, action, risk, target limit and wording together, so a
 * record cannot mix parts of two operations. A recovery wraps a reference and has it checked by
 * the same reader. Accepted records come back frozen.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import {
  exactRecord,
  hex64,
  type Fail,
  literal,
  matching,
  oneOf,
  refuse,
  refuseBare,
  safeInteger,
} from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { codePointLength } from '#shared/kit/values.ts'
import { ASSISTANT_MODES, type AssistantRuntimeMode } from '../runtime/risk-policy.ts'
import { isAssistantCanvasMutationSummaryV2, MUTATION_CAPABILITIES } from '../plans/mutation-description.ts'

// What the page and the user see of a change that a cloud run has planned. Neither record permits anything: the plan and
// its grant stay in the main process.

export const CONFIRMATION_V2_SCHEMA = 'assistant-provider-canvas-confirmation-reference-v2'
/**
 * Names the record and is also the first argument of its digest, so the reader and whoever seals a
 * reference must use the same text.
 */
export const ACTION_REFERENCE_SCHEMA = 'assistant-provider-canvas-tool-reference-v2'
export const RECOVERY_SCHEMA = 'assistant-provider-canvas-recovery-v2'
/** What the plan rests on has become too old while the user was thinking. */
export const CONFIRMATION_V2_EXPIRED = 'ASSISTANT_PROVIDER_CANVAS_CONFIRMATION_V2_EXPIRED'
/** Five minutes: exactly so long may the user take. */
export const CONFIRMATION_V2_MAX_AGE = 300_000
/**
 * Spread into `CONFIRMATION_KEYS`, so a name added here becomes a required field of every
 * confirmation. Its type and its own check have to be added separately.
 */
export const CONFIRMATION_V2_IDENTITY = Object.freeze([
  'scope',
  'requestId',
  'providerRunId',
  'modelCallRef',
  'toolCallId',
  'actionId',
  'executionKey',
] as const)

/**
 * The first text of each pair is the summary a record must carry to the letter; the second is the
 * shorter wording of the timeline. Rewording a first text makes records that hold the old one
 * unreadable.
 */
const CREATIONS = {
  text: ['创建文本节点（草稿，不运行生成）', '创建文字节点'],
  image: ['创建图片节点（草稿，不运行生成）', '创建图片草稿'],
  video: ['创建视频节点（草稿，不运行生成）', '创建视频草稿'],
  audio: ['创建音频节点（草稿，不运行生成）', '创建音频草稿'],
  table: ['创建表格模式文本节点（草稿）', '创建表格'],
  'shot-list': ['创建分镜表（文本节点草稿）', '创建分镜表'],
  'asset-prep': ['创建资产准备表（文本节点草稿）', '创建资产准备表'],
  'character-assets': ['创建角色资产表（文本节点草稿）', '创建角色资产表'],
  'scene-assets': ['创建场景资产表（文本节点草稿）', '创建场景资产表'],
} as const

/** Of a new node, by its kind or by the template of its table. */
export const CONFIRMATION_V2_SUMMARIES: Readonly<Record<string, string>> = Object.freeze(
  Object.fromEntries(Object.entries(CREATIONS).map(([kind, [summary]]) => [kind, summary])),
)
export const FOCUS_V2_SUMMARY = '聚焦画布节点（只移动镜头）'
/**
 * Marks a summary as a paid generation, and its length is what `titleOf` cuts off the front.
 */
export const GENERATION_V2_PREFIX = '生成素材（付费）：'
/**
 * Counted in UTF-16 units by `length`, whereas `MAX_TITLE` counts code points.
 */
const MAX_GENERATION_SUMMARY = 700
const MAX_TITLE = 32

/**
 * Beyond the prefix the text is free, since it carries a title. Only its length and control
 * characters are limited, so this proves the form of the summary and not its details.
 */
export const isGenerationSummaryV2 = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.startsWith(GENERATION_V2_PREFIX) &&
  value.length <= MAX_GENERATION_SUMMARY &&
  !/[\u0000-\u001f\u007f]/.test(value)

type Action = 'generate' | 'focus' | 'mutate' | 'create'

/**
 * Confirmations use the tool name and the risk levels, references use the action and the target
 * limit, and both use `isSummary`.
 */
interface ActionKind {
  readonly action: Action
  readonly toolName: string
  readonly riskLevels: readonly ConfirmedRisk[]
  readonly maxTargets: number
  readonly isSummary: (value: unknown) => boolean
}

type ConfirmedRisk = 'low' | 'confirm' | 'paid'

/**
 * Keyed by capability. Supporting another operation takes a row here, and its summary must also be
 * known to `activityCopyForSummaryV2`, which would otherwise refuse it.
 */
const KINDS: Readonly<Record<string, ActionKind>> = {
  'canvas-run-generation-v2': {
    action: 'generate',
    toolName: 'tessary_canvas_run_generation',
    riskLevels: ['paid'],
    maxTargets: 1,
    isSummary: isGenerationSummaryV2,
  },
  'canvas-focus-nodes-v2': {
    action: 'focus',
    toolName: 'tessary_canvas_focus_nodes',
    riskLevels: ['low'],
    maxTargets: 32,
    isSummary: (value) => value === FOCUS_V2_SUMMARY,
  },
  'canvas-create-node-v2': {
    action: 'create',
    toolName: 'tessary_canvas_create_node',
    riskLevels: ['low'],
    maxTargets: 1,
    // The cast only satisfies `includes`; a value that is not a string equals none of the texts.
    isSummary: (value) => Object.values(CONFIRMATION_V2_SUMMARIES).includes(value as string),
  },
  ...Object.fromEntries(
    Object.entries(MUTATION_CAPABILITIES).map(([capabilityId, name]): [string, ActionKind] => [
      capabilityId,
      {
        action: 'mutate',
        toolName: `tessary_canvas_${name}`,
        riskLevels: ['low', 'confirm'],
        maxTargets: 256,
        isSummary: isAssistantCanvasMutationSummaryV2,
      },
    ]),
  ),
}

/**
 * The own-property test refuses inherited names such as "toString" and is what justifies the
 * non-null assertion.
 */
const kindOf = (capabilityId: unknown, fail: Fail): ActionKind =>
  typeof capabilityId === 'string' && Object.hasOwn(KINDS, capabilityId)
    ? KINDS[capabilityId]!
    : fail('unsupported confirmed operation')

/**
 * With the `u` flag the limit of 180 counts code points. Slashes, backslashes and control
 * characters are excluded.
 */
const LOCAL_ID = /^[^\u0000-\u001f\u007f/\\]{1,180}$/u

/**
 * The pattern lets spaces through, so an id with a space at either end is caught by the comparison
 * with its trimmed form.
 */
function localId(value: unknown, fail: Fail): string {
  const id = matching(value, LOCAL_ID, fail)
  return id === id.trim() ? id : fail('identity is invalid')
}

export interface ProviderCanvasConfirmation {
  readonly schema: typeof CONFIRMATION_V2_SCHEMA
  readonly scope: RunScope
  readonly requestId: string
  readonly providerRunId: string
  readonly modelCallRef: string
  readonly toolCallId: string
  readonly actionId: string
  readonly executionKey: string
  readonly confirmationId: string
  readonly intentDigest: string
  readonly toolName: string
  readonly capabilityId: string
  readonly riskLevel: ConfirmedRisk
  readonly summary: string
  readonly goalRevision: number
  readonly createdAt: number
  /**
   * Exactly `CONFIRMATION_V2_MAX_AGE` after `createdAt`, in milliseconds.
   */
  readonly expiresAt: number
  readonly summaryDigest: string
}

const CONFIRMATION_KEYS = [
  'schema',
  ...CONFIRMATION_V2_IDENTITY,
  'confirmationId',
  'intentDigest',
  'toolName',
  'capabilityId',
  'riskLevel',
  'summary',
  'goalRevision',
  'createdAt',
  'expiresAt',
  'summaryDigest',
] as const

const failConfirmation = refuse('ASSISTANT_PROVIDER_CANVAS_CONFIRMATION_V2_INVALID')

/**
 * Proves that the record is well formed and unaltered since its digest was taken. It reads no
 * clock, so a confirmation whose time has run out is still accepted here.
 */
export function cleanAssistantProviderCanvasConfirmationReferenceV2(value: unknown): ProviderCanvasConfirmation {
  const fail = failConfirmation
  const given = exactRecord(value, CONFIRMATION_KEYS, fail)
  // `runScope` is not handed `fail`, so an error that it throws does not get this reader's code.
  const scope = runScope(given.scope)
  const { toolName, riskLevels, isSummary } = kindOf(given.capabilityId, fail)
  const isKnown =
    given.schema === CONFIRMATION_V2_SCHEMA &&
    given.toolName === toolName &&
    riskLevels.includes(given.riskLevel as ConfirmedRisk) &&
    isSummary(given.summary)
  if (!isKnown) fail('unsupported confirmed operation')
  // These ids may hold any script and inner spaces. The two provider ids below are held to a
  // narrow ASCII set and have their own lengths.
  for (const key of ['requestId', 'modelCallRef', 'actionId', 'executionKey', 'confirmationId'] as const) {
    localId(given[key], fail)
  }
  matching(given.providerRunId, /^[A-Za-z0-9._:-]{1,80}$/, fail)
  matching(given.toolCallId, /^[A-Za-z0-9._:-]{1,128}$/, fail)
  // The digests, the goal revision and both times share this one refusal text.
  const invalid = () => fail('invalid lifetime or digest')
  hex64(given.intentDigest, invalid)
  hex64(given.summaryDigest, invalid)
  safeInteger(given.goalRevision, { min: 1 }, invalid)
  const createdAt = safeInteger(given.createdAt, { min: 0 }, invalid)
  // An equality and not an upper limit: for a `createdAt` of 1000 only 301,000 passes, and a
  // shorter lifetime is refused as well.
  if (safeInteger(given.expiresAt, { min: 0 }, invalid) !== createdAt + CONFIRMATION_V2_MAX_AGE) invalid()
  // The digest covers the cleaned scope and all other fields except itself. Whoever seals a
  // confirmation must leave `summaryDigest` out in the same way.
  const { summaryDigest, ...body } = { ...given, scope }
  if (summaryDigest !== digest(CONFIRMATION_V2_SCHEMA, body)) fail('confirmation description changed')
  return deepFreeze({ ...body, summaryDigest }) as ProviderCanvasConfirmation
}

/** The handle by which the page claims, reports and recovers an action. */
export interface ProviderCanvasActionReference {
  readonly schema: typeof ACTION_REFERENCE_SCHEMA
  readonly scope: RunScope
  readonly actionRef: string
  readonly executionKey: string
  readonly intentDigest: string
  readonly actionGrantDigest: string
  readonly capabilityId: string
  readonly action: Action
  /**
   * At least 1, and at most the `maxTargets` of the capability.
   */
  readonly targetCount: number
  readonly summary: string
  readonly assistantModeId: AssistantRuntimeMode
  readonly referenceDigest: string
}

const REFERENCE_KEYS = [
  'schema',
  'scope',
  'actionRef',
  'executionKey',
  'intentDigest',
  'actionGrantDigest',
  'capabilityId',
  'action',
  'targetCount',
  'summary',
  'assistantModeId',
  'referenceDigest',
] as const

const failReference = refuseBare('ASSISTANT_PROVIDER_CANVAS_PRODUCT_REFERENCE_V2_INVALID')

/**
 * The capability is looked up before the action, count and summary, because its row says what each
 * of them may be.
 */
export function cleanAssistantProviderCanvasProductReferenceV2(value: unknown): ProviderCanvasActionReference {
  const fail = failReference
  const given = exactRecord(value, REFERENCE_KEYS, fail)
  literal(given.schema, ACTION_REFERENCE_SCHEMA, fail)
  const scope = runScope(given.scope)
  const { action, maxTargets, isSummary } = kindOf(given.capabilityId, fail)
  literal(given.action, action, fail)
  // A focus may name 32 nodes but not 33, while a creation or generation names exactly one.
  safeInteger(given.targetCount, { min: 1, max: maxTargets }, fail)
  if (!isSummary(given.summary)) fail()
  oneOf(given.assistantModeId, ASSISTANT_MODES, fail)
  localId(given.actionRef, fail)
  localId(given.executionKey, fail)
  // The form of all three digests is checked, but only `referenceDigest` can be recomputed from
  // the record itself.
  for (const key of ['intentDigest', 'actionGrantDigest', 'referenceDigest'] as const) hex64(given[key], fail)
  const { referenceDigest, ...body } = { ...given, scope }
  literal(referenceDigest, digest(ACTION_REFERENCE_SCHEMA, body), fail)
  return deepFreeze({ ...body, referenceDigest }) as ProviderCanvasActionReference
}

/** A claimed action whose page has to look at what was really done. */
export interface ProviderCanvasRecovery {
  readonly schema: typeof RECOVERY_SCHEMA
  readonly reference: ProviderCanvasActionReference
  /**
   * The single state that is accepted; any other text makes the whole recovery invalid.
   */
  readonly availability: 'ready-to-reconcile'
}

const failRecovery = refuseBare('ASSISTANT_PROVIDER_CANVAS_RECOVERY_V2_INVALID')

/**
 * A faulty inner reference throws the reference's error code, not the recovery's, so callers can
 * meet either.
 */
export function cleanAssistantProviderCanvasRecoveryV2(value: unknown): ProviderCanvasRecovery {
  const given = exactRecord(value, ['schema', 'reference', 'availability'], failRecovery)
  // A shallow freeze is enough, because the inner reference was already frozen deeply by its own
  // reader.
  return Object.freeze({
    schema: literal(given.schema, RECOVERY_SCHEMA, failRecovery),
    reference: cleanAssistantProviderCanvasProductReferenceV2(given.reference),
    availability: literal(given.availability, 'ready-to-reconcile', failRecovery),
  })
}

export interface ActivityCopy {
  readonly activity: string
  readonly verified: string
}

/**
 * Takes the text between the prefix and the first full-width semicolon or middle dot with spaces
 * around it. A title of "海" followed by " · 模型" gives "海"; a dot without spaces stays part of the
 * title.
 */
function titleOf(summary: string): string {
  const title = summary
    .slice(GENERATION_V2_PREFIX.length)
    .split(/\s+·\s+|；/, 1)[0]!
    .trim()
  const isLong = codePointLength(title) > MAX_TITLE
  // `Array.from` splits by code point, so a surrogate pair is not cut in half. Keeping 31 leaves
  // room for the ellipsis within the 32.
  return isLong
    ? `${Array.from(title)
        .slice(0, MAX_TITLE - 1)
        .join('')}…`
    : title
}

/** What the run's timeline says of an action while it goes on, and once its result was read back. */
export function activityCopyForSummaryV2(summary: unknown): ActivityCopy {
  if (isGenerationSummaryV2(summary)) {
    // The title can be empty after trimming, and then the general word stands in for it.
    const activity = `生成${titleOf(summary) || '素材'}`
    return Object.freeze({ activity, verified: `${activity}结果已保存并核对` })
  }
  // Handled apart because its second text says only that locating the nodes was started, not that
  // a result was checked.
  if (summary === FOCUS_V2_SUMMARY) return Object.freeze({ activity: '聚焦画布节点', verified: '已发起节点定位' })
  // A mutation summary is already short enough to be its own activity; a creation is swapped for
  // the second text of its pair.
  const activity = isAssistantCanvasMutationSummaryV2(summary)
    ? summary
    : Object.values(CREATIONS).find(([text]) => text === summary)?.[1]
  // Reached by an unknown text and by a value that is no string. It throws the confirmation's
  // error code although no confirmation is being read.
  if (!activity) return failConfirmation('summary has no activity')
  return Object.freeze({ activity, verified: `已核对${activity}结果` })
}

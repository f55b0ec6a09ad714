/*
 * Checks the arguments of a draft call and settles the configuration of the new node before a plan
 * is made. Validation comes first, then the canvas context is read, settings are taken from a
 * reference or a default, and the choice is resolved against the context's capability descriptor;
 * prepareDomainPlan gets the finished draft. Answers for the model travel as errors that carry a
 * preparation, so a deep step can end the work, and prepare turns them back into return values.
 * Other errors reach the caller unchanged.
 */
import {
  CONFIGURATION_ARGUMENTS_INVALID,
  CONFIGURATION_INVALID,
  type ExpectedBasicConfiguration,
  resolveExpectedBasicConfigurationV2,
} from '#shared/assistant/capabilities/expected-configuration.ts'
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import type { NodeConfigurationRequest } from '#shared/assistant/catalogue/types.ts'
import { clean as cleanTable } from '#shared/assistant/plans/table-draft.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { frozenJsonClone, type JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText, codePointLength, isOneOf, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { PreparedDraft } from '../../records/canvas-plans/create-draft-plan.ts'
import { assertQualifiedImageSelection } from '../../records/generation/images/choices.ts'
import { matches as matchesPurpose, valid as isValidPurpose } from '../../records/generation/purposes.ts'
import type { HarnessToolCall, HarnessToolPreparation } from '../../records/tools/types.ts'
import type { HarnessReferences } from './references.ts'
import type { CanvasContext } from './types.ts'

/**
 * 'table' is not in this list: it is accepted only with tableDrafts on, and its arguments have
 * another shape.
 */
const KINDS = ['text', 'image', 'video', 'audio'] as const
const LIMITS = { title: 48, content: 4096, aspectRatio: 16, configurationRef: 160 } as const
/** Tabs and line breaks may stand in a text. */
const CONTROL = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/

export const DESCRIPTION = '创建并填写文字或媒体草稿。未指定设置时采用当前默认值；草稿创建不等于付费生成。'

export const PARAMETERS = Object.freeze({
  type: 'object',
  additionalProperties: false,
  required: ['kind', 'content'],
  properties: {
    kind: { type: 'string', enum: KINDS },
    title: { type: 'string', maxLength: LIMITS.title },
    content: { type: 'string', maxLength: LIMITS.content },
    aspectRatio: { type: 'string', maxLength: LIMITS.aspectRatio },
    configurationRef: { type: 'string', maxLength: LIMITS.configurationRef },
  },
})

/**
 * An absent title is fine, but an empty one, or one with outer spaces, is refused and not trimmed.
 * The caller picks the forbidden characters.
 */
const isTitle = (title: unknown, forbidden: RegExp): boolean =>
  title === undefined ||
  (typeof title === 'string' &&
    title !== '' &&
    title === title.trim() &&
    codePointLength(title) <= LIMITS.title &&
    !forbidden.test(title))

const hasOnly = (args: UnknownRecord, keys: readonly string[]) => Object.keys(args).every((key) => keys.includes(key))

/**
 * cleanTable judges titles and rows. The title of a table may hold no tab or line break, while
 * that of a plain draft may have them inside.
 */
function isTableDraft(args: UnknownRecord): boolean {
  const { title, titles, rows } = args
  const isTable = orNull(() => cleanTable({ titles, rows })) !== null
  return hasOnly(args, ['kind', 'title', 'titles', 'rows']) && isTitle(title, /[\u0000-\u001f\u007f]/) && isTable
}

/** Never throws. */
export function validateHarnessDraftArguments(value: unknown, tableDrafts = false): boolean {
  // A value that cannot be cloned as JSON becomes null and fails the next check, so the caller
  // gets false and no error.
  const args = orNull(() => frozenJsonClone(value))
  if (!isRecord(args)) return false
  const { kind, title, content, aspectRatio, configurationRef } = args
  if (tableDrafts && kind === 'table') return isTableDraft(args)
  // Counts UTF-16 units, unlike the code points used for title and content: an emoji such as 😀
  // counts 2 here and 1 there.
  const isShort = (text: unknown, max: number) => text === undefined || (typeof text === 'string' && text.length <= max)
  // content must be present but may be empty. For aspectRatio and configurationRef just type and
  // length are checked; whether they can be used is settled in expectedConfiguration.
  return (
    hasOnly(args, Object.keys(PARAMETERS.properties)) &&
    isOneOf(kind, KINDS) &&
    typeof content === 'string' &&
    codePointLength(content) <= LIMITS.content &&
    !CONTROL.test(content) &&
    isTitle(title, CONTROL) &&
    isShort(aspectRatio, LIMITS.aspectRatio) &&
    isShort(configurationRef, LIMITS.configurationRef)
  )
}

/** What the registry revision adds to a draft's arguments. */
interface DraftFeatures {
  readonly generationPurposes?: boolean
  readonly tableDrafts?: boolean
}

/**
 * With purposes on, isValidPurpose gets the plain check as a function and has the last word.
 */
export function draftValidator({ generationPurposes = false, tableDrafts = false }: DraftFeatures) {
  const isDraft = (args: unknown) => validateHarnessDraftArguments(args, tableDrafts)
  return (args: unknown): boolean => (generationPurposes ? isValidPurpose(args, isDraft, true) : isDraft(args))
}

export interface DraftPreparerOptions extends DraftFeatures {
  readonly readContext: (taskId: string) => Promise<CanvasContext>
  readonly references: Pick<HarnessReferences, 'resolve'>
  readonly prepareDomainPlan: (prepared: PreparedDraft, context: CanvasContext) => Promise<HarnessToolPreparation>
}

export interface DraftCallInput {
  readonly taskId: string
  readonly call: HarnessToolCall
  readonly signal: AbortSignal
}

const refused = (content: string, reasonCode?: string): HarnessToolPreparation => ({
  status: 'rejected',
  effects: 'none',
  content,
  ...(reasonCode && { reasonCode }),
})

const STALE = refused('草稿参数或引用已失效，请重新选择可用设置。')
const NOT_READY = {
  busy: refused('画布正在进行交互，本次尚未创建节点。请在操作结束后继续。', 'MAIN_CANVAS_USER_INTERACTION_ACTIVE'),
  'image-unavailable': refused('当前图片服务的可用规格尚未确认，本次未创建或生成。', 'MAIN_IMAGE_CATALOG_UNAVAILABLE'),
} as const
const NO_DEFAULT = refused(
  '当前默认生成模型或规格不可用，请在模型设置中重新选择。',
  'MAIN_GENERATION_DEFAULT_UNAVAILABLE',
)
const NO_DEFAULT_IMAGE = refused(
  '当前默认图片模型或规格不可用，请在模型设置中重新选择。',
  'MAIN_IMAGE_DEFAULT_UNAVAILABLE',
)
/**
 * Gives five codes the same answer, for example HARNESS_REFERENCE_EXPIRED leads to STALE.
 */
const REFERENCE_ANSWERS = Object.fromEntries(
  ['SCOPE', 'EXPIRED', 'OPERATION', 'STALE', 'NOT_AUTHORIZED'].map((reason) => [`HARNESS_REFERENCE_${reason}`, STALE]),
)
/**
 * Invalid arguments ask for another choice of settings; an invalid configuration sends the user to
 * the model settings.
 */
const CONFIGURATION_ANSWERS = { [CONFIGURATION_ARGUMENTS_INVALID]: STALE, [CONFIGURATION_INVALID]: NO_DEFAULT }

/** Ends the preparation with this answer, from any of its steps. */
function refuse(preparation: HarnessToolPreparation): never {
  // The preparation rides on the error, where prepare looks for it.
  throw Object.assign(new Error(asText(preparation.content)), { preparation })
}

/** Failures that the model or the user can mend, each with the answer that says so. */
async function explained<Result>(
  work: () => Result | Promise<Result>,
  answers: Readonly<Record<string, HarnessToolPreparation>>,
): Promise<Result> {
  try {
    // The await is needed so that a rejected promise lands in this catch.
    return await work()
  } catch (error) {
    const answer = answers[errorCode(error) ?? '']
    // A code that is not in the table is thrown on as it came, so an unexpected failure is not
    // disguised as an answer.
    if (answer) return refuse(answer)
    throw error
  }
}

/** Settles what a new node will be, before anything is sent. */
export function createHarnessDraftPreparer(options: DraftPreparerOptions) {
  const { readContext, references, prepareDomainPlan, generationPurposes = false } = options
  const ports = [readContext, prepareDomainPlan, references?.resolve]
  // A missing port fails when the preparer is made, not halfway through a call.
  if (!ports.every((port) => typeof port === 'function')) throw codedError('HARNESS_DRAFT_PORTS_INVALID')
  const validate = draftValidator(options)

  /** An explicit reference, or the user's default; otherwise the canvas's own. */
  async function chosenSettings(
    { kind, configurationRef }: JsonObject,
    taskId: string,
    { scopeKey, defaultConfiguration, imageChoices }: CanvasContext,
  ): Promise<UnknownRecord | undefined> {
    // A given reference goes before the default, and one that fails does not fall back to it.
    if (typeof configurationRef === 'string') {
      const use = { taskId, scopeKey, operation: 'create' }
      const binding = await explained(() => references.resolve(configurationRef, use), REFERENCE_ANSWERS)
      const { kind: ofKind, selection } = asRecord(binding.value)
      // The reference must hold a configuration of the same kind: one made for 'video' is refused
      // for an 'image' draft.
      return binding.kind === 'configuration' && ofKind === kind ? asRecord(selection) : refuse(STALE)
    }
    if (defaultConfiguration) {
      // A default for another kind, or one that is not 'configured', is refused and not passed
      // over.
      const isUsable = defaultConfiguration.kind === kind && defaultConfiguration.status === 'configured'
      return isUsable ? defaultConfiguration.selection : refuse(NO_DEFAULT)
    }
    // Where image choices exist, a default selection is required. Without them, undefined means
    // that no settings were chosen.
    return imageChoices ? (imageChoices.defaultSelection ?? refuse(NO_DEFAULT_IMAGE)) : undefined
  }

  async function expectedConfiguration(
    args: JsonObject,
    taskId: string,
    context: CanvasContext,
  ): Promise<ExpectedBasicConfiguration> {
    const descriptor = readAssistantNodeCapabilityDescriptorV2(context.summary)
    const { kind, aspectRatio } = args
    // The validator looks at the ratio's length alone, so a ratio on a text or audio draft passes
    // there and is refused here.
    if (aspectRatio !== undefined && !isOneOf(kind, ['image', 'video'])) refuse(STALE)
    const settings = await chosenSettings(args, taskId, context)
    const { snapshotDigest } = descriptor.mediaConfiguration
    // The call's ratio is spread after the settings and replaces theirs: settings with '16:9' and
    // a call with '1:1' give '1:1'. With neither settings nor ratio there is no configuration.
    // snapshotDigest comes last, so the request names the descriptor read for this call.
    const configuration =
      settings || aspectRatio !== undefined
        ? ({
            ...settings,
            ...(aspectRatio !== undefined && { aspectRatio }),
            snapshotDigest,
          } as NodeConfigurationRequest)
        : undefined
    // A table is resolved as text, because the choice knows media kinds and text but no table.
    const choice = {
      kind: (kind === 'table' ? 'text' : kind) as MediaKind | 'text',
      ...(configuration && { configuration }),
    }
    const expected = await explained(
      () => resolveExpectedBasicConfigurationV2(choice, descriptor),
      CONFIGURATION_ANSWERS,
    )
    const { imageChoices } = context
    // The check reports a bad selection by throwing, which orNull turns into null. Without image
    // choices it is skipped.
    const isQualified = !imageChoices || orNull(() => assertQualifiedImageSelection(imageChoices, expected)) !== null
    const isFit = !generationPurposes || matchesPurpose(args, context, expected)
    return isQualified && isFit ? expected : refuse(STALE)
  }

  async function prepareDraft({ taskId, call, signal }: DraftCallInput): Promise<HarnessToolPreparation> {
    // Comes before the context is read, so bad arguments cost no look at the canvas.
    if (!validate(call.args)) return STALE
    const args = frozenJsonClone(call.args) as JsonObject
    const context = await readContext(taskId)
    // A canvas that is not ready ends the work before a reference is resolved.
    if (context.readiness) return NOT_READY[context.readiness]
    const expected = await expectedConfiguration(args, taskId, context)
    // Nothing was written, so nothing is uncertain.
    if (signal.aborted) return refused('本次准备已停止。')
    const { kind, title, content } = args
    // The titles and rows of a table are not passed on here, just kind, title and content.
    const texts = { kind: kind as string, title: asText(title), content: asText(content) }
    return prepareDomainPlan({ taskId, callId: call.id, ...texts, expectedConfiguration: expected }, context)
  }

  return Object.freeze({
    async prepare(input: DraftCallInput): Promise<HarnessToolPreparation> {
      try {
        return await prepareDraft(input)
      } catch (error) {
        // Tells the answers made by refuse from real failures, which are thrown on.
        const { preparation } = error as { readonly preparation?: HarnessToolPreparation }
        if (preparation) return preparation
        throw error
      }
    },
  })
}

/*
 * Cleans an unknown record into the cloud part of a pool item, or gives undefined when the app id
 * or model id is missing. The routing mode is settled before the rest, because it decides whether
 * a provider or a list of lines survives. Optional values are first worked out as undefined and
 * then removed together, so a key that is present carries a value. Lines, badges and input flags
 * have cleaners of their own, while the assistant fields come as one group from their own module.
 */
import { normalizeGenerationInputHints, type GenerationInputHints } from '../inputs/input-hints.ts'
import {
  asList,
  asRecord,
  finiteOr,
  isOneOf,
  isRecord,
  trimmedText,
  unique,
  withoutAbsent,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import { normalizeAssistantContextFields, type AssistantContextFields } from './assistant-context.ts'
import { firstOfEach, normalizeCloudModelSpecs, unlessEmpty, type CloudModelSpec } from './model-specs.ts'
import { nonBlankTexts, scalarText } from './texts.ts'

/** `auto`: the service routes the task itself. `user_select`: the user picks one of the model's lines. */
export type ModelRoutingMode = 'auto' | 'user_select'

export interface CloudModelLine {
  readonly id: string
  readonly name: string
  readonly isDefault?: true
  readonly sortOrder?: number
  readonly specs: readonly CloudModelSpec[]
}

export interface CloudInputCapabilities {
  readonly text?: true
  readonly image?: true
  /**
   * Either the bare flag or the trimmed text that the record gave in its place.
   */
  readonly video?: true | string
  readonly audio?: true | string
  readonly document?: true | string
}

/** The cloud part of a model pool item. */
export interface CloudModelBinding extends AssistantContextFields {
  readonly appId: string
  readonly endpoint: string
  readonly quoteEndpoint?: string
  readonly modelId: string
  readonly generationInputHints?: GenerationInputHints
  /**
   * Only checked to be a record; its contents are passed on unread.
   */
  readonly capabilityProfile?: UnknownRecord
  readonly inputCapabilities?: CloudInputCapabilities
  readonly defaultSpecId: string | null
  /** Its presence alone says that the catalogue declares its default specs explicitly. */
  readonly legacyDefaultSpecId?: string | null
  /**
   * Null when no line is named; the id is not checked against `lineOptions`.
   */
  readonly defaultLineId: string | null
  /**
   * Kept only for `auto` routing.
   */
  readonly provider?: string
  readonly allowedTaskTypes: readonly string[]
  readonly isTestModel?: true
  readonly badges?: readonly string[]
  /**
   * Kept only for `user_select`, and absent rather than empty.
   */
  readonly lineOptions?: readonly CloudModelLine[]
  readonly routingMode: ModelRoutingMode
  readonly specs: readonly CloudModelSpec[]
  readonly visibility?: 'admin' | 'public'
}

/**
 * An unknown or missing mode counts as `auto`.
 */
export const normalizeModelRoutingMode = (value: unknown): ModelRoutingMode =>
  value === 'user_select' ? 'user_select' : 'auto'

/**
 * False turns into undefined too, so a flag that is off leaves no key behind.
 */
const onlyTrue = (value: unknown): true | undefined => (value === true ? true : undefined)
const optionalText = (value: unknown): string | undefined => trimmedText(value) || undefined

export function optionalInputCapabilities(value: unknown): CloudInputCapabilities | undefined {
  const input = asRecord(value)
  // Text and image accept only an exact true, while the other three also take a description: {
  // image: 1, video: ' mp4 ' } gives { video: 'mp4' }.
  const flags = withoutAbsent({
    text: onlyTrue(input.text),
    image: onlyTrue(input.image),
    video: onlyTrue(input.video) ?? optionalText(input.video),
    audio: onlyTrue(input.audio) ?? optionalText(input.audio),
    document: onlyTrue(input.document) ?? optionalText(input.document),
  })
  // An empty object would look like declared capabilities, so it becomes undefined and the binding
  // omits the field.
  return Object.keys(flags).length > 0 ? flags : undefined
}

export function normalizeCloudModelLineOptions(value: unknown): CloudModelLine[] {
  const lines = asList(value)
    .filter(isRecord)
    .map((line) =>
      withoutAbsent({
        id: trimmedText(line.id),
        name: trimmedText(line.name),
        isDefault: onlyTrue(line.isDefault),
        sortOrder: finiteOr(line.sortOrder, undefined),
        specs: normalizeCloudModelSpecs(line.specs),
      }),
    )
  // An empty key discards the line. A nameless line gets one on purpose, so that it cannot claim
  // its id ahead of a later named line; among named lines with the same id the first wins.
  return firstOfEach(lines, (line) => (line.name === '' ? '' : line.id))
}

export function normalizeCloudModelBadges(value: unknown): readonly string[] | undefined {
  // Trimming comes before the duplicates are removed, so ' new ' and 'new' count as one badge.
  const badges = asList(value).map((badge) => (badge ? scalarText(badge).trim() : ''))
  return unlessEmpty(unique(badges.filter(Boolean)))
}

export function normalizeCloudModelBinding(value: unknown): CloudModelBinding | undefined {
  const input = asRecord(value)
  const appId = trimmedText(input.appId)
  const modelId = trimmedText(input.modelId)
  // Both ids are trimmed first, so a blank one counts as missing and the whole binding is refused.
  if (!appId || !modelId) return undefined
  const routingMode = normalizeModelRoutingMode(input.routingMode)
  // A stored null must stay distinct from a missing key, because presence itself carries meaning.
  // A blank or null value is kept as null below, and only a missing key becomes undefined and
  // drops out.
  const hasLegacyDefault = Object.hasOwn(input, 'legacyDefaultSpecId')
  // A blank endpoint becomes '/runtime/run', but a blank quote endpoint is left out. The assistant
  // fields receive the trimmed model id, so the digest names the same id as the binding. A
  // visibility other than the two known ones is dropped and not replaced by either.
  return withoutAbsent({
    appId,
    endpoint: trimmedText(input.endpoint) || '/runtime/run',
    quoteEndpoint: optionalText(input.quoteEndpoint),
    modelId,
    generationInputHints: normalizeGenerationInputHints(input.generationInputHints),
    capabilityProfile: isRecord(input.capabilityProfile) ? input.capabilityProfile : undefined,
    inputCapabilities: optionalInputCapabilities(input.inputCapabilities),
    ...normalizeAssistantContextFields(modelId, input),
    defaultSpecId: trimmedText(input.defaultSpecId) || null,
    legacyDefaultSpecId: hasLegacyDefault ? trimmedText(input.legacyDefaultSpecId) || null : undefined,
    defaultLineId: trimmedText(input.defaultLineId) || null,
    provider: routingMode === 'auto' ? optionalText(input.provider) : undefined,
    allowedTaskTypes: nonBlankTexts(input.allowedTaskTypes),
    isTestModel: onlyTrue(input.isTestModel),
    badges: normalizeCloudModelBadges(input.badges),
    lineOptions:
      routingMode === 'user_select' ? unlessEmpty(normalizeCloudModelLineOptions(input.lineOptions)) : undefined,
    routingMode,
    specs: normalizeCloudModelSpecs(input.specs),
    visibility: isOneOf(input.visibility, ['admin', 'public']) ? input.visibility : undefined,
  })
}

/*
 * Handles the optional audio purpose and voice description in a draft's arguments. One reading of
 * the purpose, with three outcomes, serves the argument check, the requested operation and the
 * match against the chosen model and spec. The base rules for drafts never see the two fields,
 * which are stripped first. The registry revision of a tool source decides whether a purpose has
 * any effect on the requested operation or on the node's settings.
 */
import type { ExpectedBasicConfiguration } from '#shared/assistant/capabilities/expected-configuration.ts'
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { rebuildCanvasV3AssistantConfigurationBundleV2 } from '#shared/assistant/catalogue/bundle.ts'
import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { frozenJsonClone, type JsonObject } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { codePointLength, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { operationsForPurpose } from '#shared/models/cloud/model-preference-capabilities.ts'
import { harnessRegistryPolicy } from '../registry/revisions.ts'

// What the audio of a draft is for. The purpose asks for an operation; it chooses no model and permits nothing.

export const PURPOSES = ['speech', 'transcribe', 'voice-design', 'voice-clone'] as const
export type AudioPurpose = (typeof PURPOSES)[number]
export type AudioOperation = `audio.${AudioPurpose}`

const MAX_DESCRIPTION = 500

/**
 * Only a literal true in the policy switches purposes on; a null policy or an absent flag counts
 * as off.
 */
export const enabled = (revision: string): boolean =>
  orNull(() => harnessRegistryPolicy(revision))?.generationPurposes === true

/**
 * Returns a copy without the two fields, so a validator that doesn't know them can judge the rest.
 * The arguments passed in stay unchanged.
 */
export function legacyArguments(args: UnknownRecord): UnknownRecord {
  const { purpose: _purpose, voiceDescription: _description, ...rest } = args
  return rest
}

/**
 * Undefined means no purpose was named, null means one was named but is unacceptable, and callers
 * must keep the two apart. A description alone implies voice design: kind audio with only a
 * voiceDescription gives 'voice-design', while kind image with purpose 'speech' gives null.
 */
function purposeOf({ kind, purpose, voiceDescription }: UnknownRecord): AudioPurpose | null | undefined {
  const named = purpose ?? (voiceDescription === undefined ? undefined : 'voice-design')
  if (named === undefined) return undefined
  return kind === 'audio' && isOneOf(named, PURPOSES) ? named : null
}

/**
 * Length counts code points, so 500 emoji of two UTF-16 units each still pass. Outer whitespace is
 * refused, not trimmed, and the control character range also bars tabs and line breaks inside the
 * text.
 */
const isDescription = (value: unknown): boolean =>
  typeof value === 'string' &&
  value.trim() !== '' &&
  value === value.trim() &&
  codePointLength(value) <= MAX_DESCRIPTION &&
  !/[\u0000-\u001f\u007f]/.test(value)

/** Whether a draft's arguments are acceptable; `isValid` judges what every draft may say. */
export function valid(value: unknown, isValid: (value: unknown) => boolean, allowsDescription = false): boolean {
  // Every check below reads this one frozen clone, so the value can't change between them. A null
  // clone is refused.
  const args = orNull(() => frozenJsonClone(value))
  if (typeof args !== 'object' || args === null || Array.isArray(args)) return false
  const { voiceDescription } = args as JsonObject
  const purpose = purposeOf(args as JsonObject)
  // A description beside another purpose, such as 'speech', is refused; beside no purpose it
  // passes, because purposeOf then yields 'voice-design'.
  const isDesign = voiceDescription === undefined || purpose === 'voice-design'
  const isAllowed = voiceDescription === undefined || (allowsDescription && isDescription(voiceDescription))
  // An undefined purpose passes here, since naming one is optional; only null is refused.
  return purpose !== null && isDesign && isAllowed && isValid(legacyArguments(args as JsonObject))
}

type Schema = UnknownRecord & { readonly properties: UnknownRecord }

export function parameters<Base extends Schema>(base: Base, allowsDescription = false): Base {
  const purpose = {
    type: 'string',
    enum: PURPOSES,
    description:
      '音频用途：speech朗读配音、transcribe转写、voice-design音色设计、voice-clone授权音色克隆。仅audio可用；不授予克隆授权。',
  }
  const voiceDescription = {
    type: 'string',
    minLength: 1,
    maxLength: MAX_DESCRIPTION,
    description: '音色设计的声音描述，与朗读正文分开。',
  }
  // The base schema's other keys, such as a list of required fields, are kept as they are, so both
  // additions stay optional. Spreading false adds nothing, which leaves voiceDescription out
  // unless it is allowed.
  const properties = { ...base.properties, purpose, ...(allowsDescription && { voiceDescription }) }
  return { ...base, properties }
}

/**
 * Null covers three cases alike: purposes are off for this revision, none was named, or the named
 * one is unacceptable.
 */
export function requested({ arguments: args, registryRevision }: ToolSource): AudioOperation | null {
  const purpose = enabled(registryRevision) ? purposeOf(args) : null
  return purpose ? `audio.${purpose}` : null
}

export interface CatalogContext {
  readonly summary: unknown
  readonly mediaCatalogFacts: unknown
}

/** The catalogue behind the choices that a context offers. */
export function bundleOf({ summary, mediaCatalogFacts }: CatalogContext) {
  const descriptor = readAssistantNodeCapabilityDescriptorV2(summary)
  const facts = mediaCatalogFacts as MediaCatalogFacts
  return { descriptor, bundle: rebuildCanvasV3AssistantConfigurationBundleV2(facts, descriptor.mediaConfiguration) }
}

/** What a spec can do; without tasks of its own, what its model can. */
export function operationsOf(
  { allowedTaskTypes }: Pick<PageCatalogModel, 'allowedTaskTypes'>,
  { taskTypes = [] }: { readonly taskTypes?: readonly string[] },
): readonly string[] {
  // The prefix is removed only at the start, so 'content-node.audio.speech' becomes 'audio.speech'
  // and a type without the prefix is unchanged. An empty task list falls back to the model's just
  // like a missing one.
  return (taskTypes.length > 0 ? taskTypes : allowedTaskTypes).map((type) => type.replace(/^content-node\./, ''))
}

/** Whether the chosen model and spec can do what the audio is for. */
export function matches(args: UnknownRecord, context: CatalogContext, expected: ExpectedBasicConfiguration): boolean {
  const purpose = purposeOf(args)
  // Without a purpose there is nothing to match, so any selection is accepted.
  if (purpose === undefined) return true
  if (purpose === null || expected.kind !== 'audio') return false
  const { modelChoiceId, specChoiceId } = expected.selection
  // A choice id that the rebuilt bundle lacks makes the destructuring throw inside orNull; a null
  // outcome counts as no match, as does an empty list of operations.
  const operations = orNull(() => {
    const model = bundleOf(context).bundle.audioModels.find(({ choiceId }) => choiceId === modelChoiceId)!
    const { rawSpec } = model.specs.find(({ publicSpec }) => publicSpec.choiceId === specChoiceId)!
    const { runtimeModelId = '' } = model.rawModel
    return operationsForPurpose(`audio.${purpose}`, runtimeModelId, rawSpec.id, operationsOf(model.rawModel, rawSpec))
  })
  return operations !== null && operations.length > 0
}

/** What a purpose adds to the settings of the draft's node. */
export function extraConfiguration({ arguments: args, registryRevision }: ToolSource): {
  readonly voiceDescription?: string
} {
  const { voiceDescription } = args
  // An empty object adds no setting when merged. The text isn't checked again here; its rules are
  // in valid.
  return enabled(registryRevision) && typeof voiceDescription === 'string' ? { voiceDescription } : {}
}

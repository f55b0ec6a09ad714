/*
 * Defines the follow-up actions and checks the three things that must agree on them: a profile, an
 * action context and a request. The protocol steers the rest, because it decides the source role,
 * the revision prefix, the accepted image protocols and the shape of the result. `assertProfile`
 * holds a marked profile to fixed inputs and results and lets an unmarked one through.
 * `assertRequest` then checks the context by itself before comparing it with the profile's mark,
 * so it relies on a mark that has already passed `assertProfile`.
 */
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, hex64, literal, matching, oneOf, safeInteger, type Fail } from '#shared/kit/records.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import type { ImageProtocol, ImageResolution, ParameterDescriptor, ProfileInputs } from '../inputs/input-profile.ts'
import { hasImageControls, IMAGE_PROTOCOLS, promptIssue } from './image-controls.ts'
import { assertImageOutputEnvelope, hasFixedGridResult, type ProfileResults } from './image-output.ts'

// Follow-up actions on a Midjourney result: their protocols, their profiles and the context that a request carries.

export const PROTOCOL_V1 = 'mj-actions-v1'
export const PROTOCOL_V2 = 'mj-actions-v2'
export const PROTOCOL = 'mj-actions-v3'
export const PROTOCOL_V4 = 'mj-actions-v4'
export const ACTION_PROTOCOLS = Object.freeze([PROTOCOL_V1, PROTOCOL_V2, PROTOCOL, PROTOCOL_V4] as const)
export const ACTIONS = Object.freeze(['vary_subtle', 'vary_strong', 'reroll', 'remix_subtle', 'remix_strong'] as const)

export type ActionProtocol = (typeof ACTION_PROTOCOLS)[number]
export type ImageAction = (typeof ACTIONS)[number]
export type PromptMode = 'inherit' | 'replace'
export type ActionSourceRole = 'candidate' | 'grid' | 'batch'

/**
 * The slices rest on `IMAGE_PROTOCOLS` being ordered oldest first: the first protocol accepts
 * sources of 'mj-imagine-v1' and v2, the second adds v3. Reordering that list would change what is
 * accepted here.
 */
export const ACTION_PROTOCOL_TERMS: Readonly<
  Record<ActionProtocol, { readonly revisionPrefix: string; readonly sourceProtocols: readonly ImageProtocol[] }>
> = Object.freeze({
  [PROTOCOL_V1]: { revisionPrefix: 'mja-', sourceProtocols: IMAGE_PROTOCOLS.slice(0, 2) },
  [PROTOCOL_V2]: { revisionPrefix: 'mja2-', sourceProtocols: IMAGE_PROTOCOLS.slice(0, 3) },
  [PROTOCOL]: { revisionPrefix: 'mja3-', sourceProtocols: IMAGE_PROTOCOLS },
  [PROTOCOL_V4]: { revisionPrefix: 'mja4-', sourceProtocols: IMAGE_PROTOCOLS },
})

/** Marks the profile of an action. */
export interface ImageActions {
  readonly protocol: ActionProtocol
  readonly action: ImageAction
  readonly resolution?: ImageResolution
}

export interface MjActionContext {
  readonly protocol: ActionProtocol
  readonly action: ImageAction
  readonly source: {
    readonly taskId: string
    readonly resultDigest: string
    readonly role: ActionSourceRole
    /** Counts from 0; null for a reroll. */
    readonly candidateIndex: number | null
  }
  readonly discoveryRevision: string
  readonly promptMode: PromptMode
}

interface ActionProfile extends ProfileInputs, ProfileResults {
  readonly selection: { readonly mode: string }
  readonly imageActions?: ImageActions
}

interface ActionRequest {
  readonly input: { readonly prompt: string; readonly references: readonly unknown[] }
  readonly actionContext?: unknown
}

export const ACTION_ID_PATTERN = /^[A-Za-z0-9._:-]{1,80}$/

const fail: Fail = () => {
  throw codedError('GENERATION_IMAGE_ACTION_INVALID')
}

export const isActionProtocol = (value: unknown): value is ActionProtocol => isOneOf(value, ACTION_PROTOCOLS)
export const isCandidateOnlyActionProtocol = (value: unknown): boolean => isOneOf(value, [PROTOCOL, PROTOCOL_V4])
export const hasImageActions = (profile: object): boolean => Object.hasOwn(profile, 'imageActions')

export function promptModesOf(action: ImageAction): readonly PromptMode[] {
  return isOneOf(action, ['remix_subtle', 'remix_strong']) ? ['inherit', 'replace'] : ['inherit']
}

/**
 * The variations and remixes work on one candidate under every protocol. A reroll names the grid
 * under the first two and the 'batch' under the later two, whose results have no grid.
 */
export function sourceRoleOf(protocol: ActionProtocol, action: ImageAction): ActionSourceRole {
  if (action !== 'reroll') return 'candidate'
  return isCandidateOnlyActionProtocol(protocol) ? 'batch' : 'grid'
}

/**
 * Accepts nothing but an enum with a single value that is also its default, so the parameter
 * leaves no choice. A missing descriptor fails too.
 */
function fixedValue(descriptor: ParameterDescriptor | undefined): unknown {
  const isFixed = descriptor?.type === 'enum' && descriptor.values.length === 1
  return isFixed && descriptor.default === descriptor.values[0] ? descriptor.default : fail()
}

/**
 * An action profile is the reverse of an ordinary image profile: it may not carry `imageControls`,
 * takes no references and has to allow an empty prompt, since an inherited prompt is sent as an
 * empty text.
 */
function assertActionInput(profile: ActionProfile): void {
  if (hasImageControls(profile) || profile.operation !== 'image.generate' || profile.selection.mode !== 'auto') fail()
  const { parameterSchema, referenceRules, inputLimits } = profile
  exactRecord(parameterSchema, ['aspectRatio', 'imageCount'], fail)
  if (typeof fixedValue(parameterSchema.aspectRatio) !== 'string' || fixedValue(parameterSchema.imageCount) !== 1)
    fail()
  const { maxReferences, allowEmptyPrompt, maxTotalBytes } = inputLimits
  if (referenceRules.length > 0 || maxReferences !== 0 || !allowEmptyPrompt || maxTotalBytes !== 1) fail()
}

function assertActionResult(profile: ProfileResults, protocol: ActionProtocol, resolution: unknown): void {
  const { resultProfile, resultLimits } = profile
  const candidatesOnly = isCandidateOnlyActionProtocol(protocol)
  // Rules and assets differ because one rule covers all four candidates: without a grid that is 1
  // rule for 4 assets, with one it is 2 rules for 5.
  const [ruleCount, assetCount] = candidatesOnly ? [1, 4] : [2, 5]
  if (resultProfile.length !== ruleCount || resultLimits.maxAssets !== assetCount) fail()
  // Needed for the first protocol, whose check by `hasFixedGridResult` doesn't look at text bytes.
  if (resultLimits.maxTotalTextUtf8Bytes !== 0) fail()
  // Later protocols name a resolution and are held to its envelope. The first has none, so it gets
  // the fixed grid check and, beyond that check, must promise a complete decode in both rules.
  if (protocol !== PROTOCOL_V1) return assertImageOutputEnvelope(profile, resolution, candidatesOnly)
  if (!hasFixedGridResult(profile) || resultProfile.some((rule) => asRecord(rule.limits).completeDecode !== true))
    fail()
}

export function assertProfile(profile: ActionProfile): void {
  if (!hasImageActions(profile)) return
  const mark = exactRecord(profile.imageActions, ['protocol', 'action'], fail, ['resolution'])
  const protocol = oneOf(mark.protocol, ACTION_PROTOCOLS, fail)
  oneOf(mark.action, ACTIONS, fail)
  // Fails when both sides are true or both false: the first protocol with a resolution, or a later
  // one without. Its value is checked afterwards in `assertActionResult`.
  if (Object.hasOwn(mark, 'resolution') === (protocol === PROTOCOL_V1)) fail()
  assertActionInput(profile)
  assertActionResult(profile, protocol, mark.resolution)
}

export function assertContext(value: unknown): asserts value is MjActionContext {
  const context = exactRecord(value, ['protocol', 'action', 'source', 'discoveryRevision', 'promptMode'], fail)
  const source = exactRecord(context.source, ['taskId', 'resultDigest', 'role', 'candidateIndex'], fail)
  const protocol = oneOf(context.protocol, ACTION_PROTOCOLS, fail)
  const action = oneOf(context.action, ACTIONS, fail)
  oneOf(context.promptMode, promptModesOf(action), fail)
  // The prefix ties the revision to the context's own protocol, so a revision starting with
  // 'mja2-' fails in a context that claims 'mj-actions-v3'.
  matching(
    context.discoveryRevision,
    new RegExp(`^${ACTION_PROTOCOL_TERMS[protocol].revisionPrefix}[0-9a-f]{40}$`),
    fail,
  )
  matching(source.taskId, ACTION_ID_PATTERN, fail)
  hex64(source.resultDigest, fail)
  literal(source.role, sourceRoleOf(protocol, action), fail)
  // A reroll concerns the whole set, so its index must be null and not merely absent;
  // `exactRecord` lists the key as required.
  if (action === 'reroll') literal(source.candidateIndex, null, fail)
  else safeInteger(source.candidateIndex, { min: 0, max: 3 }, fail)
}

/** With an inherited prompt the body carries none: the service uses the source's. */
export function assertRequest(body: ActionRequest, { imageActions: mark }: Pick<ActionProfile, 'imageActions'>): void {
  // An ordinary profile refuses the key itself, so a context can't go along unnoticed, even one
  // set to undefined.
  if (!mark) return Object.hasOwn(body, 'actionContext') ? fail() : undefined
  const context = body.actionContext
  assertContext(context)
  const { prompt, references } = body.input
  if (context.protocol !== mark.protocol || context.action !== mark.action || references.length > 0) fail()
  // An inherited prompt must be exactly empty, and a single space already fails. A replaced one
  // needs visible text. The separate blank test is necessary because `promptIssue`, called without
  // a protocol, lets a blank prompt pass.
  if (context.promptMode === 'inherit' ? prompt !== '' : promptIssue(prompt) || prompt.trim() === '') fail()
}

/*
 * Checks a generation request in two stages. `input` needs no profile: it settles the size, the
 * exact members and the form of each value. `match` runs `input` first and then holds the body to
 * one offered profile and revision, down to parameters, prompt and reference counts. Both return
 * the checked body or throw, and the error message tells malformed input, exceeded limits and
 * unsupported choices apart.
 */
import { utf8Length } from '#primitives'
import { hex64, list, matching, oneOf, plainRecord, text, uuid } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { promptConstraintIssue } from '../../inputs/input-constraints.ts'
import {
  MAX_PROMPT_UTF8_BYTES,
  MAX_REFERENCES,
  REFERENCE_ROLES,
  type ParameterValue,
  type ReferenceRole,
} from '../../inputs/input-profile.ts'
import { assertRequest, type MjActionContext } from '../../midjourney/image-actions.ts'
import { promptIssue } from '../../midjourney/image-controls.ts'
import { MAX_BODY_BYTES } from '../value-rules.ts'
import { canonical, clone, exact, parse, points, PROTOCOL } from './core.ts'
import {
  checkSelection,
  invalidInput,
  profile,
  publicProfile,
  value,
  type ExclusionCondition,
  type PublicInputProfile,
  type RouteSelection,
} from './profile.ts'
import type { Bounds } from './result-rules.ts'

export interface RequestReference {
  readonly assetId: string
  readonly sha256: string
  readonly role: ReferenceRole
}

export interface RequestInput {
  readonly prompt: string
  readonly references: readonly RequestReference[]
  readonly parameters: Readonly<Record<string, ParameterValue>>
}

/** A run is paid from the wallet on its own, or inside the model task of an assistant run. */
export type FundingContext =
  | { readonly protocol: 'standalone-generation-v1' }
  | { readonly protocol: 'model-task-v2'; readonly taskId: string }

export interface RequestBody {
  readonly protocol: typeof PROTOCOL
  readonly appId: string
  readonly clientRunId: string
  readonly modelId: string
  readonly specId: string
  readonly profileId: string
  readonly capabilityRevision: string
  readonly selection: RouteSelection
  readonly fundingContext: FundingContext
  readonly input: RequestInput
  /**
   * The amount is a decimal text, checked by `points`, while `maxCreateRequests` is the number 1
   * and nothing else.
   */
  readonly budget: { readonly currency: 'points'; readonly maxUserChargePoints: string; readonly maxCreateRequests: 1 }
  readonly actionContext?: MjActionContext
}

export const FUNDING_PROTOCOLS = Object.freeze(['standalone-generation-v1', 'model-task-v2'] as const)

/**
 * The list is used twice in `input`, as required members and as the values to check with
 * `inputId`, so an id added here gets both.
 */
const ID_KEYS = ['appId', 'clientRunId', 'modelId', 'specId', 'profileId', 'capabilityRevision'] as const

function limitExceeded(): never {
  throw new Error('GENERATION_INPUT_LIMIT_EXCEEDED')
}

function unsupported(): never {
  throw new Error('GENERATION_PROFILE_UNSUPPORTED')
}

/**
 * The pattern admits ASCII characters alone and refuses an empty text. The length is 80 unless a
 * caller gives another, as `checkFunding` does with 128 for a task id.
 */
const inputId = (raw: unknown, maxLength = 80) =>
  text(matching(raw, /^[A-Za-z0-9._:-]+$/, invalidInput), { maxLength }, invalidInput)

function checkFunding(funding: unknown): void {
  // The protocol is read before the members are checked, because it decides which members are
  // allowed: a `taskId` is required for a model task and refused for a standalone run.
  const protocol = oneOf(asRecord(funding).protocol, FUNDING_PROTOCOLS, invalidInput)
  if (protocol === 'model-task-v2') inputId(exact(funding, ['protocol', 'taskId']).taskId, 128)
  else exact(funding, ['protocol'])
}

/** Checks a reference and names it by role and asset: one asset may serve in two roles, but not twice in one. */
function referenceKey(raw: unknown): string {
  const reference = exact(raw, ['assetId', 'sha256', 'role'])
  const assetId = uuid(reference.assetId, invalidInput)
  // Upper case is refused so that one asset cannot appear twice in a role under two spellings,
  // which the distinct check on these keys would miss.
  if (assetId !== assetId.toLowerCase()) invalidInput()
  hex64(reference.sha256, invalidInput)
  return `${oneOf(reference.role, REFERENCE_ROLES, invalidInput)}:${assetId}`
}

/** Checks a request body given as JSON text, as UTF-8 bytes or as an object. */
export function input(raw: unknown): RequestBody {
  const data = typeof raw === 'string' || raw instanceof Uint8Array ? parse(raw) : raw
  const copy = clone(data)
  // The limit counts UTF-8 bytes of the canonical text, so a body is measured alike whether it
  // came as text, bytes or object.
  if (utf8Length(canonical(copy)) > MAX_BODY_BYTES) invalidInput()
  const body = exact(
    copy,
    ['protocol', ...ID_KEYS, 'selection', 'fundingContext', 'input', 'budget'],
    ['actionContext'],
  )
  const content = exact(body.input, ['prompt', 'references', 'parameters'])
  const budget = exact(body.budget, ['currency', 'maxUserChargePoints', 'maxCreateRequests'])
  if (body.protocol !== PROTOCOL) invalidInput()
  for (const key of ID_KEYS) inputId(body[key])
  checkSelection(body.selection, inputId)
  checkFunding(body.fundingContext)
  text(content.prompt, { maxBytes: MAX_PROMPT_UTF8_BYTES, allowEmpty: true }, invalidInput)
  // Only the shape is checked here. Names and values depend on the profile and are left to
  // `match`.
  plainRecord(content.parameters, invalidInput)
  // The key returned by `referenceKey` is what must be distinct, so the same asset with a
  // different `sha256` still counts as a duplicate within one role.
  list(content.references, { max: MAX_REFERENCES, distinct: true }, referenceKey, invalidInput)
  if (budget.currency !== 'points' || budget.maxCreateRequests !== 1) invalidInput()
  points(budget.maxUserChargePoints)
  return body as RequestBody
}

export type ProfileName = Pick<RequestBody, 'profileId' | 'modelId' | 'specId' | 'selection'>

export function namesProfile(body: ProfileName, offer: PublicInputProfile): boolean {
  return (
    body.profileId === offer.id &&
    body.modelId === offer.modelId &&
    body.specId === offer.specId &&
    canonical(body.selection) === canonical(offer.selection)
  )
}

function matchPrompt(prompt: string, { inputLimits }: PublicInputProfile): void {
  if (prompt === '' && !inputLimits.allowEmptyPrompt) invalidInput()
  // Bytes are counted, not characters: eleven signs of three bytes each make 33. The character
  // rules below apply only if the profile has `promptCharacters`.
  if (utf8Length(prompt) > inputLimits.maxPromptUtf8Bytes) limitExceeded()
  if (inputLimits.promptCharacters && promptConstraintIssue(prompt, inputLimits)) limitExceeded()
}

function matchReferences({ references, parameters }: RequestInput, offer: PublicInputProfile): void {
  // Counts references whose role is among those given, each reference once even if a role is named
  // twice.
  const countOf = (...roles: readonly string[]) => references.filter(({ role }) => roles.includes(role)).length
  const within = (count: number, { min, max }: Bounds) => count >= min && count <= max
  // A role condition holds from one reference upwards; a parameter condition needs strict
  // equality, so the text "1" does not equal the number 1.
  const holds = (condition: ExclusionCondition) =>
    'role' in condition ? countOf(condition.role) > 0 : parameters[condition.key] === condition.equals
  const combinations = offer.combinations.filter(({ when }) => parameters[when.parameter] === when.equals)

  if (references.length > offer.inputLimits.maxReferences) limitExceeded()
  // Fewer covered references than references means that some role has no rule. With a rule for
  // `image_reference` only, one such reference and one `first_frame` give 1 < 2.
  if (countOf(...offer.referenceRules.map((rule) => rule.role)) < references.length) unsupported()
  // Every rule is tested, also for roles the request leaves out, so a rule with a minimum of 1
  // refuses an empty list.
  if (!offer.referenceRules.every((rule) => within(countOf(rule.role), rule))) limitExceeded()
  // Combinations that apply demand an exact count: if one asks for two and the request has one or
  // three, it is refused.
  for (const [role, count] of combinations.flatMap(({ counts }) => Object.entries(counts))) {
    if (countOf(role) !== count) limitExceeded()
  }
  // A pool bounds the sum over its roles, so one picture in each of two roles counts as 2.
  if (!offer.capacityPools.every((pool) => within(countOf(...pool.roles), pool))) limitExceeded()
  if (offer.exclusions.some(({ left, right }) => holds(left) && holds(right))) unsupported()
}

/** Checks a body against the profile that it names (with or without run fields) and the caller's revision. */
export function match(raw: unknown, inputProfile: PublicInputProfile, revision: string): RequestBody {
  const body = input(raw)
  const offer = profile(publicProfile(inputProfile))
  // Runs ahead of the prompt, revision and profile checks, so a faulty action is reported as such
  // even if one of those would fail too.
  assertRequest(body, offer)
  if (offer.imageControls && promptIssue(body.input.prompt, offer.imageControls.protocol)) invalidInput()
  // Tested before the profile's name, so a body made for another revision is told that it is stale
  // and not that its profile is unsupported.
  if (body.capabilityRevision !== revision) throw new Error('GENERATION_CAPABILITY_STALE')
  if (!namesProfile(body, offer)) unsupported()
  // The members must be exactly those of the schema. No default is filled in, so a parameter left
  // out is refused.
  const parameters = exact(body.input.parameters, Object.keys(offer.parameterSchema))
  for (const [name, parameter] of Object.entries(offer.parameterSchema)) value(parameter, parameters[name])
  matchPrompt(body.input.prompt, offer)
  matchReferences(body.input, offer)
  return body
}

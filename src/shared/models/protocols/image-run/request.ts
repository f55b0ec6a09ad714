/*
 * Turns a request body and the user's model selection into a prepared run: the checked body, its
 * canonical JSON and its digest. The capability is checked first, since it sets the revision and
 * limits that the body must meet. Other validators call assertPrepared, which repeats the whole
 * preparation and so accepts a stored run only if it still yields the same text and digest.
 */
import { list, matching, text } from '#shared/kit/records.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { canonical } from '#shared/kit/plain-json.ts'
import { createTermChecks, type DELIVERY, POLL_LIMIT_KEYS, type PollLimits, type Retention } from '../../run-terms.ts'
import { fail, type ImageCore, type ImageRunProtocol } from './core.ts'

const FUNDING = 'model-task-v2'
const CAPABILITY_KEYS = ['protocol', 'revision', 'quoteRequired', 'identity', 'delivery', 'limits', 'retention']
const NAMING_KEYS = ['appId', 'modelId', 'specId'] as const
const ID_KEYS = [...NAMING_KEYS, 'clientRunId', 'capabilityRevision'] as const

export interface ImageRunCapability {
  readonly protocol: ImageRunProtocol
  readonly revision: string
  readonly quoteRequired: true
  readonly identity: string
  /**
   * Optional in the type because one interface serves both versions; cleanCapability demands it in
   * the funded one.
   */
  readonly fundingContext?: typeof FUNDING
  readonly delivery: typeof DELIVERY
  readonly limits: PollLimits & { readonly imageCount: 1; readonly maxPromptUtf8Bytes: number }
  readonly retention: Retention
}

export interface ImageRunBody extends Readonly<Record<(typeof ID_KEYS)[number], string>> {
  readonly protocol: ImageRunProtocol
  readonly input: { readonly prompt: string; readonly aspectRatio: string; readonly imageCount: 1 }
  readonly budget: { readonly currency: 'points'; readonly maxUserChargePoints: string; readonly maxCreateRequests: 1 }
  readonly fundingContext?: { readonly protocol: typeof FUNDING; readonly taskId: string }
}

export interface PreparedImageRun {
  readonly body: ImageRunBody
  readonly bodyJson: string
  readonly requestDigest: string
  readonly selection: Readonly<Record<(typeof NAMING_KEYS)[number], string>> & {
    readonly aspectRatios: readonly string[]
    readonly capability: ImageRunCapability
  }
}

/**
 * Handed to the record helpers as their failure callback, so a bad text, list or ratio ends as
 * IMAGE_RUN_CONTRACT.
 */
const broken = () => fail()

function versionedRecord(
  { exact, clone, isFunded }: ImageCore,
  value: unknown,
  keys: readonly string[],
): UnknownRecord {
  // The funded version has one key more in both the capability and the body.
  return exact(clone(value), isFunded ? [...keys, 'fundingContext'] : keys)
}

export function cleanCapability(core: ImageCore, value: unknown): ImageRunCapability {
  const capability = versionedRecord(core, value, CAPABILITY_KEYS)
  const isOfVersion = capability.protocol === core.PROTOCOL && capability.identity === core.identity
  const fundingFits = !core.isFunded || capability.fundingContext === FUNDING
  if (!isOfVersion || capability.quoteRequired !== true || !fundingFits) fail('CAPABILITY')
  core.id(capability.revision)
  createTermChecks(core).checkDelivery(capability.delivery)
  const limits = core.exact(capability.limits, [...POLL_LIMIT_KEYS, 'imageCount', 'maxPromptUtf8Bytes'])
  // One run makes one image with one create request. The loop below only sets a lower bound of 1,
  // so these two need their own check.
  if (limits.imageCount !== 1 || limits.maxCreateRequests !== 1) fail('CAPABILITY')
  for (const limit of Object.values(limits)) core.integer(limit, 1)
  const retention = core.exact(capability.retention, ['quoteSeconds', 'resultSeconds', 'statusSeconds'])
  for (const seconds of Object.values(retention)) core.integer(seconds, 1)
  return capability as unknown as ImageRunCapability
}

function checkFunding({ exact, id }: ImageCore, value: unknown): void {
  const funding = exact(value, ['protocol', 'taskId'])
  if (funding.protocol !== FUNDING) fail('FUNDING_CONTEXT')
  id(funding.taskId)
}

function checkOrder(
  { exact, points }: ImageCore,
  body: UnknownRecord,
  aspectRatios: unknown,
  { limits }: ImageRunCapability,
): void {
  const input = exact(body.input, ['prompt', 'aspectRatio', 'imageCount'])
  const budget = exact(body.budget, ['currency', 'maxUserChargePoints', 'maxCreateRequests'])
  // The limit counts UTF-8 bytes, not characters: an emoji of four bytes uses up four.
  const prompt = text(input.prompt, { maxBytes: limits.maxPromptUtf8Bytes }, broken)
  // The offered ratios are checked before the chosen one is looked up among them. The list may not
  // be empty, and 16:9 has the right form while 16/9 has not.
  const ratios = list(aspectRatios, { min: 1 }, (ratio) => matching(ratio, /^\d{1,5}:\d{1,5}$/, broken), broken)
  // Trimming serves just to refuse a blank prompt; the body keeps the prompt as it was given.
  if (prompt.trim() === '' || !isOneOf(input.aspectRatio, ratios) || input.imageCount !== 1) fail()
  if (budget.currency !== 'points' || budget.maxCreateRequests !== 1) fail()
  points(budget.maxUserChargePoints)
}

export function prepareRequest(core: ImageCore, givenBody: unknown, givenSelection: unknown): PreparedImageRun {
  const selection = core.exact(core.clone(givenSelection), [...NAMING_KEYS, 'aspectRatios', 'capability'])
  // Must come before the body checks, which rely on the revision and the limits found here.
  const capability = cleanCapability(core, selection.capability)
  const body = versionedRecord(core, givenBody, [...ID_KEYS, 'protocol', 'input', 'budget'])
  if (core.isFunded) checkFunding(core, body.fundingContext)
  if (body.protocol !== core.PROTOCOL || body.capabilityRevision !== capability.revision) fail('CAPABILITY')
  for (const key of ID_KEYS) core.id(body[key])
  // The selection's own ids are not checked separately. Being equal to the body's ids, which
  // passed the loop above, covers them.
  if (NAMING_KEYS.some((key) => body[key] !== selection[key])) fail('IDENTITY')
  checkOrder(core, body, selection.aspectRatios, capability)
  // The digest covers the body and not the selection; the body's capabilityRevision is what ties
  // it to the selected capability.
  const prepared = { body, bodyJson: canonical(body), requestDigest: core.digest('request', body), selection }
  // Freezes the outer object only, not the members inside it.
  return Object.freeze(prepared) as unknown as PreparedImageRun
}

/**
 * Recomputes everything from the stored body and selection and returns the rebuilt run. Changing
 * the body without its JSON and digest, or the other way round, fails with IDENTITY. A run
 * prepared for the other version is refused as well, because the core's protocol is part of the
 * checks.
 */
export function assertPrepared(core: ImageCore, value: unknown): PreparedImageRun {
  const stored = core.exact(core.clone(value), ['body', 'bodyJson', 'requestDigest', 'selection'])
  const rebuilt = prepareRequest(core, stored.body, stored.selection)
  return rebuilt.bodyJson === stored.bodyJson && rebuilt.requestDigest === stored.requestDigest
    ? rebuilt
    : fail('IDENTITY')
}

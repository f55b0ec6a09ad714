/*
 * Turns a body and the user's selection into a prepared request: the checked body, its serialised
 * text, its digest and the selection. `prepareRequest` checks the capability first, since the body
 * is then measured against it: names, revision, profile, choices and prompt size. `assertPrepared`
 * repeats the whole preparation on a stored request and compares the outcome. Reply checks call it
 * before they rely on a request, so the same input must keep giving the same text and digest.
 */
import { utf8Length } from '#primitives'
import { text } from '#shared/kit/records.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { canonical } from '#shared/kit/plain-json.ts'
import { MAX_BODY_BYTES } from '../value-rules.ts'
import { cleanCapability, type MediaRunCapability, type MediaRunInputProfile } from './capability.ts'
import { clone, digest, exact, fail, id, oneOf, points, PROTOCOL, speed } from './core.ts'

export const ROOT = '/runtime/generation-runs'
export const QUOTE_HEADER = 'X-Tessary-Generation-Quote'

const NAMING_KEYS = ['appId', 'modelId', 'specId'] as const
const ID_KEYS = [...NAMING_KEYS, 'clientRunId', 'capabilityRevision'] as const
const BODY_KEYS = [...ID_KEYS, 'protocol', 'mediaKind', 'fundingContext', 'input', 'budget'] as const
/**
 * `exact` receives one of these lists, so a video field in an audio input is refused, as is a
 * field such as `pitch` that neither list names.
 */
const INPUT_KEYS = {
  audio: ['profile', 'prompt', 'operation', 'voice', 'format', 'speed'],
  video: ['profile', 'prompt', 'aspectRatio', 'durationSeconds', 'audioEnabled'],
}
const MAX_FUNDING_TASK_ID_LENGTH = 128

interface TextInput {
  readonly profile: string
  readonly prompt: string
}

export interface AudioRunInput extends TextInput {
  readonly operation: string
  readonly voice: string
  readonly format: 'mp3' | 'wav'
  readonly speed: number
}

export interface VideoRunInput extends TextInput {
  readonly aspectRatio: string
  readonly durationSeconds: number
  readonly audioEnabled: boolean
}

export type MediaRunBody = Readonly<Record<(typeof ID_KEYS)[number], string>> & {
  readonly protocol: typeof PROTOCOL
  readonly fundingContext: { readonly protocol: 'model-task-v2'; readonly taskId: string }
  readonly budget: { readonly currency: 'points'; readonly maxUserChargePoints: string; readonly maxCreateRequests: 1 }
} & (
    | { readonly mediaKind: 'audio'; readonly input: AudioRunInput }
    | { readonly mediaKind: 'video'; readonly input: VideoRunInput }
  )

/** Built once for each run and carried unchanged through all its requests. */
export interface MediaRunPrepared {
  readonly body: MediaRunBody
  /** The exact bytes of quote and create. */
  readonly bodyJson: string
  readonly requestDigest: string
  readonly selection: Readonly<Record<(typeof NAMING_KEYS)[number], string>> & {
    readonly capability: MediaRunCapability
  }
}

export function inputProfile(capability: MediaRunCapability, body: MediaRunBody): MediaRunInputProfile {
  const profile = capability.inputProfiles.find(({ specId }) => specId === body.specId)
  // A body written for another revision of the capability is refused even if its profile still
  // exists, because the terms may have changed.
  const isCurrent = capability.mediaKind === body.mediaKind && capability.revision === body.capabilityRevision
  return profile && isCurrent && profile.id === body.input.profile ? profile : fail('CAPABILITY')
}

/**
 * The failure reason tells which part is wrong: `FUNDING`, `BUDGET`, or the reason given by the id
 * and points rules.
 */
function checkPayment({ fundingContext, budget }: UnknownRecord): void {
  const funding = exact(fundingContext, ['protocol', 'taskId'])
  if (funding.protocol !== 'model-task-v2') fail('FUNDING')
  id(funding.taskId, MAX_FUNDING_TASK_ID_LENGTH)
  const limits = exact(budget, ['currency', 'maxUserChargePoints', 'maxCreateRequests'])
  // Must be the number 1: one run pays for one create.
  if (limits.currency !== 'points' || limits.maxCreateRequests !== 1) fail('BUDGET')
  points(limits.maxUserChargePoints)
}

function choicesFit(input: UnknownRecord, profile: MediaRunInputProfile): boolean {
  if (profile.id === 'video.text-v1') {
    return (
      isOneOf(input.aspectRatio, profile.aspectRatios) &&
      isOneOf(input.durationSeconds, profile.durationsSeconds) &&
      isOneOf(input.audioEnabled, profile.audioModes)
    )
  }
  // Malformed speeds throw in `speed`, while a well-formed one outside the profile returns false
  // and becomes `INPUT`. With a profile from 0.5 to 1.5, a speed of 2 is `INPUT` and 1.005 is
  // `CONTRACT`.
  const chosenSpeed = speed(input.speed)
  return (
    chosenSpeed >= profile.speed.min &&
    chosenSpeed <= profile.speed.max &&
    input.operation === profile.operation &&
    isOneOf(input.voice, profile.voiceIds) &&
    isOneOf(input.format, profile.formats)
  )
}

export function prepareRequest(givenBody: unknown, givenSelection: unknown): MediaRunPrepared {
  const selection = exact(clone(givenSelection), [...NAMING_KEYS, 'capability'])
  const capability = cleanCapability(selection.capability)
  const body = exact(clone(givenBody), BODY_KEYS)
  if (body.protocol !== PROTOCOL) fail('PROTOCOL')
  for (const key of ID_KEYS) id(body[key])
  // Ids are checked for form first and then compared, so a valid id of another app, model or spec
  // gives `IDENTITY`.
  if (NAMING_KEYS.some((key) => body[key] !== selection[key])) fail('IDENTITY')
  checkPayment(body)
  const input = exact(body.input, INPUT_KEYS[oneOf(body.mediaKind, ['audio', 'video'])])
  // The cast runs ahead of the checks, which is sound because `inputProfile` reads only ids, the
  // media kind and `input.profile`, and compares the latter strictly.
  const profile = inputProfile(capability, body as MediaRunBody)
  // The limit counts UTF-8 bytes, not characters: `山` is one character but takes three bytes.
  text(input.prompt, { maxBytes: capability.limits.maxPromptUtf8Bytes }, () => fail('INPUT'))
  if (!choicesFit(input, profile)) fail('INPUT')
  const bodyJson = canonical(body)
  // Measured on the serialised text, since keys and escapes add to the size of a prompt that was
  // within its own limit.
  if (utf8Length(bodyJson) > MAX_BODY_BYTES) fail('INPUT')
  // Text and digest both derive from the checked `body`; changing it after this point would make
  // `assertPrepared` fail.
  return Object.freeze({ body, bodyJson, requestDigest: digest('request', body), selection }) as MediaRunPrepared
}

export function assertPrepared(value: unknown): MediaRunPrepared {
  const stored = exact(clone(value), ['body', 'bodyJson', 'requestDigest', 'selection'])
  // The stored text and digest are not used for the rebuild, only compared with it. One extra
  // space in `bodyJson` is therefore enough for `IDENTITY`.
  const rebuilt = prepareRequest(stored.body, stored.selection)
  return rebuilt.bodyJson === stored.bodyJson && rebuilt.requestDigest === stored.requestDigest
    ? rebuilt
    : fail('IDENTITY')
}

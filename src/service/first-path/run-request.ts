/*
 * Reads a request body into a checked RunRequest, whose type is inferred from what readRunRequest
 * returns. The small readers share one fail callback, so a malformed field ends as an invalid
 * request whichever reader finds it. What the chosen model allows is not decided here; that needs
 * the catalogue and happens in planRun.
 */
import { boolean, exactRecord, finiteNumber, list, oneOf, optional, safeInteger, text } from '#shared/kit/records.ts'
import { assertKnownApp } from '../accounts/sessions.ts'
import { invalidRequest as fail, jsonBody, type ServiceRequest } from '../http/route.ts'

const MAX_REFERENCES = 16
const MAX_PROMPT_BYTES = 1024 * 1024

const BODY_KEYS = ['aspectRatio', 'clientRunId', 'lineId', 'referenceAssets', 'specId', 'stream'] as const
const REFERENCE_KEYS = ['id', 'mimeType', 'sizeBytes', 'sourceNodeId', 'title', 'cloudAssetId'] as const
/**
 * Some of these names, such as language and size, are accepted but not copied by readInput, so
 * sending them changes nothing in the result.
 */
const INPUT_KEYS = [
  'prompt',
  'audioEnabled',
  'durationSeconds',
  'videoInputMode',
  'voice',
  'voiceDescription',
  'format',
  'responseFormat',
  'speed',
  'pitch',
  'volume',
  'audioUrl',
  'language',
  'authorizedVoiceClone',
  'size',
  'image_url',
  'image_urls',
  'tessary',
] as const

export type RunRequest = ReturnType<typeof readRunRequest>

const name = (value: unknown) => text(value, { maxLength: 400 }, fail)
const flag = (value: unknown) => boolean(value, fail)
const number = (value: unknown) => finiteNumber(value, {}, fail)
/**
 * Checks the syntax only and returns the string as it came. A relative path fails, because
 * canParse is given no base.
 */
const address = (value: unknown) => (typeof value === 'string' && URL.canParse(value) ? value : fail('not an address'))

function readReference(value: unknown) {
  const reference = exactRecord(value, ['type', 'url'], fail, REFERENCE_KEYS)
  return { kind: oneOf(reference.type, ['image', 'video', 'audio'], fail), url: address(reference.url) }
}

function readInput(value: unknown) {
  const input = exactRecord(value, [], fail, INPUT_KEYS)
  // A missing prompt becomes an empty string and passes, since only orderFor knows whether the
  // task needs one. The byte limit applies before trimming, so surrounding spaces count towards
  // it.
  return {
    prompt: text(input.prompt ?? '', { allowEmpty: true, maxBytes: MAX_PROMPT_BYTES }, fail).trim(),
    audioEnabled: optional(input.audioEnabled, flag),
    durationSeconds: optional(input.durationSeconds, (seconds) => safeInteger(seconds, { min: 1, max: 300 }, fail)),
    videoInputMode: optional(input.videoInputMode, name),
    voice: optional(input.voice, name),
    format: optional(input.format, (format) => oneOf(format, ['mp3', 'wav'], fail)),
    speed: optional(input.speed, number),
    pitch: optional(input.pitch, number),
    volume: optional(input.volume, number),
    audioUrl: optional(input.audioUrl, address),
  }
}

/** The body of a quote and of a run are the same. */
export function readRunRequest(request: ServiceRequest) {
  const body = exactRecord(jsonBody(request), ['appId', 'capability', 'input', 'modelId', 'taskType'], fail, BODY_KEYS)
  // The appId is checked here and then left out of the result.
  assertKnownApp(body.appId)
  return {
    capability: name(body.capability),
    modelId: name(body.modelId),
    lineId: optional(body.lineId, name),
    specId: optional(body.specId, name),
    taskType: name(body.taskType),
    aspectRatio: optional(body.aspectRatio, name),
    clientRunId: optional(body.clientRunId, name),
    stream: optional(body.stream, flag) ?? false,
    references: list(body.referenceAssets ?? [], { max: MAX_REFERENCES }, readReference, fail),
    input: readInput(body.input),
  }
}

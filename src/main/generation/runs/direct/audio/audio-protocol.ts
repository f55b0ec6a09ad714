/*
 * Holds what is specific to speech endpoints: where to post, which JSON bodies to try, and how to
 * find and decode the audio in an answer. Settings are first brought into range and then shape the
 * payloads for one endpoint, with the MiniMax form put first where the address calls for it. From
 * the reply, firstAudioPayload picks a text, which is either an address for the caller to fetch or
 * encoded audio for decodeAudioPayload.
 */
import { choiceOr, clamp, finiteOr, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import type { MediaBytes } from '#main/media/types/mime-types.ts'
import { findText, underKey } from '../answer-texts.ts'
import { decodeDataUrl } from '../reference-images.ts'
import { endpointsAt, pathsFor } from '../sweep.ts'

export const FALLBACK_AUDIO_TYPE = 'audio/mpeg'

const MINIMAX_ENDPOINT = /\/v1\/t2a_v2$/i
const AUDIO_FILE = /^data:audio\/|\.(?:mp3|wav|m4a|aac|ogg|oga|opus|flac)(?:[?#]|$)/i
const MIN_HEX_LENGTH = 21

/**
 * An empty path means that the configured address is already a complete endpoint. An address
 * ending in /minimax/v1 fits the last row as well, so the narrower row stands above it.
 */
const PATHS_BY_ENDING: readonly (readonly [RegExp, readonly string[]])[] = [
  [MINIMAX_ENDPOINT, ['']],
  [/\/minimax\/v1$/i, ['/t2a_v2']],
  [/\/audio\/speech$/i, ['']],
  [/\/v1$/i, ['/t2a_v2', '/audio/speech']],
]
const EVERY_PATH = ['/minimax/v1/t2a_v2', '/v1/t2a_v2', '/audio/speech', '/v1/audio/speech']

export type AudioSettings = ReturnType<typeof audioGenerationSettings>

export interface AudioPayload extends UnknownRecord {
  readonly response_format?: string
  readonly speed?: number
  readonly voice?: string
  readonly voice_setting?: UnknownRecord & { readonly voice_id: string; readonly speed: number }
}

/**
 * Number([2]) would be 2, so lists and records take the fallback before conversion. Numeric text
 * is accepted: a speed of '9' becomes 9 and is then clamped to 4.
 */
function safeNumber(value: unknown, fallback: number, min: number, max: number): number {
  return clamp(isRecord(value) || Array.isArray(value) ? fallback : finiteOr(Number(value), fallback), min, max)
}

export function audioGenerationSettings(settings: UnknownRecord) {
  return {
    format: choiceOr(trimmedText(settings.audioFormat).toLowerCase(), ['wav', 'mp3', 'pcm', 'flac', 'aac'], 'mp3'),
    pitch: safeNumber(settings.audioPitch, 0, -12, 12),
    speed: safeNumber(settings.audioSpeed, 1, 0.25, 4),
    voice: trimmedText(settings.audioVoice),
    volume: safeNumber(settings.audioVolume, 1, 0.1, 4),
  }
}

export const audioEndpointCandidates = (baseUrl: string): string[] =>
  endpointsAt(baseUrl, pathsFor(baseUrl, PATHS_BY_ENDING, EVERY_PATH))

function minimaxPayload(
  model: string,
  text: string,
  { format, voice, speed, volume, pitch }: AudioSettings,
): AudioPayload {
  return {
    model,
    text,
    stream: false,
    language_boost: 'auto',
    output_format: 'hex',
    voice_setting: { voice_id: voice || 'female-chengshu', speed, vol: volume, pitch },
    audio_setting: { sample_rate: 32_000, bitrate: 128_000, format, channel: 1 },
  }
}

export function audioPayloadCandidates(
  model: string,
  prompt: string,
  endpoint: string,
  settings: AudioSettings,
): AudioPayload[] {
  const tail = { response_format: settings.format, speed: settings.speed }
  // Six bodies in order: each field name first with a voice, then without one for services that
  // refuse the parameter. Volume and pitch are absent here and reach only the MiniMax payload.
  const generic = ['input', 'text', 'prompt'].flatMap((field) => [
    { model, [field]: prompt, voice: settings.voice || 'alloy', ...tail },
    { model, [field]: prompt, ...tail },
  ])
  return MINIMAX_ENDPOINT.test(endpoint) ? [minimaxPayload(model, prompt, settings), ...generic] : generic
}

const underAudioKey = underKey(
  'audio',
  'audio_url',
  'b64_json',
  'base64',
  'content',
  'download_url',
  'file_url',
  'output_url',
  'speech',
)

export function firstAudioPayload(answer: unknown): string {
  return findText(
    answer,
    (found) => underAudioKey(found) || (found.key === 'url' && /audio|speech/.test(found.path)),
    ({ text }) => AUDIO_FILE.test(text),
  )
}

export function decodeAudioPayload(value: string): MediaBytes {
  const compact = value.replace(/\s/g, '')
  // Hex digits are also valid base64, hence the demand for an even length of at least 21, in
  // effect 22 or more, with no other character. Anything else goes to decodeDataUrl with its
  // whitespace intact.
  const isHex = compact.length >= MIN_HEX_LENGTH && compact.length % 2 === 0 && !/[^0-9a-f]/i.test(compact)
  return isHex
    ? { bytes: Buffer.from(compact, 'hex'), mimeType: FALLBACK_AUDIO_TYPE }
    : decodeDataUrl(value, FALLBACK_AUDIO_TYPE)
}

/*
 * Checks the service's reply about an uploaded asset and gives it its type, or throws a coded
 * error that names the kind of fault. The set of keys is checked before the values, so a missing
 * or extra key is reported as SHAPE, whatever the values are. The same list of measures feeds the
 * key lists and the range checks.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import { KINDS } from '#shared/models/cloud/model-preferences.ts'
import { freeze } from '#shared/kit/plain-json.ts'
import {
  exactRecord,
  hex64,
  isUtcTime,
  literal,
  matches,
  matching,
  nullable,
  oneOf,
  safeInteger,
} from '#shared/kit/records.ts'
import { codedError } from '#shared/kit/errors.ts'

export const MEDIA_INPUT_PROTOCOL = 'runtime-media-input-v1'

/** A measure that a file's kind does not have is null. */
export interface MediaFileFacts {
  readonly sha256: string
  readonly mimeType: string
  readonly sizeBytes: number
  readonly width: number | null
  readonly height: number | null
  readonly durationMs: number | null
}

/** What the service says about one uploaded asset. */
export interface RuntimeMediaMetadata {
  readonly ok: true
  readonly protocol: typeof MEDIA_INPUT_PROTOCOL
  readonly asset: MediaFileFacts & {
    readonly id: string
    readonly type: MediaKind
    /** Until when the service keeps the asset. */
    readonly expiresAt: string
  }
}

const MEASURES = ['width', 'height', 'durationMs'] as const
export const FILE_FACT_KEYS = ['sha256', 'mimeType', 'sizeBytes', ...MEASURES] as const
const ASSET_KEYS = ['id', 'type', ...FILE_FACT_KEYS, 'expiresAt'] as const

/**
 * Returns a function that throws, so the error is created when a check fails and not before.
 */
const refusal = (reason: string) => (): never => {
  throw codedError(`HARNESS_MEDIA_INPUT_${reason}`)
}

/**
 * Demands lower case and no parameters: image/png fits the kind image, while image/PNG and
 * audio/wav do not.
 */
export function isMimeTypeOf(kind: string, value: unknown): value is string {
  return matches(value, /^[a-z0-9.+-]+\/[a-z0-9.+-]+$/) && value.startsWith(`${kind}/`)
}

export function cleanRuntimeMediaMetadata(value: unknown): RuntimeMediaMetadata {
  const metadata = exactRecord(freeze(value), ['ok', 'protocol', 'asset'], refusal('SHAPE'))
  const asset = exactRecord(metadata.asset, ASSET_KEYS, refusal('SHAPE'))
  const invalid = refusal('METADATA')
  literal(metadata.ok, true, invalid)
  literal(metadata.protocol, MEDIA_INPUT_PROTOCOL, invalid)
  matching(asset.id, /^[A-Za-z0-9._:-]{1,80}$/, invalid)
  hex64(asset.sha256, invalid)
  safeInteger(asset.sizeBytes, { min: 1 }, invalid)
  if (!isMimeTypeOf(oneOf(asset.type, KINDS, invalid), asset.mimeType) || !isUtcTime(asset.expiresAt)) invalid()
  // Null passes, but 0 is refused: an absent measure has to be null.
  for (const name of MEASURES)
    nullable(asset[name], (measure) => safeInteger(measure, { min: 1 }, refusal('DIMENSIONS')))
  // The cast rests on the checks above, so a field added to the interface needs its own check
  // here.
  return metadata as RuntimeMediaMetadata
}

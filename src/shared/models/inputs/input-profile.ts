// What a model accepts for one spec, line and operation: the part of a profile that hints and runs have in common.

export const OPERATIONS = Object.freeze([
  'image.generate',
  'image.edit',
  'video.generate',
  'audio.generate',
  'audio.speech',
  'audio.music',
  'audio.transcribe',
  'audio.voice-clone',
  'audio.voice-design',
] as const)

/**
 * These are the roles that may carry an imageGeometry. They are spread into REFERENCE_ROLES, so a
 * role added here becomes a valid reference role as well.
 */
export const IMAGE_REFERENCE_ROLES = Object.freeze(['image_reference', 'first_frame', 'last_frame'] as const)

/**
 * The length of this list also caps the rules of a profile, since a role may not repeat: six
 * roles, at most six rules.
 */
export const REFERENCE_ROLES = Object.freeze([
  ...IMAGE_REFERENCE_ROLES,
  'video_reference',
  'audio_reference',
  'voice_sample',
] as const)

/**
 * The names a profile without imageControls may use in its schema; a marked profile may use
 * further ones.
 */
export const PARAMETER_NAMES = Object.freeze([
  'aspectRatio',
  'imageCount',
  'durationSeconds',
  'audioEnabled',
  'videoInputMode',
  'voice',
  'format',
  'speed',
  'pitch',
  'volume',
  'language',
  'voiceDescription',
  'authorizedVoiceClone',
  'instrumental',
] as const)

export const MAX_PROFILES = 64
/**
 * Bounds the count in a single rule as well as the total across all roles.
 */
export const MAX_REFERENCES = 16
/**
 * Also the ceiling for promptCharacters.max, although that counts characters.
 */
export const MAX_PROMPT_UTF8_BYTES = 32_768

export type GenerationOperation = (typeof OPERATIONS)[number]
export type ReferenceRole = (typeof REFERENCE_ROLES)[number]
export type ParameterValue = string | number | boolean

export interface EnumDescriptor {
  readonly type: 'enum'
  readonly values: readonly ParameterValue[]
  /** Null only for a consent, whose single value is true. */
  readonly default: ParameterValue | null
}

export interface NumberDescriptor {
  readonly type: 'number'
  readonly min: number
  readonly max: number
  /**
   * Decimal places, from 0 to 6; a value with more of them does not fit.
   */
  readonly precision: number
  readonly default: number
}

export interface TextDescriptor {
  readonly type: 'text'
  readonly maxUtf8Bytes: number
  readonly allowEmpty: boolean
  readonly default: string
}

export type ParameterDescriptor = EnumDescriptor | NumberDescriptor | TextDescriptor
export type ParameterSchema = Readonly<Record<string, ParameterDescriptor>>

/**
 * Kept as two positive integers so that a ratio such as 1/3 stays exact when compared.
 */
export interface Fraction {
  readonly numerator: number
  readonly denominator: number
}

/**
 * Measured on the image as displayed, after its orientation has been applied.
 */
export interface ImageGeometry {
  readonly minWidth: number
  readonly minHeight: number
  readonly aspectRatio?: { readonly min: Fraction; readonly max: Fraction }
}

export interface ReferenceRule {
  readonly role: ReferenceRole
  /**
   * Counts references of this role in one request. A min of 1 makes the role mandatory, and the
   * reader keeps min at or below max.
   */
  readonly min: number
  readonly max: number
  readonly mimeTypes: readonly string[]
  readonly maxBytes: number
  readonly maxDurationMs: number | null
  /**
   * Null is accepted only for a rule without imageGeometry, whose validation needs a positive
   * number here.
   */
  readonly maxPixels: number | null
  readonly imageGeometry?: ImageGeometry
}

export interface PromptCharacters {
  readonly unit: 'unicode-scalar'
  readonly max: number
}

export interface InputLimits {
  readonly maxReferences: number
  readonly maxTotalBytes: number
  readonly allowEmptyPrompt: boolean
  readonly maxPromptUtf8Bytes: number
  /**
   * Applies in addition to the byte limit; a prompt must satisfy both.
   */
  readonly promptCharacters?: PromptCharacters
}

export type ImageProtocol = `mj-imagine-v${1 | 2 | 3 | 4}`
export type ImageResolution = '1K' | '2K'

/** Marks a Midjourney imagine profile. */
export interface ImageControls {
  readonly protocol: ImageProtocol
  readonly resolution?: ImageResolution
}

export interface ProfileInputs {
  readonly specId: string
  readonly operation: GenerationOperation
  readonly parameterSchema: ParameterSchema
  readonly referenceRules: readonly ReferenceRule[]
  readonly imageControls?: ImageControls
  readonly inputLimits: InputLimits
}

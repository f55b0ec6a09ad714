/*
 * Translates what a media node has stored into choice ids and plain settings. The projection reads
 * the identity of model and spec, hashes each into an id, and adds the settings of its kind.
 * Identities build on each other: a spec id depends on model and line, and a voice or format id on
 * the spec too. `canonicalText` makes the hash independent of member order, and the caller
 * supplies the hash function.
 */
import { codedError } from '#shared/kit/errors.ts'
import { type Fail, finiteNumber, HEX64_PATTERN, matches, oneOf, plainRecord, text } from '#shared/kit/records.ts'
import { compareCodeUnits, type UnknownRecord } from '#shared/kit/values.ts'
import { type ControlValues, pickValues } from '#shared/models/midjourney/image-controls.ts'

// The assistant never sees a model's id or route. It names a model, a spec, a voice or a format by a choice id, which
// both sides derive from what a node stores. The ids grant nothing.

export const CHOICE_KINDS = Object.freeze(['model', 'spec', 'voice', 'format'] as const)
export const AUDIO_LANGUAGES = Object.freeze(['auto', 'zh', 'en'] as const)

const NODE_KINDS = ['image', 'video', 'audio'] as const

export type ChoiceKind = (typeof CHOICE_KINDS)[number]
export type MediaNodeKind = (typeof NODE_KINDS)[number]

/** Of a text's UTF-8 bytes, in lowercase hex. */
export type Sha256 = (text: string) => string

/**
 * A null `lineId` means that no line is stored. It is hashed like any other member, so naming a
 * line changes the model id and all ids below it.
 */
interface ModelIdentity {
  readonly kind: MediaNodeKind
  readonly lineId: string | null
  readonly modelId: string
}

interface SpecIdentity extends ModelIdentity {
  readonly specId: string
}

interface ValueIdentity extends SpecIdentity {
  readonly value: string
}

/**
 * Ties each kind to the identity it needs, so a voice id cannot be asked for without a spec.
 */
interface ChoiceIdentities {
  readonly model: ModelIdentity
  readonly spec: SpecIdentity
  readonly voice: ValueIdentity
  readonly format: ValueIdentity
}

interface StoredChoices {
  readonly modelChoiceId: string
  readonly specChoiceId: string
}

export type StoredImageChoices = StoredChoices & ControlValues & { readonly aspectRatio: string }

export interface StoredVideoChoices extends StoredChoices {
  readonly aspectRatio: string
  readonly durationId: string
  readonly generateAudio: boolean
}

/**
 * An absent member means that the node stores no such setting; the picture kinds, in contrast,
 * must have all of theirs.
 */
export interface StoredAudioChoices extends StoredChoices {
  readonly voiceChoiceId?: string
  readonly formatChoiceId?: string
  readonly language?: (typeof AUDIO_LANGUAGES)[number]
  readonly speed?: number
  readonly pitch?: number
  readonly volume?: number
}

export interface StoredNodeChoices {
  readonly image: StoredImageChoices
  readonly video: StoredVideoChoices
  readonly audio: StoredAudioChoices
}

const fail: Fail = () => {
  throw codedError('ASSISTANT_NODE_CHOICE_INVALID')
}

/**
 * Text with outer spaces is refused, not trimmed, so 'painter ' does not pass for 'painter'.
 */
const identityText = (value: unknown) => text(value, { maxLength: 1024, trimmed: true, noControls: true }, fail)

/** Absent members are left out; all else must be plain data. */
function canonicalText(value: unknown): string {
  // JSON would write NaN or an infinity as null and give it the same id as a real null, so these
  // fail first.
  if (typeof value === 'number') return Number.isFinite(value) ? JSON.stringify(value) : fail()
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return JSON.stringify(value)
  if (Array.isArray(value)) return `[${value.map(canonicalText).join(',')}]`
  const members = Object.entries(plainRecord(value, fail)).filter(([, member]) => member !== undefined)
  // Code unit order does not depend on a locale. For example { b: 1, a: null } becomes
  // {"a":null,"b":1}.
  const sorted = members.sort(([a], [b]) => compareCodeUnits(a, b))
  return `{${sorted.map(([key, member]) => `${JSON.stringify(key)}:${canonicalText(member)}`).join(',')}}`
}

export function assistantNodeChoiceIdV1<Kind extends ChoiceKind>(
  kind: Kind,
  identity: ChoiceIdentities[Kind],
  sha256: Sha256,
): string {
  if (!CHOICE_KINDS.includes(kind) || typeof sha256 !== 'function') return fail()
  // The kind is part of the hashed text, so the same identity gives unrelated hashes for different
  // kinds.
  const hash = sha256(`assistant-safe-node-${kind}-choice-v1\0${canonicalText(identity)}`)
  // Keeps 48 of the 64 hex digits, which is 192 bits. Any other output of the passed function is
  // refused.
  return matches(hash, HEX64_PATTERN) ? `${kind}-${hash.slice(0, 48)}` : fail()
}

/**
 * Zero and false count as given; only undefined, null and the empty string do not.
 */
const isGiven = (value: unknown) => value !== undefined && value !== null && value !== ''

function readSpecIdentity(kind: MediaNodeKind, data: UnknownRecord): SpecIdentity {
  // Older picture nodes name their spec by its resolution or quality.
  const olderSpecId = kind === 'image' ? data.resolution : kind === 'video' ? data.qualityId : undefined
  // An empty specId gives way to the older name. Audio has none, so an audio node without a specId
  // is refused.
  return {
    kind,
    lineId: data.lineId === undefined || data.lineId === null ? null : identityText(data.lineId),
    modelId: identityText(data.modelId),
    specId: identityText(isGiven(data.specId) ? data.specId : olderSpecId),
  }
}

/**
 * An empty voice, format or language counts as not chosen. For the numbers only undefined does, so
 * a null speed still goes through the number check.
 */
function readAudioChoices(data: UnknownRecord, spec: SpecIdentity, sha256: Sha256) {
  const choiceId = (kind: 'voice' | 'format', value: unknown) =>
    assistantNodeChoiceIdV1(kind, { ...spec, value: identityText(value) }, sha256)
  const number = (value: unknown) => finiteNumber(value, {}, fail)
  return {
    ...(isGiven(data.audioVoice) && { voiceChoiceId: choiceId('voice', data.audioVoice) }),
    ...(isGiven(data.audioFormat) && { formatChoiceId: choiceId('format', data.audioFormat) }),
    ...(isGiven(data.audioLanguage) && { language: oneOf(data.audioLanguage, AUDIO_LANGUAGES, fail) }),
    ...(data.audioSpeed !== undefined && { speed: number(data.audioSpeed) }),
    ...(data.audioPitch !== undefined && { pitch: number(data.audioPitch) }),
    ...(data.audioVolume !== undefined && { volume: number(data.audioVolume) }),
  }
}

function readGenerateAudio({ audioEnabled, generateAudio }: UnknownRecord): boolean {
  // `??` keeps a stored false, so `generateAudio` is read only when `audioEnabled` is null or
  // undefined. With neither, the node is refused.
  const flag = audioEnabled ?? generateAudio
  return typeof flag === 'boolean' ? flag : fail()
}

/** What a media node has stored, in the words in which the assistant chooses it. */
export function projectAssistantStoredNodeChoicesV1<Kind extends MediaNodeKind>(
  kind: Kind,
  data: unknown,
  sha256: Sha256,
): StoredNodeChoices[Kind]
export function projectAssistantStoredNodeChoicesV1(
  kind: MediaNodeKind,
  data: unknown,
  sha256: Sha256,
): StoredNodeChoices[MediaNodeKind] {
  const record = plainRecord(data, fail)
  // The spec id is split off because each member enters the hash: left in, it would give one model
  // a different id for each spec.
  const { specId, ...model } = readSpecIdentity(oneOf(kind, NODE_KINDS, fail), record)
  const spec = { ...model, specId }
  const choices = {
    modelChoiceId: assistantNodeChoiceIdV1('model', model, sha256),
    specChoiceId: assistantNodeChoiceIdV1('spec', spec, sha256),
  }
  // Audio returns before the aspect ratio is read, as that is required of image and video nodes
  // alone.
  if (kind === 'audio') return Object.freeze({ ...choices, ...readAudioChoices(record, spec, sha256) })
  const aspectRatio = identityText(record.aspectRatio)
  if (kind === 'image') return Object.freeze({ ...choices, aspectRatio, ...pickValues(record) })
  const durationId = identityText(record.durationId)
  return Object.freeze({ ...choices, aspectRatio, durationId, generateAudio: readGenerateAudio(record) })
}

/*
 * Checks the media settings that the assistant asks for and returns them as a frozen record. One
 * table holds a reader for each field of each media kind; its keys decide which fields are
 * allowed, and its functions check their values. Image controls are the exception, being admitted
 * by name and read by pickValues. The readers defined here all report failure through the same
 * coded error.
 */
import { utf8Length } from '#primitives'
import type { MediaKind } from '#shared/canvas/types.ts'
import { boolean, exactRecord, type Fail, finiteNumber, hex64, oneOf, refuse } from '#shared/kit/records.ts'
import { codePointLength, withoutAbsent } from '#shared/kit/values.ts'
import { pickValues } from '#shared/models/midjourney/image-controls.ts'
import { AUDIO_LANGUAGES } from '../catalogue/node-choice.ts'
import type { NodeConfigurationRequest } from '../catalogue/types.ts'
import { isChoiceId } from './media-snapshot.ts'

const fail = refuse('ASSISTANT_PROVIDER_CANVAS_TOOL_CONTRACT_INVALID', 'Node configuration is invalid')

/**
 * Refuses surrounding spaces instead of trimming them: with a limit of 24, '16:9' passes while '
 * 16:9' and '' fail.
 */
const strictText =
  (maxCodePoints: number) =>
  (value: unknown): string => {
    const isStrict =
      typeof value === 'string' &&
      value !== '' &&
      value === value.trim() &&
      !/[\u0000-\u001f\u007f]/.test(value) &&
      codePointLength(value) <= maxCodePoints &&
      utf8Length(value) <= maxCodePoints * 4
    return isStrict ? value : fail()
  }
const choiceOf = (kind: Parameters<typeof isChoiceId>[1]) => (value: unknown) =>
  isChoiceId(value, kind) ? value : fail()
const number = (value: unknown) => finiteNumber(value, {}, fail)

/**
 * The snapshot digest must stay the first key, because cleanNodeConfigurationRequest skips one key
 * to find the optional fields.
 */
const CHOICES = {
  snapshotDigest: (value: unknown) => hex64(value, fail),
  modelChoiceId: choiceOf('model'),
  specChoiceId: choiceOf('spec'),
}
const CONTROLS = ['imageWeight', 'stylize', 'chaos', 'raw', 'seed', 'weird'] as const
const READERS: Readonly<Record<MediaKind, Readonly<Record<string, (value: unknown) => unknown>>>> = {
  image: { ...CHOICES, aspectRatio: strictText(24) },
  video: {
    ...CHOICES,
    aspectRatio: strictText(24),
    durationId: strictText(24),
    generateAudio: (value) => boolean(value, fail),
  },
  audio: {
    ...CHOICES,
    voiceChoiceId: choiceOf('voice'),
    formatChoiceId: choiceOf('format'),
    language: (value) => oneOf(value, AUDIO_LANGUAGES, fail),
    speed: number,
    pitch: number,
    volume: number,
    voiceDescription: strictText(500),
  },
}

/** The choices for a media node, as the assistant writes them. Whether they are offered is for the catalogue to say. */
export function cleanNodeConfigurationRequest(kind: MediaKind, value: unknown): NodeConfigurationRequest {
  const readers = READERS[kind]
  // Everything after the snapshot digest may be missing. The control names are allowed for images
  // only, so a seed on a video is an unknown field.
  const optional = [...Object.keys(readers).slice(1), ...(kind === 'image' ? CONTROLS : [])]
  const request = exactRecord(value, ['snapshotDigest'], fail as Fail, optional)
  // A missing field skips its reader and stays undefined, so withoutAbsent can drop it.
  const fields = Object.entries(readers).map(([key, read]) => [
    key,
    key in request ? read(request[key as never]) : undefined,
  ])
  return Object.freeze({
    ...(withoutAbsent(Object.fromEntries(fields)) as unknown as NodeConfigurationRequest),
    ...(kind === 'image' && pickValues(request)),
  })
}

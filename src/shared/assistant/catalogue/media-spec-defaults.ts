/*
 * Validates the starting settings of picture specs against the snapshot they were made for. The
 * outer record and its digest are checked first; then the image and video lists are read in step
 * with the specs of the snapshot, position by position. The result is built anew from the checked
 * values. A mismatch throws the INVALID code, and too many entries or bytes throw the LIMIT code.
 */
import { utf8Length } from '#primitives'
import { codedError } from '#shared/kit/errors.ts'
import { boolean, exactRecord, type Fail, list, literal, oneOf } from '#shared/kit/records.ts'
import type {
  AvailableMediaCatalog,
  ImageDefaultSelection,
  PublicKind,
  SafeMediaCatalogSnapshot,
  VideoDefaultSelection,
} from './types.ts'

export const MEDIA_SPEC_DEFAULTS_V1_SCHEMA = 'assistant-media-spec-defaults-v1'
/**
 * Applies to each list by itself, so images and videos may have 256 entries each.
 */
export const MEDIA_SPEC_DEFAULTS_MAX_ENTRIES = 256
export const MEDIA_SPEC_DEFAULTS_MAX_BYTES = 32_768

/** The settings with which a new node of each picture spec starts, in the order of the snapshot. */
export interface MediaSpecDefaults {
  readonly schema: typeof MEDIA_SPEC_DEFAULTS_V1_SCHEMA
  readonly mediaSnapshotDigest: string
  readonly image: readonly ImageDefaultSelection[]
  readonly video: readonly VideoDefaultSelection[]
}

const fail: Fail = () => {
  throw codedError('ASSISTANT_MEDIA_SPEC_DEFAULTS_V1_INVALID')
}
const limitExceeded: Fail = () => {
  throw codedError('ASSISTANT_MEDIA_SPEC_DEFAULTS_V1_LIMIT')
}

/** Reads one entry for each spec, in the same order; the entry of the default selection must be that selection. */
function readEntries<Spec extends { readonly choiceId: string }, Selection extends ImageDefaultSelection>(
  value: unknown,
  { models, defaultSelection }: PublicKind<Spec, Selection>,
  readEntry: (entry: unknown, ids: Pick<Selection, 'modelChoiceId' | 'specChoiceId'>, spec: Spec) => Selection,
): readonly Selection[] {
  // Has to come before the exact length check below, which would report an overlong list as
  // INVALID.
  if (Array.isArray(value) && value.length > MEDIA_SPEC_DEFAULTS_MAX_ENTRIES) limitExceeded()
  // Flattens the specs model by model; this order gives each entry its place.
  const specs = models.flatMap((model) => model.specs.map((spec) => ({ modelChoiceId: model.choiceId, spec })))
  // The pair has to be unique, not the spec id alone: two models may share a spec id, but one
  // model may not list it twice.
  if (new Set(specs.map(({ modelChoiceId, spec }) => `${modelChoiceId} ${spec.choiceId}`)).size < specs.length) fail()
  // Equal bounds demand one entry for each spec, so a kind without specs takes just an empty list.
  return list(
    value,
    { min: specs.length, max: specs.length },
    (item, index) => {
      const { modelChoiceId, spec } = specs[index]!
      const entry = readEntry(item, { modelChoiceId, specChoiceId: spec.choiceId }, spec)
      // Without a default selection this is false for every spec, and the entries are held to
      // their spec alone.
      const isDefault =
        defaultSelection?.modelChoiceId === modelChoiceId && defaultSelection.specChoiceId === spec.choiceId
      // Goes by the fields of the entry, so extra members of the default selection are not
      // compared.
      const fields = Object.keys(entry) as (keyof Selection)[]
      return isDefault && fields.some((field) => entry[field] !== defaultSelection[field]) ? fail() : entry
    },
    fail,
  )
}

function readKinds(
  record: Readonly<Record<'image' | 'video', unknown>>,
  { image, video }: AvailableMediaCatalog['kinds'],
) {
  return {
    image: readEntries(record.image, image, (value, ids, spec) => {
      // The ids must repeat those expected at this position, which is how a list in another order
      // is noticed.
      const entry = exactRecord(value, ['modelChoiceId', 'specChoiceId', 'aspectRatio'], fail)
      return Object.freeze({
        modelChoiceId: literal(entry.modelChoiceId, ids.modelChoiceId, fail),
        specChoiceId: literal(entry.specChoiceId, ids.specChoiceId, fail),
        aspectRatio: oneOf(entry.aspectRatio, spec.aspectRatios, fail),
      })
    }),
    video: readEntries(record.video, video, (value, ids, spec) => {
      const keys = ['modelChoiceId', 'specChoiceId', 'aspectRatio', 'durationId', 'generateAudio'] as const
      const entry = exactRecord(value, keys, fail)
      const generateAudio = boolean(entry.generateAudio, fail)
      // Sound may be off for any spec, but on only where the spec can generate it.
      return Object.freeze({
        modelChoiceId: literal(entry.modelChoiceId, ids.modelChoiceId, fail),
        specChoiceId: literal(entry.specChoiceId, ids.specChoiceId, fail),
        aspectRatio: oneOf(entry.aspectRatio, spec.aspectRatios, fail),
        durationId: oneOf(entry.durationId, spec.durationIds, fail),
        generateAudio: generateAudio && !spec.canGenerateAudio ? fail() : generateAudio,
      })
    }),
  }
}

/** `snapshot` is the public one that the defaults belong to, already cleaned. */
export function cleanAssistantMediaSpecDefaultsV1(
  value: unknown,
  snapshot: SafeMediaCatalogSnapshot,
): MediaSpecDefaults {
  const record = exactRecord(value, ['schema', 'mediaSnapshotDigest', 'image', 'video'], fail)
  const schema = literal(record.schema, MEDIA_SPEC_DEFAULTS_V1_SCHEMA, fail)
  // An unavailable snapshot has no specs to compare with, so no defaults can belong to it.
  if (!snapshot.available) return fail()
  const mediaSnapshotDigest = literal(record.mediaSnapshotDigest, snapshot.snapshotDigest, fail)
  const defaults = Object.freeze({ schema, mediaSnapshotDigest, ...readKinds(record, snapshot.kinds) })
  // Measures the cleaned result in UTF-8 bytes, so spacing in the received text does not count.
  // Exactly 32,768 bytes pass.
  return utf8Length(JSON.stringify(defaults)) > MEDIA_SPEC_DEFAULTS_MAX_BYTES ? limitExceeded() : defaults
}

/*
 * Checks a model's media capability in two steps: a table of field checks refuses a malformed
 * record, then its three lifetimes are held against the retention of the model-turn capability
 * given with it. The two refusals carry different codes, so a caller can tell a bad record from
 * lifetimes that disagree.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { freeze } from '#shared/kit/plain-json.ts'
import { modelCodec } from './model-codec.ts'
import { createShape } from './shape.ts'
import { MEDIA_MODES, MODES_OF_KIND } from './v1/turn-input.ts'
import { MEDIA_INPUT_PROTOCOL, type ProcessMediaCapability, type ProcessMediaMode } from './wire-records.ts'

// Which media a model takes, as the catalogue says it and a task keeps it.

const { assert, count, each, flag, is, positive, record, text } = createShape('HARNESS_MEDIA_CAPABILITY_INVALID')

/**
 * The two optional limits may be absent, and 0 passes for them when present; the source size and
 * the count must be at least 1.
 */
const modeFields = record<ProcessMediaMode>(
  {
    type: is('image', 'video', 'audio'),
    mode: is(...MEDIA_MODES),
    mimeTypes: each(text, { min: 1, distinct: true }),
    maxSourceBytes: positive,
    maxCount: positive,
    maxPixels: count,
    maxDurationMs: count,
  },
  ['maxPixels', 'maxDurationMs'],
)

const capabilityFields = record<ProcessMediaCapability>({
  protocol: is(MEDIA_INPUT_PROTOCOL),
  modes: each(
    (value) => {
      // These checks come first: they prove that `type` is a key of MODES_OF_KIND and that the
      // MIME types are strings, which the next line relies on.
      const { type, mode, mimeTypes } = modeFields(value)
      // For "video", the mode "video-frames" with "video/mp4" passes, while "native-image" or
      // "image/png" is refused.
      assert(MODES_OF_KIND[type].includes(mode) && mimeTypes.every((mimeType) => mimeType.startsWith(`${type}/`)))
    },
    { min: 1, distinct: 'mode' },
  ),
  limits: record<ProcessMediaCapability['limits']>({
    maxUniqueAssetsPerRun: positive,
    maxPinnedBytesPerRun: positive,
    maxSourceBytesPerInput: positive,
    maxReferencesPerInput: positive,
  }),
  lifetimes: record<ProcessMediaCapability['lifetimes']>({
    admissionSeconds: positive,
    maxRunSeconds: positive,
    terminalReplaySeconds: positive,
  }),
  toolResultMedia: flag,
  readEvidence: is('explicit-asset-ack', 'none'),
})

/** Nothing for a model that takes no media. Media live as long as the turns that show them. */
export function cleanModelTurnMediaCapability(
  processInput: unknown,
  modelTurn: unknown,
): ProcessMediaCapability | undefined {
  // Read before the test for absent media, so the model-turn capability must be readable even when
  // the answer is undefined.
  const { retention } = modelCodec(modelTurn).capability
  if (processInput === undefined || processInput === null) return undefined
  const capability = capabilityFields(freeze(processInput))
  // The same spans under other names: a run may last as long as the task, and a replay as long as
  // the result is kept.
  const lifetimes: ProcessMediaCapability['lifetimes'] = {
    admissionSeconds: retention.admissionSeconds,
    maxRunSeconds: retention.taskLifetimeSeconds,
    terminalReplaySeconds: retention.resultSeconds,
  }
  // The lifetimes must be equal, not merely shorter: 3,599 seconds against 3,600 is refused.
  if (canonicalJson(capability.lifetimes) === canonicalJson(lifetimes)) return capability
  throw codedError('HARNESS_MEDIA_INPUT_LIFETIME_MISMATCH')
}

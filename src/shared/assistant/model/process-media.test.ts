/*
 * Checks that the media capability of a model is returned unchanged, may be absent, and is refused
 * with a code that tells a lifetime mismatch from a malformed record.
 */
import { expect, it } from 'vitest'
import { cleanModelTurnMediaCapability } from './process-media.ts'
import { CAPABILITIES, changed } from './testing.ts'

const modelTurn = CAPABILITIES['model-task-v4']
/**
 * The run lifetime of 3,600 seconds is judged against the model's capability, so the two fixtures
 * have to agree.
 */
const capability = {
  protocol: 'runtime-media-input-v1',
  modes: [{ type: 'image', mode: 'native-image', mimeTypes: ['image/png'], maxSourceBytes: 9, maxCount: 2 }],
  limits: { maxUniqueAssetsPerRun: 1, maxPinnedBytesPerRun: 1, maxSourceBytesPerInput: 1, maxReferencesPerInput: 1 },
  lifetimes: { admissionSeconds: 120, maxRunSeconds: 3_600, terminalReplaySeconds: 3_600 },
  toolResultMedia: true,
  readEvidence: 'none',
}

it('takes the media of a model, or none', () => {
  expect(cleanModelTurnMediaCapability(capability, modelTurn)).toEqual(capability)
  expect(cleanModelTurnMediaCapability(undefined, modelTurn)).toBeUndefined()
})

// One second more than 3,600 is well formed but no longer fits the model, hence its separate code.
// A video type fails beside a native image mode.
it.each([
  ['HARNESS_MEDIA_INPUT_LIFETIME_MISMATCH', 'lifetimes.maxRunSeconds', 3_601],
  ['HARNESS_MEDIA_CAPABILITY_INVALID', 'modes', []],
  ['HARNESS_MEDIA_CAPABILITY_INVALID', 'modes.0.type', 'video'],
  ['HARNESS_MEDIA_CAPABILITY_INVALID', 'modes.0.mimeTypes', ['video/mp4']],
  ['HARNESS_MEDIA_CAPABILITY_INVALID', 'readEvidence', undefined],
])('refuses with %s another %s', (code, path, value) => {
  expect(() => cleanModelTurnMediaCapability(changed(capability, path, value), modelTurn)).toThrow(code)
})

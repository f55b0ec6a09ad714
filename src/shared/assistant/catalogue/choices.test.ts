/*
 * Pins the rules of three areas: the choices read from stored nodes, the Midjourney controls of a
 * spec, and the defaults of picture specs. Each suite shows a valid value passing and then alters
 * it to see it refused. The refusals name their error code, so a case cannot pass because of an
 * error from elsewhere.
 */
import { sha256 } from '#primitives'
import { describe, expect, it } from 'vitest'
import { generationInputHintsFromCapability } from '#shared/models/inputs/input-hints.ts'
import { NUMBER_CONTROLS } from '#shared/models/midjourney/image-controls.ts'
import { capabilityOf, changed, HEX, IMAGE_PROFILE, IMAGINE_PROFILE } from '#shared/models/protocols/testing.ts'
import { clean, fromHints, values } from './image-controls.ts'
import { cleanAssistantMediaSpecDefaultsV1, MEDIA_SPEC_DEFAULTS_V1_SCHEMA } from './media-spec-defaults.ts'
import { assistantNodeChoiceIdV1, projectAssistantStoredNodeChoicesV1 } from './node-choice.ts'
import type { AvailableMediaCatalog } from './types.ts'

const project = (kind: 'image' | 'video' | 'audio', data: object) =>
  projectAssistantStoredNodeChoicesV1(kind, data, sha256)

describe('the choices of a stored node', () => {
  const image = { modelId: 'painter', specId: 'hd', aspectRatio: '1:1' }
  const video = { modelId: 'film', qualityId: '720p', aspectRatio: '16:9', durationId: '5', audioEnabled: false }
  const audio = { modelId: 'voice', specId: 'speech' }

  it('have ids that every version derives alike', () => {
    const identity = { modelId: 'painter', kind: 'image', lineId: null } as const
    // The expected text is written out by hand: the keys are sorted although `identity` lists them
    // otherwise, and a null line stays in it. A change here would give new ids to nodes already
    // described by the old ones.
    expect(assistantNodeChoiceIdV1('model', identity, sha256)).toBe(
      `model-${sha256('assistant-safe-node-model-choice-v1\0{"kind":"image","lineId":null,"modelId":"painter"}').slice(0, 48)}`,
    )
    // A missing line and a null line are the same identity, while a named line gives another model
    // id.
    expect(project('image', { ...image, lineId: null })).toEqual(project('image', image))
    expect(project('image', { ...image, lineId: 'fast' }).modelChoiceId).not.toBe(project('image', image).modelChoiceId)
  })

  it('follow the older names of a spec and what the node really plays', () => {
    // The empty specId falls back to `resolution`, and 'hd' then gives the same ids as a specId of
    // 'hd'.
    expect(project('image', { ...image, specId: '', resolution: 'hd' })).toEqual(project('image', image))
    // The node has `audioEnabled: false`, which wins over `generateAudio: true`.
    expect(project('video', { ...video, generateAudio: true })).toMatchObject({ generateAudio: false })
    // An empty voice means that none was chosen: it is left out without an error, and the speed
    // beside it is still read.
    expect(project('audio', { ...audio, audioVoice: '', audioSpeed: 1.5 })).toMatchObject({ speed: 1.5 })
    expect(project('audio', { ...audio, audioVoice: '' })).not.toHaveProperty('voiceChoiceId')
  })

  // In order: a trailing space, one character over the limit of 1024, a flag that is no boolean, a
  // spec under an older name that audio does not have, a language outside the list, and a number
  // stored as text.
  it.each([
    ['image', { ...image, modelId: 'painter ' }],
    ['image', { ...image, modelId: 'p'.repeat(1025) }],
    ['video', { ...video, audioEnabled: 'yes' }],
    ['audio', { modelId: 'voice', resolution: 'speech' }],
    ['audio', { ...audio, audioLanguage: 'fr' }],
    ['audio', { ...audio, audioSpeed: '1.5' }],
  ] as const)('are refused for the %s node %o', (kind, data) => {
    expect(() => project(kind, data)).toThrow('ASSISTANT_NODE_CHOICE_INVALID')
  })
})

/**
 * imageWeight is the one control that an envelope may lack, so it is kept apart for the tests that
 * add it.
 */
const { imageWeight, ...numbers } = NUMBER_CONTROLS
const raw = { type: 'enum', values: [false, true], default: true }
const V4 = { protocol: 'mj-imagine-v4', resolution: '1K', parameters: { ...numbers, raw } }

describe('image controls', () => {
  it('come from the profiles of one spec and line', () => {
    const hints = generationInputHintsFromCapability(capabilityOf(IMAGE_PROFILE, IMAGINE_PROFILE))
    // The empty line matches profiles without a line. A line that no profile has gives undefined,
    // not an error.
    expect(fromHints(hints, 'standard', '')).toEqual(V4)
    expect(fromHints(hints, 'standard', 'fast')).toBeUndefined()
  })

  // An unknown key is refused even with an undefined value. Reversed enum values fail because
  // their order counts, and a genuine rule fails under the name of another control.
  it.each([
    ['protocol', 'mj-imagine-v1'],
    ['protocol', 'mj-imagine-v2'],
    ['resolution', undefined],
    ['parameters.weird', undefined],
    ['parameters.seed.max', 4_294_967_296],
    ['parameters.raw.values', [true, false]],
    ['parameters.quality', imageWeight],
  ])('are refused with %s %s', (path, member) => {
    expect(() => clean(changed(V4, path, member))).toThrow('ASSISTANT_IMAGE_CONTROLS_INVALID')
  })

  it('bound the chosen values', () => {
    const withWeight = changed(V4, 'parameters.imageWeight', imageWeight)
    expect(values(withWeight, { imageWeight: 1.25, seed: -1, raw: false })).toEqual({
      imageWeight: 1.25,
      seed: -1,
      raw: false,
    })
    // A prompt is no control, so nothing is chosen and the missing controls do not matter.
    expect(values(undefined, { prompt: '海' })).toEqual({})
    // The cases are a third decimal, a fraction for a whole-number control, a control that V4 does
    // not list, and a choice without any controls.
    for (const [controls, chosen] of [
      [withWeight, { imageWeight: 1.255 }],
      [V4, { stylize: 100.5 }],
      [V4, { imageWeight: 1 }],
      [undefined, { chaos: 1 }],
    ] as const) {
      expect(() => values(controls, chosen)).toThrow('ASSISTANT_IMAGE_CONTROLS_INVALID')
    }
  })
})

describe('the defaults of picture specs', () => {
  const spec = {
    choiceId: 'spec-1',
    label: '',
    aspectRatios: ['1:1', '16:9'],
    durationIds: ['5'],
    canGenerateAudio: false,
  }
  const ids = { modelChoiceId: 'model-1', specChoiceId: 'spec-1' }
  // The image model has two specs and the video model one, so the defaults need two image entries
  // and one video entry, in that order of specs.
  const models = [{ choiceId: 'model-1', label: '', specs: [spec, { ...spec, choiceId: 'spec-2' }] }]
  const snapshot: AvailableMediaCatalog = {
    schema: 'assistant-safe-node-configuration-capabilities-v1',
    available: true,
    kinds: {
      image: { models, defaultSelection: { ...ids, aspectRatio: '1:1' } },
      video: { models: [{ ...models[0]!, specs: [spec] }] },
      audio: { models: [] },
    },
    snapshotDigest: HEX,
  }
  // The first image entry repeats the default selection, as it must; the second belongs to another
  // spec and may take 16:9.
  const defaults = {
    schema: MEDIA_SPEC_DEFAULTS_V1_SCHEMA,
    mediaSnapshotDigest: HEX,
    image: [
      { ...ids, aspectRatio: '1:1' },
      { ...ids, specChoiceId: 'spec-2', aspectRatio: '16:9' },
    ],
    video: [{ ...ids, aspectRatio: '1:1', durationId: '5', generateAudio: false }],
  }

  it('stand in the order of the snapshot', () => {
    expect(cleanAssistantMediaSpecDefaultsV1(defaults, snapshot)).toEqual(defaults)
  })

  // 16:9 is a ratio of the spec, yet refused for entry 0 because the default selection says 1:1.
  // The 257 empty items give LIMIT, since the count is checked before any entry is read.
  it.each([
    ['mediaSnapshotDigest', 'b'.repeat(64), 'INVALID'],
    ['image', defaults.image.toReversed(), 'INVALID'],
    ['image.0.aspectRatio', '16:9', 'INVALID'],
    ['video.0.generateAudio', true, 'INVALID'],
    ['image', Array.from({ length: 257 }), 'LIMIT'],
  ])('are refused with %s %o', (path, member, reason) => {
    const code = `ASSISTANT_MEDIA_SPEC_DEFAULTS_V1_${reason}`
    expect(() => cleanAssistantMediaSpecDefaultsV1(changed(defaults, path, member), snapshot)).toThrow(code)
  })
})

/*
 * Tests the policy and the placement as a pair: policies are resolved from published slots and
 * their pools are then handed to the placement check, so the cases also cover how the two agree on
 * frames and required pools. The exclusion check is tested apart, on a request written out by
 * hand.
 */
import { expect, it } from 'vitest'
import { mutuallyExclusiveReferenceConflict, referenceKindsSatisfyCapacityPools } from './reference-fit.ts'
import { resolveModelReferencePolicy, type ReferencePolicyInput } from './reference-policy.ts'

const video = (inputSlots: unknown[], inputMode?: string) => ({
  capability: 'video',
  capabilityProfile: { inputSlots },
  inputMode,
})
/**
 * Names the kind of a slot in three ways: by accepts, by id alone and by kind. The open slot comes
 * first although it is sorted last in the policy.
 */
const FRAMES = [{ id: 'any', accepts: ['image', 'audio'] }, { id: 'first_frame' }, { id: 'last_frame', kind: 'image' }]
const assistant = (inputLimits: object) => ({
  capability: 'assistant',
  inputCapabilities: { image: true, video: 'frames' },
  inputLimits,
})

// The numbers stand for audio, image and video. In the frames case images get 1 + 1 = 2, as the
// open slot keeps only audio, with 12. In the last case the zero for images falls back to 8, and
// the total is the default 8, below the sum of 9.
it.each<[ReferencePolicyInput, number[], number, string]>([
  [{ capability: 'image' }, [0, 8, 0], 8, 'legacy-fallback'],
  [{ capability: 'image', selectedSpec: { inputTypes: ['text'] } }, [0, 0, 0], 0, 'spec'],
  [{ capability: 'image', capabilityProfile: { inputSlots: [] } }, [0, 0, 0], 0, 'catalog'],
  [{ capability: 'video' }, [0, 0, 0], 0, 'legacy-fallback'],
  [{ capability: 'audio', selectedSpec: { inputTypes: ['audio'] } }, [1, 0, 0], 1, 'spec'],
  [video(FRAMES, 'first_last_frame'), [12, 2, 0], 12, 'catalog'],
  [
    video([
      { kind: 'image', maxAssets: 20 },
      { kind: 'audio', maxAssets: 0 },
    ]),
    [0, 12, 0],
    12,
    'catalog',
  ],
  [
    video([
      { id: 'a', kind: 'video', maxAssets: 1 },
      { id: 'a', kind: 'video', maxAssets: 5 },
    ]),
    [0, 0, 1],
    1,
    'catalog',
  ],
  [assistant({ image: 3, totalLimit: 4 }), [0, 3, 4], 4, 'catalog'],
  [assistant({ image: { maxAssets: 0 }, imageMaxAssets: 2, maxAssets: { video: 1 } }), [0, 8, 1], 8, 'catalog'],
])('limits audio, images and videos for %j', (input, limits, totalLimit, source) => {
  const policy = resolveModelReferencePolicy(input)
  // Object.values depends on the order in which the policy builds its limits, so reordering those
  // keys breaks the table.
  expect([Object.values(policy.limits), policy.totalLimit, policy.source]).toEqual([limits, totalLimit, source])
})

// In first_last_frame both frames are required, so one image is too few, and a third has no place.
// In the reference mode the open slot takes further images, but no slot takes video.
it.each([
  ['first_last_frame', 'image image', true],
  ['first_last_frame', 'image audio image', true],
  ['first_last_frame', 'image', false],
  ['first_last_frame', 'image image image', false],
  ['reference', 'image image image', true],
  ['reference', 'video', false],
])('in mode %s places %s: %s', (mode, kinds, fits) => {
  expect(
    referenceKindsSatisfyCapacityPools(kinds.split(' '), resolveModelReferencePolicy(video(FRAMES, mode)), mode),
  ).toBe(fits)
})

it('takes a placement back to fill a required pool', () => {
  // The image first goes to the wide pool and the video after it, which leaves the required pool
  // empty. The search goes back, moves the image to the second pool, and both conditions hold.
  const policy = resolveModelReferencePolicy(
    video([
      { accepts: ['image', 'video'], maxAssets: 2 },
      { kind: 'image', maxAssets: 1, required: true },
    ]),
  )
  expect(referenceKindsSatisfyCapacityPools(['image', 'video'], policy)).toBe(true)
  expect(referenceKindsSatisfyCapacityPools(['video'], policy)).toBe(false)
})

it('names the features of the first broken exclusion', () => {
  const constraints = [
    { type: 'mutually_exclusive', features: ['first_frame', 'first_frame', 'last_frame'] },
    { type: 'mutually_exclusive', features: [{ id: 'audio_reference' }, 'audio_output', 'first_last_frame'] },
  ]
  // The single image activates first_frame but not last_frame, so the first constraint has one
  // active feature and holds. In the second, audio_output is inactive, and the two others form the
  // conflict.
  const request = { constraints, inputMode: 'first_last_frame', referenceKinds: ['image', 'audio'] }
  expect(mutuallyExclusiveReferenceConflict(request)).toEqual(['audio_reference', 'first_last_frame'])
})

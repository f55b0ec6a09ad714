/*
 * Checks that `cleanCapability` hands back valid capabilities with equal content and refuses
 * broken ones with the expected error code. One valid audio capability serves as the base, and the
 * refusal cases each change a single member of it. The last test covers how `utc` reads times.
 */
import { expect, it } from 'vitest'
import { DELIVERY, RUN_IDENTITY } from '../run-terms.ts'
import { changed, IMAGE_PROFILE } from '../testing.ts'
import { cleanCapability } from './capability.ts'
import { utc } from './core.ts'

const profile = {
  id: 'audio.text-v1',
  specId: 'speech',
  outputCount: { min: 1, max: 1 },
  operation: 'speech',
  voiceIds: ['anna'],
  formats: ['mp3'],
  speed: { min: 0.25, max: 4 },
}
const capability = {
  protocol: 'generation-run-v1',
  revision: 'r1',
  mediaKind: 'audio',
  quoteRequired: true,
  identity: RUN_IDENTITY,
  fundingContext: 'model-task-v2',
  quoteKinds: ['exact'],
  inputProfiles: [profile],
  delivery: DELIVERY,
  limits: { ...IMAGE_PROFILE.limits, maxPromptUtf8Bytes: 100, maxAssets: 1, maxAssetBytes: 100 },
  retention: IMAGE_PROFILE.retention,
}

it('accepts audio and video capabilities', () => {
  const clip = {
    id: 'video.text-v1',
    specId: 'hd',
    outputCount: profile.outputCount,
    aspectRatios: ['16:9'],
    durationsSeconds: [5],
    durationToleranceMs: 0,
    audioModes: [false],
  }
  // The video variant keeps the identity, limits and retention of the audio one; only the kind and
  // the profile differ.
  const both = [capability, { ...capability, mediaKind: 'video', inputProfiles: [clip] }]
  expect(both.map(cleanCapability)).toEqual(both)
})

// Since the base is accepted above, a refusal must come from the one changed member. The
// 'mediaKind' row leaves an audio profile under a video kind, and 'inputProfiles.1' adds the same
// profile a second time.
it.each([
  ['limits.maxCreateRequests', 2, 'CAPABILITY'],
  ['mediaKind', 'video', 'CONTRACT'],
  ['inputProfiles.1', profile, 'CAPABILITY'],
  ['inputProfiles.0.outputCount.max', 2, 'CONTRACT'],
  ['inputProfiles.0.speed.min', 1.005, 'CONTRACT'],
  ['inputProfiles.0.voiceIds', ['a b'], 'IDENTITY'],
])('refuses %s %j', (path, member, reason) => {
  expect(() => cleanCapability(changed(capability, path, member))).toThrow(`GENERATION_RUN_${reason}`)
})

it('takes short fractions in times, but no rollover', () => {
  // One digit counts as tenths of a second, so .5 is 500 ms.
  expect(utc('1970-01-01T00:00:00.5Z')).toBe(500)
  // Hour 24 could be read as midnight of the next day; it must be refused instead.
  expect(() => utc('2026-01-31T24:00:00Z')).toThrow('GENERATION_RUN_TIME')
})

/*
 * Checks which run capabilities pass unchanged, which reason a single spoiled member is refused
 * with, and how times are read.
 */
import { expect, it } from 'vitest'
import { changed } from '../testing.ts'
import { cleanCapability } from './capability.ts'
import { utc } from './core.ts'
import { AUDIO_CAPABILITY, AUDIO_PROFILE, VIDEO_CAPABILITY } from './testing.ts'

it('accepts audio and video capabilities', () => {
  const both = [AUDIO_CAPABILITY, VIDEO_CAPABILITY]
  expect(both.map(cleanCapability)).toEqual(both)
})

it.each([
  ['limits.maxCreateRequests', 2, 'CAPABILITY'],
  ['mediaKind', 'video', 'CONTRACT'],
  ['inputProfiles.1', AUDIO_PROFILE, 'CAPABILITY'],
  ['inputProfiles.0.outputCount.max', 3, 'CONTRACT'],
  ['inputProfiles.0.speed.min', 1.005, 'CONTRACT'],
  ['inputProfiles.0.voiceIds', ['a b'], 'IDENTITY'],
])('refuses %s %j', (path, member, reason) => {
  expect(() => cleanCapability(changed(AUDIO_CAPABILITY, path, member))).toThrow(`GENERATION_RUN_${reason}`)
})

// 24:00 would roll over to 1 February, so it is refused.
it('takes short fractions in times, but no rollover', () => {
  expect(utc('1970-01-01T00:00:00.5Z')).toBe(500)
  expect(() => utc('2026-01-31T24:00:00Z')).toThrow('GENERATION_RUN_TIME')
})

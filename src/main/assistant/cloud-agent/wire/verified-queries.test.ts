/*
 * Pins down when checking is repeated: frozen query data is cleaned once in each context, refused
 * or changeable data every time, and the store of bundles evicts by number and by weight.
 * `bundles` lives in the imported module, so what the eviction test puts there outlasts it, and
 * each step of that test builds on the one before.
 */
import { expect, it, vi } from 'vitest'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { refuseBare } from '#shared/kit/records.ts'
import {
  bundleIdentity,
  bundles,
  cleanImmutableQueryData,
  queryPayloadValue,
  rememberBundleIdentity,
} from './verified-queries.ts'

it('checks frozen data once in each context, and all other data every time', () => {
  const cleaner = vi.fn((value: unknown) => ({ value }))
  const clean = (value: unknown, context?: string) => cleanImmutableQueryData('label', value, cleaner, context)
  // Counts how often the cleaner really ran; a remembered answer must still equal a fresh one.
  const timesOf = (value: unknown, ...contexts: string[]) => {
    cleaner.mockClear()
    for (const context of contexts) expect(clean(value, context)).toEqual({ value })
    return cleaner.mock.calls.length
  }
  const shared = deepFreeze({ a: [1] })
  expect(timesOf(shared, 'a', 'a', 'b', 'b', 'a')).toBe(2)
  expect(timesOf(deepFreeze({ a: [1] }), 'a', 'a')).toBe(1)
  expect(timesOf(Object.freeze({ a: [1] }), 'a', 'a')).toBe(2)
  expect(
    timesOf(
      Object.freeze({
        get a() {
          return 1
        },
      }),
      'a',
      'a',
    ),
  ).toBe(2)
  // The root and its 240,000 references are each counted when met, though all name one object, so
  // the walk gives up and nothing is kept.
  expect(timesOf(deepFreeze(Array.from({ length: 240_000 }, () => shared)), 'a', 'a')).toBe(2)
  expect(timesOf('text', 'a', 'a')).toBe(2)
})

it('checks again what was refused', () => {
  const value = deepFreeze({})
  const cleaner = vi.fn(refuseBare('INVALID'))
  for (const _ of [1, 2]) expect(() => cleanImmutableQueryData('refusing', value, () => cleaner())).toThrow('INVALID')
  expect(cleaner).toHaveBeenCalledTimes(2)
})

it.each([{ a: 1, b: 2 }, Object.create({ a: 1 }), [1], {}])('takes no payload like %j', (payload) => {
  const fail = (reason?: string) => refuseBare(`STORE_${reason}`)()
  expect(() => queryPayloadValue(payload, 'a', fail)).toThrow('STORE_INVALID')
  expect(queryPayloadValue({ a: 1 }, 'a', fail)).toBe(1)
})

it('forgets the bundle that was used longest ago, by number and by weight', () => {
  const bundle = Object.freeze({})
  const kept = (...keys: string[]) => keys.filter((key) => bundles.get(key) === bundle).join()
  for (const key of 'abcdefgh') bundles.set(key, bundle, 1)
  bundles.get('a')
  // Reading `a` made it the newest, so the ninth key pushes out `b`.
  bundles.set('i', bundle, 1)
  expect(kept('a', 'b', 'c')).toBe('a,c')
  bundles.set('open', {}, 1)
  bundles.set('heavy', bundle, 16_777_217)
  expect(kept('open', 'heavy', 'd')).toBe('d')
  // Fills the whole allowance, so the eight entries of weight 1 all go.
  expect(bundles.set('whole', bundle, 16_777_216)).toBe(bundle)
  expect(kept(...'acdefghi', 'whole')).toBe('whole')
  // The old weight is subtracted first: 1 + 16,777,215 is exactly the allowance, and both stay.
  bundles.set('whole', bundle, 1)
  bundles.set('a', bundle, 16_777_215)
  expect(kept('whole', 'a')).toBe('whole,a')
})

it('knows a verified bundle, but not its copy', () => {
  const bundle = Object.freeze({ a: 1 })
  rememberBundleIdentity(bundle, 'key')
  expect([bundleIdentity(bundle), bundleIdentity({ ...bundle })]).toEqual(['key', undefined])
})

/*
 * Exercises the strict readers through small sample readers, first on values at the edge of what
 * is allowed, then on values just past it. It also compares the two implementations of the
 * primitives with each other, and follows a disposal store through failure, repeated disposal and
 * late additions.
 */
import { describe, expect, it } from 'vitest'
import * as portable from './portable-primitives.ts'
import * as native from '#primitives'
import { createDisposalStore } from './disposal.ts'
import { decimal, exactRecord, isoTime, list, refuse, safeInteger, text, union, uuid, uuidV4 } from './records.ts'

/**
 * The fixed text replaces the reader's own reason, so every refusal below has the same message and
 * one expectation fits them all.
 */
const fail = refuse('SAMPLE_INVALID', 'refused')
const pair = (value: unknown) => exactRecord(value, ['a'], fail, ['b'])
/**
 * At most two items, so samples that are to fail for another reason must stay within that length.
 */
const numbers = (value: unknown) =>
  list(value, { max: 2, distinct: true }, (item) => safeInteger(item, { min: 0 }, fail), fail)
const shape = (value: unknown) => union(value, 'kind', { dot: () => 'dot' }, fail)
/**
 * Enumerable, so that only the missing `value` in its descriptor can get it refused. If the getter
 * ran, the error would lack the expected code.
 */
const trap = { enumerable: true, get: () => expect.unreachable('a getter was run') }
const VERSION_1_UUID = '11111111-1111-1111-8111-111111111111'

describe('strict readers', () => {
  // '画布' is 2 units, and 2 * 3 does not exceed 6, so it passes uncounted. The emoji is 2 units
  // against a limit of 1 and passes only because its code points are then counted.
  it.each<[string, () => unknown]>([
    ['an optional key left out', () => pair({ a: 1 })],
    ['a record without prototype', () => pair(Object.assign(Object.create(null), { a: 1, b: 2 }))],
    ['a text of exactly its bytes', () => text('画布', { maxBytes: 6 }, fail)],
    ['a surrogate pair as one code point', () => text('😀', { maxCodePoints: 1, wellFormed: true }, fail)],
    ['an older UUID where any version is allowed', () => uuid(VERSION_1_UUID, fail)],
    ['six fraction digits', () => decimal('0.000001', fail)],
    ['a time that round-trips', () => isoTime('2024-02-29T00:00:00.000Z', fail)],
    ['a known form', () => shape({ kind: 'dot' })],
  ])('take %s', (_, read) => {
    expect(read).not.toThrow()
  })

  // The sparse list has length 2 and the own keys '1', 'extra' and 'length'. That is the 3 keys a
  // dense list would have, so the count lets it through and the hole at index 0 is what gets it
  // refused.
  it.each<[string, () => unknown]>([
    ['a missing key', () => pair({ b: 1 })],
    ['a further key', () => pair({ a: 1, c: 1 })],
    ['a symbol key', () => pair({ a: 1, [Symbol('x')]: 1 })],
    ['a hidden key', () => pair(Object.defineProperty({ a: 1 }, 'b', { value: 1 }))],
    ['an accessor, without running it', () => pair(Object.defineProperty({}, 'a', trap))],
    ['a proxy', () => pair(new Proxy({ a: 1 }, {}))],
    ['an inherited key', () => pair(Object.create({ a: 1 }))],
    ['one byte too many', () => text('画布a', { maxBytes: 6 }, fail)],
    ['a surrogate pair as one unit', () => text('😀', { maxLength: 1 }, fail)],
    ['a lone surrogate', () => text('\ud83d', { wellFormed: true }, fail)],
    ['an empty text', () => text('', {}, fail)],
    ['an older UUID where version 4 is demanded', () => uuidV4(VERSION_1_UUID, fail)],
    ['a trailing zero', () => decimal('1.50', fail)],
    ['a day that does not exist', () => isoTime('2023-02-29T00:00:00.000Z', fail)],
    ['a sparse list', () => numbers(Object.assign([], { 1: 1, extra: 1 }))],
    ['an accessor in a list', () => numbers(Object.defineProperty([0], 0, trap))],
    ['a repeated item', () => numbers([1, 1])],
    ['an unsafe integer', () => numbers([2 ** 53])],
    ['an inherited name as a form', () => shape({ kind: 'constructor' })],
  ])("refuse %s with the caller's code", (_, read) => {
    expect(read).toThrow(expect.objectContaining({ code: 'SAMPLE_INVALID', message: 'SAMPLE_INVALID: refused' }))
  })
})

// `TextEncoder` turns a lone surrogate into U+FFFD, three bytes, so the other implementation has
// to do the same for lengths and digests to agree.
it.each(['', '画布 😀', 'lone \ud83d'])('a page and the main process agree on the bytes of %j', (sample) => {
  expect([portable.sha256(sample), portable.utf8Length(sample)]).toEqual([
    native.sha256(sample),
    native.utf8Length(sample),
  ])
})

// The callback given to the store records the throwing release as 'failure', between its
// neighbours. The second `dispose` adds nothing, and what is added afterwards is released without
// another call.
it('a disposal store releases once, in reverse, past a failure, and at once when late', () => {
  const released: string[] = []
  const store = createDisposalStore(() => released.push('failure'))
  store.add(() => released.push('first'))
  store.add(() => fail())
  store.own({ dispose: () => released.push('last') })
  store.dispose()
  store.dispose()
  store.add(() => released.push('late'))
  expect(released).toEqual(['last', 'failure', 'first', 'late'])
})

/*
 * Checks that `copyPlainData` gives back frozen, unshared plain data and refuses the rest, under
 * bounds tight enough for tiny samples to exceed.
 */
import { expect, test } from 'vitest'
import { copyPlainData } from './plain-copy.ts'
import { refuse } from './records.ts'

test('a copy of foreign data holds nothing but data, within its bounds', () => {
  const copy = (value: unknown, bounds = {}) =>
    copyPlainData(value, { maxValues: 9, maxDepth: 2, maxItems: 3, maxKeys: 3, maxText: 12, ...bounds }, refuse('NO'))
  const shared = { a: -0 }
  // The shared object counts again at each place: one list, two records and two members make 5 of
  // 9 values, with the members at depth 2, the deepest allowed.
  const copied = copy([shared, shared]) as (typeof shared)[]
  expect([copied, Object.isFrozen(copied[0]), copied[0] === shared]).toEqual([[{ a: 0 }, { a: 0 }], true, false])
  expect(Object.keys(copy({ b: 1, a: undefined, '0': 2 }, { asSaved: true }) as object)).toEqual(['0', 'b'])

  const itself: unknown[] = []
  itself.push(itself)
  const withGetter = {
    get a() {
      throw new Error('ran')
    },
  }
  const extended = Object.assign([1], { more: 1 })
  // The list that holds itself is stopped at depth 3. A getter that ran would throw 'ran', which
  // does not match 'NO'. The five characters take 15 bytes against 12.
  const refused = [
    itself,
    withGetter,
    extended,
    Array(2),
    { [Symbol('a')]: 1 },
    { a: undefined },
    new Date(),
    NaN,
    [[[[]]]],
    ['四个字五六'],
    { __proto__: null },
  ]
  for (const value of refused) expect(() => copy(value)).toThrow('NO')
  expect(() => copy(JSON.parse('{"constructor":1}'))).toThrow('NO')
})

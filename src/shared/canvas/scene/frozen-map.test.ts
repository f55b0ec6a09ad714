/*
 * Checks `FrozenMap` against ordinary maps over random histories, and the deep copy functions
 * against one awkward object. In the first test any earlier version can be the parent of the next,
 * so the history branches and shared chunks are written from several sides.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { clonePlain, freezeDeep } from './freeze.ts'
import { FrozenMap } from './frozen-map.ts'

test('maps derived from any earlier map agree with plain copies, also after being packed', () => {
  // 301 possible keys and three values make repeated keys and upserts without effect common, while
  // the entries still spread over several chunks.
  const key = fc.nat(300)
  const change = fc.record({
    parent: fc.nat(),
    upserts: fc.array(fc.tuple(key, fc.nat(2)), { maxLength: 200, size: 'max' }),
    removals: fc.array(key, { maxLength: 200, size: 'max' }),
  })
  fc.assert(
    fc.property(fc.array(change, { maxLength: 20, size: 'max' }), (changes) => {
      const versions = [{ map: new FrozenMap<number, number>(), model: new Map<number, number>() }]
      for (const { parent, upserts, removals } of changes) {
        const from = versions[parent % versions.length]!
        const map = from.map.with(upserts, removals)
        // Mirrors the order in `with`: removals go first, so a key that is both removed and
        // upserted moves to the end, while one merely upserted keeps its place.
        const model = new Map([...[...from.model].filter(([id]) => !removals.includes(id)), ...upserts])
        const differing = [...new Set([...model.keys(), ...from.model.keys()])].filter(
          (id) => model.get(id) !== from.model.get(id),
        )
        expect(new Set(map.changedKeys(from.map))).toEqual(new Set(differing))
        const label = (value: number, id: number) => `${id}=${value}`
        expect(map.mapValues(label, { map: from.map, results: from.map.mapValues(label) })).toEqual(
          map.mapValues(label),
        )
        versions.push({ map, model })
      }
      // Runs after all derivations, so a write that leaked into a chunk shared with an earlier map
      // would show up here, as would a wrong order.
      for (const { map, model } of versions) expect([map.size, ...map]).toEqual([model.size, ...model])
    }),
    { seed: 1, numRuns: 25 },
  )
})

test('deep copies keep cycles and a stored "__proto__" key, and share instances of classes', () => {
  // `JSON.parse` makes "__proto__" an own key, where an object literal would set the prototype. If
  // a copy did the latter, `copy.a` would be 1.
  const original = Object.assign(JSON.parse('{"__proto__":{"a":1}}'), { when: new Date(0), tags: new Set(['a']) })
  original.self = original
  const frozen = freezeDeep(original)
  for (const copy of [frozen, clonePlain(original)]) {
    expect(copy === original).toBe(false)
    expect(copy.self === copy && copy.when === original.when).toBe(true)
    expect(Object.keys(copy)).toContain('__proto__')
    expect(copy.a).toBeUndefined()
  }
  expect([Object.isFrozen(frozen), Object.isFrozen(frozen.when), 'add' in frozen.tags]).toEqual([true, false, false])
  expect(freezeDeep(frozen) === frozen).toBe(true)
})

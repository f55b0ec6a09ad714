/*
 * Checks the spatial index through its public calls: the order of its answers, its state after a
 * refused load, and its agreement with a freshly built index after random edits. The `entry`
 * helper makes squares of ten units on the diagonal, so one number places a box.
 */
import fc from 'fast-check'
import { describe, expect, it } from 'vitest'
import { createSpatialIndex, type SpatialEntry } from './spatial-index.ts'

function entry(id: string, x: number, zIndex = 0, kind = 'node'): SpatialEntry {
  return { id, kind, minX: x, minY: x, maxX: x + 10, maxY: x + 10, zIndex, geometryRevision: 0 }
}

describe('spatial index', () => {
  it('answers the topmost first: nodes over groups, then by z-index, then the later one, also after a move', () => {
    const index = createSpatialIndex([
      entry('group', 0, 99, 'group'),
      entry('high', 0, 1),
      entry('early', 0),
      entry('late', 0),
    ])
    // The box moves from 0..10 to 1..11 and still holds the point 5,5. The entry keeps its first
    // arrival, so it stays below "late".
    index.upsert(entry('early', 1))
    expect(index.queryPoint({ x: 5, y: 5 }).map(({ id }) => id)).toEqual(['high', 'late', 'early', 'group'])
  })

  it.each([
    [entry('b', 0), 'Duplicate spatial entry id: b'],
    [entry('c', Number.NaN), 'non-finite'],
    [{ ...entry('c', 0), maxX: -1 }, 'inverted bounds'],
  ])('stays as it was after a refused load (%#)', (bad, message) => {
    const index = createSpatialIndex([entry('a', 0)])
    expect(() => index.bulkLoad([entry('b', 0), bad])).toThrow(message)
    // The corners are given swapped, so this also shows that a query orders them, here to 0..9.
    // Had the load gone through, "b" would be found too.
    expect(index.query({ minX: 9, minY: 9, maxX: 0, maxY: 0 })).toEqual([entry('a', 0)])
  })

  it('equals an index built from scratch after any edits', () => {
    const edit = fc.tuple(fc.constantFrom('a', 'b', 'c', 'd'), fc.option(fc.integer({ min: -40, max: 40 })))
    const box = { minX: -15, minY: -15, maxX: 15, maxY: 15 }
    const property = fc.property(fc.array(edit), (edits) => {
      const index = createSpatialIndex()
      const entries = new Map<string, SpatialEntry>()
      for (const [id, x] of edits) {
        // Null stands for a removal, also of an id that was never added.
        if (x === null) index.remove(id)
        else index.upsert(entry(id, x))
        if (x === null) entries.delete(id)
        else entries.set(id, entry(id, x))
        // A map keeps the place of a key that is set again, as the index keeps an arrival, so
        // entries of equal z-index must come out in the same order.
        const fresh = createSpatialIndex(entries.values())
        expect([index.getBounds(), index.query(box)]).toEqual([fresh.getBounds(), fresh.query(box)])
      }
    })
    fc.assert(property, { seed: 1 })
  })
})

/*
 * Checks what a scope snapshot copies and the reason given for each refusal, with 'id' required,
 * 'note' optional and texts of at most two code points.
 */
import { expect, it } from 'vitest'
import { snapshotPlainScope } from './plain-scope.ts'

const snapshot = (scope: unknown) =>
  snapshotPlainScope(scope, ['id', 'note'], { requiredKeys: ['id'], maxStringCodePoints: 2 })

it('copies texts, numbers and absent values', () => {
  // Two emoji are four UTF-16 units but two code points, so they fit. toStrictEqual also demands
  // that the undefined note remains as a key.
  expect(snapshot({ note: undefined, id: '😀😀' })).toStrictEqual({ id: '😀😀', note: undefined })
})

it.each([
  [[], 'must be a plain data object'],
  [Object.defineProperty({}, 'id', { get: () => 1, enumerable: true }), 'could not be snapshotted'],
  [{ id: 1, other: 1 }, 'unknown keys'],
  [{ note: 1 }, 'is missing id'],
  [{ id: 'abc' }, 'scope.id is too long'],
  [{ id: true }, 'not an allowed scalar'],
])('refuses %j', (scope, reason) => expect(() => snapshot(scope)).toThrow(reason))

/*
 * Pins how many bytes a plain value weighs: it passes at exactly that limit and is refused at one
 * byte less.
 */
import { expect, it } from 'vitest'
import { assertBoundedTablePlanData } from './bounded-plan-data.ts'

const nested = (depth: number): unknown => (depth === 0 ? null : [nested(depth - 1)])

// A literal counts 5 whichever it is, so [true, 'a'] is 2 for the brackets + 2 members + 5 + 3 =
// 12.
it.each([
  [null, 5],
  [1.5, 3],
  ['é"', 6],
  [[true, 'a'], 12],
  [{ a: 1, é: [] }, 2 + 2 + 4 + 1 + 5 + 2],
])('weighs %j as %i bytes', (value, bytes) => {
  expect(assertBoundedTablePlanData(value, bytes)).toEqual(value)
  expect(() => assertBoundedTablePlanData(value, bytes - 1)).toThrow('TABLE_PLAN_V2_INVALID')
})

it('refuses what is nested too deep, and what is no plain data', () => {
  expect(assertBoundedTablePlanData(nested(16), 1000)).toEqual(nested(16))
  for (const value of [nested(17), { at: undefined }, new Map(), Array(1), NaN, Array(1025).fill(0)]) {
    expect(() => assertBoundedTablePlanData(value, 100_000)).toThrow('TABLE_PLAN_V2_INVALID')
  }
})

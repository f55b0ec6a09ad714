/*
 * Pins down how amounts pass between text, whole millionths and exact decimals. Reading and
 * writing must undo each other, every other spelling is refused, and rounding works on the decimal
 * value a number prints as, not on its binary one.
 */
import { expect, it } from 'vitest'
import { exactDecimal, HUNDREDTH_OF_A_POINT, plus, pointsText, readPoints, roundPoints, times } from './points.ts'
import { refuse } from './records.ts'

const fail = refuse('AMOUNT_INVALID')

it.each([
  ['0', 0n],
  ['7', 7_000_000n],
  ['1.5', 1_500_000n],
  ['0.000001', 1n],
  ['123456789012345678901234567890.000001', 123_456_789_012_345_678_901_234_567_890_000_001n],
])('reads and writes %s exactly', (text, amount) => {
  expect(readPoints(text, fail)).toBe(amount)
  expect(pointsText(amount)).toBe(text)
})

// One amount has one text, so '1.0' is refused although '1' means the same; numbers and null fail
// before any pattern is tried.
it.each([
  '00',
  '01',
  '00.5',
  '1.',
  '.5',
  '1.0',
  '0.0',
  '1.10',
  '1.1234567',
  '+1',
  '-1',
  '1e3',
  ' 1',
  '1\n',
  '',
  1,
  null,
])('refuses %j as an amount', (value) => expect(() => readPoints(value, fail)).toThrow('AMOUNT_INVALID'))

it('refuses more whole digits than a format allows', () => {
  expect(readPoints('999999999.999999', fail, 9)).toBe(999_999_999_999_999n)
  expect(() => readPoints('1000000000', fail, 9)).toThrow('AMOUNT_INVALID')
})

// 1.005 becomes 1005/1000, exactly 100.5 hundredths, and so rounds up to 1.01; its binary value
// lies slightly below. 1e-9 rounds to zero steps and is raised to one, while 0 stays 0.
it('rounds the exact value of a number, half up, and charges at least one step', () => {
  const rounded = (value: number, step?: bigint) => pointsText(roundPoints(exactDecimal(value), step))
  expect([2.345, 1.005, 0, 1e-9, 3e21].map((value) => rounded(value, HUNDREDTH_OF_A_POINT))).toEqual([
    '2.35',
    '1.01',
    '0',
    '0.01',
    '3000000000000000000000',
  ])
  expect([0.1234565, 1e-7].map((value) => rounded(value))).toEqual(['0.123457', '0.000001'])
  // 71/10 times 5/100 is 355/1000; adding 1/10 gives 4550/10000, or 45.5 hundredths, which rounds
  // up to 46.
  const product = times(exactDecimal(7.1), exactDecimal(0.05))
  expect(pointsText(roundPoints(plus(product, exactDecimal(0.1)), HUNDREDTH_OF_A_POINT))).toBe('0.46')
})

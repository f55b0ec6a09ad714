/*
 * Checks the editor's pure helpers with small fixed inputs: whether an earlier quote still covers
 * a new one, how the input signature is keyed, what the capability texts say, where the panel
 * lands, and which upload may still report. The placement cases pass plain rectangles, so the
 * expected numbers can be worked out by hand from the constants in `placements.ts`.
 */
import { expect, it } from 'vitest'
import { generationInputHintsFromCapability } from '../../../../../shared/generation/inputs/input-hints.ts'
import { capabilityOf, IMAGE_PROFILE } from '../../../../../shared/generation/testing.ts'
import { createReferenceUploadTracker } from '../shell/upload-tracker.ts'
import { describeCapabilityProfile, measurePromptUsage } from './capability-texts.ts'
import { placeEditorBelowNode } from './placements.ts'
import { isQuoteCovered, stripPromptFromInputSignature } from './quote-coverage.ts'

it.each([
  ['upper_bound', 'exact', 8, true],
  ['upper_bound', 'exact', 11, false],
  ['upper_bound', 'estimated', 8, false],
  ['upper_bound', 'exact', -1, false],
  ['exact', 'exact', 10, true],
  ['exact', 'exact', 8, false],
  ['exact', 'upper_bound', 10, false],
])('an %s quote of 10 against an %s one of %i', (earlier, quoteKind, costPoints, isCovered) => {
  // An upper bound of 10 covers an exact 8 but not an exact 11, a negative cost or an estimate. An
  // exact quote of 10 covers only an exact 10.
  expect(isQuoteCovered({ quoteKind: earlier, costPoints: 10 }, { quoteKind, costPoints })).toBe(isCovered)
})

it('prices by the length of a text, not by its words', () => {
  const key = (prompt: string) =>
    stripPromptFromInputSignature(JSON.stringify({ nodeId: 'a', settings: { prompt }, references: [] }), true)
  // Without its outer spaces the second prompt has two characters, as many as the first, so the
  // keys agree; one character gives another key.
  expect([key('甲乙') === key(' 丙😀 '), key('甲乙') === key('甲')]).toEqual([true, false])
})

it('describes what a model takes and how much of it a prompt uses', () => {
  const generationInputHints = generationInputHintsFromCapability(capabilityOf(IMAGE_PROFILE))
  const { rows } = describeCapabilityProfile({ title: '', generationInputHints }, { kind: 'image', specId: 'standard' })
  expect([rows[0], rows.at(-1)]).toEqual(['参考素材：图片 2（合计 ≤ 2）', '提示词 ≤ 30 UTF-8 字节'])
  const inputLimits = { ...IMAGE_PROFILE.inputLimits, promptCharacters: { unit: 'unicode-scalar', max: 9 } as const }
  // Eight emoji are 8 scalars but 32 UTF-8 bytes, so the prompt is over through the byte limit
  // alone; the outer spaces count in neither.
  expect(measurePromptUsage({ inputLimits }, ` ${'😀'.repeat(8)} `)).toEqual({
    label: '8 / 9 字符 │ 32 / 30 UTF-8 字节',
    over: true,
  })
})

it.each([
  ['under the node', 100, { top: 416, visibility: 'below' }],
  ['over it at the lower edge', 400, { top: 588, visibility: 'below' }],
  ['nowhere once it has left the view', 900, { visibility: 'hidden' }],
])('places the editor %s', (_, y, placement) => {
  // With y at 400 the place under the node would be 716, but the panel must end 12 above 800, so
  // its top is 800 - 12 - 200 = 588.
  const area = { x: 0, y: 0, width: 1000, height: 800 }
  expect(placeEditorBelowNode(200, { x: 0, y, width: 300, height: 300 }, area)).toMatchObject({
    ...placement,
    left: 12,
  })
})

it.each([
  ['beside', 1200, { left: 412, top: 588 }],
  ['above', 900, { left: 12, top: 538 }],
])('keeps the editor %s the dock in an area %i wide', (_, width, placement) => {
  const [area, dock] = [
    { x: 0, y: 0, width, height: 800 },
    { x: 14, y: 750, width: 386, height: 36 },
  ]
  // The space beside the dock starts at 14 + 386 + 12 = 412. A panel 620 wide then needs an area
  // of 1044, which 1200 offers and 900 does not, so there the top becomes 750 - 12 - 200 = 538.
  expect(placeEditorBelowNode(200, { x: 0, y: 400, width: 300, height: 300 }, area, [dock])).toMatchObject(placement)
})

it('lets only the newest upload report', () => {
  const tracker = createReferenceUploadTracker('a')
  const tickets = [tracker.begin('a'), tracker.begin('a')]
  expect(tickets.map((ticket) => tracker.isCurrent(ticket, 'a'))).toEqual([false, true])
  tracker.activateNode('b')
  tracker.activateNode('a')
  // Leaving the node and coming back also retires its newest ticket.
  expect(tracker.isCurrent(tickets[1]!, 'a')).toBe(false)
})

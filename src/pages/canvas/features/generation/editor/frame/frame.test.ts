/*
 * Checks the pure helpers around the editor panel: price coverage, capability texts, placement and
 * upload tickets. They need no rendered component, so each case compares plain input with plain
 * output.
 */
import { expect, it } from 'vitest'
import { generationInputHintsFromCapability } from '#shared/models/inputs/input-hints.ts'
import { capabilityOf, IMAGE_PROFILE } from '#shared/models/protocols/testing.ts'
import { createReferenceUploadTracker } from '../shell/upload-tracker.ts'
import { describeCapabilityProfile, measurePromptUsage } from './capability-texts.ts'
import { placeEditorBelowNode } from './placements.ts'
import { isQuoteCovered, stripPromptFromInputSignature } from './quote-coverage.ts'

// An upper bound of 10 covers an exact price from 0 to 10, but not an estimate or a negative
// number. An exact quote covers only the same exact price.
it.each([
  ['upper_bound', 'exact', 8, true],
  ['upper_bound', 'exact', 11, false],
  ['upper_bound', 'estimated', 8, false],
  ['upper_bound', 'exact', -1, false],
  ['exact', 'exact', 10, true],
  ['exact', 'exact', 8, false],
  ['exact', 'upper_bound', 10, false],
])('an %s quote of 10 against an %s one of %i', (earlier, quoteKind, costPoints, isCovered) => {
  expect(isQuoteCovered({ quoteKind: earlier, costPoints: 10 }, { quoteKind, costPoints })).toBe(isCovered)
})

it('prices by the length of a text, not by its words', () => {
  const key = (prompt: string) =>
    stripPromptFromInputSignature(JSON.stringify({ nodeId: 'a', settings: { prompt }, references: [] }), true)
  // Both texts count as 2 once the outer spaces are gone, though they differ in UTF-8 bytes, 6
  // against 7. The last text counts as 1 and needs another price.
  expect([key('甲乙') === key(' 丙😀 '), key('甲乙') === key('甲')]).toEqual([true, false])
})

it('describes what a model takes and how much of it a prompt uses', () => {
  const generationInputHints = generationInputHintsFromCapability(capabilityOf(IMAGE_PROFILE))
  const { rows } = describeCapabilityProfile({ title: '', generationInputHints }, { kind: 'image', specId: 'standard' })
  expect([rows[0], rows.at(-1)]).toEqual(['参考素材：图片 2（合计 ≤ 2）', '提示词 ≤ 30 UTF-8 字节'])
  const inputLimits = { ...IMAGE_PROFILE.inputLimits, promptCharacters: { unit: 'unicode-scalar', max: 9 } as const }
  // Eight emoji are 8 characters, within the limit of 9, but 32 bytes against 30. The bytes alone
  // put the prompt over, and the spaces around it are not counted.
  expect(measurePromptUsage({ inputLimits }, ` ${'😀'.repeat(8)} `)).toEqual({
    label: '8 / 9 字符 │ 32 / 30 UTF-8 字节',
    over: true,
  })
})

const MINIMAP = { x: 14, y: 606, width: 208, height: 132 }

// The panel is 620 wide in the visible cases. In the third, stepping aside gives 14 + 208 + 12 =
// 234, within the last possible left of 1000 - 16 - 620 = 364. In the fourth that limit is only
// 64, so the panel stays at 16 and covers the minimap.
it.each([
  ['centred under the node', 1000, { x: 350, y: 50 }, { left: 190, top: 366, overlap: 0, visibility: 'below' }],
  ['over a node at the lower edge, above the dock', 1400, { x: 600, y: 780 }, { top: 538, visibility: 'below' }],
  ['beside the minimap', 1000, { x: 0, y: 200 }, { left: 234, top: 516, coversMinimap: false }],
  ['on the minimap rather than on the node', 700, { x: 0, y: 200 }, { left: 16, top: 516, coversMinimap: true }],
  ['nowhere once the node has left the view', 700, { x: 0, y: 800 }, { visibility: 'hidden', coversMinimap: false }],
])('places the editor %s', (_, width, position, placement) => {
  const [node, area] = [
    { ...position, width: 300, height: 300 },
    { x: 0, y: 0, width, height: 800 },
  ]
  expect(placeEditorBelowNode(200, node, area, MINIMAP)).toMatchObject(placement)
})

it('lets only the newest upload report', () => {
  const tracker = createReferenceUploadTracker('a')
  const tickets = [tracker.begin('a'), tracker.begin('a')]
  expect(tickets.map((ticket) => tracker.isCurrent(ticket, 'a'))).toEqual([false, true])
  // Leaving the node outdates its tickets for good: coming back to the same node does not make the
  // newest one current again.
  tracker.activateNode('b')
  tracker.activateNode('a')
  expect(tracker.isCurrent(tickets[1]!, 'a')).toBe(false)
})

/*
 * Checks that prompt text survives the way into a document and back, and that the mention menu
 * opens where there is room.
 */
import { expect, it } from 'vitest'
import { referenceToken } from '#shared/generation/requests/mention-tokens.ts'
import { createReferenceItem } from '#shared/canvas/resources/reference-items.ts'
import { testNode } from '#shared/canvas/testing.ts'
import { currentMentionItem } from '../../references/mention-items.ts'
import { numberReferences } from '../../references/reference-views.ts'
import { placeMentionMenu } from './mention-trigger.ts'
import { promptDocumentToText, promptTextToDocument } from './prompt-document.ts'

/**
 * The name itself contains a blank and the signs that delimit a token, so the first case proves
 * that such a name still resolves.
 */
const items = numberReferences([
  createReferenceItem(testNode('material', 'a', { data: { displayName: '「主角」 @家' } }), 'image'),
])
const TOKEN = referenceToken(currentMentionItem(items[0]!).mentionText)

// A number that resolves is written back in brackets, while unknown mentions stay plain text.
// Three line breaks shrink to two, and the no-break space becomes a blank.
it.each([
  [`让${TOKEN}跑`, `让${TOKEN}跑`, 1],
  ['@图1 和 @图2 @「走了的」', '@「图1」 和 @图2 @「走了的」', 1],
  ['一\r\n\n\n二\u00a0三', '一\n\n二 三', 0],
])('reads %j and writes it back', (text, written, mentionCount) => {
  // The preset is passed in every case but never expected in the text, as its node has no text
  // form.
  const doc = promptTextToDocument(text, { items }, { id: 'preset', label: '四视图' })
  expect(promptDocumentToText(doc)).toBe(written)
  expect(doc.firstChild!.children.filter(({ type }) => type.name === 'promptMention')).toHaveLength(mentionCount)
})

// At 500 the room below is 888 - 528 = 360, enough for 320. At 780 only 80 remain, so the menu
// ends at 772 and starts at 452. The left stops at 1200 - 12 - 360 = 828.
it.each([
  [500, { top: 528, maxHeight: 320, placement: 'below' }],
  [780, { top: 452, maxHeight: 320, placement: 'above' }],
])('opens the menu of a caret at %i on the roomy side', (top, placement) => {
  expect(placeMentionMenu({ left: 1190, top, bottom: top + 20 }, { width: 1200, height: 900 })).toEqual({
    ...placement,
    left: 828,
    width: 360,
  })
})

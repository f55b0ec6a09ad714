/*
 * Checks that messages survive the trip through the wire format: encoded, cut into text pieces and
 * read back. The cases cover values that JSON cannot hold, the size limit on pieces, grouped lists
 * and the refusal of a harmful path.
 */
import { expect, test } from 'vitest'
import { wire } from './browser/document-link.ts'
import { JsonList, withListsRead } from './json-list.ts'

function travel(message: unknown): { pieces: string[]; arrived: unknown } {
  // One reader takes the pieces in order, and the message is taken from its answer to the last
  // one.
  const pieces = [...wire.asTexts(wire.encode(message))]
  return { pieces, arrived: pieces.map(wire.createReader()).at(-1)?.message }
}

// The subarray must arrive as 2 and 3, not as the four bytes of its buffer. The computed
// `__proto__` key makes an ordinary own member instead of setting the prototype.
test.each<[string, unknown]>([
  ['nothing', undefined],
  ['absent members and items', { a: undefined, list: [undefined, null, 1] }],
  ['numbers that JSON lacks', [Number.NaN, Infinity, -Infinity]],
  ['bytes, also none and a window on a larger buffer', [new Uint8Array(), Uint8Array.of(1, 2, 3, 4).subarray(1, 3)]],
  ['a long text with a lone surrogate', `${'x'.repeat(200_000)}\ud800`],
  ['a member named like the prototype', { ['__proto__']: { bytes: Uint8Array.of(1) } }],
])('%s arrives as sent', (_name, message) => {
  expect(travel(message).arrived).toEqual(message)
})

test('long texts and bytes travel beside the JSON in pieces under 1 MB, never cut inside a character', () => {
  // The leading `a` puts each emoji's surrogate pair at an odd index, so a cut at an even position
  // inside the text would split one. The byte count is no multiple of 3, so the repeated pattern
  // ends partway.
  const [text, bytes] = [`a${'😀'.repeat(300_000)}`, Buffer.alloc(2_500_001, 'abc')]
  const message = Object.freeze({ canvas: Object.freeze({ text, id: 1 }), bytes })
  const { pieces, arrived } = travel(message)

  // Counts the worst case, in which each UTF-16 unit outside printable ASCII is escaped to six
  // characters; one emoji counts as 12.
  const escapedLength = (piece: string) => piece.replace(/[^ -~]/g, '\\u0000').length
  expect(Math.max(...pieces.map(escapedLength))).toBeLessThan(1_000_000)
  // With the `u` flag a whole pair reads as one character, so this matches only halves left by a
  // cut.
  expect(pieces.filter((piece) => /\p{Surrogate}/u.test(piece))).toEqual([])
  expect(pieces.at(-1)?.length).toBeLessThan(200)
  expect((arrived as typeof message).canvas).toEqual({ text, id: 1 })
  expect(bytes.equals((arrived as typeof message).bytes)).toBe(true)
})

test('a long list is read in groups, each of a size that holds nobody', () => {
  // Items 700 to 702 place a very long text, bytes and a nested list of 600 pairs side by side
  // among small items.
  const nodes = Array.from({ length: 5000 }, (_, index) => ({
    id: `n${index}`,
    text: '字'.repeat(index === 700 ? 400_000 : 90),
    missing: undefined,
    bytes: index === 701 ? Uint8Array.of(1, 2) : null,
    places: index === 702 ? Array.from({ length: 600 }, (__, place) => [place, undefined]) : [],
  }))
  const { pieces, arrived } = travel({ nodes, count: 5000 })
  expect(arrived).toEqual({ nodes, count: 5000 })
  expect(pieces.filter((piece) => piece.startsWith('j')).length).toBeGreaterThan(5)
  expect(pieces.at(-1)).toMatch(/^M/)
})

test('a list that was written elsewhere arrives as its items, between others', () => {
  const groups = [[{ id: 'a', text: '画🎬' }, null], [{ id: 'b' }]]
  const texts = groups.map((group) => Buffer.from(JSON.stringify(group)))
  // The second argument gives where each group ends, in bytes: the groups take 34 and 12, so the
  // ends are 34 and 46. Character counts would fall short because of the non-ASCII text.
  const nodes = new JsonList(Buffer.concat(texts), [texts[0]!.length, texts[0]!.length + texts[1]!.length])
  const message = { edges: Array.from({ length: 600 }, (_, index) => index), draft: { nodes, bytes: Uint8Array.of(1) } }
  const arrived = { ...message, draft: { ...message.draft, nodes: groups.flat() } }
  expect(travel(message).arrived).toEqual(arrived)
  expect(withListsRead(message)).toEqual(arrived)
})

test('a forged path cannot write into a prototype', () => {
  // On a plain object this path leads to the `valueOf` that all objects share, so the reader has
  // to throw rather than apply the entry.
  const forged = `M${JSON.stringify([{}, [[['0', '__proto__', 'valueOf'], 'NaN']]])}`
  expect(() => wire.createReader()(forged)).toThrow('Malformed message')
})

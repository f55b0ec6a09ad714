/*
 * Pins the order and limits of the input pick, and the conditions under which a quote offer fits a
 * node.
 */
import { expect, it } from 'vitest'
import { HEX } from '#shared/models/protocols/testing.ts'
import { pickInput } from './manual-input.ts'
import { matchesOffer } from './manual-quote.ts'

it('picks the generation choices of a node in their fixed order', () => {
  // The unknown title and the undefined seed vanish, while false is kept; kind comes first
  // although it was given last.
  expect(JSON.stringify(pickInput({ raw: false, title: 'x', prompt: 'a\tb\n', seed: undefined, kind: 'image' }))).toBe(
    '{"kind":"image","prompt":"a\\tb\\n","raw":false}',
  )
  // The last prompt is one character over the limit of 32,768.
  for (const prompt of [null, 'a\u0000', 'a'.repeat(32_769)])
    expect(() => pickInput({ prompt })).toThrow('MANUAL_GENERATION_INPUT_INVALID')
})

const node = { nodeId: 'n', kind: 'image', workflowScopeKey: 'canvas', inputSignature: 'signature', now: 999 } as const
/**
 * The digest belongs to the signature of the node above, and the expiry is 1000 ms after the
 * epoch, so 999 is the last matching time.
 */
const offer = {
  schema: 'manual-generation-quote-v1',
  offerId: 'o',
  executionRequestId: 'r',
  generationAttemptId: 'a',
  kind: 'image',
  nodeId: 'n',
  workflowScopeKey: 'canvas',
  inputDigest: 'bc2a2d62a8f52da5d78ea2477b983080c52068c46572bb0ca14fb15db29ff9e4',
  quoteDigest: HEX,
  quoteKind: 'exact',
  chargePoints: '0.000001',
  expiresAt: '1970-01-01T00:00:01.000Z',
}

it.each([
  [{}, {}, true],
  [{}, { now: 1000 }, false],
  [{}, { inputSignature: 'edited' }, false],
  [{}, { workflowScopeKey: 'other' }, false],
  [{ chargePoints: '1.50' }, {}, false],
  [{ extra: 1 }, {}, false],
])('an offer with %j and a node with %j match: %s', (offerFields, nodeFields, matches) => {
  expect(matchesOffer({ ...offer, ...offerFields }, { ...node, ...nodeFields })).toBe(matches)
})

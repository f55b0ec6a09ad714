/*
 * Runs the schema cleaners over two tables, one of values they must take and one of values they
 * must refuse. Small builders make a valid projection, preparation or result, and a row overrides
 * just the fields it is about. Accepted values are compared with what is expected and then cleaned
 * a second time, since a cleaned record has to survive its own cleaner unchanged. Refused values
 * must fail with the store's INVALID code.
 */
import { expect, it } from 'vitest'
import { digest } from '#shared/kit/canonical-json.ts'
import { RUN } from '../../records/runs/testing.ts'
import { CATALOG_V1, CATALOG_V2, cleanAssistantProviderToolCatalogBinding } from './catalog-binding.ts'
import { cleanGenerationProof, cleanIdentity } from './identity.ts'
import { cleanStartDescriptor } from './start-descriptor.ts'
import { cleanToolOwnerPreparation, cleanToolOwnerResult, cleanToolOwnerSafeProjection } from './tool-owner.ts'
import { IDENTITY, START, START_V2 } from '../store/testing.ts'

/**
 * Sixty-four lowercase hex digits, the form a digest must have. The row with the proof in capitals
 * uses the same text in upper case to show that case matters.
 */
const HASH = 'a'.repeat(64)
/**
 * The change is spread last, so it replaces a default or adds a field that the defaults lack.
 */
const projection = (change: object = {}) => ({
  schema: 'assistant-provider-canvas-tool-projection-v1',
  action: 'move',
  targetCount: 3,
  summary: '移动 3 个节点',
  ...change,
})
const preparation = (change: object = {}) => ({
  capabilityId: 'canvas',
  executionKey: 'key',
  actionId: 'action',
  canvasTransactionId: 'transaction',
  undoTransactionId: 'undo',
  intentDigest: HASH,
  assistantModeId: 'ask-each-step',
  toolGrantDigest: HASH,
  binding: {},
  intent: {},
  safeProjection: projection(),
  ...change,
})
/**
 * The defaults describe a result that changed nothing, which is why rows about a change or a
 * receipt have to add their own fields.
 */
const result = (status: string, change: object = {}) => ({
  status,
  mutationCount: 0,
  summary: 's',
  executionKey: 'key',
  intentDigest: HASH,
  resultDigest: HASH,
  ...change,
})
/**
 * Takes the two optional fields out of the shared identity, so that the first row can show empty
 * texts cleaned into the same record as absent ones.
 */
const { generationKey: _key, modelCallRef: _call, ...unkeyed } = IDENTITY
const PROOF = {
  previousModelCallRef: 'a',
  nextModelCallRef: 'b',
  clarificationItemId: 'c',
  completedEventId: 'd',
  requiredEventId: 'e',
  answeredEventId: 'f',
  preparedEventId: 'g',
  evidenceDigest: HASH,
}
/**
 * Fixes the run as second argument, so that this cleaner fits the one-argument shape of the
 * tables.
 */
const start = (value: unknown): object => cleanStartDescriptor(value, RUN)
/**
 * Serves as part of the input and as the expected outcome of the row with the empty receipt id.
 */
const arranged = { readbackDigest: HASH }

it.each<readonly [string, (value: unknown) => object, unknown, object | null]>([
  ['an identity without a key', cleanIdentity, { ...unkeyed, generationKey: '', modelCallRef: '' }, unkeyed],
  ['a summary of 240 characters', cleanToolOwnerSafeProjection, projection({ summary: '😀'.repeat(240) }), null],
  ['a count taken from the targets', cleanToolOwnerPreparation, preparation(), { expectedMutationCount: 3 }],
  ['2048 bytes with a tab', cleanToolOwnerResult, result('failed', { summary: `a\t${'b'.repeat(2046)}` }), null],
  ['an empty receipt id', cleanToolOwnerResult, result('already-arranged', { ...arranged, receiptId: '' }), arranged],
  ['a start without a catalogue', start, START, null],
  ['a start of the second catalogue', start, START_V2, null],
  ['a start with empty texts', start, { ...START, modelCallRef: '', finalItemId: '', toolGrantDigest: '' }, null],
  ['an older binding', cleanAssistantProviderToolCatalogBinding, { toolCatalogVersion: CATALOG_V1, other: 1 }, {}],
])('takes %s', (_name, clean, value, expected) => {
  const cleaned = clean(value)
  // A null expectation means that the value itself should come back. The match covers just the
  // expected members, so a cleaner may add some, as with the mutation count of 3 derived from
  // three targets.
  expect(cleaned).toMatchObject(expected ?? (value as object))
  // It is cleaned again at every read.
  expect(digest('x', clean(cleaned))).toBe(digest('x', cleaned))
})

// Several rows sit one step past a limit that the first table accepts: 241 characters after 240,
// and 2049 bytes after 1 + 1 + 2046 = 2048. The emoji takes two UTF-16 units, so the accepted 240
// show that characters are counted and not units. The large intent is 129 × 1024 = 132096 letters.
it.each<readonly [string, (value: unknown) => unknown, unknown]>([
  ['a capability of five', cleanIdentity, { ...IDENTITY, capability: { ...IDENTITY.capability, more: 1 } }],
  ['a whole answer', cleanIdentity, { ...IDENTITY, capability: { ...IDENTITY.capability, answerStreaming: false } }],
  ['a proof in capitals', cleanGenerationProof, { ...PROOF, evidenceDigest: HASH.toUpperCase() }],
  ['an eighth id', cleanGenerationProof, { ...PROOF, more: 'x' }],
  ['no target', cleanToolOwnerSafeProjection, projection({ targetCount: 0 })],
  ['two creations', cleanToolOwnerSafeProjection, projection({ action: 'create', targetCount: 2 })],
  ['241 characters', cleanToolOwnerSafeProjection, projection({ summary: '😀'.repeat(241) })],
  ['a tab in a line', cleanToolOwnerSafeProjection, projection({ summary: 'a\tb' })],
  ['fewer moves than targets', cleanToolOwnerPreparation, preparation({ expectedMutationCount: 0 })],
  ['an intent of 129 KiB', cleanToolOwnerPreparation, preparation({ intent: { text: 'x'.repeat(132_096) } })],
  ['2049 bytes', cleanToolOwnerResult, result('failed', { summary: 'b'.repeat(2049) })],
  ['an uncertain change of nothing', cleanToolOwnerResult, result('recovery-required')],
  ['a change without proof', cleanToolOwnerResult, result('verified', { mutationCount: 1 })],
  ['a failure with a receipt', cleanToolOwnerResult, result('failed', { receiptId: 'r' })],
  ['an arrangement without readback', cleanToolOwnerResult, result('already-arranged')],
  ['half a budget', start, { ...START, contextTokens: 8192 }],
  ['a repeated tool', start, { ...START, toolNames: ['a', 'a'] }],
  ['a second catalogue without nodes', start, { ...START, toolCatalogVersion: CATALOG_V2 }],
])('refuses %s', (_name, clean, value) => {
  // A string given to toThrow is looked for inside the message. The colon and space after the code
  // make sure that the fault is exactly INVALID.
  expect(() => clean(value)).toThrow('ASSISTANT_PROVIDER_PROCESS_RUN_STORE_INVALID: ')
})

/*
 * Runs flawed cloud records through the normalizers for settings, model bindings and specs, and
 * checks what is left. Bad parts are expected to vanish or fall back to a default without an
 * error.
 */
import { expect, it } from 'vitest'
import { normalizeCloudSettings } from './cloud-settings.ts'
import { CANONICAL_CLOUD_BASE_URL, LEGACY_REMOTE_CLOUD_BASE_URLS } from './deployment.ts'
import { normalizeCloudModelBinding } from './model-binding.ts'
import { normalizeCloudModelSpecs } from './model-specs.ts'

// Each pair holds a stored block and the fields that it decides. The two rows with '[::1]:3737'
// differ only in the refresh token: without a session the local address gives way to the default,
// with one it stays.
it.each([
  [{ baseUrl: ' cloud.test/// ' }, { baseUrl: 'https://cloud.test' }],
  [{ baseUrl: 'localhost:4000' }, { baseUrl: 'http://localhost:4000' }],
  [{ baseUrl: 'localhost.test' }, { baseUrl: 'https://localhost.test' }],
  [{ baseUrl: `${LEGACY_REMOTE_CLOUD_BASE_URLS[0]}/` }, { baseUrl: CANONICAL_CLOUD_BASE_URL }],
  [{ baseUrl: '[::1]:3737' }, { baseUrl: CANONICAL_CLOUD_BASE_URL }],
  [{ baseUrl: '[::1]:3737', refreshToken: 'r' }, { baseUrl: 'http://[::1]:3737' }],
  [
    { user: { username: ' ', email: ' e@x ' }, rememberedAccount: 'old' },
    { rememberedAccount: 'e@x', user: null },
  ],
  [{ user: { username: 'u' }, rememberAccountEnabled: false }, { rememberedAccount: '' }],
  [
    { role: ' ', permissions: [''], appAccess: { role: '', permissions: ['p'] } },
    { role: '', permissions: ['p'], appAccess: null },
  ],
  [
    { wallet: { balance: '5' }, credentialRef: 'A'.repeat(36) },
    { wallet: null, credentialRef: '' },
  ],
])('cleans the cloud block %j', (stored, expected) => {
  // Fields that a row does not name go unchecked.
  expect(normalizeCloudSettings(stored)).toMatchObject(expected)
})

/**
 * The four token counts add up to 4096, the same as `contextTokens`, so this record earns a digest
 * as it stands.
 */
const assistant = {
  appId: 'app',
  modelId: ' m a ',
  contextTokens: 4096,
  processStream: { protocol: 'provider-stream-v1', reasoning: 'none', answerStreaming: true, toolEvents: false },
  inputTokenBudget: {
    protocol: 'runtime-input-tokens-v1',
    maxInputTokens: 2048,
    outputReasoningReserveTokens: 1024,
    toolContinuationReserveTokens: 512,
    runtimeReserveTokens: 512,
  },
}

// Each row after the first breaks one condition: the sum misses 4097, an extra key voids the
// stream, a slash bars the id, and a lone surrogate makes it malformed.
it.each([
  [{}, 'catalog-input-budget-v1:m%20a:4096:runtime-input-tokens-v1:2048:1024:512:512'],
  [{ contextTokens: 4097 }, undefined],
  [{ processStream: { ...assistant.processStream, extra: 1 } }, undefined],
  [{ modelId: 'a/b' }, undefined],
  [{ modelId: '\ud800' }, undefined],
])('keeps budget and digest together or not at all: %j', (fields, digest) => {
  const binding = normalizeCloudModelBinding({ ...assistant, ...fields })!
  expect([binding.inputTokenBudgetDigest, binding.inputTokenBudget]).toEqual([
    digest,
    digest && assistant.inputTokenBudget,
  ])
})

it('keeps lines for a model routed by the user, and a provider for one routed by the service', () => {
  // The first line has no name and is dropped without claiming the id; the second then takes 'a',
  // and the third is a duplicate.
  const stored = {
    appId: 'app',
    modelId: 'm',
    provider: 'p',
    lineOptions: [{ id: 'a' }, { id: 'a', name: 'A' }, { id: 'a', name: 'B' }],
  }
  const chosen = normalizeCloudModelBinding({ ...stored, routingMode: 'user_select' })
  // No routing mode is stored, so this one counts as `auto`.
  const routed = normalizeCloudModelBinding(stored)
  expect([chosen?.provider, chosen?.lineOptions]).toEqual([undefined, [{ id: 'a', name: 'A', specs: [] }]])
  expect([routed?.provider, routed?.lineOptions]).toEqual(['p', undefined])
})

it('cleans specs so that a second pass changes nothing', () => {
  // Covers a repeated voice, a blank label that falls back to the value, a range given as text, a
  // step of zero that is dropped, and a pitch range without width that disappears. The default of
  // 3 stays although it lies above the maximum.
  const audioControls = {
    voiceOptions: ['a', { value: 'a', label: 'A' }, { value: ' b ', label: ' ', note: 'n' }],
    speedRange: { min: '0.5', max: 2, step: 0, defaultValue: 3 },
    pitchRange: { min: 1, max: 1 },
  }
  // The text '5' counts as a duration, but the text '3' does not count as sale points and becomes
  // 0. Durations come out sorted, without the repeat, -3 or 0.2.
  const specs = normalizeCloudModelSpecs([
    { id: ' s ', salePoints: '3', durationOptions: [10, '5', 10, -3, 0.2], audioControls },
    { id: 's' },
    null,
  ])
  expect(specs).toEqual([
    {
      id: 's',
      label: 's',
      billingMode: 'fixed',
      salePoints: 0,
      description: '',
      durationOptions: [5, 10],
      audioControls: {
        voiceOptions: [
          { label: 'a', value: 'a' },
          { label: 'b', value: 'b', note: 'n' },
        ],
        speedRange: { min: 0.5, max: 2, defaultValue: 3 },
      },
    },
  ])
  // Fails if any cleaned form, such as a voice option with its note, is not itself valid input.
  expect(normalizeCloudModelSpecs(specs)).toEqual(specs)
})

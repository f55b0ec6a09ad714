/*
 * Exercises how a cloud model is chosen and its contract settled, with settings and HTTP replaced
 * by fakes. Each row scripts the answers of the catalog and of the context endpoint, then names
 * either the selection or the failure code to expect. Fake timers let waits between reads pass at
 * once. The last case restores a selection from an offer without negotiating.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { LIMITS } from '#shared/assistant/model/context/contract.ts'
import { CAPABILITIES } from '#shared/assistant/model/testing.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import type { JsonAnswer, ModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import type { ModelBudgetOffer } from '../../records/policy/types.ts'
import { createHarnessCloudModelSelection, type NegotiationOptions } from './model-selection.ts'

/**
 * The account and model can be varied, so that a case can change who is signed in while the rest
 * stays equal.
 */
const settingsOf = (accountId = 'user-1', modelId = 'model') =>
  ({
    cloud: { baseUrl: 'https://api.example', appId: 'app', accessToken: 'token', user: { id: accountId } },
    model: {
      pool: {
        items: [{ id: 'pool-1', capability: 'assistant', accessType: 'cloud', cloud: { appId: 'app', modelId } }],
      },
    },
  }) as unknown as Pick<DesktopSettings, 'cloud' | 'model'>

/**
 * The input limit and the output reserve add up to 900_000 + 100_000 = 1_000_000, the
 * contextTokens of the entry below. The row with 999_999 breaks that sum and expects CAPACITY.
 */
const BUDGET = {
  protocol: 'runtime-input-tokens-v1',
  maxInputTokens: 900_000,
  outputReasoningReserveTokens: 100_000,
  toolContinuationReserveTokens: 0,
  runtimeReserveTokens: 0,
}
/**
 * Overrides come last, so a case can replace a field or set it to undefined.
 */
const entry = (more: object = {}) => ({
  id: 'model',
  capability: 'assistant',
  contextTokens: 1_000_000,
  inputTokenBudget: BUDGET,
  modelTurn: CAPABILITIES['model-task-v4'],
  ...more,
})
const catalog = (...models: object[]): JsonAnswer => ({ status: 200, body: { ok: true, models } })
/**
 * The figures agree with the catalog entry, so a single override such as 99_999 for the output
 * reserve is enough to make them conflict.
 */
const context = (capacity: object = {}): JsonAnswer => ({
  status: 200,
  body: {
    ok: true,
    appId: 'app',
    modelId: 'model',
    protocol: 'model-context-capability-v1',
    contextPolicy: 'source-excerpts-v1',
    algorithm: 'source-excerpts-v1',
    taskProtocol: 'model-task-v5',
    inputProtocol: 'model-turn-input-v2-projection-v1',
    admissionProtocol: 'model-turn-admission-v5',
    projectionProtocol: 'model-context-projection-v1',
    limits: LIMITS,
    capacity: { contextTokens: 1_000_000, inputTargetTokens: 900_000, outputReserveTokens: 100_000, ...capacity },
    output: { effectiveOutputTokens: 100_000, includesReasoning: true },
  },
})
/**
 * Falling back to the plain contract is expected for exactly this body. A row that adds one more
 * key expects CONTEXT_CAPABILITY.
 */
const UNSUPPORTED = { ok: false, code: 'MODEL_CONTEXT_PROTOCOL_UNSUPPORTED', retryable: false }

interface Answers {
  readonly catalog?: readonly JsonAnswer[]
  readonly context?: readonly JsonAnswer[]
  readonly settings?: () => Pick<DesktopSettings, 'cloud' | 'model'>
}

/**
 * Every part has a default that succeeds, so a row states only what departs from the good case.
 */
function selectionWith({ catalog: catalogs = [catalog(entry())], context: contexts = [context()], settings }: Answers) {
  // Copied because the answers are used up by shift, which would otherwise empty the arrays in the
  // table.
  const left = { catalog: [...catalogs], context: [...contexts] }
  // Requests take the next answer of their queue by path: catalog requests from one, all others
  // from the second. The status and body are scripted, and the query is not looked at.
  const json: ModelTurnHttp['json'] = async ({ path }) =>
    (path.startsWith('/client/model-catalog') ? left.catalog : left.context).shift()!
  return createHarnessCloudModelSelection({
    readSettings: settings ?? (() => settingsOf()),
    createHttp: () => ({ json }) as ModelTurnHttp,
  })
}

const V4: NegotiationOptions = { modelTurnProtocol: 'model-turn-v2', modelTaskProtocol: 'model-task-v4' }
/**
 * Still names model-task-v4 as its task protocol; only the wish for projection is added. That is
 * why the same options can end in either contract.
 */
const V5 = { ...V4, contextProjection: true }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Starts the negotiation, moves the fake clock on by three seconds and hands back the same
 * promise, settled or not.
 */
async function negotiate(answers: Answers, options: NegotiationOptions = V5) {
  const outcome = selectionWith(answers).negotiate(options)
  // Marks a rejection as handled while the clock advances. The original promise is still returned,
  // so the caller sees the failure.
  outcome.catch(() => {})
  await vi.advanceTimersByTimeAsync(3_000)
  return outcome
}

// A 404 or the known unsupported answer leads to the plain contract, and a 503 followed by a good
// catalog is recovered from. A model that does not qualify is a result with a reason here, not an
// error.
it.each<[string, Answers, NegotiationOptions, object]>([
  ['the projected contract', {}, V5, { capability: { taskProtocol: 'model-task-v5' }, contextTokens: 1_000_000 }],
  [
    'the plain contract',
    { context: [{ status: 404, body: {} }] },
    V5,
    { capability: { taskProtocol: 'model-task-v4' } },
  ],
  [
    'the plain contract',
    { context: [{ status: 400, body: UNSUPPORTED }] },
    V5,
    { capability: { taskProtocol: 'model-task-v4' } },
  ],
  ['what a second read says', { catalog: [{ status: 503, body: null }, catalog(entry())] }, V4, { status: 'eligible' }],
  [
    'no model without turns',
    { catalog: [catalog(entry({ modelTurn: undefined }), { id: 'other' })].map(withoutTurn) },
    V4,
    { reason: 'not-qualified' },
  ],
  [
    'no model of another contract',
    { catalog: [catalog(entry({ modelTurn: CAPABILITIES['model-task-v2'] }))] },
    V4,
    { reason: 'not-qualified' },
  ],
  ['no model that takes no media', {}, { ...V4, mediaRequested: true }, { reason: 'media-not-qualified' }],
  [
    'a model without media where they are only welcome',
    {},
    { ...V4, includeMediaCapabilities: true },
    { status: 'eligible' },
  ],
])('selects %s (%#)', async (_, answers, options, selected) => {
  expect(await negotiate(answers, options)).toMatchObject(selected)
})

function withoutTurn(answer: JsonAnswer): JsonAnswer {
  // The round trip through JSON drops keys set to undefined, so modelTurn is truly absent, as it
  // would be in a real answer.
  return JSON.parse(JSON.stringify(answer)) as JsonAnswer
}

// Two temporary failures in a row, 503 and 502, end as UNAVAILABLE, whereas a single 500 fails as
// CATALOG. Two entries with the same id fail as MODEL, and so does one of another capability.
it.each<[string, Answers, NegotiationOptions?]>([
  ['OPTIONS', {}, { modelTaskProtocol: 'model-task-v4' }],
  [
    'UNAVAILABLE',
    {
      catalog: [
        { status: 503, body: null },
        { status: 502, body: null },
      ],
    },
  ],
  ['CATALOG', { catalog: [{ status: 500, body: {} }] }],
  ['MODEL', { catalog: [catalog(entry(), entry())] }],
  ['MODEL', { catalog: [catalog(entry({ capability: 'image' }))] }],
  ['PROTOCOL', { catalog: [catalog(entry({ modelTurn: CAPABILITIES['model-task-v1'] }))] }],
  ['CAPACITY', { catalog: [catalog(entry({ contextTokens: 999_999 }))] }],
  ['CAPACITY', { context: [context({ outputReserveTokens: 99_999 })] }],
  ['CONTEXT_CAPABILITY', { context: [{ status: 400, body: { ...UNSUPPORTED, more: 1 } }] }],
  ['LOGIN', { settings: () => ({ ...settingsOf(), cloud: { appId: 'app' } as never }) }],
  ['CHANGED', { settings: switchesAfter(1) }],
])('fails as %s (%#)', async (reason, answers, options = V5) => {
  await expect(negotiate(answers, options)).rejects.toThrow(`HARNESS_MODEL_SELECTION_${reason}`)
})

/** Somebody else signs in after so many looks at the settings. */
function switchesAfter(looks: number) {
  // With a limit of 1, the first look gives user-1 and each later one user-2, so the change falls
  // inside a running negotiation.
  let count = 0
  return () => settingsOf((count += 1) > looks ? 'user-2' : 'user-1')
}

it('keeps the model and contract of an offer, for its account alone', () => {
  // Reads the digest for user-1, the default account, which the offer then carries.
  const { accountDigest } = selectionWith({}).readAccountIdentity()
  const offer = {
    accountDigest,
    create: { appId: 'app', modelId: 'an-earlier-model' },
    capability: CAPABILITIES['model-task-v4'],
  } as ModelBudgetOffer
  // The offer's model is not the one in the settings, which shows that restore takes it from the
  // offer.
  expect(selectionWith({}).restore(offer)).toMatchObject({ modelId: 'an-earlier-model', accountDigest })
  const other = selectionWith({ settings: () => settingsOf('user-2') })
  // The same offer under another account has a digest that no longer matches, and restore throws
  // directly instead of returning a promise.
  expect(() => other.restore(offer)).toThrow('HARNESS_MODEL_SELECTION_CHANGED')
})

/*
 * Has the service count the tokens of a request body and holds its answer against the model's own
 * context size and budget. A good answer is tied to the digest of the counted body, frozen and
 * given to the owner to store before the caller gets it. A stored admission passes the same checks
 * again on restore. An input that does not fit still yields a valid admission; the caller has to
 * look at `fits` and can turn the numbers into a limit failure.
 */
import type { InputLimitFailure } from '#shared/bridge/assistant-projection.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { exactRecord, type Fail, literal, orNull, safeInteger } from '#shared/kit/records.ts'
import {
  CLOUD_INPUT_TOKEN_BUDGET_KEYS,
  type CloudInputTokenBudget,
  cloudInputTokenBudgetMatchesContextTokens,
  normalizeCloudInputTokenBudget,
} from '#shared/models/cloud/assistant-context.ts'
import { withProviderControlDeadlineV1 } from '#main/account/cloud/model-http/control-deadline.ts'
import type { FetchInit, FetchResponse } from '#main/platform/http/node-fetch.ts'
import type { InputAdmissionSnapshot } from '../schema/identity.ts'
import {
  CONFIG_INVALID,
  failClient,
  type InputLimitStage,
  ProcessStreamClientError,
  refuseClient,
} from './client-error.ts'
import { providerProcessResponseErrorV1, readBoundedProviderJsonV1 } from './http-answers.ts'

// Whether a model can take the input is the service's to say. It counts the very body that will start the run, and its
// answer is written down before anything is started.

const ANSWER_KEYS = [
  'ok',
  'protocol',
  'contextTokens',
  'admissionTokens',
  'maxInputTokens',
  'fits',
  'inputTokenBudget',
] as const
/**
 * `slice(1)` drops `ok`, so that key must stay first in the list above. A stored record lacks it,
 * and the restore adds `ok: true` again for the shared check.
 */
const RECORD_KEYS = ['schema', ...ANSWER_KEYS.slice(1), 'requestDigest', 'checkedAt'] as const
const PREFLIGHT_INVALID = 'PROVIDER_STREAM_INPUT_TOKEN_PREFLIGHT_INVALID'

/** The model's own, from the catalogue. */
export interface ModelCapacity {
  readonly contextTokens: number
  readonly inputTokenBudget: CloudInputTokenBudget
}

/**
 * The capacity may be absent here; that is refused only when a preflight or a restore needs it.
 */
export interface InputAdmissionOptions extends Partial<ModelCapacity> {
  readonly baseUrl: string
  readonly headers: () => Readonly<Record<string, string>>
  readonly checkedFetch: (address: string, init: FetchInit) => Promise<FetchResponse>
  readonly signal: AbortSignal
  readonly onInputAdmission: (admission: InputAdmissionSnapshot) => unknown
  readonly admissionClock: () => number
}

/**
 * The budget has to be well formed and agree with the context size. The caller picks the error
 * code, as the value may come from the service or from stored data.
 */
export function cleanInputTokenBudget(
  value: unknown,
  contextTokens: unknown,
  code: string = CONFIG_INVALID,
): CloudInputTokenBudget {
  const budget = normalizeCloudInputTokenBudget(value)
  const fits = budget && cloudInputTokenBudgetMatchesContextTokens(contextTokens, budget)
  return fits ? Object.freeze(budget) : failClient(code)
}

const isSameBudget = (a: CloudInputTokenBudget, b: CloudInputTokenBudget): boolean =>
  CLOUD_INPUT_TOKEN_BUDGET_KEYS.every((key) => a[key] === b[key])

/** The answer's own members, when it can be trusted. */
export function cleanInputTokenAdmission(value: unknown, model: ModelCapacity, code: string = PREFLIGHT_INVALID) {
  const fail: Fail = refuseClient(code)
  const answer = exactRecord(value, ANSWER_KEYS, fail)
  const count = (given: unknown) => safeInteger(given, { min: 0 }, fail)
  const inputTokenBudget = cleanInputTokenBudget(answer.inputTokenBudget, answer.contextTokens, code)
  const admissionTokens = count(answer.admissionTokens)
  // The answer gives this limit twice, by itself and inside the budget, and both must agree.
  const maxInputTokens = literal(answer.maxInputTokens, inputTokenBudget.maxInputTokens, fail)
  literal(answer.ok, true, fail)
  if (!isSameBudget(inputTokenBudget, model.inputTokenBudget)) fail()
  // The verdict must follow from the numbers beside it: with a limit of 1000, a count of 1000
  // demands `fits: true` and 1001 demands `fits: false`. Any other pairing is refused, so later
  // code can rely on `fits` alone.
  return {
    protocol: literal(answer.protocol, 'runtime-input-tokens-v1', fail),
    contextTokens: literal(answer.contextTokens, model.contextTokens, fail),
    admissionTokens,
    maxInputTokens,
    fits: literal(answer.fits, admissionTokens <= maxInputTokens, fail),
    inputTokenBudget,
  }
}

/** An admission stands for the very body that was counted. */
export function cleanPersistedInputTokenAdmission(
  value: unknown,
  bodyDigest: string,
  model: ModelCapacity,
): InputAdmissionSnapshot {
  // Every failure below counts as bad configuration, since the record comes from the caller and
  // not from the service. A digest that differs from the present body's is refused too, so an old
  // count can't admit a changed input.
  const fail = refuseClient(CONFIG_INVALID)
  const { schema, requestDigest, checkedAt, ...answer } = exactRecord(value, RECORD_KEYS, fail)
  return deepFreeze({
    schema: literal(schema, 'provider-input-admission-v1', fail),
    ...cleanInputTokenAdmission({ ...answer, ok: true }, model, CONFIG_INVALID),
    requestDigest: literal(requestDigest, bodyDigest, fail),
    checkedAt: safeInteger(checkedAt, { min: 0 }, fail),
  })
}

/**
 * Builds the failure without throwing it; ending the run with it is left to the caller.
 */
export function inputLimitFailureFromAdmissionV1(
  { admissionTokens, maxInputTokens }: InputAdmissionSnapshot,
  stage: InputLimitStage = 'preflight',
): InputLimitFailure {
  const code = 'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED'
  return Object.freeze({ code, admissionTokens, maxInputTokens, retryable: false, stage })
}

export function createAssistantProviderProcessInputAdmissionV1(options: InputAdmissionOptions) {
  const { baseUrl, headers, checkedFetch, signal: parent, onInputAdmission, admissionClock } = options

  function capacity(): ModelCapacity {
    const { contextTokens, inputTokenBudget } = options
    if (!inputTokenBudget || !Number.isSafeInteger(contextTokens)) {
      return failClient('PROVIDER_STREAM_INPUT_TOKEN_BUDGET_UNAVAILABLE')
    }
    return { contextTokens: contextTokens!, inputTokenBudget }
  }

  async function ask(body: string, signal: AbortSignal): Promise<unknown> {
    const request = { method: 'POST', headers: headers(), body, signal }
    const response = await checkedFetch(`${baseUrl}/runtime/input-tokens`, request).catch((cause: unknown) => {
      // An error that already has a client code, such as the reason for a stop, keeps it. Other
      // failures become PROVIDER_STREAM_INTERRUPTED, one of the codes for which the run's course
      // counts again.
      if (cause instanceof ProcessStreamClientError) throw cause
      return failClient('PROVIDER_STREAM_INTERRUPTED', { cause })
    })
    if (!response.ok) return providerProcessResponseErrorV1(response, 'preflight')
    return readBoundedProviderJsonV1(response).catch((cause: unknown) => failClient(PREFLIGHT_INVALID, { cause }))
  }

  return Object.freeze({
    async preflight(bodyText: string, bodyDigest: string): Promise<InputAdmissionSnapshot> {
      const model = capacity()
      // The deadline spans both the request and the reading of its answer, but not the owner's
      // writing below.
      const answer = await withProviderControlDeadlineV1(parent, (signal) => ask(bodyText, signal))
      const cleaned = cleanInputTokenAdmission(answer, model)
      // A clock that throws or gives no whole, non-negative number fails the preflight before
      // anything is stored.
      const checkedAt = safeInteger(orNull(admissionClock), { min: 0 }, refuseClient(CONFIG_INVALID))
      const schema = 'provider-input-admission-v1'
      const admission = deepFreeze({ schema, ...cleaned, requestDigest: bodyDigest, checkedAt } as const)
      try {
        // Awaited before the return: if the owner can't store the admission, the caller gets an
        // error instead, and no start can follow from it.
        await onInputAdmission(admission)
      } catch (cause) {
        failClient('PROVIDER_STREAM_STATE_PERSIST_FAILED', { cause })
      }
      return admission
    },
    restore: (value: unknown, bodyDigest: string): InputAdmissionSnapshot =>
      cleanPersistedInputTokenAdmission(value, bodyDigest, capacity()),
  })
}

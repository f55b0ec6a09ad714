/*
 * Asks the cloud service for the price of a run and accepts the answer only if it fits the payload
 * that was sent. A missing sign-in, binding or quote endpoint is answered before any reference is
 * uploaded. After that the submission is prepared and posted, and the reply is compared with that
 * same payload. Errors from these later steps become a plain result, so callers check `ok` for
 * them instead of catching.
 */
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import type { NodeQuote } from '#shared/generation/requests/answers.ts'
import { asRecord, isOneOf, trimmedText } from '#shared/kit/values.ts'
import { cloudFailure } from '#main/account/cloud/failures.ts'
import { plainFailure, type PlainFailure } from '../failure-results.ts'
import {
  isBound,
  lowerText,
  SIGN_IN_AT_MODEL_SQUARE,
  type Cancellable,
  type RuntimeItem,
  type RuntimeRequest,
} from '../runtime-request.ts'
import type { RuntimeServices } from '../runtime-services.ts'
import { prepareCloudRuntimeSubmission, type PreparedSubmission } from './preparation.ts'

/**
 * Handed to the quote call alone; the uploads before it get just the abort signal.
 */
const QUOTE_TIMEOUT_MS = 30_000
const QUOTE_KINDS = ['exact', 'minimum', 'estimated'] as const
const BILLING_MODES = ['fixed', 'duration', 'character', 'token']

export type CloudRuntimeQuote = NodeQuote & { readonly ok: true }

const mismatch = (subject: string) =>
  cloudFailure('CLIENT_QUOTE_MISMATCH', `Nimbrel报价对应的${subject}已变化，请重新计算。`)

/** Null and the empty text convert to 0, and would show a paid run as free. */
const pointsOf = (value: unknown) => (typeof value === 'number' ? value : Number(trimmedText(value) || NaN))

export function normalizeCloudRuntimeQuote(
  answer: unknown,
  { businessPayload: sent }: Pick<PreparedSubmission, 'businessPayload'>,
): CloudRuntimeQuote {
  const reply = asRecord(answer)
  const quoteKind = lowerText(reply.quoteKind)
  const billingMode = lowerText(reply.billingMode)
  const costPoints = pointsOf(reply.costPoints)
  // A cost of 0 is a valid price when the service writes it as 0 or '0'. Text such as 'abc'
  // converts to NaN and fails the finite check, and a negative cost is refused.
  const isPrice = Number.isFinite(costPoints) && costPoints >= 0 && lowerText(reply.unit) === 'points'
  if (reply.ok !== true || !isPrice || !isOneOf(quoteKind, QUOTE_KINDS) || !BILLING_MODES.includes(billingMode)) {
    throw cloudFailure('CLIENT_QUOTE_INVALID', 'Nimbrel暂时没有返回可用的额度报价。')
  }
  // A payload without a spec is compared as the empty text, which matches a reply that names none.
  const { modelId, specId = '', lineId } = sent
  const line = { id: trimmedText(asRecord(reply.line).id), name: trimmedText(asRecord(reply.line).name) }
  // The three checks differ in strictness. A reply without a model id is taken to mean the model
  // sent, whereas a missing spec id is a mismatch if a spec was sent. The line is compared only
  // when the payload named one.
  if ((trimmedText(reply.modelId) || modelId) !== modelId) throw mismatch('模型')
  if (trimmedText(reply.specId) !== specId) throw mismatch('规格')
  if (lineId && line.id !== lineId) throw mismatch('线路')
  // The line is included only if both its id and its name are known; spreading an empty text adds
  // no key.
  return {
    ok: true,
    billingMode,
    costPoints,
    modelId,
    quoteKind,
    specId,
    unit: 'points',
    ...(line.id && line.name && { line }),
  }
}

/** Uploads the references that have no public address yet. */
export async function quoteCloudRuntime(
  services: RuntimeServices,
  currentCloud: CloudSettings,
  item: RuntimeItem,
  request: RuntimeRequest,
  { signal }: Cancellable = {},
): Promise<CloudRuntimeQuote | PlainFailure> {
  // The token is read from the normalised settings, and the same settings serve the uploads and
  // the quote call.
  const cloud = services.normalizeCloudSettings(currentCloud)
  if (!cloud.accessToken) return { ok: false, error: SIGN_IN_AT_MODEL_SQUARE, errorCode: 'UNAUTHORIZED' }
  if (!isBound(item))
    return {
      ok: false,
      error: '这个Nimbrel模型缺少报价配置，请从模型广场重新加入。',
      errorCode: 'MODEL_ROUTE_NOT_FOUND',
    }
  const { quoteEndpoint } = item.cloud
  if (!quoteEndpoint) return { ok: false, error: '当前目录暂未提供额度报价。', errorCode: 'CLIENT_QUOTE_NOT_AVAILABLE' }
  try {
    const prepared = await prepareCloudRuntimeSubmission(services, cloud, item, request, { signal })
    const options = { method: 'POST', body: prepared.businessPayload, timeoutMs: QUOTE_TIMEOUT_MS, signal }
    return normalizeCloudRuntimeQuote(await services.cloudFetch(cloud, quoteEndpoint, options), prepared)
  } catch (failure) {
    // Refused references, an unavailable line, a failed upload and a mismatched quote all end
    // here.
    return plainFailure(failure)
  }
}

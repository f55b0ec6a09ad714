/*
 * Builds the client for the account service: sign-in, registration, renewal of credentials,
 * profile, billing and the cancelling of tasks. Renewal, profile, billing and cancelling first
 * bind the settings block to the request, so a request naming another address or app fails.
 * Requests go out through cloudFetch, which hands the attempt to readCloudQuery. Calls that change
 * the session return a new normalised block instead of altering the one passed, so the caller has
 * to keep the result. Signing in starts from a block stripped of credentials.
 */
import type { BillingDetail, BillingDetails } from '#shared/bridge/account.ts'
import type { Result } from '#shared/bridge/channel.ts'
import {
  buildDefaultCloudSettings,
  type CloudSettings,
  type CloudWallet,
  normalizeCloudSettings,
} from '#shared/models/cloud/cloud-settings.ts'
import { scalarText } from '#shared/models/cloud/texts.ts'
import {
  asList,
  asRecord,
  asText,
  finiteOr,
  isRecord,
  pickMembers,
  trimmedText,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import { friendlyCloudRuntimeError } from './runtime-error-texts.ts'
import { type CloudFetch, sendCloudRequest, withQuery } from './cloud-request.ts'
import { bindCloudSession, withoutCloudCredentials } from './credential-boundary.ts'
import { SESSION_EXPIRED, SIGN_IN_FIRST } from './failures.ts'
import type { ReadOwner } from './read-owner.ts'
import { booleanOr } from './session-projection.ts'

/**
 * These time limits lie within the bounds of clampTimeout, 1000 to 300,000 ms, so they take effect
 * unchanged.
 */
const AUTH_REQUEST_TIMEOUT_MS = 15_000
const CLOUD_PROFILE_TIMEOUT_MS = 12_000
export const CLOUD_CATALOG_TIMEOUT_MS = 20_000
const CLOUD_LOGOUT_TIMEOUT_MS = 8000
const TASK_CANCEL_TIMEOUT_MS = 20_000
const DEFAULT_BILLING_LIMIT = 30

const TOKEN_FIELDS = ['accessToken', 'accessTokenExpiresAt', 'refreshToken', 'refreshTokenExpiresAt'] as const
/**
 * Besides the tokens, an answer may set only these fields of the block, so it cannot change the
 * address or the app.
 */
const PROFILE_FIELDS = ['appAccess', 'capabilities', 'permissions', 'role', 'user', 'wallet'] as const

export interface DeviceRecord {
  readonly appVersion: string
  /** The application's name, not the computer's. */
  readonly deviceName: string
  readonly platform: string
}

export interface CloudClientNeeds {
  readonly defaultBaseUrl: string
  readonly device: DeviceRecord
  readonly readCloudQuery: ReadOwner['readCloudQuery']
}

type Call<Answer> = (cloud: CloudSettings, request?: unknown) => Promise<Answer>

/** Keeps no state and stores nothing: the block that a caller passes decides which credentials are used. */
export interface CloudClient {
  readonly device: DeviceRecord
  readonly normalizeCloudSettings: (value: unknown) => CloudSettings
  /** The block bound to the request; fails without an access credential. */
  readonly signedInSession: (cloud: CloudSettings, request?: unknown) => CloudSettings
  readonly cloudFetch: CloudFetch
  readonly loginCloud: Call<CloudSettings>
  readonly registerCloud: Call<CloudSettings>
  readonly refreshCloudCredentials: Call<CloudSettings>
  readonly refreshCloud: Call<CloudSettings>
  readonly logoutCloud: Call<CloudSettings>
  readonly getCloudProfile: Call<CloudSettings>
  readonly getCloudBillingDetails: Call<BillingDetails>
  readonly cancelCloudRuntimeTask: Call<Result>
}

export const tokensOf = (holder: unknown): UnknownRecord => pickMembers(asRecord(holder), TOKEN_FIELDS)

function normalizeBillingDetail(entry: unknown): BillingDetail[] {
  // An entry without a text id gives an empty list, which flatMap in getCloudBillingDetails
  // removes.
  if (!isRecord(entry) || typeof entry.id !== 'string') return []
  // Unknown token counts and latency become null, which stays distinct from a real 0; a missing
  // cost becomes 0.
  const detail = {
    id: entry.id,
    appId: asText(entry.appId),
    billingMode: asText(entry.billingMode),
    capability: asText(entry.capability),
    costPoints: finiteOr(entry.costPoints, 0),
    createdAt: asText(entry.createdAt),
    inputTokens: finiteOr(entry.inputTokens, null),
    latencyMs: finiteOr(entry.latencyMs, null),
    model: asText(entry.model),
    outputTokens: finiteOr(entry.outputTokens, null),
    promptExcerpt: asText(entry.promptExcerpt),
    specId: typeof entry.specId === 'string' ? entry.specId : null,
    status: asText(entry.status),
    taskType: asText(entry.taskType),
  }
  return [detail]
}

export function createCloudClient({ defaultBaseUrl, device, readCloudQuery }: CloudClientNeeds): CloudClient {
  const defaults = buildDefaultCloudSettings(defaultBaseUrl)
  const normalize = (value: unknown) => normalizeCloudSettings(value, defaults)
  const bind = (cloud: CloudSettings, request: unknown) => bindCloudSession(normalize(cloud), request)

  const cloudFetch: CloudFetch = (cloud, path, options = {}) => {
    // Takes its block as an argument, so readCloudQuery can run it with another than the caller's.
    // The address is put back as the block has it, and credentialServiceBase judges it when the
    // URL is built.
    const attempt = (current: CloudSettings) =>
      sendCloudRequest({ ...normalize(current), baseUrl: current.baseUrl || defaultBaseUrl }, path, options)
    return readCloudQuery(cloud, path, options.method ?? 'GET', attempt, options.signal)
  }

  function signedInSession(cloud: CloudSettings, request?: unknown): CloudSettings {
    const session = bind(cloud, request)
    // The check comes after binding, so a request for another app fails as a mismatch even when
    // nobody is signed in.
    if (!session.accessToken) throw new Error(SIGN_IN_FIRST)
    return session
  }

  /** A sign-in may name another address or app, and so never carries the old credentials. */
  function entryBlock(cloud: CloudSettings, request: UnknownRecord): CloudSettings {
    const chosen = normalize({
      ...cloud,
      appId: request.appId || cloud.appId,
      baseUrl: request.baseUrl || cloud.baseUrl,
      autoLoginEnabled: booleanOr(request.autoLoginEnabled, cloud.autoLoginEnabled),
      rememberAccountEnabled: booleanOr(request.rememberAccountEnabled, cloud.rememberAccountEnabled),
    })
    // Also throws for an address to which credentials may not go, and so before the callers look
    // at the account and password.
    return withoutCloudCredentials(chosen)
  }

  async function enter(block: CloudSettings, path: string, fields: object): Promise<CloudSettings> {
    const body = { ...fields, device }
    const answer = await cloudFetch(block, path, { method: 'POST', body, timeoutMs: AUTH_REQUEST_TIMEOUT_MS })
    // Later members win. The block has no credentials of its own here, so the tokens come from the
    // answer alone, and connectedAt from the local clock.
    return normalize({
      ...block,
      ...tokensOf(answer),
      ...pickMembers(asRecord(answer), PROFILE_FIELDS),
      connectedAt: Date.now(),
    })
  }

  async function loginCloud(cloud: CloudSettings, input?: unknown): Promise<CloudSettings> {
    const request = asRecord(input)
    const block = entryBlock(cloud, request)
    // The account is trimmed but the password is not, as outer spaces may belong to it.
    const [account, password] = [scalarText(request.account).trim(), scalarText(request.password)]
    if (!account || !password) throw new Error('请填写账号和密码。')
    return enter(block, '/client/auth/login', { account, appId: block.appId, password })
  }

  async function registerCloud(cloud: CloudSettings, input?: unknown): Promise<CloudSettings> {
    const request = asRecord(input)
    const block = entryBlock(cloud, request)
    const [username, inviteCode] = [scalarText(request.username).trim(), scalarText(request.inviteCode).trim()]
    const password = scalarText(request.password)
    if (!username || !password || !inviteCode) throw new Error('请填写账号、密码和邀请码。')
    const displayName = asText(request.displayName) || username
    return enter(block, '/client/auth/register', { appId: block.appId, displayName, inviteCode, password, username })
  }

  // Checks only for the refresh token, so a missing access token does not stop it. The new tokens
  // reach the caller in the returned block and are not stored here.
  async function refreshCloudCredentials(cloud: CloudSettings, request?: unknown): Promise<CloudSettings> {
    const session = bind(cloud, request)
    if (!session.refreshToken) throw new Error(SESSION_EXPIRED)
    const options = { method: 'POST', body: { refreshToken: session.refreshToken }, timeoutMs: AUTH_REQUEST_TIMEOUT_MS }
    return normalize({ ...session, ...tokensOf(await cloudFetch(session, '/client/auth/refresh', options)) })
  }

  async function logoutCloud(cloud: CloudSettings): Promise<CloudSettings> {
    // Normalised but not bound, since binding throws for an address it refuses.
    const session = normalize(cloud)
    const { appId, autoLoginEnabled, baseUrl, rememberAccountEnabled, rememberedAccount } = session
    const options = { method: 'POST', body: { appId }, timeoutMs: CLOUD_LOGOUT_TIMEOUT_MS }
    // Signing out must work while the service is out of reach.
    if (session.accessToken) await cloudFetch(session, '/client/auth/logout', options).catch(() => {})
    // Names what stays instead of what goes, so tokens, user, wallet and permissions are all left
    // behind, and so is a field added to the settings later.
    return normalize({ appId, autoLoginEnabled, baseUrl, rememberAccountEnabled, rememberedAccount })
  }

  async function getCloudProfile(cloud: CloudSettings, request?: unknown): Promise<CloudSettings> {
    const session = signedInSession(cloud, request)
    const path = withQuery('/client/me', { appId: session.appId })
    const answer = asRecord(await cloudFetch(session, path, { timeoutMs: CLOUD_PROFILE_TIMEOUT_MS }))
    // A field that is missing or null keeps its earlier value: with a null wallet in the answer,
    // the wallet of the session stays.
    const profile = Object.fromEntries(PROFILE_FIELDS.map((field) => [field, answer[field] ?? session[field]]))
    return normalize({ ...session, ...profile })
  }

  async function getCloudBillingDetails(cloud: CloudSettings, request?: unknown): Promise<BillingDetails> {
    const session = signedInSession(cloud, request)
    // The query takes texts only; a limit that is not a finite number becomes 30.
    const limit = String(finiteOr(asRecord(request).limit, DEFAULT_BILLING_LIMIT))
    const path = withQuery('/client/billing-details', { appId: session.appId, limit })
    const answer = asRecord(await cloudFetch(session, path, { timeoutMs: CLOUD_CATALOG_TIMEOUT_MS }))
    const wallet = (answer.wallet ?? null) as CloudWallet | null
    return { ok: true, items: asList(answer.items).flatMap(normalizeBillingDetail), wallet }
  }

  // Reports a missing sign-in, a missing id and a failed request as a result with ok false instead
  // of throwing. Binding stands outside the try, so a mismatch of address or app does throw.
  async function cancelCloudRuntimeTask(cloud: CloudSettings, request?: unknown): Promise<Result> {
    const session = bind(cloud, request)
    const taskId = trimmedText(asRecord(request).taskId)
    if (!session.accessToken) return { ok: false, error: SIGN_IN_FIRST }
    if (!taskId) return { ok: false, error: '缺少Nimbrel任务 ID，无法取消生成。' }
    try {
      // Encoding keeps the id within one path segment: a/b is sent as a%2Fb.
      const path = withQuery(`/runtime/tasks/${encodeURIComponent(taskId)}/cancel`, { appId: session.appId })
      const answer = await cloudFetch(session, path, { method: 'POST', timeoutMs: TASK_CANCEL_TIMEOUT_MS })
      // A successful HTTP status may still carry a refusal in the body.
      if (asRecord(answer).ok === false) return { ok: false, error: friendlyCloudRuntimeError(answer) }
      return { ...asRecord(answer), ok: true }
    } catch (failure) {
      return { ok: false, error: friendlyCloudRuntimeError(failure) }
    }
  }

  return Object.freeze<CloudClient>({
    device,
    normalizeCloudSettings: normalize,
    signedInSession,
    cloudFetch,
    loginCloud,
    registerCloud,
    refreshCloudCredentials,
    // The order matters: the profile is read with the access token just received, and the request
    // is bound again, now to the new block.
    refreshCloud: async (cloud, request) => getCloudProfile(await refreshCloudCredentials(cloud, request), request),
    logoutCloud,
    getCloudProfile,
    getCloudBillingDetails,
    cancelCloudRuntimeTask,
  })
}

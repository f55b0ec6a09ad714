/*
 * Runs sign-in, renewal, profile reads and sign-out against the stored cloud block, and lends its
 * renewal to other reads through `readQuery`. Each operation notes `intent` before it waits for
 * the network and compares it afterwards; one that has been overtaken answers as superseded and
 * stores nothing. `pendingAuth` holds the other operations off while a sign-in runs, and
 * `inFlight` lets simultaneous callers share one renewal.
 */
import type { CloudErrorResult, SessionAnswer } from '#shared/bridge/account.ts'
import type { CloudSettings, PublicCloudSession } from '#shared/models/cloud/cloud-settings.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { type CloudClient, tokensOf } from './cloud-client.ts'
import { bindCloudSession, withoutCloudCredentials } from './credential-boundary.ts'
import { isUnauthorized, requestCancelled, SESSION_SUPERSEDED, sessionSuperseded } from './failures.ts'
import type { CloudReader, ReadQueryOwner } from './read-owner.ts'
import { failureAnswer, successAnswer, supersededAnswer } from './session-answers.ts'
import { privateSessionIdentity, publicCloudSession } from './session-projection.ts'

// The stored settings are the only truth about the session. There are no locks: every check reads them
// afresh and is followed by its write without any waiting in between.

const AUTH_RESPONSE_INVALID = 'CLOUD_AUTH_RESPONSE_INVALID'

type EntryMethod = 'loginCloud' | 'registerCloud'

export interface CloudSessionOwnerNeeds {
  readonly settings: {
    readonly readSettingsFromDisk: () => DesktopSettings
    readonly readSettingsForAuthentication: () => DesktopSettings
    readonly writeSettingsToDisk: (settings: DesktopSettings) => DesktopSettings
  }
  readonly methods: Pick<CloudClient, EntryMethod | 'refreshCloudCredentials' | 'getCloudProfile' | 'logoutCloud'>
  /**
   * Called from `commit` alone, when the private identity changes. A sign-in writes without
   * `commit`, so its caller learns the result from the answer.
   */
  readonly onSessionChanged?: (session: PublicCloudSession) => void
}

export interface CloudSessionOwner extends ReadQueryOwner {
  readonly authenticate: (method: EntryMethod, request: unknown) => Promise<SessionAnswer>
  readonly profile: (request?: unknown) => Promise<SessionAnswer>
  readonly refresh: (request?: unknown) => Promise<SessionAnswer>
  readonly logout: () => Promise<SessionAnswer>
  readonly errorResult: (failure: unknown, startedFrom?: CloudSettings, request?: unknown) => CloudErrorResult
}

/**
 * Both identities are kept so that a caller can join the renewal whether it read the settings
 * before or after the new credentials were stored.
 */
interface Renewal {
  readonly ticket: number
  readonly startingIdentity: string
  /** Set once the rotated credentials are stored. */
  rotatedIdentity?: string
}

/**
 * Identifies the account and not its credentials, so it stays the same across a renewal. One
 * trailing slash of the base URL does not count, and an explicit `accountId` goes before the
 * user's id.
 */
function accountKey({ baseUrl, appId, accountId, user }: CloudReader): string {
  return JSON.stringify([baseUrl.replace(/\/$/, ''), appId, accountId || user?.id || ''])
}

export function createCloudSessionOwner(needs: CloudSessionOwnerNeeds): CloudSessionOwner {
  const { settings, methods } = needs
  /** Rises with each sign-in, sign-out and rejected refresh. An operation is current while its ticket equals it. */
  let intent = 0
  // Ticket of the sign-in under way, or 0 for none; tickets start at 1.
  let pendingAuth = 0
  // A refresh credential can be used once, so a second renewal beside this one would be refused.
  let inFlight: { readonly renewal: Renewal; readonly answer: Promise<SessionAnswer> } | undefined

  const stored = () => settings.readSettingsFromDisk().cloud
  const storedIdentity = () => privateSessionIdentity(stored())
  const superseded = () => supersededAnswer(stored())
  // `orNull` lets a failure be answered even when the settings cannot be read.
  const errorResult: CloudSessionOwner['errorResult'] = (failure, startedFrom, request) =>
    failureAnswer(failure, { startedFrom, stored: orNull(stored), request })

  /** Preferences that a page saved in the meantime survive. */
  function commit(cloud: CloudSettings): CloudSettings {
    const before = settings.readSettingsFromDisk()
    const { autoLoginEnabled, rememberAccountEnabled, rememberedAccount } = before.cloud
    const merged = { ...cloud, autoLoginEnabled, rememberAccountEnabled, rememberedAccount }
    const after = settings.writeSettingsToDisk({ ...before, cloud: merged }).cloud
    if (privateSessionIdentity(after) !== privateSessionIdentity(before.cloud)) {
      // The write is already done here, so a listener that throws must not make it look failed.
      orNull(() => needs.onSessionChanged?.(publicCloudSession(after)))
    }
    return after
  }

  async function authenticate(method: EntryMethod, request: unknown): Promise<SessionAnswer> {
    // Raised before anything else, which makes all earlier operations stale, an earlier sign-in
    // included.
    const ticket = (intent += 1)
    pendingAuth = ticket
    let startedFrom: CloudSettings | undefined
    try {
      startedFrom = settings.readSettingsForAuthentication().cloud
      const cloud = await methods[method](startedFrom, request)
      if (ticket !== intent) return superseded()
      if (!cloud.accessToken || !cloud.user?.id) throw new Error(AUTH_RESPONSE_INVALID)
      // The settings are read again after the wait, so other settings saved during the sign-in are
      // not overwritten.
      return successAnswer(settings.writeSettingsToDisk({ ...settings.readSettingsForAuthentication(), cloud }).cloud)
    } catch (failure) {
      return ticket === intent ? errorResult(failure, startedFrom, request) : superseded()
    } finally {
      // An older sign-in must not clear a newer one: when ticket 1 ends while 2 is pending, the
      // value stays 2.
      if (pendingAuth === ticket) pendingAuth = 0
    }
  }

  async function renew(renewal: Renewal, cloud: CloudSettings, request: unknown): Promise<SessionAnswer> {
    // Checks the stored identity as well as the ticket, so a write from elsewhere also ends this
    // renewal's right to store.
    const isCurrent = () =>
      renewal.ticket === intent && storedIdentity() === (renewal.rotatedIdentity ?? renewal.startingIdentity)
    try {
      const rotated = await methods.refreshCloudCredentials(cloud, request)
      if (!isCurrent()) return superseded()
      if (!rotated.accessToken || !rotated.refreshToken) throw new Error(AUTH_RESPONSE_INVALID)
      // Stored at once: the old refresh credential is used up, and the profile read may still fail.
      const saved = commit(rotated)
      // Must follow the write directly. Otherwise `isCurrent` would compare with the old identity
      // and take this renewal's own write for a foreign one.
      renewal.rotatedIdentity = privateSessionIdentity(saved)
      const profiled = await methods.getCloudProfile(saved, request)
      return isCurrent() ? successAnswer(commit(profiled)) : superseded()
    } catch (failure) {
      if (!isCurrent()) return superseded()
      // A 401 means an expired session only while the old credentials are in use. If the profile
      // read fails after the rotation, the new credentials stay stored.
      const authExpired = renewal.rotatedIdentity === undefined && isUnauthorized(failure)
      if (authExpired) {
        // Operations begun earlier become stale, so none of them can write the rejected session
        // back.
        intent += 1
        commit(withoutCloudCredentials(stored()))
      }
      return { ...errorResult(failure, cloud, request), authExpired }
    }
  }

  async function refresh(request?: unknown): Promise<SessionAnswer> {
    // A renewal would work on the block that the pending sign-in is about to replace.
    if (pendingAuth) return superseded()
    const cloud = stored()
    try {
      bindCloudSession(cloud, request)
    } catch (failure) {
      return { ...errorResult(failure, cloud, request), authExpired: false }
    }
    const identity = privateSessionIdentity(cloud)
    const { ticket, startingIdentity, rotatedIdentity } = inFlight?.renewal ?? {}
    // Two reads refused with the same token both arrive here and wait for one answer. The ticket
    // test keeps a renewal from before a sign-in or sign-out from being joined.
    if (inFlight && ticket === intent && [startingIdentity, rotatedIdentity].includes(identity)) return inFlight.answer

    const renewal = { ticket: intent, startingIdentity: identity }
    // Clears only its own entry, since a newer renewal may have taken the place. The callback runs
    // after the assignment below, even when `renew` ends quickly.
    const answer = renew(renewal, cloud, request).finally(() => {
      if (inFlight?.renewal === renewal) inFlight = undefined
    })
    inFlight = { renewal, answer }
    return answer
  }

  /** Returns when a second attempt is worth making, and throws the read's failure when it is not. */
  async function recoverFrom(refusal: unknown, used: CloudSettings): Promise<void> {
    const isUnrenewed = () => storedIdentity() === privateSessionIdentity(used)
    // Another caller has already replaced the credentials, so the read can be repeated without a
    // renewal.
    if (!isUnrenewed()) return
    if (!used.refreshToken) throw refusal
    const answer = await refresh({ appId: used.appId, baseUrl: used.baseUrl })
    if (answer.ok) return
    if (answer.superseded) throw sessionSuperseded()
    if (answer.authExpired) throw refusal
    // The renewal failed, but only after storing new credentials, for example at the profile read;
    // a second attempt can use them.
    if (!isUnrenewed()) return
    const { error, code, failureCategory } = answer
    throw Object.assign(new Error(error || '登录状态暂时无法核验。'), { code, failureCategory })
  }

  const readQuery: CloudSessionOwner['readQuery'] = async (reader, read, signal) => {
    const ticket = intent
    function currentSession(): CloudSettings {
      const cloud = stored()
      // Compares accounts and not identities, so a renewal during the read is allowed while a
      // change of account is not.
      if (pendingAuth || ticket !== intent || accountKey(cloud) !== accountKey(reader)) throw sessionSuperseded()
      if (signal?.aborted) throw requestCancelled()
      return cloud
    }
    // A change of session or a cancellation wins over both the value and the failure of an attempt.
    const attempt = (cloud: CloudSettings) => read(cloud).finally(currentSession)

    const first = currentSession()
    try {
      return await attempt(first)
    } catch (failure) {
      // Failures other than a 401 are not repeated, since new credentials would not change them.
      if (!isUnauthorized(failure)) throw failure
      await recoverFrom(failure, first)
      // The session is read again to pick up the renewed credentials. A second 401 goes to the
      // caller, so a read is sent at most twice.
      return attempt(currentSession())
    }
  }

  async function profile(request?: unknown): Promise<SessionAnswer> {
    if (pendingAuth) return superseded()
    const ticket = intent
    const cloud = stored()
    try {
      bindCloudSession(cloud, request)
      const profiled = await readQuery(cloud, (current) => methods.getCloudProfile(current, request))
      const latest = stored()
      if (ticket !== intent || accountKey(latest) !== accountKey(cloud)) return superseded()
      // Tokens come from the latest block: another caller may have renewed them during the read,
      // and those in `profiled` could be used up.
      return successAnswer(commit({ ...profiled, ...tokensOf(latest) }))
    } catch (failure) {
      if (errorCode(failure) === SESSION_SUPERSEDED) return superseded()
      // A 401 that arrives here has outlasted the recovery in `readQuery`. The stored credentials
      // are not cleared at this point.
      const authExpired = isUnauthorized(failure)
      return { ...errorResult(failure, cloud, request), authExpired, sessionRecoveryAttempted: true }
    }
  }

  async function logout(): Promise<SessionAnswer> {
    const ticket = (intent += 1)
    // A sign-in still under way no longer blocks reads; its result is discarded because its ticket
    // is old.
    pendingAuth = 0
    // Taken before the credentials are removed, as the service call below still needs them.
    const cloud = stored()
    const signedOut = commit(withoutCloudCredentials(cloud))
    // The local sign-out is already stored and stands even when the service cannot be reached.
    await methods.logoutCloud(cloud).catch(() => {})
    // A sign-in begun during the service call wins, and the sign-out then answers as superseded.
    return ticket === intent ? successAnswer(signedOut) : superseded()
  }

  return Object.freeze({ authenticate, profile, refresh, logout, readQuery, errorResult })
}

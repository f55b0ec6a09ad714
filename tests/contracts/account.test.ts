/*
 * Drives the account channels from a test page, through the main process, to a local service that
 * can be told to fail. A test connects, plants a fault or holds a request, asks over a channel,
 * and then checks three things: the answer to the page, the stored session and the list of
 * requests the service has seen. Tests about races hold a request, wait for its arrival, act, and
 * only then release it; without that wait the order would be left to chance. Each test makes its
 * own connection.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import type { Fault } from '#service/control/faults.ts'
import { remoteControl } from '#service/control/remote-control.ts'
import { ACCOUNT_CHANNELS as CHANNELS } from '#shared/bridge/account.ts'
import { connect, connectSignedIn } from './connection.ts'

const LOGIN = '/client/auth/login'
const REFRESH = '/client/auth/refresh'
const CATALOG = '/client/model-catalog'
const PROFILE = '/client/me'
const SUPERSEDED = { ok: false, superseded: true, code: 'CLOUD_SESSION_SUPERSEDED' }

describe('signing in and out', () => {
  it('takes a new user through registration, sign-out and sign-in, and shows no page a credential', async () => {
    const { service, page, session, userDataPath, restoreSignedOutWindow, cloud } = await connect()
    // The blanks belong to the password. The name is trimmed to "writer", but signing in with the
    // trimmed password must fail further down, and with the full one succeed.
    const password = ' with blanks '
    const registration = { username: ' writer ', password, inviteCode: service.inviteCode }
    const registered = await page.request(CHANNELS.register, registration)
    expect(registered.cloud).toMatchObject({
      user: { username: 'writer', displayName: 'writer' },
      wallet: { balance: 1000 },
      session: { hasAccessCredential: true, hasRefreshCredential: true },
    })
    // Taken before signing out, because the stored session is emptied then and these credentials
    // are tried once more below.
    const used = session()
    // Joins what the page was answered, what the service logged and what the settings file holds,
    // so that a credential leaking into any of the three fails the loop below.
    const shown =
      JSON.stringify([registered, service.requests()]) + readFileSync(join(userDataPath, 'settings.json'), 'utf8')
    for (const secret of [used.accessToken, used.refreshToken, password]) expect(shown).not.toContain(secret)

    const signedOut = await page.request(CHANNELS.signOut)
    expect(signedOut.cloud).toMatchObject({ user: null, rememberedAccount: 'writer', session: { id: '' } })
    expect(restoreSignedOutWindow).toHaveBeenCalledOnce()
    // The service itself must have ended the session: the old credentials are refused even when
    // sent directly.
    await expect(cloud.client.refreshCloudCredentials(used)).rejects.toMatchObject({ statusCode: 401 })

    expect(await page.request(CHANNELS.register, registration)).toMatchObject({ code: 'USERNAME_TAKEN' })
    expect((await page.request(CHANNELS.signIn, { account: 'writer', password: password.trim() })).ok).toBe(false)
    expect((await page.request(CHANNELS.signIn, { account: 'writer', password })).ok).toBe(true)
  })

  // The last column is the number of requests that reach the service. 0 means that the input was
  // refused before anything was sent, 1 that the service gave the refusal.
  it.each([
    [CHANNELS.signIn, { account: ' ', password: '' }, '请填写账号和密码。', 0],
    [CHANNELS.signIn, { account: 'creator', password: 'wrong' }, '账号或密码不正确。', 1],
    [CHANNELS.register, { username: 'writer', password: 'long enough' }, '请填写账号、密码和邀请码。', 0],
    [
      CHANNELS.register,
      { username: 'writer', password: 'long enough', inviteCode: 'X' },
      '邀请码无效，请检查后重试。',
      1,
    ],
  ])('refuses %j with %j', async (channel, request, error, sent) => {
    const { service, page } = await connect()
    expect(await page.request(channel, request)).toMatchObject({ ok: false, error })
    expect(service.requests()).toHaveLength(sent)
  })

  it('sends credentials to no unsafe address and along no redirect', async () => {
    const { service, page, credentials, signIn } = await connect()
    const { baseUrl } = service
    // In turn a query, an empty fragment, a user name and password, and plain http to a named
    // host. Each is refused by its form alone.
    for (const address of [`${baseUrl}?a=1`, `${baseUrl}/#`, baseUrl.replace('//', '//u:p@'), 'http://cloud.test']) {
      const answer = await page.request(CHANNELS.signIn, { ...credentials, baseUrl: address })
      expect(answer).toMatchObject({ code: 'CLOUD_CREDENTIAL_SERVICE_INVALID' })
    }
    service.addFault({ kind: 'status', status: 302, headers: { location: `${baseUrl}/elsewhere` } })
    expect(await signIn()).toMatchObject({ code: 'CLOUD_CREDENTIAL_REDIRECT_FORBIDDEN' })
    // A single login in the list proves two things: the four addresses above sent nothing, and the
    // redirect was not followed.
    expect(service.requests().map(({ path }) => path)).toEqual([LOGIN])
  })

  it('hides a password that the service quotes, and stores no answer without credentials', async () => {
    const { service, page, session, signIn } = await connect()
    // The password is quoted twice, and both places must be hidden. Its "." and "(" have a meaning
    // in regular expressions: used as a pattern without escaping, it would not even compile.
    service.addFault({ kind: 'status', status: 400, body: { message: 'bad: a.b(c and a.b(c' } })
    const answer = await page.request(CHANNELS.signIn, { account: 'creator', password: 'a.b(c' })
    expect(answer).toMatchObject({ error: 'bad: [hidden] and [hidden]', code: 'HTTP_400' })
    // An answer that names a user but brings no credentials must not be stored in part, hence the
    // check that the session has no user.
    service.addFault({ kind: 'wrong-shape', body: { user: { id: 'u' } } })
    expect(await signIn()).toMatchObject({ error: 'CLOUD_AUTH_RESPONSE_INVALID', code: 'CLOUD_SESSION_FAILED' })
    expect(session().user).toBeNull()
  })

  it.each(['signIn', 'signOut'] as const)('lets a later %s win over a sign-in under way', async (later) => {
    const { service, page, session, signIn, arrival, credentials } = await connect()
    service.addFault({ kind: 'hold', path: LOGIN })
    const first = signIn()
    // The first sign-in must have reached the service before the later request starts, or the two
    // could overtake each other.
    await arrival({ path: LOGIN })
    // Even a plain read is turned away while a sign-in is under way.
    expect(await page.request(CHANNELS.getProfile)).toMatchObject(SUPERSEDED)
    expect((await page.request(CHANNELS[later], credentials)).ok).toBe(true)
    // Recorded before the held answer is released, so that the comparison at the end shows that
    // the late answer wrote nothing over it.
    const winner = session()
    service.release()
    expect(await first).toMatchObject(SUPERSEDED)
    expect(session()).toEqual(winner)
  })

  it('keeps the session while the service is gone, and signs out without it', async () => {
    const { service, startService, page, session } = await connectSignedIn()
    await service.stop()
    // An unreachable service says nothing about the credentials, so the failure must not count as
    // an expired session.
    expect(await page.request(CHANNELS.refreshSession)).toMatchObject({
      failureCategory: 'network',
      authExpired: false,
    })
    const restarted = await startService()
    expect(restarted).toMatchObject({ baseUrl: service.baseUrl, inviteCode: service.inviteCode })
    expect(restarted.password).toBeUndefined()
    // The session from before the stop still works on the restarted service, without a new
    // sign-in.
    expect((await page.request(CHANNELS.getProfile)).cloud?.wallet?.balance).toBe(10_000)
    await restarted.stop()
    // The service is down again here. Signing out still has to succeed and to empty the stored
    // credentials.
    expect((await page.request(CHANNELS.signOut)).ok).toBe(true)
    expect(session().refreshToken).toBe('')
  })

  it('reports lost credentials as a storage failure, which a new sign-in mends', async () => {
    const { page, userDataPath, signIn } = await connectSignedIn()
    // Only the file with the secrets goes; settings.json stays and still describes a signed-in
    // user.
    rmSync(join(userDataPath, 'settings-secrets.json'))
    const error = '登录状态未能安全保存或读取，请检查系统安全存储后重试。'
    for (const name of ['getProfile', 'refreshSession', 'getModelCatalog', 'getBillingDetails', 'signOut'] as const) {
      // An exact comparison: the answer may carry no further field, for reads and for signing out
      // alike.
      expect(await page.request<unknown>(CHANNELS[name])).toEqual({ ok: false, code: 'CLOUD_SECRET_MISSING', error })
    }
    expect((await signIn()).ok).toBe(true)
  })
})

describe('renewing the session', () => {
  it('renews once, unnoticed, for all reads that find the token expired', async () => {
    let time = Date.now()
    const { service, page, session, cloud } = await connectSignedIn({ now: () => time })
    const before = session()
    // 31 minutes later the access token counts as expired, though the page has done nothing.
    time += 31 * 60_000
    const reads = [CHANNELS.getModelCatalog, CHANNELS.getBillingDetails, CHANNELS.getProfile]
    // The three reads start together, so each can meet the expired token before a renewal has
    // ended. They must share one refresh and cause one notice to the page.
    const answers = await Promise.all(reads.map((channel) => page.request<{ ok: boolean }>(channel)))
    expect(answers.map(({ ok }) => ok)).toEqual([true, true, true])
    expect(service.requests({ path: REFRESH })).toHaveLength(1)
    expect(page.received(CHANNELS.onCloudSessionChanged)).toHaveLength(1)
    // The refresh credential was replaced by the renewal, and the service no longer takes the old
    // one.
    await expect(cloud.client.refreshCloudCredentials(before)).rejects.toMatchObject({ statusCode: 401 })
  })

  it('sends a read that is always answered 401 exactly twice, with one refresh', async () => {
    const { service, page } = await connectSignedIn()
    const control = remoteControl(service)
    await control.addFault({ kind: 'token-refused', path: CATALOG, times: 'always' })
    expect(await page.request(CHANNELS.getModelCatalog)).toMatchObject({
      ok: false,
      failureCategory: 'auth',
      models: [],
    })
    // The whole course: the refused read, the refresh, the profile that belongs to it, and the
    // read once more. A second 401 ends it, so a service that keeps refusing causes no endless
    // loop.
    expect((await control.requests()).map(({ path }) => path)).toEqual([CATALOG, REFRESH, PROFILE, CATALOG])
  })

  it('hands a raw read its last 401, and never repeats what is not a read', async () => {
    const { service, cloud, session } = await connectSignedIn()
    const tokens: string[] = []
    // `push` returns the new length, so `attempt` is 1 on the first call and 2 on the second. The
    // answer handed back must be the second, and the two recorded tokens must differ, which shows
    // that the repeat used the renewed one.
    const refused = await cloud.readHttpQuery(session(), '/runtime/tasks/a?poll=true', 'GET', async (current) => ({
      status: 401,
      attempt: tokens.push(current.accessToken),
    }))
    expect(refused.attempt).toBe(2)
    expect(new Set(tokens).size).toBe(2)

    service.expireAccessTokens()
    // Drops the earlier requests from the log, so that the one counted below is the cancellation
    // itself, with neither a refresh nor a repeat.
    service.clearRequests()
    expect(await cloud.client.cancelCloudRuntimeTask(session(), { taskId: 'a' })).toMatchObject({ ok: false })
    expect(service.requests()).toHaveLength(1)
  })

  it('signs out when the service rejects the refresh', async () => {
    const { service, page } = await connectSignedIn()
    // The fault names no path, so it meets the refresh as well as the read.
    service.addFault({ kind: 'token-refused', times: 'always' })
    const answer = await page.request(CHANNELS.getProfile)
    expect(answer).toMatchObject({ authExpired: true, sessionRecoveryAttempted: true, cloud: { session: { id: '' } } })
    expect(page.received(CHANNELS.onCloudSessionChanged)).toMatchObject([{ user: null }])
  })

  it('keeps rotated credentials when only the profile fails, and a preference saved meanwhile', async () => {
    const { service, page, settings, session, arrival } = await connectSignedIn()
    service.addFault({ kind: 'hold', path: REFRESH })
    // Refused once, after the refresh has succeeded: new credentials exist by then, but the
    // renewal as a whole fails.
    service.addFault({ kind: 'token-refused', path: PROFILE })
    const refreshing = page.request(CHANNELS.refreshSession)
    await arrival({ path: REFRESH })
    // Written while the refresh is held, so its answer arrives after this. Storing the rotated
    // credentials must not bring back the earlier preference.
    settings.writeSettingsToDisk({
      ...settings.readSettingsFromDisk(),
      cloud: { ...session(), autoLoginEnabled: false },
    })
    service.release()
    expect(await refreshing).toMatchObject({ ok: false, authExpired: false })
    // Succeeds only if the credentials rotated in the failed attempt were kept, since the ones
    // before them are used up.
    expect(await page.request(CHANNELS.refreshSession)).toMatchObject({ ok: true, cloud: { autoLoginEnabled: false } })
  })

  it.each([
    ['getModelCatalog', CATALOG],
    ['getProfile', PROFILE],
    ['refreshSession', REFRESH],
  ] as const)('drops the answer of %s when the user has signed out meanwhile', async (name, path) => {
    const { service, page, session, arrival } = await connectSignedIn()
    service.addFault({ kind: 'hold', path })
    const asking = page.request<unknown>(CHANNELS[name])
    await arrival({ path })
    // The request has reached the service by now, so its answer can no longer be prevented, only
    // dropped. For the refresh that answer holds new credentials, which would otherwise sign the
    // user in again.
    await page.request(CHANNELS.signOut)
    service.release()
    expect(await asking).toMatchObject(SUPERSEDED)
    expect(session()).toMatchObject({ accessToken: '', user: null })
  })

  it('lends the session to no other app or address', async () => {
    const { service, page } = await connectSignedIn()
    const mismatch = { code: 'CLOUD_SESSION_AUTHORITY_MISMATCH' }
    expect(await page.request(CHANNELS.refreshSession, { appId: 'other' })).toMatchObject(mismatch)
    expect(await page.request(CHANNELS.getProfile, { baseUrl: 'https://cloud.test' })).toMatchObject(mismatch)
    // Both are refused before anything is sent, so the credentials never leave for the wrong
    // place.
    expect(service.requests()).toEqual([])
  })
})

describe('faults of the service', () => {
  // The text of an error body has its runs of blanks joined and is cut to 140 characters: "<p> "
  // is 4, which leaves 136 of the 200 x. The page of markup sent with status 500 is not quoted at
  // all.
  it.each<[Fault, object]>([
    [
      { kind: 'status', status: 500, body: '<h1>oops</h1>' },
      { code: 'HTTP_500', error: 'HTTP 500', failureCategory: 'server' },
    ],
    [
      { kind: 'status', status: 429, body: { error: { code: 'SLOW', hint: '慢一点' } } },
      { code: 'SLOW', error: '慢一点', failureCategory: 'rate-limit' },
    ],
    [{ kind: 'status', status: 403 }, { failureCategory: 'permission' }],
    [
      { kind: 'wrong-shape', body: `<p>\n  ${'x'.repeat(200)}` },
      { error: `<p> ${'x'.repeat(136)}`, failureCategory: 'request' },
    ],
    [{ kind: 'cut-off' }, { failureCategory: 'network' }],
    [{ kind: 'close-before' }, { failureCategory: 'network' }],
    [{ kind: 'close-after' }, { failureCategory: 'network' }],
  ])('%j fails one read, once, and leaves the session', async (fault, expected) => {
    const { service, page } = await connectSignedIn()
    service.addFault(fault)
    expect(await page.request(CHANNELS.getBillingDetails)).toMatchObject({ ok: false, items: [], ...expected })
    // One request, so none of these faults is repeated behind the page's back; the next read then
    // succeeds with the same session.
    expect(service.requests()).toHaveLength(1)
    expect((await page.request(CHANNELS.getBillingDetails)).ok).toBe(true)
  })

  it('ends a silent request by its time limit or by its caller', async () => {
    const { service, cloud, session, arrival } = await connectSignedIn()
    const { cloudFetch } = cloud.client
    service.addFault({ kind: 'hold', times: 'always' })
    const cancelled = { code: 'CLIENT_REQUEST_CANCELLED', message: '请求已取消。' }
    // A signal that has already fired must stop the request before it is sent.
    await expect(cloudFetch(session(), PROFILE, { signal: AbortSignal.abort() })).rejects.toMatchObject(cancelled)
    expect(service.requests()).toEqual([])

    const stop = new AbortController()
    const waiting = cloudFetch(session(), PROFILE, { signal: stop.signal })
    // Waits until the request is at the service, so that the abort meets one that is really under
    // way, unlike the case above.
    await arrival({ path: PROFILE })
    stop.abort()
    await expect(waiting).rejects.toMatchObject(cancelled)
    // A limit of 0 is reported as 1 second.
    await expect(cloudFetch(session(), PROFILE, { timeoutMs: 0 })).rejects.toThrow('请求超过 1 秒未完成，请稍后重试。')
  })

  it('takes orders neither from a web page nor from anybody but its starter', async () => {
    const { service } = await connect()
    const secret = { 'x-control-secret': service.controlSecret }
    const statusFor = async (headers: Record<string, string>) =>
      (await fetch(`${service.baseUrl}/local/requests`, { headers })).status
    // Holds the right secret and is refused all the same: browsers add an origin to requests that
    // a page sends to another site, so its presence gives a web page away.
    const site = { ...secret, origin: 'https://site.test' }
    const strangers: Record<string, string>[] = [{}, { 'x-control-secret': 'guess' }, site]
    expect(await Promise.all([secret, ...strangers].map((headers) => statusFor(headers)))).toEqual([200, 403, 403, 403])
  })
})

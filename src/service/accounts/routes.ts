/*
 * Offers accounts, sessions and billing as HTTP routes. Request bodies pass through `exactRecord`
 * and `field` before a service sees their values, with `invalidRequest` as the way to fail. Login
 * and registration both end in `welcome`, which sends the profile together with new tokens. The
 * two GET routes are wrapped in `signedIn`, which hands them the account, whereas refresh proves
 * itself by the token in its body and logout by the bearer token that `sessions.close` reads.
 */
import { exactRecord, safeInteger, text } from '#shared/kit/records.ts'
import { invalidRequest as fail, json, jsonBody, type Route, type ServiceRequest } from '../http/route.ts'
import type { Account, Accounts } from './accounts.ts'
import { type Billing, type BillingRow, toPoints } from './billing.ts'
import { APP_ID, assertKnownApp, type Sessions } from './sessions.ts'

const MAX_BILLING_ROWS = 200

export interface AccountRoutesNeeds {
  readonly accounts: Accounts
  readonly sessions: Sessions
  readonly billing: Billing
}

/**
 * Text of at most 256 characters. Values from a body are unknown until they have passed through
 * here.
 */
const field = (value: unknown) => text(value, { maxLength: 256 }, fail)

/**
 * Checks what login and registration have in common, while `keys` names the fields that only one
 * of them has. The app and the device are checked here, but the caller still has to put the other
 * values through `field`.
 */
function readEntry<const Key extends string>(request: ServiceRequest, keys: readonly Key[]) {
  const body = exactRecord(jsonBody(request), [...keys, 'appId', 'password', 'device'], fail)
  Object.values(exactRecord(body.device, ['appVersion', 'deviceName', 'platform'], fail)).forEach(field)
  assertKnownApp(body.appId)
  return body
}

/**
 * The account's id is dropped from the answer, and the stored cost and time are replaced: micro
 * points by points, milliseconds by an ISO text.
 */
function billingItem({ accountId: _accountId, cost, createdAt, ...row }: BillingRow) {
  return { ...row, appId: APP_ID, costPoints: toPoints(cost), createdAt: new Date(createdAt).toISOString() }
}

export function accountRoutes({ accounts, sessions, billing }: AccountRoutesNeeds): Route[] {
  function profile({ id, username, displayName, role }: Account) {
    const permissions = role === 'developer' ? ['developer'] : []
    return {
      ok: true,
      user: { id, username, displayName, email: null },
      role,
      permissions,
      capabilities: ['assistant', 'image', 'video', 'audio'],
      appAccess: { appId: APP_ID, expiresAt: null, permissions, role, status: 'active' },
      wallet: billing.wallet(id),
    }
  }

  // Opening a session writes grants, so this may run only after `verify` or `register` has
  // returned the account.
  const welcome = (account: Account) => json({ ...profile(account), ...sessions.open(account.id) })

  async function login(request: ServiceRequest) {
    const body = readEntry(request, ['account'])
    return welcome(await accounts.verify({ account: field(body.account), password: field(body.password) }))
  }

  async function register(request: ServiceRequest) {
    const body = readEntry(request, ['username', 'displayName', 'inviteCode'])
    const account = await accounts.register({
      username: field(body.username),
      displayName: field(body.displayName),
      password: field(body.password),
      inviteCode: field(body.inviteCode),
    })
    return welcome(account)
  }

  function refresh(request: ServiceRequest) {
    const { refreshToken } = exactRecord(jsonBody(request), ['refreshToken'], fail)
    return json({ ok: true, ...sessions.rotate(field(refreshToken)) })
  }

  function logout(request: ServiceRequest) {
    assertKnownApp(exactRecord(jsonBody(request), ['appId'], fail).appId)
    // Throws the 401 of `tokenRefusal` when the bearer token is not live, so `ok` is sent only
    // after a session was really closed.
    sessions.close(request)
    return json({ ok: true })
  }

  function billingDetails({ query }: ServiceRequest, account: Account) {
    // Without a limit 200 rows are asked for. A limit of 50 gives at most 50, and one of 500 is
    // still cut to 200 by the `Math.min` below.
    const limit = safeInteger(Number(query.get('limit') ?? MAX_BILLING_ROWS), { min: 1 }, fail)
    const items = billing.rowsOf(account.id).slice(0, Math.min(limit, MAX_BILLING_ROWS)).map(billingItem)
    return json({ ok: true, items, wallet: billing.wallet(account.id) })
  }

  return [
    { method: 'POST', path: '/client/auth/login', answer: login },
    { method: 'POST', path: '/client/auth/register', answer: register },
    { method: 'POST', path: '/client/auth/refresh', answer: refresh },
    { method: 'POST', path: '/client/auth/logout', answer: logout },
    { method: 'GET', path: '/client/me', answer: sessions.signedIn((_request, account) => json(profile(account))) },
    { method: 'GET', path: '/client/billing-details', answer: sessions.signedIn(billingDetails) },
  ]
}

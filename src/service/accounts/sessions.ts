/*
 * Issues the tokens of a session and checks them on later requests. A session is the set of grants
 * with one `sessionId`: access grants of 30 minutes and a refresh grant of 30 days. `open` and
 * `rotate` both go through `issue`, which clears old grants before it adds a pair. Every token
 * that comes in goes through `liveGrant`, which finds its grant by digest and checks use and
 * expiry.
 */
import { type Refusal, refusal, type Route, type ServiceRequest } from '../http/route.ts'
import { randomHex, sha256Hex } from '../ids.ts'
import type { Store } from '../store.ts'
import type { Account, Accounts } from './accounts.ts'

export const APP_ID = 'tessary_corvelune'

const ACCESS_LIFETIME_MS = 30 * 60_000
const REFRESH_LIFETIME_MS = 30 * 24 * 60 * 60_000

export interface IssuedTokens {
  readonly accessToken: string
  readonly accessTokenExpiresAt: string
  readonly refreshToken: string
  readonly refreshTokenExpiresAt: string
}

/** Stored under the digest of its token; the token itself is kept nowhere. */
interface Grant {
  readonly digest: string
  readonly use: 'access' | 'refresh'
  readonly sessionId: string
  readonly accountId: string
  readonly expiresAt: number
}

export type SignedInAnswer = (request: ServiceRequest, account: Account) => ReturnType<Route['answer']>

export interface Sessions {
  readonly open: (accountId: string) => IssuedTokens
  /** A refresh token works once. Earlier access tokens live out their time, for requests that are under way. */
  readonly rotate: (refreshToken: string) => IssuedTokens
  readonly close: (request: ServiceRequest) => void
  readonly expireAccessTokens: () => void
  /** Puts the check of the bearer token in front of a route's answer. */
  readonly signedIn: (answer: SignedInAnswer) => Route['answer']
}

export interface SessionsNeeds {
  readonly store: Store
  readonly accounts: Pick<Accounts, 'byId'>
  readonly now: () => number
}

/**
 * Unknown, expired and misused tokens all get this one answer, so the client cannot tell which it
 * was.
 */
export const tokenRefusal = (): Refusal => refusal(401, 'UNAUTHORIZED', '登录状态已失效，请重新登录。')

export function assertKnownApp(appId: unknown): void {
  if (appId !== APP_ID) throw refusal(403, 'APP_ACCESS_DENIED', '当前账号没有这个应用的使用权限。')
}

export function createSessions({ store, accounts, now }: SessionsNeeds): Sessions {
  const grants = store.table<Grant>('grants')

  // The grants are gathered by `filter` before the first is removed, so the list is not changed
  // while it is walked. `issue` calls this inside its own transaction, so the store's transactions
  // have to nest.
  function revoke(isRevoked: (grant: Grant) => boolean): void {
    store.transaction(() => {
      for (const grant of grants.rows().filter(isRevoked)) grants.remove(grant.digest)
    })
  }

  function issue(accountId: string, sessionId: string): IssuedTokens {
    function grant(use: Grant['use'], lifetimeMs: number) {
      // The raw token leaves only through the return value, and the table gets its digest.
      const token = randomHex(32)
      const digest = sha256Hex(token)
      const { expiresAt } = grants.put(digest, { digest, use, sessionId, accountId, expiresAt: now() + lifetimeMs })
      return [token, new Date(expiresAt).toISOString()] as const
    }
    return store.transaction(() => {
      // Has to run before the new grants are made, since it would also match the new refresh
      // grant. It clears expired grants of all sessions and this session's previous refresh grant,
      // which is what makes a refresh token work once.
      revoke((old) => old.expiresAt <= now() || (old.sessionId === sessionId && old.use === 'refresh'))
      const [accessToken, accessTokenExpiresAt] = grant('access', ACCESS_LIFETIME_MS)
      const [refreshToken, refreshTokenExpiresAt] = grant('refresh', REFRESH_LIFETIME_MS)
      return { accessToken, accessTokenExpiresAt, refreshToken, refreshTokenExpiresAt }
    })
  }

  function liveGrant(token: string, use: Grant['use']): Grant {
    const grant = grants.get(sha256Hex(token))
    // A missing grant gives undefined, which equals neither use, so unknown tokens are refused
    // here too. A refresh token does not pass as an access token, and a grant is already over at
    // the very millisecond of `expiresAt`.
    if (grant?.use !== use || grant.expiresAt <= now()) throw tokenRefusal()
    return grant
  }

  function bearerGrant({ headers }: ServiceRequest): Grant {
    return liveGrant(/^Bearer (\S+)$/.exec(headers.authorization ?? '')?.[1] ?? '', 'access')
  }

  return Object.freeze<Sessions>({
    open: (accountId) => issue(accountId, randomHex(16)),
    rotate(refreshToken) {
      const { accountId, sessionId } = liveGrant(refreshToken, 'refresh')
      // Keeping the session's id lets a later `close` reach access tokens from before the
      // rotation.
      return issue(accountId, sessionId)
    },
    close(request) {
      const { sessionId } = bearerGrant(request)
      // Ends access and refresh grants alike, while other sessions of the same account go on.
      revoke((grant) => grant.sessionId === sessionId)
    },
    // Refresh grants stay, so a client can still get new tokens with `rotate`.
    expireAccessTokens: () => revoke((grant) => grant.use === 'access'),
    signedIn: (answer) => (request) => {
      // Read anew for each request, so a changed account counts at once and a token whose account
      // is gone gets the 401.
      const account = accounts.byId(bearerGrant(request).accountId)
      if (!account) throw tokenRefusal()
      // The parameter may be left out, but a wrong one is refused with 403.
      if (request.query.has('appId')) assertKnownApp(request.query.get('appId'))
      return answer(request, account)
    },
  })
}

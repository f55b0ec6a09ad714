import type { RegistrationRequest, SessionAnswer, SignInRequest } from '#shared/bridge/account.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { PublicCloudSession } from '#shared/models/cloud/cloud-settings.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import type { Settings } from './settings.ts'
import { succeeded } from './succeeded.ts'

export interface AccountState {
  /** "expired": the service ended the session, but the canvas could not be saved, so it stays on screen. */
  readonly phase: 'signed-out' | 'signed-in' | 'expired'
  /** Why the sign-in page is shown. */
  readonly notice?: string
}

export interface Account extends ReadableStore<AccountState> {
  /** These three throw the sentence of their failure. */
  readonly signIn: (request: SignInRequest) => Promise<void>
  readonly register: (request: RegistrationRequest) => Promise<void>
  readonly signOut: () => Promise<void>
  /** Reads name and balance again; answers whether the service could be reached. */
  readonly refresh: () => Promise<boolean>
  /** False while the last read or renewal has failed: name and balance are then the ones that were stored. */
  readonly reachable: ReadableStore<boolean>
}

export interface AccountNeeds {
  readonly bridge: Pick<
    DesktopBridge,
    'signIn' | 'register' | 'signOut' | 'getProfile' | 'refreshSession' | 'onCloudSessionChanged'
  >
  readonly settings: Settings
  /** Saves and leaves the shown canvas; false when it has to stay. */
  readonly leaveCanvas: () => Promise<boolean>
}

export const SESSION_ENDED = '登录状态已失效，请重新登录。'

const RENEWAL_LOOK_MS = 30_000
const RENEW_AHEAD_MS = 120_000

const hasCredential = ({ session }: PublicCloudSession) => session.hasAccessCredential || session.hasRefreshCredential

export function createAccount({ bridge, settings, leaveCanvas }: AccountNeeds): Account {
  const session = () => settings.getSnapshot().cloud
  const { getSnapshot, subscribe, set } = createStore<AccountState>({
    phase: session().autoLoginEnabled && hasCredential(session()) ? 'signed-in' : 'signed-out',
  })
  const reachable = createStore(true)
  let signingOut = false

  function adopt(cloud: PublicCloudSession | undefined): void {
    if (!cloud) return
    settings.adoptSession(cloud)
    if (!hasCredential(cloud)) void endExpiredSession()
  }

  async function endExpiredSession(): Promise<void> {
    if (getSnapshot().phase !== 'signed-in' || signingOut) return
    set({ phase: 'expired' })
    if (await leaveCanvas()) set({ phase: 'signed-out', notice: SESSION_ENDED })
  }

  function enter(answer: SessionAnswer): void {
    if (!answer.ok && answer.superseded) return
    adopt(succeeded(answer).cloud)
    reachable.set(true)
    set({ phase: 'signed-in' })
  }

  async function signOut(): Promise<void> {
    if (!(await leaveCanvas())) return
    signingOut = true
    const answer = await bridge.signOut().catch(() => null)
    // The credentials are still stored, and would sign the user in again at the next start.
    const isRefused = getSnapshot().phase === 'signed-in' && !answer?.ok && !answer?.superseded
    if (!isRefused) {
      adopt(answer?.cloud)
      set({ phase: 'signed-out' })
    }
    signingOut = false
    if (isRefused) throw new Error(answer?.error)
  }

  async function ask(request: () => Promise<SessionAnswer>): Promise<boolean> {
    const answer = await request().catch(() => null)
    adopt(answer?.cloud)
    const failure = answer?.ok === false ? answer : undefined
    if (failure?.authExpired) void endExpiredSession()
    else if (!failure?.superseded) reachable.set(answer?.ok === true)
    return answer?.ok === true
  }

  function renewWhenDue(): void {
    const remainingMs = Date.parse(session().accessTokenExpiresAt) - Date.now()
    if (getSnapshot().phase === 'signed-in' && remainingMs < RENEW_AHEAD_MS) void ask(bridge.refreshSession)
  }

  bridge.onCloudSessionChanged(adopt)
  // Looking often instead of waiting for the expiry: a timer does not run while the computer sleeps.
  setInterval(renewWhenDue, RENEWAL_LOOK_MS)

  return Object.freeze<Account>({
    getSnapshot,
    subscribe,
    signIn: (request) => bridge.signIn(request).then(enter),
    register: (request) => bridge.register(request).then(enter),
    signOut,
    refresh: () => ask(session().session.hasAccessCredential ? bridge.getProfile : bridge.refreshSession),
    reachable,
  })
}

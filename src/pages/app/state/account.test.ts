/*
 * Drives createAccount with faked timers, a real store in place of the settings and a bridge whose
 * answers each test supplies. The store starts with a session that has ten minutes left, and
 * moving the clock on lets the account's own interval find it due. The tests then look at the
 * number of renewals or at the phase that was reached.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import type { SessionAnswer } from '#shared/bridge/account.ts'
import { normalizeCloudSettings, type PublicCloudSession } from '#shared/models/cloud/cloud-settings.ts'
import { createStore } from '#shared/kit/store.ts'
import { type AccountNeeds, createAccount } from './account.ts'
import type { Settings } from './settings.ts'

const MINUTE_MS = 60_000

/**
 * The expiry is counted from Date.now(), so it follows the faked clock only when this is called
 * after the timers have been faked.
 */
const sessionFor = (minutes: number, held = true): PublicCloudSession => ({
  ...normalizeCloudSettings({ accessTokenExpiresAt: new Date(Date.now() + minutes * MINUTE_MS).toISOString() }),
  session: { id: '', hasAccessCredential: held, hasRefreshCredential: held },
})

function signedIn(answer: () => SessionAnswer, canLeave = true) {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const store = createStore({ cloud: sessionFor(10) })
  // Adopting writes to the store the account reads from, so a renewed expiry is what its next look
  // finds.
  const settings = { ...store, adoptSession: (cloud: PublicCloudSession) => store.set({ cloud }) }
  const refreshSession = vi.fn(async () => answer())
  const account = createAccount({
    bridge: {
      refreshSession,
      signOut: async () => answer(),
      onCloudSessionChanged: () => () => {},
    } as unknown as AccountNeeds['bridge'],
    settings: settings as unknown as Settings,
    leaveCanvas: async () => canLeave,
  })
  return { account, refreshSession }
}

it('renews the session once, shortly before it runs out', async () => {
  const { refreshSession } = signedIn(() => ({ ok: true, cloud: sessionFor(30) }))
  // Three of the ten minutes are left, more than the two at which a renewal becomes due.
  await vi.advanceTimersByTimeAsync(7 * MINUTE_MS)
  expect(refreshSession).not.toHaveBeenCalled()
  // One minute would be left by now, so a look has renewed the session; the answer brings thirty
  // more minutes, and later looks find nothing due.
  await vi.advanceTimersByTimeAsync(2 * MINUTE_MS)
  expect(refreshSession).toHaveBeenCalledOnce()
})

it.each([
  ['stays while the service is out of reach', { held: true, authExpired: false, canLeave: true }, 'signed-in'],
  ['ends when the service refuses it', { held: true, authExpired: true, canLeave: true }, 'signed-out'],
  ['keeps a canvas that could not be saved', { held: false, authExpired: true, canLeave: false }, 'expired'],
])('a session whose renewal fails %s', async (_name, { held, authExpired, canLeave }, phase) => {
  // A session without credentials ends through adopt even before authExpired is looked at; the
  // phase guard keeps the second attempt to end it from doing anything.
  const { account } = signedIn(() => ({ ok: false, code: 'FAILED', cloud: sessionFor(1, held), authExpired }), canLeave)
  await vi.advanceTimersByTimeAsync(9 * MINUTE_MS)
  expect(account.getSnapshot().phase).toBe(phase)
})

it('stays signed in, and says so, when the credentials could not be removed', async () => {
  const { account } = signedIn(() => ({
    ok: false,
    code: 'CLOUD_SESSION_STORAGE_FAILED',
    error: '登录状态未能安全保存。',
  }))
  await expect(account.signOut()).rejects.toThrow('登录状态未能安全保存。')
  expect(account.getSnapshot().phase).toBe('signed-in')
})

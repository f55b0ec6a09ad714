/*
 * Checks how long the discovery cache keeps an entry and which one it gives up when it is full.
 * The helper offers a new object on every call and compares it by identity with what comes back:
 * the same object means that the read ran, another that a kept entry answered.
 */
import { expect, it } from 'vitest'
import type { AssetDiscovery } from '../../runs/v2/actions/action-http.ts'
import { createDiscoveryCache } from './discovery-cache.ts'

function start() {
  const clock = { now: 0 }
  const cached = createDiscoveryCache(() => clock.now)
  /** Answers whether the service had to be asked. */
  async function asks(key: string, expiry: number | null = 60_000): Promise<boolean> {
    const expiresAt = expiry === null ? null : new Date(expiry).toISOString()
    const fresh = { discovery: { expiresAt } } as AssetDiscovery
    return (await cached(key, async () => fresh)) === fresh
  }
  return { clock, asks }
}

it('keeps a discovery no longer than it holds, and an unavailable one not at all', async () => {
  const { clock, asks } = start()
  await asks('short', 5000)
  await asks('unavailable', null)
  clock.now = 4999
  expect([await asks('short'), await asks('unavailable')]).toEqual([false, true])
  clock.now = 5000
  expect(await asks('short')).toBe(true)
})

it('drops the oldest discovery for the 65th picture', async () => {
  const { asks } = start()
  for (let picture = 1; picture <= 65; picture += 1) await asks(`picture-${picture}`)
  // The order of these two calls matters: asking for picture-1 first would store it again and push
  // out picture-2.
  expect([await asks('picture-2'), await asks('picture-1')]).toEqual([false, true])
})

/*
 * Checks the price estimate, the price catalogue and the observation cache without a network,
 * since the loads are local functions. The catalogue tests depend on the order in which loads
 * start and settle, and the cache test on a counter that shows which reads really loaded.
 */
import { describe, expect, test } from 'vitest'
import { capabilityOf, IMAGE_PROFILE } from '#shared/models/protocols/testing.ts'
import type { RunRequest } from '../../records/references/types.ts'
import { createReadonlyObservationCache } from './observation-cache.ts'
import { createGenerationPriceCatalog } from './price-catalog.ts'
import { estimatePrice, project } from '../../runs/prices/public-prices.ts'

const PROTOCOLS = { generationRunProtocol: 'generation-run-v2' } as const
const CONNECTION = { baseUrl: 'https://cloud.example', appId: 'app', accountId: 'user', accessToken: 'token' }

/**
 * The broken entry comes first and carries nothing but a protocol in its run block, so the tests
 * also show that one unusable model does not spoil the others.
 */
const catalogOf = (rates: object) => ({
  models: [
    { id: 'broken', capability: 'image', generationRun: { protocol: 'generation-run-v2' } },
    {
      id: 'painter',
      title: '画家',
      capability: 'image',
      routingMode: 'auto',
      runtime: { appId: 'app', modelId: 'painter', defaultSpecId: 'standard' },
      specs: [{ id: 'standard', label: '标准', ...rates }],
      generationRun: capabilityOf(IMAGE_PROFILE),
    },
  ],
})
const fixed = (salePoints: number) => ({ billingMode: 'fixed', salePoints })
const perSecond = (durationPoints: number, more = {}) => ({ billingMode: 'duration', durationPoints, ...more })
const BY_REFERENCE = perSecond(1, { referenceDurationPoints: 2, videoReferenceDurationPoints: 3 })

// Per-run and per-second costs come out rounded up to hundredths: 0.5 × 0.005 is 0.0025 and
// becomes 0.01. A minimum fee lifts 5 × 0.06 = 0.3 to 1. The character row keeps its third decimal
// and counts 1234 emoji as 1234, although each takes two UTF-16 units; the outer spaces do not
// count.
test.each<[object, { seconds?: number; input?: string; reference?: string }, string | undefined]>([
  [fixed(2.345), {}, '1次 × 2.35点/次 = 2.35点'],
  [fixed(4e-7), {}, '1次 × 0.01点/次 = 0.01点'],
  [fixed(100), {}, '1次 × 100点/次 = 100点'],
  [perSecond(0.333), { seconds: 3 }, '3秒 × 0.333点/秒 = 1点'],
  [perSecond(0.005), { seconds: 0.5 }, '0.5秒 × 0.005点/秒 = 0.01点'],
  [perSecond(0.06, { salePoints: 1 }), { seconds: 5 }, '5秒 × 0.06点/秒 = 1点（最低费用）'],
  [perSecond(0, { salePoints: 2 }), {}, '1次 × 2点/次 = 2点'],
  [BY_REFERENCE, { seconds: 5, reference: 'image' }, '5秒 × 2点/秒 = 10点'],
  [BY_REFERENCE, { seconds: 5, reference: 'video' }, '5秒 × 3点/秒 = 15点'],
  [
    { billingMode: 'character', characterPoints: 2 },
    { input: ` ${'😀'.repeat(1234)} ` },
    '1234字 ÷ 1000 × 2点/千字 = 2.468点',
  ],
  [perSecond(1), { seconds: 0 }, undefined],
  [perSecond(1), {}, undefined],
  [{ billingMode: 'token', salePoints: 1 }, {}, undefined],
])('%j is estimated exactly, or not at all', (rates, { seconds, input = '', reference }, calculation) => {
  const node = { input, generationSettings: { durationSeconds: seconds } }
  const request = { node, referenceAssets: reference ? [{ type: reference }] : [] } as unknown as RunRequest
  const entry = project(catalogOf(rates), PROTOCOLS)!.get('painter')!
  expect(estimatePrice(entry, IMAGE_PROFILE, request)?.calculation).toBe(calculation)
})

describe('the price catalogue', () => {
  const never = () => Promise.reject(new Error('not to be loaded'))
  const loadOf = (points: number) => async () => catalogOf(fixed(points))

  test('keeps the load that was started last, for a day and for one token', async () => {
    let time = 0
    const prices = createGenerationPriceCatalog(() => time)
    const last = Promise.resolve().then(() => prices.observe(CONNECTION, PROTOCOLS, loadOf(2)))
    // The outer call registers its load first; the one for 2 starts a microtask later and settles
    // before it. The answer with 1 therefore arrives last but belongs to an overtaken load, and 2
    // stays.
    await prices.observe(CONNECTION, PROTOCOLS, () => last.then(loadOf(1)))
    expect((await prices.read(CONNECTION, PROTOCOLS, never))?.models.get('painter')?.specs[0]?.salePoints).toBe(2)
    // The snapshot was taken at 0, and at exactly one day it no longer counts as fresh.
    time = 86_400_000
    await expect(prices.read(CONNECTION, PROTOCOLS, never)).rejects.toThrow('not to be loaded')
    const overtaken = prices.read(CONNECTION, PROTOCOLS, loadOf(3))
    // The empty token gives no key, so this read replaces the active epoch while the load for 3 is
    // still pending.
    expect(await prices.read({ ...CONNECTION, accessToken: '' }, PROTOCOLS, never)).toBeUndefined()
    await expect(overtaken).rejects.toThrow('GENERATION_PRICE_ACCOUNT_CHANGED')
  })

  test('is dropped when a quote contradicts a price that it showed as exact', async () => {
    const prices = createGenerationPriceCatalog()
    await prices.read(CONNECTION, PROTOCOLS, loadOf(3))
    const quoted = (userChargeLimitPoints: string) =>
      prices.reconcile(CONNECTION, 'painter', IMAGE_PROFILE, { quoteKind: 'exact', userChargeLimitPoints })
    expect([quoted('3'), quoted('3.5')]).toEqual([false, true])
    await expect(prices.read(CONNECTION, PROTOCOLS, never)).rejects.toThrow('not to be loaded')
  })
})

test('the observation cache shares a load, and keeps neither nothing, failures nor expired answers', async () => {
  let time = 0
  let loads = 0
  const cache = createReadonlyObservationCache<number | null>({ now: () => time, limit: 2 })
  const read = (key: string, expiry = Infinity) =>
    cache.read(
      key,
      async () => (loads += 1),
      () => expiry,
    )
  await cache.read('a', async () => null)
  await expect(cache.read('a', () => Promise.reject(new Error('down')))).rejects.toThrow('down')
  expect(await Promise.all([read('a'), read('a'), read('b', 10)])).toEqual([1, 1, 2])
  // With two rows allowed, c pushes out a, the first inserted, although it was just read; b is
  // still held and gives 2, and then a loads again as 4 and pushes out b.
  expect([await read('a'), await read('c'), await read('b'), await read('a')]).toEqual([1, 3, 2, 4])
  // The rows began at 0 and live 30,000 ms, so the limit itself already counts as over.
  time = 30_000
  expect(await read('a')).toBe(5)
  await expect(read('d', time)).rejects.toThrow('READONLY_OBSERVATION_EXPIRED')
})

/*
 * Tests how the service's raw image catalogue becomes a snapshot, and how long and how often a
 * running image task is watched. The catalogue cases vary one valid model and pass it through
 * read, which wraps it in a successful reply for a fixed owner.
 */
import { expect, it } from 'vitest'
import { createImageContract } from '#shared/models/protocols/image-run/contract.ts'
import { DELIVERY } from '#shared/models/run-terms.ts'
import { imageWatchPolicy } from '#main/assistant/loop/generation/images/watch-policy.ts'
import { pollDelay } from '#main/assistant/loop/generation/older-runs/watch-policy.ts'
import { cleanImageCatalogSnapshot, createImageCatalogSnapshot } from './catalog-snapshot.ts'

const { identity } = createImageContract('image-run-v1')
const limits = {
  imageCount: 1,
  maxPromptUtf8Bytes: 8192,
  maxCreateRequests: 1,
  maxPollRequests: 120,
  queueSeconds: 600,
  pollDeadlineSeconds: 900,
} as const
const imageRun = {
  protocol: 'image-run-v1',
  revision: 'r1',
  quoteRequired: true,
  identity,
  delivery: DELIVERY,
  limits,
  retention: { quoteSeconds: 300, resultSeconds: 86_400, statusSeconds: 604_800 },
} as const
/**
 * A valid spec at a fixed price; the refusal cases below change one field of it at a time.
 */
const spec = { id: '1k', billingMode: 'fixed', salePoints: 0.1, supportedAspectRatios: ['16:9'] }
const model = {
  id: 'painter',
  capability: 'image',
  routingMode: 'auto',
  imageRun,
  runtime: { defaultSpecId: '1k' },
  specs: [spec],
}
const owner = { accountDigest: 'a'.repeat(64), appId: 'app', observedAt: 1 }
const read = (models: readonly object[]) =>
  createImageCatalogSnapshot({ status: 200, body: { ok: true, models } }, owner)

it('keeps of the catalogue what can be run, with its highest price', () => {
  // Two entries are left out without an error: the video model, and the image model that has no
  // imageRun terms.
  const snapshot = read([model, { id: 'clip', capability: 'video' }, { id: 'plain', capability: 'image' }])
  expect(snapshot.models).toMatchObject([{ modelId: 'painter', specs: [{ specId: '1k', maxUserChargePoints: '0.1' }] }])
  expect(cleanImageCatalogSnapshot(snapshot)).toEqual(snapshot)
  // A snapshot altered after it was made, here in observedAt alone, is refused.
  expect(() => cleanImageCatalogSnapshot({ ...snapshot, observedAt: 2 })).toThrow('IMAGE_RUN_CATALOG')
})

// Unlike the entries skipped above, these faults reject the full list. The last row shows that a
// name may not recur even across capabilities.
it.each([
  ['a route that the user picks', [{ ...model, routingMode: 'user_select' }]],
  ['another way to pay', [{ ...model, specs: [{ ...spec, billingMode: 'usage' }] }]],
  ['a negative price', [{ ...model, specs: [{ ...spec, salePoints: -1 }] }]],
  ['a price finer than a micro-point', [{ ...model, specs: [{ ...spec, salePoints: 0.0000001 }] }]],
  ['a shape that is none', [{ ...model, specs: [{ ...spec, supportedAspectRatios: ['0:1'] }] }]],
  ['two models of one name', [model, { id: 'painter', capability: 'video' }]],
])('refuses the whole catalogue for %s', (_name, models) => {
  expect(() => read(models)).toThrow(/^IMAGE_RUN_/)
})

it('watches a task for an hour at most from its creation, ever more slowly', () => {
  const long = { ...imageRun, limits: { ...limits, queueSeconds: 3000, pollDeadlineSeconds: 3000 } }
  const createdAt = new Date(0).toISOString()
  // Queue and poll limits add up: 600 s and 900 s from creation give 1,500,000 ms, of which
  // 1,000,000 remain at 500,000.
  expect(imageWatchPolicy(imageRun, createdAt, 500_000)).toMatchObject({ deadline: 1_500_000, remainingMs: 1_000_000 })
  // Here the sum would be 6000 s, so the cap of 3600 s applies; the time is already past it, and
  // the remainder stops at 0 instead of going negative.
  expect(imageWatchPolicy(long, createdAt, 4_000_000)).toMatchObject({ deadline: 3_600_000, remainingMs: 0 })
  // The wait grows from 1000 ms and stays at 5000 ms, even at count 100.
  expect([0, 1, 8, 100].map(pollDelay)).toEqual([1000, 1500, 5000, 5000])
})

import { describe, expect, it, vi } from 'vitest'
import { createSafeDiagnosticsCaptureBroker } from './capture-broker.ts'

function setUp() {
  const authority = {
    authorityEpoch: 3,
    canvasId: '',
    grantId: 'grant-1',
    ledgerHighWatermark: 7,
    locatorKey: 'project:1',
    primaryDigest: 'a'.repeat(64),
    rootIdentity: '1:2',
    rootPath: '/films',
    storageKind: 'project',
    workflowFileName: 'a.kelpflow.json',
    workflowId: 'w1',
  }
  // Read anew on each call by the functions below, so changes take effect on a capture already
  // begun.
  const world = { time: 0, watermark: 7, isFree: true }
  const completeExport = vi.fn(async () => ({ ok: true, archiveName: 'a.zip' }) as object)
  const broker = createSafeDiagnosticsCaptureBroker<string>({
    completeExport,
    getSenderId: (page) => page,
    // Spreads `authority` at the time of the call, so a test may also alter its members after
    // `begin`.
    resolveAuthority: () => ({ ...authority, ledgerHighWatermark: world.watermark }),
    getLedgerHighWatermark: () => world.watermark,
    // When the lock is not free, `work` is not run at all.
    runWithAuthorityLock: async (_authority, work) =>
      world.isFree ? { acquired: true, value: await work() } : { acquired: false },
    now: () => world.time,
  })
  async function capture(change: object = {}) {
    // Token and boundary are issued by the broker, so the candidate can only be put together after
    // `begin`.
    const { captureToken, captureBoundary } = await broker.begin('page', { rootGrantId: 'grant-1' })
    const revision = { semanticRevisionBefore: 1, semanticRevision: 1, semanticRevisionAfter: 1 }
    const node = { nodeId: 'n', runStatus: 'success', inputChanged: false }
    const shown = { mountKey: 'm', scopeKey: 'project:w1', nodeCount: 1, edgeCount: 0, imageNodes: [node] }
    const candidate = { schemaVersion: 1, captureBoundary, ...revision, ...shown, ...change }
    // A refusal becomes its message, which lets tests compare codes as plain values. `more` is
    // spread last and may replace the candidate itself.
    const complete = (more: object = {}, page = 'page') =>
      broker.complete(page, { captureToken, candidate, ...more }).catch((failure: Error) => failure.message)
    return { complete, candidate, node }
  }
  return { authority, world, broker, capture, completeExport }
}

describe('a capture', () => {
  it('is exported once, however often it is completed', async () => {
    const { capture, completeExport } = setUp()
    const { complete, candidate, node } = await capture()
    // Both calls start before either has finished, so the second must share the first one's export
    // instead of starting another.
    const both = await Promise.all([complete(), complete()])
    expect(both).toEqual([both[0], { ok: true, archiveName: 'a.zip' }])
    expect(await complete()).toEqual(both[0])
    // The token was already used with other content, so this is a conflict and not a repeat.
    const other = { ...candidate, imageNodes: [{ ...node, inputChanged: true }] }
    expect(await complete({ candidate: other })).toBe('SAFE_DIAGNOSTICS_CAPTURE_REPLAY_CONFLICT')
    expect(await complete({}, 'other page')).toBe('SAFE_DIAGNOSTICS_CAPTURE_FORBIDDEN')
    expect(completeExport).toHaveBeenCalledTimes(1)
  })

  it('can be tried again after a failure', async () => {
    const { capture, completeExport, world } = setUp()
    const { complete } = await capture()
    world.isFree = false
    expect(await complete()).toBe('SAFE_DIAGNOSTICS_AUTHORITY_BUSY')
    world.isFree = true
    completeExport.mockResolvedValueOnce({ ok: false })
    expect(await complete()).toBe('SAFE_DIAGNOSTICS_EXPORT_FAILED')
    completeExport.mockRejectedValueOnce(new Error('full disk'))
    expect(await complete()).toBe('SAFE_DIAGNOSTICS_AUTHORITY_BUSY')
    // The earlier tries lacked this option, so a failed try does not bind later ones to its exact
    // request.
    expect(await complete({ includeServiceCorrelations: true })).toMatchObject({ ok: true })
  })

  it('must still be of its moment', async () => {
    const { capture, world, authority } = setUp()
    const first = await capture()
    // The capture began at watermark 7; a single further ledger entry makes it stale.
    world.watermark = 8
    expect(await first.complete()).toBe('SAFE_DIAGNOSTICS_AUTHORITY_STALE')
    const second = await capture()
    // At exactly 60,000 ms the capture still counts as live, so the changed digest is what is
    // reported. One millisecond later expiry takes precedence over it.
    world.time = 60_000
    authority.primaryDigest = 'b'.repeat(64)
    expect(await second.complete()).toBe('SAFE_DIAGNOSTICS_AUTHORITY_STALE')
    world.time = 60_001
    expect(await second.complete()).toBe('SAFE_DIAGNOSTICS_CAPTURE_EXPIRED')
    expect(await second.complete()).toBe('SAFE_DIAGNOSTICS_CAPTURE_EXPIRED')
    world.time = NaN
    await expect(capture()).rejects.toThrow('SAFE_DIAGNOSTICS_CAPTURE_CLOCK_INVALID')
    // The clock is still `NaN` here, so the authority must be judged before the clock. The slashes
    // do not fit the identity pattern.
    authority.locatorKey = 'project:/home/me'
    await expect(capture()).rejects.toThrow('SAFE_DIAGNOSTICS_AUTHORITY_STALE')
  })

  const node = { nodeId: 'n', runStatus: 'success', inputChanged: false }
  // Each row changes the candidate, the request, or neither part of the other. Two nodes fail
  // because `nodeCount` stays 1, and the node with a title fails because unknown members are
  // refused. `includeServiceCorrelations` may be true or left out, but not false.
  it.each([
    ['CAPTURE_INCONSISTENT', { semanticRevisionAfter: 2 }, {}],
    ['CAPTURE_INCONSISTENT', { captureBoundary: 'boundary_other' }, {}],
    ['CAPTURE_CANDIDATE_INVALID', { imageNodes: [node, node] }, {}],
    ['CAPTURE_CANDIDATE_INVALID', { imageNodes: [{ ...node, runStatus: 'queued' }] }, {}],
    ['CAPTURE_CANDIDATE_INVALID', { imageNodes: [{ ...node, title: '海' }] }, {}],
    ['CAPTURE_REQUEST_INVALID', {}, { includeServiceCorrelations: false }],
    ['FEEDBACK_INVALID', {}, { feedback: {} }],
  ])('is refused as %s', async (code, change, more) => {
    const { complete } = await setUp().capture(change)
    expect(await complete(more)).toBe(`SAFE_DIAGNOSTICS_${code}`)
  })
})

/*
 * Runs the storage facade against real folders on disk, with a page that has opened canvas "a".
 * The tests follow a grant through preparation, waiting for the gate, saving, switching canvas and
 * renaming the root. Several depend on strict order: a request is started without being awaited,
 * the world is changed, and only then is the answer read.
 */
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { CANVAS_GRANT_LOST } from '#shared/bridge/assistant-runtime.ts'
import {
  heldCanonicalOperations,
  LONG_GATE_WAIT_MS,
  tryAcquireCanonicalObjects,
} from '#main/platform/files/file-gate.ts'
import { putFile, testCanvas } from '../../projects/testing.ts'
import { startStorage } from '../testing.ts'

async function opened() {
  const app = startStorage()
  const rootGrantId = await app.open('a')
  // The callback's "ran" can only come back when the execution was let through; a refusal arrives
  // as a value with a code, not as an exception.
  const run = (request: object = {}) =>
    app.storage.withGrantedExecutionRoot(app.page.event(), { rootGrantId, ...request }, () => 'ran')
  return { ...app, rootGrantId, run, event: app.page.event() }
}

describe('an execution', () => {
  it('is prepared under the gate, runs without it, and reads its references once', async () => {
    const { storage, event, rootGrantId, root } = await opened()
    putFile(join(root, 'own.png'), 'own')
    const request = { rootGrantId, referenceAssets: [{ path: 'own.png' }] }
    await storage.withPreparedExecutionRoot(
      event,
      request,
      (_owned, context) => [storage.assertGenerationPreparationContext(context), heldCanonicalOperations().length],
      async (owned, context, [, gatesWhilePreparing]) => {
        // One gate was held during preparation and none is held now, so a long execution does not
        // block other file work on the root.
        expect([gatesWhilePreparing, heldCanonicalOperations().length]).toEqual([1, 0])
        // The context counts as a preparation context only while the preparing callback runs.
        expect(() => storage.assertGenerationPreparationContext(context)).toThrow()
        const stage = (sent: typeof owned) => storage.withGrantedExecutionRoot(event, sent, (again) => again)
        expect(await stage(owned)).toBe(owned)
        // A copy with equal fields is refused: the prepared request is recognised by the object
        // itself, not by its content.
        expect(await stage({ ...owned })).toMatchObject({ code: 'STORAGE_REFERENCE_INVALID' })
        // Now it is the right object, but its bytes were changed in place, and that is refused as
        // well.
        owned.referenceAssets[0]!.__mainOwnedBytes!.fill(0)
        expect(await stage(owned)).toMatchObject({ code: 'STORAGE_REFERENCE_INVALID' })
      },
    )
    // A refusal would return without calling the second callback, and the test would pass with
    // nothing checked. The count rules that out.
    expect.assertions(5)
  })

  it('gives up on a root that stays busy, with a fixed sentence and nothing sent', async () => {
    const { root, run } = await opened()
    onTestFinished(tryAcquireCanonicalObjects([root])!.release)
    // The fake clock must be in place before `run` starts its wait, or advancing it would not end
    // that wait.
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const executionIdentity = { executionRequestId: 'request', generationAttemptId: 'attempt' }
    const answer = run({ executionIdentity })
    await vi.advanceTimersByTimeAsync(LONG_GATE_WAIT_MS)
    expect(await answer).toEqual({
      ok: false,
      code: 'STORAGE_ROOT_BUSY',
      errorCode: 'CLIENT_GENERATION_NODE_BUSY',
      error: '画布正在保存，请稍后再生成。',
      upstreamCalled: false,
      executionIdentity,
    })
  })

  it('does not start for a page that changed canvas while it waited', async () => {
    const { root, run, open } = await opened()
    const lease = tryAcquireCanonicalObjects([root])!
    // Not awaited: the request has to be waiting at the gate with its grant for "a" when the page
    // moves to "b".
    const answer = run()
    await open('b')
    lease.release()
    expect(await answer).toMatchObject({ code: 'STORAGE_AUTHORITY_INVALID' })
  })
})

it('a lease follows its canvas through saves and switches, but not to another canvas in its place', async () => {
  const { storage, event, rootGrantId, root, canvasPath, open } = await opened()
  const leaseFor = (canvasId: string) =>
    storage.withGrantedExecutionRoot(event, { rootGrantId }, (_request, storageContext) =>
      storage.resolveGenerationLeaseContext({
        binding: { nodeId: 'n', nodeType: 'image', inputSignature: 's', workflowScopeKey: `${root}::${canvasId}` },
        executionIdentity: { generationAttemptId: 'attempt' },
        sender: event.sender,
        storageContext,
      }),
    )
  // The scope key names canvas "b" while the page has "a" open, so no lease is given.
  await expect(leaseFor('b')).rejects.toThrow('生成租约工作流身份不匹配。')
  const lease = await leaseFor('a')
  // A refusal is a value here too. Throwing its sentence shows the cause and narrows the type for
  // the lines below.
  if ('ok' in lease) throw new Error(lease.error)

  // Same canvas id with new content, as after a save: the lease can be refreshed.
  putFile(canvasPath('a'), testCanvas('a', { result: 1 }))
  expect(storage.refreshGenerationRootAfterSave(lease)).toBe(true)
  expect(storage.authority.resolve(event.sender, rootGrantId).identityRevision).toBe(1)
  await open('b')
  // With "b" open the lease for "a" still holds, but it is detached and a refresh does nothing.
  const detached = { current: true, state: 'detached', rootIdentity: lease.storageIdentity, canvasIdentity: '' }
  expect(storage.inspectGenerationLeaseAuthority(lease)).toMatchObject(detached)
  expect(storage.refreshGenerationRootAfterSave(lease)).toBe(false)
  // The file keeps its name but now holds a canvas with another id, which ends the lease.
  putFile(canvasPath('a'), testCanvas('a', {}, { id: 'another' }))
  expect(storage.inspectGenerationLeaseAuthority(lease).current).toBe(false)
})

it("the assistant reaches its page's canvas, the records of its siblings, and nothing else", async () => {
  const { storage, event, rootGrantId, root: rootPath } = await opened()
  const own = storage.currentCanvasScope(event)!
  const sibling = storage.inspectCanvasScope({ storageKind: 'project', rootPath, workflowFileName: 'b.kelpflow.json' })
  expect(own).toMatchObject({ canvasId: 'a', projectId: expect.stringMatching(/^project:[0-9a-f]{64}$/) })
  expect(storage.resolveAssistantGenerationExecutionContextV2(event, { ...own, threadId: 't' })).toEqual({
    rootGrantId,
  })
  expect(storage.resolveAssistantOwnedContext(event, sibling)).toMatchObject({ canvasId: 'b', authorityEpoch: 1 })
  // The same sibling that was accepted above is refused here, since this call is limited to the
  // canvas that is open.
  expect(() => storage.resolveCurrentAssistantOwnedContext(event, sibling)).toThrow('助手现场读取仅限当前活动画布。')
  const foreign = { ...own, projectId: 'another' }
  expect(() => storage.resolveAssistantOwnedContext(event, foreign)).toThrow('助手请求与当前画布身份不匹配。')

  // The grant was given for the folder at its old path, so after the rename the scope is gone and
  // the error carries the code for a lost grant.
  renameSync(rootPath, `${rootPath}-renamed`)
  expect(storage.currentCanvasScope(event)).toBeUndefined()
  expect(() => storage.resolveAssistantOwnedContext(event, own)).toThrow(
    expect.objectContaining({ code: CANVAS_GRANT_LOST }),
  )
})

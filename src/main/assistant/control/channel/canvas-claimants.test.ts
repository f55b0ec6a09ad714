/*
 * Runs the claimant registry against a page of the fake host and a release spy. It covers loss of
 * a page with registered claims, loss between begin and commit, and a sender without a valid id.
 */
import { expect, it, vi } from 'vitest'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import { RUN } from '../../records/runs/testing.ts'
import { createProviderCanvasClaimantRegistryV1 } from './canvas-claimants.ts'

const OTHER = { ...RUN, runId: 'run-2' }

function start() {
  const { page } = createFakeHost().openWindow()
  const release = vi.fn(async (_release: object) => ({ status: 'released', count: 1 }))
  const onReleased = vi.fn()
  const registry = createProviderCanvasClaimantRegistryV1({
    owner: { releaseProviderCanvasToolClaim: release },
    fail: (_reason, text) => {
      throw new Error(text)
    },
    onReleased,
  })
  const id = registry.claimantIdForEvent({ sender: page })
  return { page, release, onReleased, registry, id }
}

it('frees all claims of a page that has gone, and none of one that moved within its document', async () => {
  const { page, release, onReleased, registry, id } = start()
  const frame = page.mainFrame()
  expect(registry.register(page, frame, id, 'a', RUN)).toBe(true)
  // This frame is not the page's main frame, so the claim is refused and 'b' can be registered
  // below with another scope.
  expect(registry.register(page, { url: () => '', isDetached: () => false }, id, 'b', RUN)).toBe(false)
  expect(registry.register(page, frame, id, 'b', OTHER)).toBe(true)
  page.navigate(page.mainFrame()!.url(), { isSameDocument: true })
  expect(release).not.toHaveBeenCalled()
  page.reload()
  // The scopes are reported only after the owner's promise resolves, hence the wait.
  await vi.waitFor(() => expect(onReleased).toHaveBeenCalledWith([RUN, OTHER]))
  expect(release.mock.calls).toEqual([[{ claimantId: id, reason: 'renderer-destroyed' }]])
  // The reload already removed the watch, so the crash must not release a second time.
  page.crash()
  expect(release).toHaveBeenCalledTimes(1)
})

it('frees a claim whose page went away before it was registered', async () => {
  const { page, release, registry, id } = start()
  const kept = registry.begin(page, page.mainFrame(), id)
  expect(await kept.commit('a', RUN)).toBe(true)
  const lost = registry.begin(page, page.mainFrame(), id)
  // Drops the registration of 'a' with its watch, so that only the watch of the open begin can
  // notice the reload. The release then names 'b' alone.
  registry.forget(id)
  page.reload()
  expect(await lost.commit('b', OTHER)).toBe(false)
  expect(release.mock.calls).toEqual([[{ claimantId: id, reason: 'renderer-destroyed', scope: OTHER, actionRef: 'b' }]])
})

it('knows no page without a number', () => {
  const { registry } = start()
  expect(() => registry.claimantIdForEvent({ sender: { id: 0 } })).toThrow('provider Canvas sender is invalid')
})

/*
 * Checks how claims on canvas tools are held for a page and given back, with a fake owner and a
 * test page instead of a cloud run. The tests follow a claim through the ways it can end: the page
 * loads anew, the call is reported, or the page asks for its release. The last test also goes
 * through the whole runtime, started without such an owner.
 */
import { expect, it, vi } from 'vitest'
import type { ProviderCanvasCommands } from '#shared/bridge/assistant-runtime.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN } from '../../records/runs/testing.ts'
import type { ProviderCanvasOwner } from '../actions/provider-canvas.ts'
import { startMainRuntime } from '../testing.ts'
import { createProviderCanvasCommands } from './provider-canvas-commands.ts'

const ACTION = { scope: RUN, actionRef: 'a', executionKey: 'key', intentDigest: 'a'.repeat(64) }

/**
 * Builds one page with its commands. The fake owner reads answers.claim at each call, so a test
 * can change the next status by assignment, and release records what the owner is asked to free.
 */
function start() {
  const { page } = createTestBridge()
  const [answers, release, invalidate] = [{ claim: 'dispatch' }, vi.fn(), vi.fn()]
  const owner = {
    claimProviderCanvasTool: vi.fn(async () => ({ status: answers.claim, reference: {}, execution: {} })),
    reportProviderCanvasTool: async () => ({ status: 'reported', reference: {} }),
    releaseProviderCanvasToolClaim: async (given: object) => (release(given), { status: 'released', count: 1 }),
  } as unknown as ProviderCanvasOwner
  const commands = createProviderCanvasCommands(owner, { invalidate })
  // The claimant id is worked out anew from the page for each command, as the channel does it.
  const run = (type: keyof ProviderCanvasCommands, fields: object = ACTION) =>
    commands.execute(page.event(), { type, ...fields } as never, commands.claimantIdOf(page.event()))
  return { answers, invalidate, owner, page, release, run }
}

it('frees the claim of a page that is gone, and says so to the next', async () => {
  const { invalidate, owner, page, release, run } = start()
  expect(await run('claim-provider-canvas-tool')).toMatchObject({ status: 'dispatch' })
  const claimantId = 'renderer:1:0:0'
  // The owner gets the action without the command type, and with the claimant id added.
  expect(owner.claimProviderCanvasTool).toHaveBeenCalledWith({ ...ACTION, claimantId })
  page.reload()
  // The release is asynchronous and the notice follows it, hence the wait. The notice names the
  // run, so whoever shows it next can take up the tool.
  await vi.waitFor(() => expect(invalidate).toHaveBeenCalledWith(expect.objectContaining({ runId: RUN.runId })))
  // One release for the claimant as a whole, with no single action named.
  expect(release.mock.calls).toEqual([[{ claimantId, reason: 'renderer-destroyed' }]])
})

it('holds nothing for a call that was reported, before the claim or by this page', async () => {
  const { answers, page, release, run } = start()
  await run('claim-provider-canvas-tool')
  await run('report-provider-canvas-tool', { ...ACTION, report: {} })
  // From here the owner says that the call was reported already, which leaves the page nothing to
  // do. The first claim was dropped by the report, this one is never held, and so the reload finds
  // nothing to free.
  answers.claim = 'reported'
  await run('claim-provider-canvas-tool')
  page.reload()
  expect(release).not.toHaveBeenCalled()
})

it('frees one claim on request, and answers a page by the status alone where no such runs exist', async () => {
  const { release, run } = start()
  await run('claim-provider-canvas-tool')
  const exact = { scope: RUN, actionRef: 'a' }
  expect(await run('release-provider-canvas-tool-claim', exact)).toEqual({ status: 'released', count: 1 })
  // Here the release names the scope and the action, unlike the one after a reload, so other
  // claims of the page would stay.
  expect(release.mock.calls).toMatchObject([[exact]])
  const { ask } = startMainRuntime(temporaryFolder())
  const command = { type: 'claim-provider-canvas-tool', ...ACTION } as const
  // The runtime has no owner for these tools, and the page gets a failure answer instead of a
  // rejected call.
  expect(await ask(command)).toMatchObject({ ok: false, status: 'unavailable' })
})

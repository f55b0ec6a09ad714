import { expect, it, vi } from 'vitest'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { codedError } from '#shared/kit/errors.ts'
import { RUN } from '../../records/runs/testing.ts'
import { type CanvasToolChannelNeeds, registerAssistantProviderCanvasIpcV2 } from './canvas-tool-channel.ts'

/**
 * As long as a SHA-256 digest in hex, which lets the commands pass for well formed.
 */
const HEX = 'a'.repeat(64)
const REFERENCE = { scope: RUN, actionRef: 'action', executionKey: 'key', intentDigest: HEX, actionGrantDigest: HEX }
const COMMAND = {
  schema: 'assistant-provider-canvas-tool-command-v2',
  type: 'claim-provider-canvas-tool-v2',
  ...REFERENCE,
}
const ENVELOPE = { protocol: 'assistant-provider-canvas-tool-report-v2', actionGrantDigest: HEX, claimId: 'claim' }
const REPORT = {
  ...COMMAND,
  type: 'report-provider-canvas-tool-v2',
  report: { ...ENVELOPE, report: { protocol: 'p' } },
}

/**
 * Overrides are spread last, so a test can switch the channel off or add a reader. bindingRevision
 * is what the runtime answers to bind.
 */
function start(needs: Partial<CanvasToolChannelNeeds> = {}, bindingRevision = 1) {
  const { page } = createFakeHost().openWindow()
  let handle: ((event: PageEvent, value: unknown) => unknown) | undefined
  const claim = vi.fn(async () => ({ status: 'blocked', reference: REFERENCE }) as never)
  // Claim and recover share one mock here, so a test cannot tell from its calls which of them was
  // used.
  const owner = { claim, recover: claim, report: vi.fn() }
  const channel = registerAssistantProviderCanvasIpcV2({
    registrar: {
      handle: (_channel, handler) => {
        handle = handler as typeof handle
        return () => (handle = undefined)
      },
    },
    runtime: { bind: async () => ({ bindingRevision }) as never, hasSenderBinding: () => true },
    owner,
    enabled: true,
    ...needs,
  })
  // Sends from the main frame unless a test names another one.
  const ask = (value: unknown = COMMAND, frame = page.mainFrame()!) => handle!({ sender: page, frame }, value)
  return { ask, channel, owner, page }
}

const failure = (status: string) => ({ ok: false, status, reasonClass: `canvas-v2-${status}` })

it('passes a page to the owner, and tells it in one word why not', async () => {
  const { ask, channel, owner } = start()
  expect(await ask()).toEqual({ ok: true, result: { status: 'blocked', reference: REFERENCE } })
  // One unknown key makes the whole command invalid.
  expect(await ask({ ...COMMAND, extra: 1 })).toEqual(failure('invalid'))
  // This frame is attached but is not the page's main frame, and that is enough to be refused.
  expect(await ask(COMMAND, { url: () => '', isDetached: () => false })).toEqual(failure('scope-mismatch'))
  // Error codes are sorted by a word inside them. The last one contains none of the known words
  // and falls back to invalid.
  for (const [code, status] of [
    ['X_RECOVERY_REQUIRED', 'recovery-required'],
    ['STORE_SCOPE_MISMATCH', 'scope-mismatch'],
    ['STORE_IDENTITY_CONFLICT', 'conflict'],
    ['DISPATCH_UNAVAILABLE', 'unavailable'],
    ['STORE_TRANSITION_INVALID', 'invalid'],
  ] as const) {
    owner.claim.mockRejectedValueOnce(codedError(code))
    expect(await ask()).toEqual(failure(status))
  }
  channel.dispose()
  // A revision of 0 does not count as a binding, although the runtime says that the sender is
  // bound.
  expect(await start({}, 0).ask()).toEqual(failure('scope-mismatch'))
  const off = start({ enabled: false })
  expect(await off.ask()).toEqual(failure('unavailable'))
  // The form is judged before the switch: a malformed command is invalid even when the channel is
  // off.
  expect(await off.ask({})).toEqual(failure('invalid'))
})

it('gives a claim to no document but the one that asked', async () => {
  const { ask, owner, page } = start()
  owner.claim.mockImplementationOnce(async () => {
    // A navigation inside the same document keeps the page that asked, so the answer still goes
    // out.
    page.navigate(page.mainFrame()!.url(), { isSameDocument: true })
    return { status: 'blocked', reference: REFERENCE } as never
  })
  expect(await ask()).toMatchObject({ ok: true })
  owner.claim.mockImplementationOnce(async () => {
    // A reload during the claim puts another document in its place. The owner has answered, but
    // the result is withheld.
    page.reload()
    return { status: 'blocked', reference: REFERENCE } as never
  })
  expect(await ask()).toEqual(failure('scope-mismatch'))
})

it('reads the saved file for a report itself, and only while the page shows the canvas', async () => {
  const saved = { receipt: 'r' }
  const readPersistedCanvasMutation = vi.fn(() => saved)
  const { ask, owner, page } = start({ readPersistedCanvasMutation })
  const plan = { primitiveIntent: { nodeIdentity: 'node' } }
  const read: unknown[] = []
  // The mock takes the place of the owner and calls the reader twice, once before and once after
  // the page reloads.
  owner.report.mockImplementation(async (reference: never, _report: never, readers: never) => {
    const { readPersistedTableResult } = readers as { readPersistedTableResult: (...given: unknown[]) => unknown }
    const report = { receiptId: 'receipt', canvasTransactionId: 'transaction', status: 'verified' }
    read.push(await readPersistedTableResult(reference, plan, report))
    page.reload()
    read.push(await readPersistedTableResult(reference, plan, report))
    // The page is already gone here, yet the answer is recovery-required: a thrown error is
    // translated by its code and does not reach the last check of the page.
    throw codedError('SAVED_V2_RECOVERY_REQUIRED')
  })
  expect(await ask(REPORT)).toEqual(failure('recovery-required'))
  expect(read).toEqual([saved, null])
  const request = { ...REFERENCE, nodeIdentity: 'node', receiptId: 'receipt', canvasTransactionId: 'transaction' }
  // A single call proves that the second read stopped before the file was touched. The node comes
  // from the plan, and status is not passed on from the report.
  expect(readPersistedCanvasMutation.mock.calls).toEqual([[expect.anything(), request, plan]])
})

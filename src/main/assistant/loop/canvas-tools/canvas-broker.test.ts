/*
 * Runs the real broker, with its actors, leases, exchange and claims, against test pages on a test
 * bridge. Its helper stubs the tool source, the sender bindings and the file readback, and hands
 * the tests the sets that steer them, so a test can withdraw a permission or a binding while a
 * command is in flight. A typical test opens a page, sends a command, lets the queued steps run
 * with a short pause, and then answers or claims as the page would. The last two tests cover how
 * handoffs wait for canvas leases.
 */
import { describe, expect, it, test } from 'vitest'
import { createTestBridge, type TestPage } from '#main/application/shell/testing/test-bridge.ts'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { pause } from '#shared/kit/waiting.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { HarnessToolSource } from '../kernel/tool-source.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { registerHarnessCanvasBroker } from './canvas-broker.ts'

const CANVAS = canvasScopeOf(SCOPE)
const SOURCE = {
  scope: SCOPE,
  localTurnId: 'turn-1',
  toolCallId: 'call-1',
  registryRevision: 'main-canvas-tools-v60',
  sourceDigest: 'a'.repeat(64),
} as ToolSource
const SAVE = { executionKey: 'key', receiptId: 'receipt', canvasTransactionId: 'transaction' }

/** A broker for one call, whose source holds in the named ways. */
function createBroker() {
  const { registrar, openPage } = createTestBridge()
  const bound = new Set<number>()
  // Leaving out 'read' means that a call is not admitted in the prepare mode, while execute and
  // recover pass. A test that deletes a name takes that mode away.
  const permitted = new Set<string>(['readStarted', 'readForRecovery'])
  // The set is consulted at each call, not when the source is built, so a change in the middle of
  // a test counts at once.
  const read = (name: string) => async () => {
    if (!permitted.has(name)) throw codedError('HARNESS_TOOL_SOURCE_CALL_UNAVAILABLE')
    return SOURCE
  }
  const names = ['read', 'readStarted', 'readForRecovery', 'readOutcome'] as const
  const toolSource = Object.fromEntries(names.map((name) => [name, read(name)])) as unknown as HarnessToolSource
  const broker = registerHarnessCanvasBroker({
    registrar,
    holdsCanvas: () => true,
    // Emptying this set makes the attached pages lose their right to the canvas without closing
    // them.
    hasSenderBinding: ({ id }: { id: number }) => bound.has(id),
    captureReadback: () => ({ settled: async () => {}, read: () => ({ draft: {} }) }),
    toolSourceOf: () => toolSource,
  } as never)
  // The sender is bound before it is attached, and the page shows the canvas at binding revision
  // 1. Without a kind it counts as a visible page.
  function open(kind?: 'background'): TestPage {
    const page = openPage()
    bound.add(page.event().sender.id)
    broker.actors.attach(page.event(), CANVAS, 1, kind)
    return page
  }
  const sentTo = (page: TestPage) => page.received(ASSISTANT_CHANNELS.onAssistantMainCanvasRequest)
  // Replies to the newest command by default; the index picks an earlier one. The request id has
  // to come from what the page received, because the exchange makes it up at random.
  const answer = (page: TestPage, payload: unknown = {}, index = -1) => {
    const { requestId } = sentTo(page).at(index)!
    const response = { schema: 'assistant-main-canvas-response-v1', requestId, ok: true, payload }
    return page.request(ASSISTANT_CHANNELS.answerAssistantMainCanvasRequest, response)
  }
  // The facts are spread last, so a test can falsify the digest or ask for verifyOnly while the
  // rest stays right.
  const claim = (page: TestPage, facts = {}) => {
    const { requestId, sourceDigest } = sentTo(page).at(-1)!
    return page.request(ASSISTANT_CHANNELS.claimAssistantMainCanvasRequest, { requestId, sourceDigest, ...facts })
  }
  return { broker, open, bound, permitted, sentTo, answer, claim }
}

const [ALLOWED, REFUSED] = [{ ok: true }, { ok: false }]

describe('a command', () => {
  it('reaches the page of its canvas, and only that page answers it', async () => {
    const { broker, open, sentTo, answer } = createBroker()
    const [page, other] = [open(), open()]
    // With both pages left open the canvas would have two visible pages, and the command could go
    // to neither.
    other.destroy()
    const saved = broker.request(SOURCE, 'save', SAVE)
    // The lease, the actor and the source check are awaited before anything is sent, so the page
    // has received nothing until this pause.
    await pause(0)
    expect(sentTo(page)).toMatchObject([{ operation: 'save', scope: SCOPE, payload: SAVE }])
    // Takes over the real request id, so the refusal below comes from the wrong sender and not
    // from an unknown id.
    const response = { ...sentTo(page)[0], schema: 'assistant-main-canvas-response-v1', ok: true, payload: 1 }
    expect(await open('background').request(ASSISTANT_CHANNELS.answerAssistantMainCanvasRequest, response)).toEqual(
      REFUSED,
    )
    expect(await answer(page, { status: 'saved' })).toEqual(ALLOWED)
    expect(await saved).toEqual({ status: 'saved' })
    // The first answer ended the command and removed it from the exchange, so the same id is now
    // unknown.
    expect(await answer(page)).toEqual(REFUSED)
  })

  it.each<[string, (page: TestPage) => void]>([
    ['reloads', (page) => page.reload()],
    ['goes away', (page) => page.destroy()],
  ])('fails when its page %s', async (_, leave) => {
    const { broker, open } = createBroker()
    const page = open()
    // The handler is attached before the page leaves, so the rejection is caught whenever it
    // comes.
    const saved = broker.request(SOURCE, 'save', SAVE).catch(errorCode)
    await pause(0)
    leave(page)
    expect(await saved).toBe('HARNESS_CANVAS_BROKER_UNAVAILABLE')
  })

  test('is not sent for a call that may no longer act', async () => {
    const { broker, open, sentTo, permitted } = createBroker()
    const page = open()
    // A mutate is admitted in the execute mode alone, which reads through readStarted. For a save,
    // readForRecovery would still have let it through.
    permitted.delete('readStarted')
    const changed = broker.request(SOURCE, 'mutate', {} as never)
    await expect(changed).rejects.toThrow('HARNESS_TOOL_SOURCE_CALL_UNAVAILABLE')
    expect(sentTo(page)).toEqual([])
  })

  test('has nobody to go to while two pages show its canvas, or none does', async () => {
    const { broker, open } = createBroker()
    const send = () => broker.request(SOURCE, 'save', SAVE).catch(errorCode)
    expect(await send()).toBe('HARNESS_CANVAS_BROKER_CANVAS_NOT_VISIBLE')
    open()
    open()
    expect(await send()).toBe('HARNESS_CANVAS_BROKER_CANVAS_NOT_VISIBLE')
  })
})

describe('a hidden window', () => {
  it('is opened for a canvas that no page shows, where the run allows it', async () => {
    const { broker, open, sentTo, answer } = createBroker()
    const opened: TestPage[] = []
    broker.actors.bindBackgroundAcquirer(async () => {
      opened.push(open('background'))
      return null
    })
    // The same call under an older registry revision: the acquirer is bound, yet the request fails
    // as if there were none.
    const old = { ...SOURCE, registryRevision: 'main-canvas-tools-v2' }
    expect(await broker.request(old, 'save', SAVE).catch(errorCode)).toBe('HARNESS_CANVAS_BROKER_CANVAS_NOT_VISIBLE')
    const saved = broker.request(SOURCE, 'save', SAVE)
    // The window opens some steps after the request, so the test polls until there is a page and
    // it has one command.
    await expect.poll(() => opened[0] && sentTo(opened[0]).length).toBe(1)
    await answer(opened[0]!)
    await saved
  })

  it('is not opened while the shown page is about to be ready', async () => {
    const { broker, open, sentTo, answer } = createBroker()
    // This reply stands for a visible page on its way: the request keeps waiting and goes to the
    // page that is attached 10 ms later.
    broker.actors.bindBackgroundAcquirer(async () => ({ kind: 'visible' }))
    const saved = broker.request(SOURCE, 'save', SAVE)
    await pause(10)
    const page = open()
    await expect.poll(() => sentTo(page).length).toBe(1)
    await answer(page)
    await saved
  })
})

describe('a page may write', () => {
  async function mutating() {
    const created = createBroker()
    const page = created.open()
    const stop = new AbortController()
    const changed = created.broker.request(SOURCE, 'mutate', {} as never, stop.signal)
    // Some tests give up or never answer, and without this handler the rejection of their command
    // would go unhandled.
    changed.catch(() => {})
    await pause(0)
    return { ...created, page, stop, changed, claim: (facts?: object) => created.claim(page, facts) }
  }

  it('once, while its command is wanted', async () => {
    const { claim, page, answer, changed } = await mutating()
    // Confirming comes after claiming: a verifyOnly request needs a command that is already
    // claimed, and a plain one needs a command that is not. That is why the plain claim succeeds
    // once and verifyOnly succeeds after it.
    expect(await claim({ verifyOnly: true })).toEqual(REFUSED)
    expect(await claim({ sourceDigest: 'b'.repeat(64) })).toEqual(REFUSED)
    expect(await claim()).toEqual(ALLOWED)
    expect(await claim()).toEqual(REFUSED)
    expect(await claim({ verifyOnly: true })).toEqual(ALLOWED)
    await answer(page)
    await changed
    // The answer has taken the command off the list, so there is nothing left to confirm.
    expect(await claim({ verifyOnly: true })).toEqual(REFUSED)
  })

  it('no more when the caller has given up, the call has ended or the page shows something else', async () => {
    const givenUp = await mutating()
    givenUp.stop.abort()
    expect(await givenUp.claim()).toEqual(REFUSED)
    const ended = await mutating()
    ended.permitted.clear()
    expect(await ended.claim()).toEqual(REFUSED)
    const left = await mutating()
    const claimed = left.claim()
    // The binding goes after the claim was sent and before its result is awaited, which is why the
    // claim looks at the actor again once the source is verified.
    left.bound.clear()
    expect(await claimed).toEqual(REFUSED)
  })
})

test('a handoff waits for the command in flight, also when nobody waits for its answer', async () => {
  const { broker, open, answer } = createBroker()
  const page = open()
  const stop = new AbortController()
  const saved = broker.request(SOURCE, 'save', SAVE, stop.signal).catch(errorCode)
  await pause(0)
  // Giving up frees the caller at once, but the page still has the command, so the canvas lease
  // stays taken.
  stop.abort()
  expect(await saved).toBe('HARNESS_CANVAS_BROKER_UNAVAILABLE')
  let isOver = false
  const handoff = broker.withHandoff([CANVAS], async () => (isOver = true))
  const retired = broker.actors.retire(page.event().sender.id).drain()
  // Gives the handoff time to start too early, which the next line would then notice.
  await pause(10)
  expect(isOver).toBe(false)
  await answer(page)
  await Promise.all([handoff, retired])
  expect(isOver).toBe(true)
})

test('work on behalf of a page may ask it for more, and leaves the canvas before it goes to the network', async () => {
  const { broker, open, answer } = createBroker()
  const page = open()
  const order: string[] = []
  let handoff: Promise<unknown> | undefined
  await broker.withActor(
    SOURCE,
    'execute',
    async ({ assertCurrent, releaseCanvas }) => {
      // Queued while the call holds its write lease. The save below is a write as well, and gets
      // past the waiting handoff because it asks for its lease within that of the call.
      handoff = broker.withHandoff([CANVAS], async () => order.push('handoff'))
      const reserved = broker.request(SOURCE, 'save', SAVE)
      await pause(10)
      await answer(page)
      await reserved
      await assertCurrent()
      order.push('reserved')
      releaseCanvas!()
      // With the canvas released, the handoff runs during this pause. Were the lease kept until
      // the work returned, 'network' would come before 'handoff'.
      await pause(10)
      order.push('network')
    },
    { localUntilNetwork: true },
  )
  await handoff
  expect(order).toEqual(['reserved', 'handoff', 'network'])
})

/*
 * Checks the whole page bridge against a transport made of plain arrays. Each test loads a fresh
 * bridge, queues the main process's answers in `answers`, calls bridge methods, and then looks at
 * what reached `sent` or came back to the page. Answers are used up in the order of the requests,
 * so a test must queue them in that order. The cases cover the storage switch, signed file drops,
 * the background canvas, checked messages and events, and stopping a chat.
 */
import { describe, expect, it, vi } from 'vitest'
import { CANVAS_STORAGE_CHANNELS as STORAGE } from '#shared/bridge/canvas-storage.ts'
import type { CloseDecisionAnswer } from '#shared/bridge/close-save.ts'
import { BRIDGE_OWN_CHANNELS } from '#shared/bridge/shell.ts'
import { asRecord } from '#shared/kit/values.ts'
import { createPageBridge } from './page-bridge.ts'

const KEY = '0b'.repeat(32)
const RECEIPT = { transactionId: 't', canvasId: 'c', primaryDigest: 'd' }

function load({ trusted = true, launchArguments = [] as string[] } = {}) {
  const sent: unknown[] = []
  const answers: unknown[] = []
  const listeners: ((payload: unknown) => void)[] = []
  const globals = createPageBridge({
    // The argument is recorded and the answer taken at the moment of the call, not when the
    // promise settles. With no answer queued the request resolves to undefined.
    request: (_name, argument) => Promise.resolve((sent.push(argument), answers.shift())),
    send: (_name, argument) => void sent.push(argument),
    // An untrusted load answers false to every synchronous call; a trusted one gives true for the
    // trust question and KEY for the attestation key.
    callSync: (name) =>
      trusted &&
      (name === BRIDGE_OWN_CHANNELS.isTrustedDocument.name || (name === STORAGE.sourceAttestationKey.name && KEY)),
    subscribe: (_name, listener) => (listeners.push(listener), () => {}),
    // An empty file stands for one that the page made itself, which has no path on disk.
    pathOfFile: (file) => (file instanceof File && file.size > 0 ? `/drop/${file.name}` : ''),
    launchArguments,
  })
  const bridge = globals.tessaryDesktop
  // Queues a successful activation and starts it. The switch id follows from the grant, so 'first'
  // gives 'to-first'.
  const activate = (grantId: string) => {
    answers.push({ ok: true, status: 'activated', grantId, epoch: 1, switchId: `to-${grantId}` })
    return bridge.activateCanvasStorageContext({ activationId: 'a' })
  }
  /** The grant that a request carries now, whatever the page claims. */
  const currentGrant = async () => {
    const forged = { sourceFilePath: '/a.png', rootGrantId: 'forged' }
    await bridge.saveArtifactAs(forged)
    // Popping takes the probe out of `sent` again, so it does not disturb later checks of what was
    // sent.
    return asRecord(sent.pop())['rootGrantId']
  }
  return { ...globals, bridge, sent, answers, listeners, activate, currentGrant }
}

describe('the storage switch', () => {
  it('moves the grant without ever showing it, and back on a rollback', async () => {
    const { bridge, answers, activate, currentGrant } = load()
    // The exact match proves that grantId and epoch, both in the queued answer, are held back from
    // the page.
    expect(await activate('first')).toEqual({ ok: true, status: 'activated', switchId: 'to-first' })
    answers.push({ ok: true, status: 'committed', grantId: 'first', epoch: 1 })
    expect(await bridge.commitCanvasStorageContext('to-first')).toEqual({ ok: true, status: 'committed' })

    await activate('second')
    expect(await currentGrant()).toBe('second')
    // This answer names no grant, so the bridge has to fall back on the one it remembered before
    // the second activation.
    answers.push({ ok: true, status: 'restored' })
    await bridge.rollbackCanvasStorageContext('to-second')
    expect(await currentGrant()).toBe('first')
  })

  it('keeps the grant of an activation that overlapped a refused one', async () => {
    const { bridge, answers, activate, currentGrant } = load()
    // Not awaited on purpose: this request has already taken its answer when the refusal is
    // queued, so the next activation gets the refusal while the first is still settling.
    const first = activate('first')
    answers.push({ ok: false })
    const refused = await bridge.activateCanvasStorageContext({ activationId: 'b' })
    await first
    expect(refused).toEqual({ ok: false, status: 'not-project-scope', error: '画布存储上下文无法确认。' })
    expect(await currentGrant()).toBe('first')
  })

  it('sends no step that is out of turn', async () => {
    const { bridge, answers, sent, activate } = load()
    await activate('first')
    answers.push({ ok: true, completionId: 'done' }, { ok: true })
    // Neither call may use up a queued answer: the first names an unknown switch, and the second
    // comes before any finalize has given a completion id.
    const early = [await bridge.commitCanvasStorageContext('other'), await bridge.completeManagedCanvasSwitch(RECEIPT)]
    await bridge.finalizeManagedCanvasSwitch('to-first', RECEIPT)
    // Finalizing ended the pending switch, so its rollback is refused, and a receipt with another
    // digest does not match the finalized one.
    const wrong = [
      await bridge.rollbackCanvasStorageContext('to-first'),
      await bridge.completeManagedCanvasSwitch({ ...RECEIPT, primaryDigest: 'other' }),
    ]
    await bridge.completeManagedCanvasSwitch(RECEIPT)
    const again = await bridge.completeManagedCanvasSwitch(RECEIPT)
    expect([...early, ...wrong, again].map(({ ok }) => ok)).toEqual([false, false, false, false, false])
    // The slice skips the activation request. Of the six calls after it, only the finalize and the
    // first matching completion went out.
    expect(sent.slice(1)).toEqual([
      { receipt: RECEIPT, switchId: 'to-first' },
      { completionId: 'done', receipt: RECEIPT, rootGrantId: 'first' },
    ])
  })
})

it('signs the path of a dropped file, and only that of a real file in a trusted page', async () => {
  vi.spyOn(Date, 'now').mockReturnValue(1000)
  vi.spyOn(crypto, 'randomUUID').mockReturnValue('0-0-0-0-0')
  const dropped = new File(['x'], '图.png')
  const { bridge, sent, activate } = load()
  await activate('grant')
  await bridge.registerDroppedMaterialSource(dropped)
  // The clock and the nonce are fixed above because both go into the signed text; otherwise the
  // signature would change with each run.
  expect(sent.at(-1)).toEqual({
    purpose: 'material-import',
    rootGrantId: 'grant',
    sourceFilePath: '/drop/图.png',
    sourceAttestation: {
      issuedAt: 1000,
      nonce: '0-0-0-0-0',
      signature: '5d96b44101d298923c7ae71516a63374e64405ca6963537c774d6b15d0fbeb2d',
    },
  })
  expect(await bridge.registerDroppedMaterialSource(new File([], 'made.png'))).toMatchObject({
    error: '素材来源无法确认。',
  })
  const untrusted = await load({ trusted: false }).bridge.registerDroppedMaterialSource(dropped)
  expect(untrusted).toMatchObject({ error: '素材来源预加载授权不可用。' })
})

// Each digit becomes one launch argument with that digit repeated 64 times. Only a single
// lower-case value in a trusted document counts; an upper-case one or a second argument hides the
// object.
it.each([
  [['a'], true, true],
  [['a'], false, false],
  [['A'], true, false],
  [['a', 'a'], true, false],
])('with the nonces %j, trusted %s, is a background canvas: %s', (digits, trusted, exposed) => {
  const launchArguments = digits.map((digit) => `--tessary-background-canvas=${digit.repeat(64)}`)
  expect(load({ trusted, launchArguments }).tessaryBackgroundCanvas !== undefined).toBe(exposed)
})

it('lets no malformed decision out and no malformed event in', () => {
  const { bridge, sent, listeners } = load()
  const valid = { requestId: ' r ', presentationId: 1, decision: 'stay' }
  // Each change spoils one member of a valid answer, except the last, empty one, which has to get
  // through with its request id trimmed.
  for (const change of [
    { presentationId: 0 },
    { presentationId: '1' },
    { decision: 'cancel' },
    { requestId: ' ' },
    {},
  ]) {
    bridge.completeAppCloseSaveDecision({ ...valid, ...change } as CloseDecisionAnswer)
  }
  expect(sent).toEqual([{ ...valid, requestId: 'r' }])

  const heard = vi.fn()
  bridge.onAssistantCompanionVisibility(heard)
  // The string 'true' is no boolean and is dropped by the channel's cleaner; false is a proper
  // value and must arrive although it is falsy.
  for (const payload of ['true', false]) listeners[0]?.(payload)
  expect(heard.mock.calls).toEqual([[false]])
})

it('cancels a running chat once, and starts none that is stopped already', async () => {
  const { bridge, sent, answers } = load()
  const stop = new AbortController()
  const request = { requestId: 'r', streamScope: 's', text: 'hello' }
  answers.push({ ok: true })
  // The controller itself serves as the options object, since only its `signal` member is read.
  const running = bridge.runAgentChat(request, stop)
  stop.abort()
  await running
  expect(await bridge.runAgentChat(request, stop)).toEqual({ ok: false, error: '请求已停止。' })
  // The chat and one cancel message, nothing more: the second chat was refused before it reached
  // the transport.
  expect(sent).toEqual([
    { ...request, rootGrantId: '' },
    { requestId: 'r', streamScope: 's' },
  ])
})

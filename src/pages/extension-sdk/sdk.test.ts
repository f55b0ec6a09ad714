/*
 * Drives the SDK through a fake page and real message channels, with the test in the role of the
 * host. The cases cover which connection is accepted, how input reaches a handler that registers
 * late, and how answers find their submissions.
 */
import { expect, it, vi } from 'vitest'
import { createExtensionSdk } from './sdk.ts'

const CONNECT = { type: 'tessary-extension-connect', hostApi: 1 }
/**
 * Port messages arrive asynchronously, so a test has to wait before it looks at what came.
 */
const turn = () => new Promise((resolve) => setTimeout(resolve, 5))

function openPage() {
  const page = Object.assign(new EventTarget(), { parent: {} })
  const sdk = createExtensionSdk(page as never)
  // Each offer has its own channel: `port2` goes to the page, while `port1` stays here and records
  // in `got` what the SDK sends.
  const connect = (data: unknown, source: unknown = page.parent) => {
    const { port1, port2 } = new MessageChannel()
    const got: unknown[] = []
    port1.onmessage = ({ data: message }) => got.push(message)
    page.dispatchEvent(Object.assign(new Event('message'), { data, source, ports: [port2] }))
    return { got, send: (message: unknown) => port1.postMessage(message), end: () => port1.close() }
  }
  return { page, sdk, connect }
}

it('takes the first connection that its own page offers for its interface, and no other', async () => {
  const { page, sdk, connect } = openPage()
  await expect(sdk.submit(new ArrayBuffer(1), null)).rejects.toThrow('Extension host is not ready')
  // In turn: another interface number, a source that is not the parent, the valid offer, and a
  // second valid one that comes after the SDK has stopped listening. So only the third receives
  // `ready` and the `close` caused by Escape.
  const hosts = [connect({ ...CONNECT, hostApi: 2 }), connect(CONNECT, {}), connect(CONNECT), connect(CONNECT)]
  page.dispatchEvent(Object.assign(new Event('keydown', { cancelable: true }), { key: 'Escape' }))
  await turn()
  expect(hosts.map(({ got }) => got)).toEqual([[], [], [{ type: 'ready', hostApi: 1 }, { type: 'close' }], []])
  for (const { end } of hosts) end()
})

it('gives the picture to a late handler, and settles each submission by its own answer', async () => {
  const { sdk, connect } = openPage()
  const { got, send, end } = connect(CONNECT)
  send({ type: 'input', state: 1 })
  await turn()
  const onInput = vi.fn()
  sdk.onInput(onInput)
  expect(onInput).toHaveBeenCalledWith({ type: 'input', state: 1 })
  expect(() => sdk.onInput('no function' as never)).toThrow('Input handler required')

  const saves = [sdk.submit(new ArrayBuffer(1), {}), sdk.submit(new ArrayBuffer(1), {})]
  // The answers arrive in mixed order, and `edit-3` belongs to no submission, so it must change
  // nothing. The error has no message, which brings out the default text.
  send({ type: 'error', requestId: 'edit-1' })
  send({ type: 'result', requestId: 'edit-3', status: 'saved' })
  send({ type: 'result', requestId: 'edit-2', status: 'saved' })
  await expect(saves[0]).rejects.toThrow('图片未保存。')
  expect(await saves[1]).toMatchObject({ status: 'saved' })
  expect(got).toMatchObject([{ type: 'ready' }, { type: 'submit', requestId: 'edit-1' }, { requestId: 'edit-2' }])
  end()
})

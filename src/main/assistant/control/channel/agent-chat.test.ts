import { describe, expect, it, vi } from 'vitest'
import { ASSISTANT_CHANNELS, ASSISTANT_OWN_CHANNELS } from '#shared/bridge/assistant.ts'
import { cleanModelEnvelope } from '#shared/assistant/formats/chat-stream.ts'
import { defer } from '#shared/kit/waiting.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { RUN } from '../../records/runs/testing.ts'
import { cleanAssistantThreadStreamScope } from '../streams/chat-streams.ts'
import { type AgentChatNeeds, registerAssistantThreadChatIpc } from './agent-chat.ts'

/**
 * A valid piece; the table further down changes it a little in each row to find what is still
 * accepted.
 */
const PIECE = { capability: 'streaming', channel: 'answer', delta: 'A sea', final: false, source: 'provider-answer' }
const SETTINGS = {
  model: { pool: 1 },
  assistantId: 'director',
  coreAssistant: { name: 'Ada' },
  cloud: { permissions: [] },
}

function start(runAgentChat: AgentChatNeeds['runAgentChat']) {
  const { registrar, page, openPage } = createTestBridge()
  const bind = vi.fn(async () => ({}) as never)
  registerAssistantThreadChatIpc({
    registrar,
    runtimeStore: { bind },
    canvasStorageRuntime: {
      // Swaps the media for 'owned', so a test can tell that the model got the storage's request
      // and not the page's.
      withGrantedExecutionRoot: async (_event, request, operation) =>
        operation({ ...request, referenceAssets: ['owned'] } as never, {} as never),
    },
    readSettingsFromDisk: () => SETTINGS as never,
    runAgentChat,
  })
  return { page, openPage, bind }
}

describe('a chat', () => {
  it('streams its answer to the page that asked, with what the settings say', async () => {
    const run = vi.fn<AgentChatNeeds['runAgentChat']>(async (...[, , , , , onEnvelope]) => {
      onEnvelope(PIECE)
      // Must be dropped without using up a number: the page is expected to receive one piece, with
      // sequence 1.
      onEnvelope({ ...PIECE, channel: 'analysis' })
      return { ok: true }
    })
    const { page, bind } = start(run)
    // What remains of the scope without its run and thread is what bind should receive.
    const { runId: _run, threadId: _thread, ...canvas } = RUN
    // The 7 is no record, so the model of the settings has to take its place.
    const request = { requestId: 'r1', streamScope: RUN, modelSettings: 7, referenceAssets: ['picture'] }
    expect(await page.request(ASSISTANT_OWN_CHANNELS.agentChat, request)).toEqual({ ok: true })
    expect(bind).toHaveBeenCalledWith(expect.anything(), canvas)
    const [model, sent, assistantId, , options] = run.mock.calls[0]!
    expect([model, assistantId, options.localApiEnabled]).toEqual([SETTINGS.model, 'director', false])
    expect(sent).toMatchObject({ coreAssistant: { name: 'Ada' }, referenceAssets: ['owned'] })
    const pieces = page.received(ASSISTANT_CHANNELS.onAgentChatStream)
    expect(pieces).toEqual([{ requestId: 'r1', sequence: 1, envelope: PIECE }])
  })

  it('is stopped by its own page alone, and asked once', async () => {
    // Holds the chat open until its signal aborts, so the answer awaited at the end also proves
    // that the cancel reached the model call.
    const end = defer()
    const { page, openPage } = start(async (...[, , , , { signal }]) => {
      signal.addEventListener('abort', () => end.resolve())
      await end.promise
      return { ok: false, error: '请求已停止。' }
    })
    const identity = { requestId: 'r1' }
    const answer = page.request(ASSISTANT_OWN_CHANNELS.agentChat, identity)
    await Promise.resolve()
    // The same id from the same page is refused while the first chat goes on.
    await expect(page.request(ASSISTANT_OWN_CHANNELS.agentChat, identity)).rejects.toThrow('running already')
    const cancel = (from = page, changes: object = {}) =>
      from.request(ASSISTANT_OWN_CHANNELS.cancelAgentChat, { ...identity, ...changes })
    // Another page with the right id, and then the right page with a scope that the chat was not
    // begun with, both fail. Only the third call matches page and identity.
    expect(await cancel(openPage())).toMatchObject({ ok: false })
    expect(await cancel(page, { streamScope: RUN })).toMatchObject({ ok: false })
    expect(await cancel()).toEqual({ ok: true })
    expect(await answer).toMatchObject({ error: '请求已停止。' })
  })
})

// An empty delta passes in a final piece, 'atomic-only' passes only together with final, and a
// delta of 4,001 characters or a numeric final is refused.
it.each<[object, boolean]>([
  [{ delta: '', final: true }, true],
  [{ source: 'harness-answer' }, true],
  [{ capability: 'atomic-only', final: true }, true],
  [{ capability: 'atomic-only' }, false],
  [{ channel: 'analysis' }, false],
  [{ delta: 'A'.repeat(4_001) }, false],
  [{ final: 1 }, false],
])('a piece with %j is one: %s', (changes, isEnvelope) => {
  expect(cleanModelEnvelope({ ...PIECE, ...changes }) !== null).toBe(isEnvelope)
})

it('names a stream by whole ids only', () => {
  // A blank workflowId is dropped and the scope still stands, whereas the run id in the next check
  // makes the whole scope null.
  expect(cleanAssistantThreadStreamScope({ ...RUN, workflowId: ' ' })).toEqual(RUN)
  expect(cleanAssistantThreadStreamScope({ ...RUN, runId: 'Constructor' })).toBeNull()
})

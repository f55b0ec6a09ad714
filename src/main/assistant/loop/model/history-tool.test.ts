/*
 * Pins down which arguments the history reader accepts, how it cuts a text into pages, and how a
 * prepared read is bound to its call. The paging cases call the pure functions on two fixed
 * messages. The last case drives the combined tool through prepare, execute and recover with a
 * fake source reader and store.
 */
import { expect, it, test } from 'vitest'
import type { TurnMessage } from '#shared/assistant/model/wire-records.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { aTool } from '../kernel/testing.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { historyPage, valid, withContextHistory } from './history-tool.ts'

const emoji = '🌊'
/**
 * Holds 4095 + 2 + 1 = 4098 UTF-16 units, so a cut at 4096 would fall between the two halves of
 * the emoji.
 */
const LONG = `${'a'.repeat(4095)}${emoji}b`
const MESSAGES: readonly TurnMessage[] = [
  { role: 'user', content: [{ type: 'text', text: LONG }] },
  { role: 'assistant', content: 'Hello', reasoning: null, toolCalls: [] },
]
const [USER, ANSWER] = [
  { messageIndex: 0, field: 'user_text', partIndex: 0 },
  { messageIndex: 1, field: 'content' },
] as const

// A part index is required for user_text and refused for the other fields, even when it is 0.
test.each([
  [{ ...USER, start: 0 }, true],
  [{ ...ANSWER, start: 0 }, true],
  [{ ...ANSWER, partIndex: 0, start: 0 }, false],
  [{ messageIndex: 0, field: 'user_text', start: 0 }, false],
  [{ ...ANSWER, start: -1 }, false],
  [{ ...ANSWER, field: 'toolCalls', start: 0 }, false],
])('%o may be asked for: %s', (args, isValid) => expect(valid(args)).toBe(isValid))

it('gives a long text in pages that part no character', () => {
  const pages = [historyPage(MESSAGES, { ...USER, start: 0 })]
  // The last page gives null as nextStart, which ends the loop.
  while (pages.at(-1)!.nextStart) {
    pages.push(historyPage(MESSAGES, { ...USER, start: pages.at(-1)!.nextStart as number }))
  }
  expect(pages.map(({ start, end }) => [start, end])).toEqual([
    [0, 4095],
    [4095, 4098],
  ])
  expect(pages.map(({ text }) => text as string).join('')).toBe(LONG)
})

// 'Hello' has 5 units: start 5 is a valid empty page, while 6 lies outside. In the long text, 4096
// is the second half of the emoji.
test.each([
  ['at the end', { ...ANSWER, start: 5 }, { available: true, text: '', nextStart: null }],
  ['beyond the end', { ...ANSWER, start: 6 }, { available: false, messageCount: 2 }],
  ['within a character', { ...USER, start: 4096 }, { available: false }],
  ['of thoughts that were none', { ...ANSWER, field: 'reasoning', start: 0 }, { available: false }],
  ['of no message', { ...ANSWER, messageIndex: 2, start: 0 }, { available: false }],
] as const)('answers %s', (_name, args, page) => expect(historyPage(MESSAGES, args)).toMatchObject(page))

it('reads a page once for a call, and answers with no other', async () => {
  const args = { kind: 'history', ...ANSWER, start: 0 }
  // The digests here have to agree with the stored turn below, or the read fails before it makes a
  // page.
  const source = { localTurnId: 'turn-1', sourceDigest: 'd', toolName: 'canvas_read_graph', requestDigest: 'r' }
  const read = async () => ({ ...source, arguments: args }) as never
  // Counts the reads of stored turns, to show that a repeated prepare makes none.
  let reads = 0
  const tool = withContextHistory({
    tool: aTool('canvas_read_graph'),
    scope: SCOPE,
    sourceReader: { read, readStarted: read, readForRecovery: read },
    runtimeStore: {
      runStore: {
        async readHarnessModelTurns() {
          reads += 1
          const request = { localTurnId: 'turn-1', requestDigest: 'r', input: { input: { messages: MESSAGES } } }
          return { state: { turns: [{ request, completed: {} }] } } as never
        },
      },
    },
  })
  const call = { id: 'call-1', name: 'canvas_read_graph', args: args as JsonObject }
  const signal = new AbortController().signal
  // Passing an earlier result stands for a call that is prepared again after its preparation was
  // recorded.
  const prepare = (prepared?: object) => {
    const state = { turns: [{ id: 'turn-1' }], toolCalls: { 'call-1': { prepared } } } as never
    return tool.prepare({ taskId: SCOPE.runId, call, signal, state })
  }
  const prepared = await prepare()
  // Identity matters here: the recorded preparation comes back itself, not an equal copy.
  expect(await prepare(prepared)).toBe(prepared)
  expect(reads).toBe(1)
  const input = { taskId: SCOPE.runId, call, signal, prepared: prepared as never }
  expect(JSON.parse((await tool.execute(input)).content)).toMatchObject({ text: 'Hello', role: 'assistant' })
  // Only the page differs, yet the execution reference is a digest over the whole read, so the two
  // no longer match.
  const page = { ...(prepared.historyRead as JsonObject), page: { text: 'Forged' } }
  const forged = { ...input, prepared: { ...prepared, historyRead: page } as never }
  await expect(tool.recover(forged)).rejects.toThrow('HARNESS_CONTEXT_HISTORY_BINDING')
  // Any kind other than history goes to the wrapped tool, which answers 'done'.
  const graph = { ...input, call: { ...call, args: { kind: 'nodes' } } }
  expect(await tool.execute(graph)).toMatchObject({ content: 'done' })
})

/*
 * Runs the event reading of the model turn client against a test server that writes its answer in
 * chosen chunks. The cases cover how bytes are put together into events, that events are taken one
 * after another, and which code each kind of broken stream or request fails with.
 */
import type { ServerResponse } from 'node:http'
import { expect, it } from 'vitest'
import { CAPABILITIES } from '#shared/assistant/model/testing.ts'
import type { TurnEvent } from '#shared/assistant/model/wire-records.ts'
import { pause } from '#shared/kit/waiting.ts'
import { serve } from '../testing.ts'
import { createModelTurnHttp, type EventsRequest } from './model-turn-http.ts'

const event = (sequence: number, text: string, version = 'model-turn-v1') =>
  JSON.stringify({ version, turnId: 'turn-1', sequence, type: 'answer_delta', payload: { text } })

/**
 * The changes are spread last, so a case that brings its own onEvent replaces the collecting one
 * and gets an empty list back.
 */
async function follow(answer: (response: ServerResponse) => unknown, changes: Partial<EventsRequest> = {}) {
  const { access } = await serve((_request, response) => void answer(response))
  const events: TurnEvent[] = []
  const reading = createModelTurnHttp(access).events({
    path: '/runtime/model-turns/turn-1/events',
    maxBytes: 10_000,
    eventBytes: 200,
    onEvent: (taken) => void events.push(taken),
    ...changes,
  })
  await reading
  return events.map(({ sequence, payload }) => [sequence, 'text' in payload && payload.text])
}

/**
 * The pause after each chunk lets it go out by itself; written back to back, chunks could arrive
 * joined and the cuts would test nothing.
 */
const stream = (...chunks: (string | Uint8Array)[]) =>
  async function answer(response: ServerResponse) {
    response.writeHead(200, { 'content-type': 'Text/Event-Stream; charset=utf-8' })
    for (const chunk of chunks) {
      response.write(chunk)
      await pause(5)
    }
    response.end()
  }

it('takes each event once, whole and in its order, however its bytes arrive', async () => {
  const bytes = Buffer.from(`: hello\r\nid: 7\r\ndata: ${event(1, '画布')}\r\n\r\ndata:${event(2, 'b')}\n\n\n`)
  // Cuts after the first of the character's three bytes, so neither chunk can be decoded alone.
  const at = bytes.indexOf('画') + 1
  // Cuts between the CR and the LF that end the first data line.
  const cr = bytes.indexOf('\r\n\r\n') + 1
  const pieces = stream(bytes.subarray(0, at), bytes.subarray(at, cr), bytes.subarray(cr))
  expect(await follow(pieces)).toEqual([
    [1, '画布'],
    [2, 'b'],
  ])
})

it('lets the next event wait until one has been taken', async () => {
  let atWork = 0
  const onEvent = async () => {
    atWork += 1
    // Would be 2 if the second event were handed over while the first call was still pausing.
    expect(atWork).toBe(1)
    await pause(5)
    atWork -= 1
  }
  await follow(stream(`data: ${event(1, 'a')}\n\ndata: ${event(2, 'b')}\n\n`), { onEvent })
})

// The sizes are chosen around eventBytes of 200. The unfinished line of 2,300 letters exceeds 200
// plus the allowance of 2,048, which is a LIMIT, while the event with 200 letters of text fits the
// frame but not the 200 bytes for data, which is UNCONFIRMED. The lone byte 0xe7 starts a
// character that never ends, so it only fails once the stream is over.
it.each<[string, (response: ServerResponse) => unknown, Partial<EventsRequest>?]>([
  ['TRUNCATED', stream(`data: ${event(1, 'a')}\n`)],
  ['TRUNCATED', stream(`data: ${event(1, 'a')}\n\ndata: {`)],
  ['UTF8', stream(`data: ${event(1, 'a')}\n\n`, Buffer.from([0xe7]))],
  ['FRAME', stream('hello\n\n')],
  ['LIMIT', stream(`data: ${'a'.repeat(2_300)}`)],
  ['LIMIT', stream(`data: ${event(1, 'a')}\n\n`.repeat(3)), { maxBytes: 200 }],
  ['UNCONFIRMED', stream(`data: ${event(1, 'a'.repeat(200))}\n\n`)],
  ['STREAM', (response) => response.writeHead(200, { 'content-type': 'application/json' }).end('{}')],
  ['STREAM', (response) => response.writeHead(404, { 'content-type': 'text/event-stream' }).end()],
  ['OPTIONS', stream(), { capability: CAPABILITIES['model-task-v2'] }],
  ['OPTIONS', stream(), { path: '/runtime/v2/model-turns/turn-1/events' }],
])('fails as %s (%#)', async (reason, answer, changes) => {
  await expect(follow(answer, changes)).rejects.toMatchObject({ message: `MODEL_TURN_HTTP_${reason}` })
})

it('passes on why its codec refuses an event, and what its taker throws', async () => {
  const v2 = {
    path: '/runtime/v2/model-turns/turn-1/events',
    capability: CAPABILITIES['model-task-v2'],
    taskId: 'task-1',
  }
  // The event says version 1 but the codec is of version 2; its own code comes through instead of
  // a MODEL_TURN_HTTP one.
  await expect(follow(stream(`data: ${event(1, 'a')}\n\n`), v2)).rejects.toThrow('MODEL_TURN_V2_UNCONFIRMED')
  expect(await follow(stream(`data: ${event(1, 'a', 'model-turn-v2')}\n\n`), v2)).toEqual([[1, 'a']])
  const onEvent = () => {
    throw new Error('HARNESS_MODEL_PORT_INACTIVE')
  }
  await expect(follow(stream(`data: ${event(1, 'a')}\n\n`), { onEvent })).rejects.toThrow('HARNESS_MODEL_PORT_INACTIVE')
})

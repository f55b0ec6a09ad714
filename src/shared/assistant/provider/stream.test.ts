/*
 * Follows an event through its whole path: reading it, writing it as a frame, finding frames in a
 * body that arrives in chunks, and binding it to a run by digests. The helpers build raw events
 * and raw frames, so that a case can break one rule at a time. The expected error code tells which
 * layer refused: the event, the frame or the binding.
 */
import { describe, expect, it } from 'vitest'
import { assistantProviderStreamGenesisDigest, bindAssistantProviderStreamV1Event } from './stream-binding.ts'
import { createProviderStreamV1Event } from './stream-events.ts'
import {
  createProviderStreamV1SseDecoder,
  parseProviderStreamV1SseEvent,
  serializeProviderStreamV1SseEvent,
} from './stream-frames.ts'
import { PROVIDER_STREAM_V1_LIMITS } from './stream-types.ts'

const SCOPE = {
  workspaceId: 'workspace',
  projectId: 'project',
  canvasId: 'canvas',
  workflowScopeKey: 'workflow',
  threadId: 'thread',
  runId: 'run',
}
const CALL = { round: 1, toolCallId: 'call:1' }
/**
 * Must equal the fixed row for its code character for character, or the event is refused.
 */
const ERROR = {
  code: 'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED',
  message: '本次输入超过当前模型允许的输入上限，请删减后再试。',
  recovery: 'shorten-input',
}

/**
 * The members stand in the reverse of the written order, so each case that succeeds also shows
 * that the reader puts them right.
 */
const eventOf = (type: string, payload: unknown, sequence = 1) => ({
  payload,
  type,
  sequence,
  runId: 'cloud-run',
  version: 'provider-stream-v1',
})
const answer = (text: string, sequence = 1) => eventOf('answer_delta', { text }, sequence)
const bytesOf = (text: string) => new TextEncoder().encode(text)
/**
 * Joins the parts without any check, unlike the serializer, so that malformed frames can be made.
 */
const frameOf = (data: string, id = '1', type = 'answer_delta') =>
  bytesOf(`id: ${id}\nevent: ${type}\ndata: ${data}\n\n`)

it('writes an event in one way only', () => {
  // The line feed in the text is escaped, which keeps the data on one line. JSON escapes U+001F
  // but leaves U+007F as it is.
  const frame = serializeProviderStreamV1SseEvent(answer('画\n"\u007f\u001f'))
  expect(new TextDecoder().decode(frame)).toBe(
    'id: 1\nevent: answer_delta\ndata: {"version":"provider-stream-v1","runId":"cloud-run","sequence":1,' +
      '"type":"answer_delta","payload":{"text":"画\\n\\"\u007f\\u001f"}}\n\n',
  )
  expect(serializeProviderStreamV1SseEvent(parseProviderStreamV1SseEvent(frame))).toEqual(frame)
})

it.each([
  ['reasoning_delta', { text: '', mode: 'summary' }],
  ['tool', { phase: 'call_start', ...CALL, name: 'canvas.query' }],
  ['tool', { phase: 'arguments_delta', ...CALL, text: '{"a' }],
  ['tool', { phase: 'call_ready', ...CALL, name: 'query', arguments: ' { } ' }],
  ['tool', { phase: 'result_accepted', ...CALL }],
  ['tool', { phase: 'result_rejected', ...CALL, code: 'TOOL_RESULT_INVALID', message: '工具结果无效。' }],
  ['terminal', { finishReason: 'stop' }],
  ['terminal', { finishReason: 'length', outputTokens: 0 }],
  ['error', ERROR],
  ['cancel', { code: 'CLIENT_CANCELLED', message: '本次任务已停止等待。' }],
])('takes %s %j', (type, payload) => {
  const event = createProviderStreamV1Event(eventOf(type, payload))
  expect(event.payload).toEqual(payload)
  expect(parseProviderStreamV1SseEvent(serializeProviderStreamV1SseEvent(event))).toEqual(event)
})

// Among the cases are a round one above the limit of 64, "constructor" as an inherited name for
// both a phase and a type, and an error code given to a cancel.
it.each<[string, unknown]>([
  ['answer_delta', { text: '\ud800' }],
  ['answer_delta', { text: 'a'.repeat(PROVIDER_STREAM_V1_LIMITS.publicDeltaBytes + 1) }],
  ['answer_delta', { text: 'a', mode: 'native' }],
  ['reasoning_delta', { text: 'a', mode: 'none' }],
  ['tool', { phase: 'call_start', ...CALL, round: 65, name: 'query' }],
  ['tool', { phase: 'constructor', ...CALL }],
  ['tool', { phase: 'call_ready', ...CALL, name: 'query', arguments: '[]' }],
  ['tool', { phase: 'call_ready', ...CALL, name: 'query', arguments: 'null' }],
  ['tool', { phase: 'result_rejected', ...CALL, code: 'OTHER', message: '工具结果无效。' }],
  ['terminal', { inputTokens: 1 }],
  ['terminal', { finishReason: 'stop', inputTokens: -1 }],
  ['error', { ...ERROR, message: 'too long' }],
  ['cancel', { code: 'PROVIDER_STREAM_TIMEOUT', message: '本次任务已停止等待。' }],
  ['constructor', {}],
])('refuses %s %j', (type, payload) => {
  expect(() => createProviderStreamV1Event(eventOf(type, payload))).toThrow('PROVIDER_STREAM_EVENT_INVALID')
})

describe('a frame', () => {
  // Already in the written form, so each row below fails by its own change alone.
  const data = JSON.stringify(createProviderStreamV1Event(answer('a')))

  // Several rows would parse to the same event, such as the added space or the needless escape;
  // they fail because the data must equal the event written again. The byte-order mark fails
  // because the decoder keeps it, so the frame no longer begins with "id".
  it.each([
    ['an id with a leading zero', frameOf(data, '01')],
    ['the id 0', frameOf(data, '0')],
    ['the id of another event', frameOf(data, '2')],
    ['another type', frameOf(data, '1', 'tool')],
    ['white space in its data', frameOf(data.replace(':', ': '))],
    ['another order of keys', frameOf(JSON.stringify(answer('a')))],
    ['an escape that need not be', frameOf(data.replace('"a"', '"\\u0061"'))],
    ['half a character', frameOf(data.replace('"a"', '"\\ud800"'))],
    ['Windows line ends', bytesOf(`id: 1\r\nevent: answer_delta\r\ndata: ${data}\r\n\r\n`)],
    ['a byte-order mark', bytesOf(`\ufeffid: 1\nevent: answer_delta\ndata: ${data}\n\n`)],
    ['bytes that are no text', Uint8Array.from([...frameOf(data).subarray(0, -3), 0xff, 10, 10])],
    ['a second frame', Uint8Array.from([...frameOf(data), ...frameOf(data)])],
  ])('is refused with %s', (_what, bytes) => {
    // The frame's code is expected even where the event within is at fault, as with half a
    // character.
    expect(() => parseProviderStreamV1SseEvent(bytes)).toThrow('PROVIDER_STREAM_FRAME_INVALID')
  })

  it('is found however its bytes arrive', () => {
    // 4,000 characters of three bytes each make 12,000 bytes, more than the decoder's first 4,096,
    // so its room has to grow with the first frame still incomplete.
    const events = [answer('画布'.repeat(2_000)), answer('二', 2)].map(createProviderStreamV1Event)
    const body = Uint8Array.from(events.flatMap((event) => [...serializeProviderStreamV1SseEvent(event)]))
    // Single bytes split characters and the two line feeds at the end of a frame; the last size
    // delivers both frames in one chunk.
    for (const size of [1, 7, body.length]) {
      const decoder = createProviderStreamV1SseDecoder()
      const found = []
      for (let at = 0; at < body.length; at += size) found.push(...decoder.push(body.subarray(at, at + size)))
      expect(found).toEqual(events)
      expect(decoder.finish()).toEqual([])
      // After finish the decoder is closed, for a further chunk as well as for a second finish.
      expect(() => decoder.push(body)).toThrow('PROVIDER_STREAM_FRAME_INVALID')
      expect(() => decoder.finish()).toThrow('PROVIDER_STREAM_FRAME_INVALID')
    }
  })

  it('must be whole at the end, and bounded', () => {
    const decoder = createProviderStreamV1SseDecoder()
    // Without its last line feed the frame is merely held back, which is no failure until the body
    // ends.
    expect(decoder.push(frameOf(data).subarray(0, -1))).toEqual([])
    expect(() => decoder.finish()).toThrow('PROVIDER_STREAM_FRAME_INVALID')
    // No line feed ever comes, so the bytes held pass the limit by one and push itself refuses
    // them.
    const endless = new Uint8Array(PROVIDER_STREAM_V1_LIMITS.publicSseEventBytes + 1).fill(97)
    expect(() => createProviderStreamV1SseDecoder().push(endless)).toThrow('PROVIDER_STREAM_FRAME_INVALID')
  })

  it('comes at most as often as a run may have events', () => {
    const decoder = createProviderStreamV1SseDecoder()
    // The same frame with sequence 1 is accepted 4,096 times: the decoder counts frames and does
    // not compare their sequences.
    for (let count = 0; count < PROVIDER_STREAM_V1_LIMITS.eventsPerRun; count += 1) decoder.push(frameOf(data))
    expect(() => decoder.push(frameOf(data))).toThrow('PROVIDER_STREAM_FRAME_INVALID')
  })
})

describe('an event bound to its run', () => {
  const bind = (changes: object = {}) =>
    bindAssistantProviderStreamV1Event({
      event: answer('a'),
      previousDigest: '',
      requestId: 'request',
      scope: SCOPE,
      ...changes,
    })

  it('keeps the digests that journals hold', () => {
    const identity = { scope: SCOPE, requestId: 'request', providerRunId: 'cloud-run' }
    const first = bind()
    expect(first.previousDigest).toBe(assistantProviderStreamGenesisDigest(identity))
    // Written out so that a change to the labels, the order of the members or the hashed JSON
    // shows up here; digests stored before such a change would no longer match.
    expect([first.previousDigest, first.eventDigest]).toEqual([
      'edab3175e48d68acc078ae9f5b44eec6a2f11fa48c231e408a0cec43b0a14a63',
      '2d9751caf771e3f4f4e385dd2c8fa0b08c92b55b4d9f756a0fa8d9074e243171',
    ])
    expect(Object.keys(first).join()).toBe(
      'protocol,scope,requestId,providerRunId,sequence,previousDigest,eventDigest,type,payload',
    )
    // The second event takes the first one's digest as its link, which is how the chain goes on.
    expect(bind({ event: answer('b', 2), previousDigest: first.eventDigest }).previousDigest).toBe(first.eventDigest)
    // The added workflowId repeats the value of threadId and still has to change the digest.
    expect(bind({ scope: { ...SCOPE, workflowId: 'thread' } }).eventDigest).not.toBe(first.eventDigest)
  })

  // An empty previousDigest is only for sequence 1, and a link must be lowercase hex. Sequence 0
  // is refused as EVENT, because the event is read before the binding applies its own limit of
  // 4,096.
  it.each([
    ['BINDING', { event: answer('a', 2) }],
    ['BINDING', { event: answer('a', PROVIDER_STREAM_V1_LIMITS.eventsPerRun + 1), previousDigest: 'a'.repeat(64) }],
    ['BINDING', { previousDigest: 'A'.repeat(64) }],
    ['BINDING', { requestId: 'a/b' }],
    ['BINDING', { scope: { ...SCOPE, extra: 'a' } }],
    ['BINDING', { extra: true }],
    ['EVENT', { event: answer('a', 0) }],
  ])('is refused as %s %j', (fault, changes) => {
    expect(() => bind(changes)).toThrow(`PROVIDER_STREAM_${fault}_INVALID`)
  })
})

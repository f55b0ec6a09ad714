/*
 * Runs the stream journal against real files in temporary folders, and checks how a projection
 * identity is cleaned and digested. Events come from `bind`, each given the digest of the one
 * before, so FIRST, SECOND and END form one chain. A test appends part of that chain, often
 * damages the file directly through `node:fs`, and then looks at what `append` and `read` report.
 * Refused appends are told by a thrown code, while reads answer with a status.
 */
import { appendFileSync, copyFileSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { bindAssistantProviderStreamV1Event } from '#shared/assistant/provider/stream-binding.ts'
import { FIXED_CANCELS } from '#shared/assistant/provider/stream-failures.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN } from '../runs/testing.ts'
import {
  assistantProviderProjectionIdentityDigestV1,
  cleanAssistantProviderProjectionIdentityV1,
} from './projection-identity.ts'
import { createAssistantProviderStreamJournal } from './stream-journal.ts'

/**
 * Must agree with the `requestId`, `runId` and scope that `bind` uses, or reads would look for
 * another stream.
 */
const IDENTITY = { scope: RUN, requestId: 'request', providerRunId: 'cloud-run' }
/**
 * Just over 60,000 characters, so that a few events make a long file and fewer than 140 reach the
 * size limit.
 */
const ARGUMENTS = JSON.stringify({ text: 'a'.repeat(60_000) })
const CALL = { phase: 'call_ready', round: 1, toolCallId: 'call', name: 'tool', arguments: ARGUMENTS }

/**
 * Pass an empty `previousDigest` for sequence 1 only. The default text is the one that the
 * "changed text" case later searches for in the file.
 */
function bind(sequence: number, previousDigest: string, type = 'answer_delta', payload: object = { text: '画' }) {
  const event = { version: 'provider-stream-v1', runId: 'cloud-run', sequence, type, payload }
  return bindAssistantProviderStreamV1Event({ event, previousDigest, requestId: 'request', scope: RUN })
}

/** A file's name and its lines, as an earlier version wrote them. */
const RECORDED = [
  'a9dfa1f98b3cebf05bbea808bd9f04a41b06bebc907feb9d5259ead6937ad943.jsonl',
  '{"protocol":"provider-stream-v1","scope":{"workspaceId":"workspace","projectId":"project","canvasId":"canvas","workflowScopeKey":"workflow","threadId":"thread-1","runId":"run-1"},"requestId":"request","providerRunId":"cloud-run","sequence":1,"previousDigest":"97eee7648b4c2415a7d0fb49f3b7fed72c57981b940f1116be72b52c512d3bb3","eventDigest":"defc847da6fb7b3c41ce71184bb483f005fa5c32d32314a1f545d26d8fcd2704","type":"answer_delta","payload":{"text":"好"}}',
  '{"protocol":"provider-stream-v1","scope":{"workspaceId":"workspace","projectId":"project","canvasId":"canvas","workflowScopeKey":"workflow","threadId":"thread-1","runId":"run-1"},"requestId":"request","providerRunId":"cloud-run","sequence":2,"previousDigest":"defc847da6fb7b3c41ce71184bb483f005fa5c32d32314a1f545d26d8fcd2704","eventDigest":"b19288783edae5403fa9b155d13b141ac19891f033f2577a42d6c95942d0dca0","type":"terminal","payload":{"finishReason":"stop","inputTokens":5}}',
]

const FIRST = bind(1, '')
const SECOND = bind(2, FIRST.eventDigest)
/**
 * Sequence 3, so appending it straight after FIRST leaves a gap.
 */
const END = bind(3, SECOND.eventDigest, 'cancel', FIXED_CANCELS.get('CLIENT_CANCELLED'))

/**
 * Same keys and values in reverse order: equal as a record, but different as JSON text.
 */
const turned = (record: object) => Object.fromEntries(Object.entries(record).reverse())

/**
 * Sets up a journal in its own folder. `reopen` makes another journal over the same folder, which
 * knows only what the files tell it. One test writes into the folder before any append, so
 * creating a journal must also create the folder.
 */
function open() {
  const rootDirectory = join(temporaryFolder(), 'provider-streams')
  const reopen = () => createAssistantProviderStreamJournal({ rootDirectory })
  const journal = reopen()
  // Looked up on each call, because the file exists only after the first append. It takes the
  // first name, so it is reliable only while the folder holds one file.
  const path = () => join(rootDirectory, readdirSync(rootDirectory)[0]!)
  return { rootDirectory, reopen, path, ...journal }
}

describe('the journal of a stream', () => {
  it('keeps every event in its order until the stream has ended', () => {
    const { append, read, reopen, path } = open()
    expect(read(IDENTITY)).toEqual({ status: 'missing', records: [] })
    expect(append(FIRST)).toEqual({ eventDigest: FIRST.eventDigest, sequence: 1, terminal: false })
    // A repeated event is refused, not quietly accepted.
    expect(() => append(FIRST)).toThrow('SEQUENCE_INVALID')
    expect(() => append(END)).toThrow('SEQUENCE_INVALID')
    // The number 2 is right here but the digest is not that of FIRST, so the chain is checked as
    // well as the count.
    expect(() => append(bind(2, 'a'.repeat(64)))).toThrow('SEQUENCE_INVALID')
    expect(read(IDENTITY)).toMatchObject({ status: 'ok', records: [FIRST], terminal: false })
    // Another journal writes SECOND, and the first one must notice it, or END would look like a
    // gap.
    reopen().append(SECOND)
    expect(append(END).terminal).toBe(true)
    // Number and digest both fit; only the end of the stream forbids it.
    expect(() => append(bind(4, END.eventDigest))).toThrow('SEQUENCE_INVALID')
    const whole = { status: 'ok', records: [FIRST, SECOND, END], lastEventDigest: END.eventDigest, terminal: true }
    expect(read(IDENTITY)).toEqual(whole)
    expect(reopen().read(IDENTITY)).toEqual(whole)
    // Three lines, each closed by a newline, split into four pieces, the last one empty.
    expect(readFileSync(path(), 'utf8').split('\n')).toHaveLength(4)
  })

  it('takes all events that came together, or none', () => {
    const { append, read } = open()
    // The `requestId` is changed without binding again, so the event no longer matches the stream
    // or its digest.
    const foreign = { ...SECOND, requestId: 'another' }
    expect(() => append(FIRST, END)).toThrow('SEQUENCE_INVALID')
    expect(() => append(FIRST, foreign)).toThrow('EVENT_INVALID')
    // FIRST was valid in both calls, yet nothing of it was stored.
    expect(read(IDENTITY).status).toBe('missing')
    expect(append(FIRST, SECOND, END)).toEqual({ eventDigest: END.eventDigest, sequence: 3, terminal: true })
    expect(read(IDENTITY)).toMatchObject({ status: 'ok', records: [FIRST, SECOND, END] })
  })

  it('reads what was recorded long ago', () => {
    const { rootDirectory, read } = open()
    const [name, ...lines] = RECORDED
    // Journal lines each end with a newline, the last one included.
    writeFileSync(join(rootDirectory, name!), `${lines.join('\n')}\n`)
    // Finding the file depends on its name, so the naming and the digests must keep giving the
    // same results for old files to stay readable.
    expect(read(IDENTITY)).toMatchObject({ status: 'ok', records: [{ sequence: 1 }, { sequence: 2 }], terminal: true })
  })

  // Each case damages a file that holds only FIRST. The changed text has the same byte length, so
  // size cannot reveal it, and the reversed keys hold the same data, so the exact text of a line
  // counts too.
  it.each<[string, (path: string) => unknown]>([
    ['a torn line', (path) => appendFileSync(path, JSON.stringify(SECOND).slice(0, 40))],
    ['an empty file', (path) => writeFileSync(path, '')],
    ['an event twice', (path) => appendFileSync(path, `${JSON.stringify(FIRST)}\n`)],
    ['a changed text', (path) => writeFileSync(path, readFileSync(path, 'utf8').replace('画', '海'))],
    ['another order of keys', (path) => writeFileSync(path, `${JSON.stringify(turned(FIRST))}\n`)],
  ])('is corrupt with %s, and nothing is added to it', (_what, damage) => {
    const { append, read, reopen, path } = open()
    append(FIRST)
    // The journal has now read the file as good, so the later `corrupt` shows that it does not
    // rely on that earlier answer.
    expect(read(IDENTITY).status).toBe('ok')
    damage(path())
    const damaged = readFileSync(path())
    expect(() => reopen().append(SECOND)).toThrow(/CORRUPT|EVENT_INVALID/)
    expect(read(IDENTITY)).toEqual({ status: 'corrupt', records: [] })
    expect(readFileSync(path())).toEqual(damaged)
  })

  it('belongs to one run, and must not vanish', () => {
    const { append, read, path, rootDirectory } = open()
    append(FIRST)
    const other = { ...IDENTITY, requestId: 'another' }
    // Same run id but another `requestId`, which makes it a separate stream with its own file and
    // its own sequence 1.
    const second = bindAssistantProviderStreamV1Event({
      event: {
        version: 'provider-stream-v1',
        runId: 'cloud-run',
        sequence: 1,
        type: 'answer_delta',
        payload: { text: '' },
      },
      previousDigest: '',
      requestId: 'another',
      scope: RUN,
    })
    // Taken before the second append, while there is only one file to find.
    const mine = path()
    append(second)
    const foreign = readdirSync(rootDirectory)
      .map((name) => join(rootDirectory, name))
      .find((file) => file !== mine)!
    // The copied content is valid in itself, but it stands under the name of another identity.
    copyFileSync(mine, foreign)
    expect(read(other).status).toBe('corrupt')
    rmSync(mine)
    // This journal has already stored FIRST, so a vanished file is a fault on append, while a read
    // just finds it missing.
    expect(() => append(SECOND)).toThrow('CORRUPT')
    expect(read(IDENTITY).status).toBe('missing')
    expect(read({ ...IDENTITY, scope: 'run' }).status).toBe('invalid')
  })

  it('has a bounded length', () => {
    const { append, path } = open()
    let last = FIRST
    append(FIRST)
    const fill = () => {
      // Ends only when `append` throws.
      for (;;) {
        last = bind(last.sequence + 1, last.eventDigest, 'tool', CALL)
        append(last)
      }
    }
    expect(fill).toThrow('ASSISTANT_PROVIDER_JOURNAL_LIMIT_EXCEEDED')
    // Read without an encoding, so the length counts bytes; the bound is 8 × 1,024 × 1,024.
    expect(readFileSync(path()).length).toBeLessThanOrEqual(8_388_608)
  })

  it('needs a folder', () => {
    const file = join(temporaryFolder(), 'file')
    writeFileSync(file, '')
    for (const rootDirectory of ['', ' ', 'a\0b', file]) {
      expect(() => createAssistantProviderStreamJournal({ rootDirectory })).toThrow(
        'ASSISTANT_PROVIDER_JOURNAL_ROOT_INVALID',
      )
    }
    // The refused path was a plain file, and it must not be removed to make room for a folder.
    expect(existsSync(file)).toBe(true)
  })
})

it('is verified in parts when it is long, and a fault in it is told by the read', async () => {
  const { append, path } = open()
  const events = [bind(1, '', 'tool', CALL)]
  while (events.length < 6) events.push(bind(events.length + 1, events.at(-1)!.eventDigest, 'tool', CALL))
  for (const event of events) append(event)
  const [name, text] = [basename(path()), readFileSync(path(), 'utf8')]
  // The second text has a 4 in place of the 5, which keeps the length but breaks the order of the
  // sequence.
  for (const [stored, status] of [
    [text, 'ok'],
    [text.replace('"sequence":5', '"sequence":4'), 'corrupt'],
  ] as const) {
    const rootDirectory = temporaryFolder()
    writeFileSync(join(rootDirectory, name), stored)
    const { prepare, read } = createAssistantProviderStreamJournal({ rootDirectory })
    // Must resolve for the damaged file too, since the fault is left for `read` to report.
    await prepare(IDENTITY)
    expect(read(IDENTITY)).toMatchObject({ status, records: status === 'ok' ? events : [] })
  }
})

describe('the identity of a projected piece', () => {
  const piece = {
    schema: 'assistant-provider-projection-identity-v1',
    requestId: 'request',
    providerRunId: 'cloud-run',
    sequence: 1,
    eventDigest: 'a'.repeat(64),
    fragmentIndex: 0,
    fragmentCount: 2,
    fragmentDigest: 'b'.repeat(64),
  }

  it('tells pieces apart, however it is written', () => {
    const key = assistantProviderProjectionIdentityDigestV1(piece)
    expect(assistantProviderProjectionIdentityDigestV1(turned(piece))).toBe(key)
    expect(assistantProviderProjectionIdentityDigestV1({ ...piece, fragmentIndex: 1 })).not.toBe(key)
  })

  // The label names the first rule that fails. With a count of 2 the last index is 1, so index 2
  // is out of range; a trailing blank, a line break and upper-case hex are refused as well.
  it.each<[string, unknown]>([
    ['record', []],
    ['keys', { ...piece, extra: 1 }],
    [
      'keys',
      {
        ...piece,
        fragmentCount: undefined,
        // An accessor that yields a valid 1, so the value itself gives no reason for refusal; the
        // case is refused for its keys.
        get sequence() {
          return 1
        },
      },
    ],
    ['requestId', { ...piece, requestId: 'request ' }],
    ['requestId', { ...piece, requestId: '画'.repeat(181) }],
    ['providerRunId', { ...piece, providerRunId: 'a\n' }],
    ['fragment', { ...piece, fragmentIndex: 2 }],
    ['fragmentDigest', { ...piece, fragmentDigest: 'B'.repeat(64) }],
  ])('is refused for its %s', (label, value) => {
    expect(() => cleanAssistantProviderProjectionIdentityV1(value)).toThrow(
      `ASSISTANT_PROVIDER_PROJECTION_IDENTITY_INVALID: ${label}`,
    )
  })
})

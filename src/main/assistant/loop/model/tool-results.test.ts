/*
 * Checks how recorded tool results become the messages of the next turn. One completed turn with
 * the calls c1 and c2 is shared by the tests; `journalOf` builds a journal to match it from the
 * outcomes a test names, and `materialize` runs the code on both. Failures are provoked by
 * changing one thing in the journal or the media options.
 */
import { expect, it } from 'vitest'
import type { HarnessJournalSnapshot } from '../../records/journal/types.ts'
import { harnessModelCallId, projectHarnessModelCalls } from '../../records/model/call-identity.ts'
import { createWire } from '../../records/model/testing.ts'
import type { ModelTurnRecord } from '../../records/model/types.ts'
import type { HarnessToolOutcome } from '../../records/tools/types.ts'
import { materializeHarnessToolResults, type ToolResultsInput } from './tool-results.ts'

const wire = createWire()
const request = wire.request()
/**
 * The same two calls appear twice: here as the service sends them, with arguments as text, and in
 * `calls` as parsed objects. The journal's response is projected from `calls`.
 */
const { status, result } = wire.completed(request, {
  toolCalls: ['c1', 'c2'].map((id) => ({ id, name: 'look', argumentsText: '{}' })),
})
const calls = ['c1', 'c2'].map((id) => ({ id, name: 'look', args: {} }))
const previous: ModelTurnRecord = {
  request,
  requestJson: '',
  completed: { localTurnId: 'turn-1', status, result, calls },
}
/**
 * The journal files calls under this local id, made of turn and model call id, not under the bare
 * c1 or c2.
 */
const local = (id: string) => harnessModelCallId('turn-1', id)

const seen: HarnessToolOutcome = { status: 'completed', effects: 'none', content: 'seen', receiptRef: 'r1' }
const refused: HarnessToolOutcome = { status: 'rejected', effects: 'none', content: 'no such node' }

/**
 * Writes a prepared, started and result event for each entry, in the order of the object's keys.
 * The default text equals the content of the wire's completion; any other text makes the journal
 * disagree with the turn.
 */
function journalOf(results: Readonly<Record<string, HarnessToolOutcome>>, text = 'Done'): HarnessJournalSnapshot {
  const message = { text, toolCalls: projectHarnessModelCalls('turn-1', calls) }
  const prepared = { status: 'ready', executionRef: 'plan' }
  const steps: [string, object][] = [
    ['task-started', { messages: [] }],
    ['turn-started', { id: 'turn-1', index: 1 }],
    ['turn-result', { id: 'turn-1', message }],
    ...Object.entries(results).flatMap(([id, outcome]): [string, object][] => [
      ['tool-prepared', { callId: local(id), prepared }],
      ['tool-started', { callId: local(id), prepared }],
      ['tool-result', { callId: local(id), result: outcome }],
    ]),
  ]
  const events = steps.map(([type, payload]) => ({ taskId: 'run-1', type, payload }))
  // Versions count from 1 and sequences from 5, so looking up a record by the wrong one would
  // show. With two results there are nine events: the first result has index 5 and version 6, the
  // second index 8 and version 9. Each digest is the index padded to 64 digits, so it is valid hex
  // and differs from event to event.
  const records = events.map((_, index) => ({
    version: index + 1,
    sequence: index + 5,
    eventDigest: String(index).padStart(64, '0'),
  }))
  return { version: events.length, events, records } as unknown as HarnessJournalSnapshot
}

const materialize = (journal: HarnessJournalSnapshot, more: Partial<ToolResultsInput> = {}) =>
  materializeHarnessToolResults({ taskId: 'run-1', previous, journal, ...more })

it('answers the calls in the model’s order, each with a receipt of the record that holds its result', () => {
  // The journal holds c2 before c1, yet the answers must come as c1, c2.
  const results = materialize(journalOf({ c2: refused, c1: seen }))
  expect(results.map(({ message }) => [message.toolCallId, message.outcome, message.resultText])).toEqual([
    ['c1', 'succeeded', 'seen'],
    ['c2', 'rejected_no_effect', 'no such node'],
  ])
  const receipts = results.map(({ message }) => message.receipt)
  expect(receipts).toEqual(
    results.map(() => ({ id: expect.stringMatching(/^hreceipt-[a-f0-9]{48}$/), sha256: expect.any(String) })),
  )
  // Two calls of one turn must not share a receipt id.
  expect(new Set(receipts.map((receipt) => receipt?.id)).size).toBe(2)
})

const withMedia: HarnessToolOutcome = { ...seen, mediaSourceIds: ['source-1'] }
/**
 * Drops the records and keeps the events, so each result can be found but has no digest to vouch
 * for it.
 */
const { records: _, ...undurable } = journalOf({ c1: seen, c2: seen })

// c1 is good in every row and still nothing is returned, since one bad call fails the whole turn.
// In the last row media are allowed, but without a resolver or a deferral the source has no asset
// to become.
it.each<[string, HarnessJournalSnapshot, Partial<ToolResultsInput>?]>([
  ['RESULT_MISSING', journalOf({ c1: seen })],
  ['RESULT_UNKNOWN', journalOf({ c1: seen, c2: { status: 'uncertain', effects: 'unknown', content: '' } })],
  ['RESULT_NOT_DURABLE', undurable],
  ['SOURCE_CHANGED', journalOf({ c1: seen, c2: seen }, 'Another answer')],
  ['MEDIA_NOT_CONNECTED', journalOf({ c1: seen, c2: withMedia })],
  ['MEDIA_NOT_CONNECTED', journalOf({ c1: seen, c2: withMedia }), { allowMedia: true }],
])('tells the model nothing when a result is not what it must be: %s', (reason, journal, more) => {
  expect(() => materialize(journal, more)).toThrow(`HARNESS_CONTINUATION_${reason}`)
})

it('shows the media of a result once they are uploaded', () => {
  const journal = journalOf({ c1: seen, c2: withMedia })
  const resolved = materialize(journal, { allowMedia: true, resolveSourceMedia: () => ['asset-1'] })
  // c1 names no media and gets an empty list without the resolver being asked.
  expect(resolved.map(({ message }) => message.mediaAssetIds)).toEqual([[], ['asset-1']])
  // Deferred sources are left out and not refused; the caller has to fill them in.
  expect(materialize(journal, { allowMedia: true, deferSourceMedia: true })[1]!.message.mediaAssetIds).toEqual([])
})

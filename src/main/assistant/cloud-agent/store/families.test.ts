/*
 * Shows how a record family extends the run store: foldRecord takes a record into the tool's
 * state, projectTool decides what of it is visible, and operations adds a method that writes. The
 * sample family checks its times only while folding, so a refused write proves that records are
 * folded before they are kept.
 */
import { expect, it } from 'vitest'
import { asRecord } from '#shared/kit/values.ts'
import { fail } from '../schema/fields.ts'
import type { RecordFamily } from '../types.ts'
import { hash, openRunStore, REQUEST, START_V2, startRun } from './testing.ts'

const KIND = 'provider-process-tool-retained-outcome-v2'

/** Notes whose times never go back. */
const NOTES: RecordFamily = {
  foldRecord(state, record, _scope, priorRecords, start) {
    if (record.kind !== KIND) return false
    // The prior record may be of another kind: the tool request at 2000 comes before the first
    // note, so its time is the earliest that note may have.
    const last = priorRecords().at(-1)!
    // Equal times pass, which the last call relies on by giving both notes 2002.
    if (record.occurredAt < last.occurredAt) fail('IDENTITY_CONFLICT', 'a note goes back')
    const tool = state.tools.get('call-1')!
    tool.note = `${String(asRecord(record.payload).text)} of ${start!.modelId} after ${last.kind}`
    return true
  },
  // The note's text is added only when private data is asked for; the plain read below must not
  // contain ownerRetainedV2.
  projectTool: (tool, includePrivate, next) =>
    tool.note
      ? Object.freeze({
          ...next(),
          owner: { state: 'noted' },
          ...(includePrivate && { ownerRetainedV2: { note: tool.note } }),
        })
      : next(),
  operations: ({ withCurrent, readRoutedPrivateCurrent, appendGuardedCurrent, appendManyCurrent }) => ({
    async note(input) {
      const { texts, at } = input as { readonly texts: readonly string[]; readonly at: () => number }
      return withCurrent(REQUEST.scope, REQUEST.requestId, async (routed) => {
        if (texts.length === 1) await appendGuardedCurrent(routed, KIND, { text: texts[0] }, at)
        else
          await appendManyCurrent(
            routed,
            texts.map((text) => ({ kind: KIND, payload: { text }, occurredAt: at() })),
          )
        return (await readRoutedPrivateCurrent(routed))!.tools[0]
      })
    },
  }),
}

it('lets a family fold, show and write its own records, and writes none that would not fold', async () => {
  const store = openRunStore(undefined, { families: [NOTES] })
  const note = (texts: readonly string[], at: () => number) =>
    (store as unknown as { note: Function }).note({ texts, at })
  await startRun(store, START_V2)
  const call = { toolCallId: 'call-1', requestSequence: 1, nameDigest: hash('tool') }
  await store.recordToolRequest({ ...REQUEST, providerRunId: 'cloud-1', ...call, now: 2000 })
  const first = 'a of vendor/model after provider-process-tool-requested'
  expect(await note(['a'], () => 2001)).toMatchObject({ ownerRetainedV2: { note: first } })
  expect((await store.read(REQUEST)) as object).toEqual({
    status: 'ok',
    state: expect.objectContaining({ tools: [expect.not.objectContaining({ ownerRetainedV2: expect.anything() })] }),
  })
  await expect(note(['b'], () => 1999)).rejects.toThrow('IDENTITY_CONFLICT: a note goes back')
  let time = 2003
  // The clock runs backwards here: b gets 2003 and c gets 2002, so c breaks the rule against b of
  // the same batch. Neither may remain, or the later batch at 2002 would itself go back behind
  // 2003.
  await expect(note(['b', 'c'], () => time--)).rejects.toThrow('a note goes back')
  const stopped = () => expect.unreachable('stopped meanwhile')
  await expect(note(['b'], stopped)).rejects.toThrow('stopped meanwhile')
  expect(await note(['b', 'c'], () => 2002)).toMatchObject({
    ownerRetainedV2: { note: `c of vendor/model after ${KIND}` },
  })
})

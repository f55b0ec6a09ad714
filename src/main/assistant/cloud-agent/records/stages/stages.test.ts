/*
 * Checks the stage records of a recorded generation, once through a store opened over the
 * recording and once through the bare fold. The journal's bytes are verified while the module
 * loads, and the records are shared by the cases after that. Each change therefore builds a new
 * list and leaves the shared records as they are.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { type JournalRecord, verifyJournalBytes } from '#main/platform/files/journal-records.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord } from '#shared/kit/values.ts'
import { fold } from '../../schema/fold.ts'
import { openRecorded, recordedScope } from '../../store/testing.ts'
import type { ToolOwnerIdentity } from '../../types.ts'
import { canvasOwnerFamily, type ToolOwnerStoreV2 } from '../owners/owner-family.ts'
import { queryFamily } from '../queries/query-family.ts'
import { sourceFamily } from '../sources/source-store.ts'
import { STAGE_KIND, type StageRecord } from './stage-chain.ts'
import { type GenerationStageStore, stageFamily } from './stage-store.ts'

// A picture that was paid for, installed and told to the model.

const families = [queryFamily, sourceFamily, canvasOwnerFamily, stageFamily]
const scope = recordedScope('generations')
const request = { scope, requestId: 'request-1' }
const journal = readFileSync(join(import.meta.dirname, '../../store/recorded/generations/run.jsonl'))
const records = verifyJournalBytes(journal, {
  journal: 'provider-process-run',
  store: 'run',
  scopeDigest: scopeDigest(scope),
})
/**
 * Meant for records of `STAGE_KIND` alone: the payload is cast, not checked.
 */
const stageOf = ({ payload }: JournalRecord) => asRecord(payload).stage as StageRecord
const stages = records.filter(({ kind }) => kind === STAGE_KIND)

it('still reads the journal of a generation, whose proven stages are not written again', async () => {
  const store = openRecorded('generations', { families }) as unknown as GenerationStageStore & ToolOwnerStoreV2
  const { identity } = stageOf(stages[0]!).candidate
  const view = await store.readGenerationStageV2({ identity })
  expect(view).toMatchObject({ stage: 'verified', taskId: 'task-1', result: { assets: [{ id: 'made' }] } })
  // Neither hooks nor a later time are given. That suffices because "submitted" stands in the
  // history, so the answer comes before a generation owner would be needed.
  const again = await store.recordGenerationStageV2({ identity, stage: 'submitted', now: 0 })
  expect(again).toEqual({ ...view, disposition: 'replay' })
  expect(JSON.parse((await store.readToolResultV2(identity)).resultText)).toMatchObject({ status: 'succeeded' })
  // One differing digest makes another identity, which is refused instead of being answered as a
  // call without stages.
  const other: ToolOwnerIdentity = { ...identity, actionGrantDigest: '0'.repeat(64) }
  await expect(store.readGenerationStageV2({ identity: other })).rejects.toThrow('IDENTITY_CONFLICT')
})

type Change = (records: readonly JournalRecord[]) => readonly JournalRecord[]
/**
 * The kind is tested first, because `stageOf` can read only stage records.
 */
const without =
  (stage: string): Change =>
  (all) =>
    all.filter((record) => record.kind !== STAGE_KIND || stageOf(record).candidate.stage !== stage)
/**
 * Finds the first stage by reference, so it works on lists that hold the very objects of
 * `records`.
 */
const changeFirst =
  (change: (record: JournalRecord) => object): Change =>
  (all) =>
    all.map((record) => (record === stages[0] ? ({ ...record, ...change(record) } as JournalRecord) : record))

it.each<[string, Change]>([
  ['a payment that was not written before', without('submitted')],
  ['a result that nobody has proven', without('verified')],
  ['a stage at another time', changeFirst(({ occurredAt }) => ({ occurredAt: occurredAt + 1 }))],
  [
    'a stage with another digest',
    changeFirst((record) => ({ payload: { stage: { ...stageOf(record), stageDigest: '0'.repeat(64) } } })),
  ],
  ['a stage after the report', (all) => [...all, stages.at(-1)!]],
])('%s makes the journal unreadable', async (_fault, change) => {
  // The fold takes the start descriptor beside the records, so it is read through a store first.
  const start = await openRecorded('generations', { families }).readStartDescriptor(request)
  const startDescriptor = start.status === 'ok' ? start.descriptor : expect.unreachable(start.status)
  const read = (given: readonly JournalRecord[]) => fold(given, { scope, generation: 1, families, startDescriptor })
  // The unchanged records must fold; otherwise the throw below would say nothing about the change.
  expect(read(records).tools).toHaveLength(2)
  expect(() => read(change(records))).toThrow(/TAIL_INVALID|TRANSITION_INVALID/)
})

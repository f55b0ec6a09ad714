/*
 * Reads a recorded run journal back through the fold, intact and then with one record altered, to
 * show that the saved canvas behind a change can be rebuilt and that an altered journal is
 * refused. The first test goes through the opened store and its source reader. The second verifies
 * the recorded bytes, swaps one record in memory and folds the result directly. The third needs no
 * journal and checks only how bytes are cut into pieces and joined.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { sha256 } from '#primitives'
import { type JournalRecord, verifyJournalBytes } from '#main/platform/files/journal-records.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { RUN } from '../../../records/runs/testing.ts'
import { fold } from '../../schema/fold.ts'
import { hash, openRecorded, REQUEST } from '../../store/testing.ts'
import { canvasOwnerFamily } from '../owners/owner-family.ts'
import { queryFamily } from '../queries/query-family.ts'
import { cutSource, joinSource } from './source-chunks.ts'
import { type MutationSourceStore, sourceFamily } from './source-store.ts'

// A text node that was changed after a query and a look at its details.

const families = [queryFamily, sourceFamily, canvasOwnerFamily]
const RECORDED = join(import.meta.dirname, '../../store/recorded/changes/run.jsonl')
/**
 * Names the call that asked for the change. Replacing toolCallId alone points a read at another
 * call of the same run.
 */
const identity = { ...REQUEST, providerRunId: 'cloud-1', modelCallRef: 'call-a', toolCallId: 'change' }

it('still reads the journal of a change, and the canvas that it was planned on', async () => {
  const store = openRecorded('changes', { families })
  const answer = await store.read(REQUEST)
  const tools = answer.status === 'ok' ? answer.state.tools : expect.unreachable(answer.status)
  expect(tools.at(-1)).toMatchObject({ submissionState: 'submitted', owner: { state: 'reported' } })
  const { readMutationSourceV2 } = store as unknown as MutationSourceStore
  const { bundle, details, draft, reference } = await readMutationSourceV2({ identity })
  expect(draft.nodes).toMatchObject([{ id: 'a', data: { text: '海' } }])
  expect(details).toEqual([])
  const { nodeRef } = bundle.source.nodes[0]!.descriptor
  // Handing the digest back pins the second read to the source that the first one returned; any
  // other digest is an identity conflict, as shown below.
  const { sourceDigest } = reference
  const detailed = await readMutationSourceV2({ identity, nodeRef, sourceDigest })
  expect(detailed.details).toMatchObject([{ page: { detail: { text: { text: '海' } } } }])
  // A node without acknowledged details is an error, while a read that asks for no node gets an
  // empty list.
  await expect(readMutationSourceV2({ identity, nodeRef: `node-${'0'.repeat(48)}` })).rejects.toThrow(
    'requires acknowledged current node details',
  )
  await expect(readMutationSourceV2({ identity, sourceDigest: hash('other') })).rejects.toThrow('IDENTITY_CONFLICT')
  // The call exists under this id, but it has no seal of its own.
  await expect(readMutationSourceV2({ identity: { ...identity, toolCallId: 'details' } })).rejects.toThrow('not sealed')
})

type Change = (record: JournalRecord) => readonly JournalRecord[]
const drop: Change = () => []
const twice: Change = (record) => [record, record]
/**
 * Moves the record past the expiry of the query's bundle, which the fold compares with occurredAt.
 */
const late: Change = (record) => [{ ...record, occurredAt: record.occurredAt + 300_000 }]
const withMember =
  (member: string, changes: UnknownRecord): Change =>
  (record) => {
    // Only the named member is carried over, so this suits payloads that hold a single member.
    const payload = { [member]: { ...asRecord(asRecord(record.payload)[member]), ...changes } }
    return [{ ...record, payload } as unknown as JournalRecord]
  }

const CHUNK = 'provider-process-mutation-source-chunk-v2'
const SEALED = 'provider-process-mutation-source-sealed-v2'

it.each<[string, string, Change, string]>([
  ['a canvas without its bytes', CHUNK, drop, 'TAIL_INVALID'],
  ['the same bytes again', CHUNK, twice, 'TAIL_INVALID'],
  ['other bytes', CHUNK, withMember('chunk', { contentBase64: 'AAAA' }), 'TAIL_INVALID'],
  ['bytes that are read too late', CHUNK, late, 'TAIL_INVALID'],
  ['a canvas that was never sealed', SEALED, drop, 'TAIL_INVALID'],
  ['a canvas that is sealed twice', SEALED, twice, 'TAIL_INVALID'],
  ['the seal of something else', SEALED, withMember('reference', { byteLength: 1 }), 'TAIL_INVALID'],
  ['a query whose answer never arrived', 'provider-process-tool-query-acknowledged-v2', drop, 'IDENTITY_CONFLICT'],
])('a journal with %s is refused', async (_label, kind, change, fault) => {
  const started = await openRecorded('changes', { families }).readStartDescriptor(REQUEST)
  const startDescriptor = started.status === 'ok' ? started.descriptor : expect.unreachable(started.status)
  const journal = { journal: 'provider-process-run', store: 'run', scopeDigest: scopeDigest(RUN) } as const
  // Verification comes before the alteration, so what is refused below is refused by the fold and
  // not by the reading of the bytes.
  const records = verifyJournalBytes(readFileSync(RECORDED), journal)
  // Takes the first record of the kind. The kind must occur in the recording, since an index of -1
  // would make toSpliced cut the last record instead.
  const index = records.findIndex((record) => record.kind === kind)
  const changed = records.toSpliced(index, 1, ...change(records[index]!))
  const foldAll = (given: readonly JournalRecord[]) =>
    fold(given, { scope: RUN, generation: 1, families, startDescriptor })
  // The untouched records must fold first, or the failure below could have another cause than the
  // change.
  foldAll(records)
  expect(() => foldAll(changed)).toThrow(`ASSISTANT_PROVIDER_PROCESS_RUN_STORE_${fault}`)
})

it.each([
  [32_768, [32_768]],
  [32_769, [32_768, 1]],
])('a file of %i bytes is cut into pieces and put together again', (length, sizes) => {
  // The letter takes one byte in UTF-8, so 32,769 letters are 32,769 bytes: one full piece of
  // 32,768 and one of a single byte.
  const bytes = Buffer.alloc(length, 'a')
  const queryReference = { ...identity, captureId: `capture-${'0'.repeat(36)}`, openedDigest: hash('o') }
  const source = { identity, queryReference: { ...queryReference, sealedDigest: hash('s') } }
  const chunks = cutSource({ ...source, fileDigest: sha256(bytes) }, bytes)
  expect(chunks.map(({ contentBase64 }) => Buffer.from(contentBase64, 'base64').length)).toEqual(sizes)
  expect(joinSource(chunks)).toBe(bytes.toString())
  // The file digest travels with the pieces, so bytes that do not match it are refused.
  expect(() => joinSource(cutSource({ ...source, fileDigest: hash('other') }, bytes))).toThrow('TAIL_INVALID')
})

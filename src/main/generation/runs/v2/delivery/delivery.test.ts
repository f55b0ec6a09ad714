/*
 * Follows a finished result from its download through staging to the record of the saved run, and
 * tests how decoders take turns. One run is built when the module loads: a prepared request, a
 * result of four candidates and the submission state after its events. The cases share these
 * constants, while each call of stage gets a new folder and a new read counter. The readers are
 * stubs that answer from memory, but the staged files are really written, so a test can count
 * them.
 */
import { readdirSync } from 'node:fs'
import { describe, expect, it } from 'vitest'
import { sha256 } from '#primitives'
import { codedError } from '#shared/kit/errors.ts'
import { stableResult } from '#shared/models/protocols/run-v2/replies.ts'
import { changed, HEX, IMAGINE_PROFILE } from '#shared/models/protocols/testing.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import type { PaidEntry } from '#main/generation/records/results/journal-types.ts'
import { sealedOutcomeDigest } from '#main/generation/records/results/sealed-outcome.ts'
import { stagingDirectory } from '#main/storage/grants/work/staging-paths.ts'
import * as submissionState from '#main/generation/records/run-v2/submission-state.ts'
import {
  ACK,
  API_ORIGIN,
  APPROVAL,
  picture,
  preparedFor,
  PREVIEW,
  quoteFor,
  START,
  stateAfter,
  success,
  TARGET,
} from '../testing.ts'
import { AUTHORIZED_SCHEMA, complete } from '#main/generation/records/run-v2/manual-record.ts'
import { assertMaterialized } from '#main/generation/records/run-v2/materialized.ts'
import { inDecodeTurn } from './result-download.ts'
import { type StagedAsset, stageResult } from './result-staging.ts'

const buffer = Buffer.from('png')
/**
 * The size is 3 because the buffer holds three letters. The digest comes from the same buffer, and
 * the result below repeats it, so the decoded bytes match what the result promises.
 */
const decoded = { buffer, mimeType: 'image/png', sizeBytes: 3, contentSha256: sha256(buffer) }
const binding = {
  kind: 'image',
  generationAttemptId: 'run-1',
  nodeTitle: '图片',
  modelTitle: '画师',
  accountDigest: HEX,
} as const
const prepared = preparedFor(IMAGINE_PROFILE)
/**
 * The four candidates differ in asset id and index but share one digest, which is what lets a test
 * show that equal bytes still get separate files.
 */
const { result, status } = success(
  [0, 1, 2, 3].map((index) => ({
    role: 'candidate',
    index,
    asset: picture(`c${index}`, { sha256: decoded.contentSha256 }),
  })),
  prepared,
)

const quote = quoteFor(prepared)
/**
 * Each event builds on those before it, so the order matters. The digests are taken from the quote
 * and the prepared request; the shared acknowledgement has its request digest replaced to belong
 * to this run.
 */
const state = stateAfter(
  [
    { type: 'quote-claimed', ordinal: 1 },
    { type: 'quoted', quote },
    { type: 'approved', quoteDigest: quote.quote.quoteDigest },
    { type: 'dispatch-requested' },
    { type: 'task-ack', ack: { ...ACK, requestDigest: prepared.requestDigest } },
    { type: 'status', status },
    { type: 'result', result: stableResult(result) },
    { type: 'delivery-claimed' },
  ],
  submissionState.initial(prepared, HEX),
)

/** Stages four candidates of equal bytes; `failures` names the reads that fail, counted from 1. */
function stage(failures: Record<number, Error> = {}, allowedReads = Infinity) {
  const request = { projectFolderPath: temporaryFolder() }
  let reads = 0
  // The counter rises before the lookup and counts repeated reads too. With a failure under 2,
  // candidate 1 is read twice and the four candidates take five reads.
  const read = () => (failures[++reads] ? Promise.reject(failures[reads]!) : Promise.resolve(decoded))
  const staging = stageResult({
    binding,
    request,
    result,
    status,
    prepared,
    apiOrigin: API_ORIGIN,
    // The clock stands still at START, so no result can expire in the middle of a test.
    now: () => START,
    readers: { downloadImageAsset: read, downloadMediaAsset: read },
    // With allowedReads at 2 the owner is refused as soon as the third read has been counted, that
    // is, between the download of the third file and its staging.
    assertDelivery: () => (reads > allowedReads ? Promise.reject(new Error('lease lost')) : undefined),
    waitForRetry: async () => {},
  })
  return {
    staging: staging as Promise<StagedAsset[]>,
    // Both are functions because the count and the folder matter at the moment a test asks, after
    // staging has ended.
    reads: () => reads,
    files: () => readdirSync(stagingDirectory(request)),
  }
}

describe('staging a result', () => {
  it('gives each candidate its own file and mark, past a lost transfer and without any address', async () => {
    const { staging, files } = stage({ 2: codedError('IMAGE_RUN_HTTP_UNCONFIRMED') })
    const assets = await staging
    expect(assets.map(({ candidateIndex }) => candidateIndex)).toEqual([1, 2, 3, 4])
    expect([new Set(assets.map(({ id }) => id)).size, files().length]).toEqual([4, 4])
    // Searching the serialized assets also reaches an address inside a nested field.
    expect(JSON.stringify(assets)).not.toContain(API_ORIGIN)
  })

  it.each([
    ['a damaged third file', () => stage({ 3: codedError('IMAGE_RUN_ASSET_BYTES') })],
    ['an owner that loses its lease', () => stage({}, 2)],
  ])('stops at %s and leaves no file', async (_name, start) => {
    const { staging, files, reads } = start()
    await expect(staging).rejects.toThrow(/ASSET_BYTES|lease lost/)
    // Both cases end after three reads: damaged bytes are not fetched again, and the lost lease
    // shows in the check that follows the third read. The two files staged by then have been
    // removed.
    expect([reads(), files()]).toEqual([3, []])
  })
})

// Each row changes one member of a kept result. The third asset has candidateIndex 3, so 2 is a
// wrong place, and a length of 3 cuts off the fourth asset.
it.each<[string, unknown, string]>([
  ['assets.2.candidateIndex', 2, 'RESULT_MATERIALIZATION'],
  ['assets.0.contentSha256', HEX, 'RESULT_MATERIALIZATION'],
  ['assets.0.url', API_ORIGIN, 'RESULT_MATERIALIZATION'],
  ['assets.length', 3, 'RESULT_MATERIALIZATION'],
  ['taskId', 'other', 'RESULT_MATERIALIZATION'],
  ['assets.0.cloudMediaOriginJson', '{}', 'MEDIA_ORIGIN'],
])('a kept result with another %s is not the recorded one', async (path, member, reason) => {
  const kept = { taskId: ACK.taskId, assets: await stage().staging }
  // The unchanged result has to pass first; otherwise the failure below could have another cause
  // than the one changed member.
  assertMaterialized(binding, kept, state)
  expect(() => assertMaterialized(binding, changed(kept, path, member), state)).toThrow(reason)
})

it('counts a manual run as saved only by the sealed outcome of its own node and task', async () => {
  const approval = { ...APPROVAL, requestDigest: prepared.requestDigest, quoteDigest: quote.quote.quoteDigest }
  const record = { schema: AUTHORIZED_SCHEMA, target: TARGET, createdAt: START, preview: PREVIEW, approval, state }
  const assets = (await stage().staging).map((asset) => ({
    asset,
    contentSha256: HEX,
    materializedAssetReceiptId: asset.id,
  }))
  // The changes are spread last, so they override the target, and the digest is taken over the
  // changed lease. An entry for another node therefore has a digest that matches and must be
  // refused for its owner.
  function sealed(leaseChanges: object = {}, completedAt = START) {
    const workflowIdentity = { workflowId: TARGET.workflowId, fileName: TARGET.workflowFileName }
    const lease = { ...TARGET, workflowIdentity, taskId: ACK.taskId, ...leaseChanges }
    const normalizedOutcome = {
      status: 'succeeded',
      taskId: ACK.taskId,
      assets,
      completedAt,
      modelTitle: '',
      output: '',
    }
    const outcomeDigest = sealedOutcomeDigest(lease as never, normalizedOutcome as never)
    return {
      phase: 'sealed-recoverable',
      recoveryEnvelope: { lease, normalizedOutcome, outcomeDigest },
    } as unknown as PaidEntry
  }

  const saved = complete(record, sealed())
  expect(saved.state.savedOutcomeDigest).toBe(sealed().recoveryEnvelope.outcomeDigest)
  // Completing again with the same outcome changes nothing, while a completion time higher by 1
  // makes it another outcome, which a saved record refuses.
  expect(complete(saved, sealed())).toEqual(saved)
  expect(() => complete(saved, sealed({}, START + 1))).toThrow('MANUAL_COMPLETION')
  for (const entry of [
    sealed({ nodeId: 'other' }),
    changed(sealed(), 'phase', 'released-pending'),
    changed(sealed(), 'recoveryEnvelope.outcomeDigest', HEX),
  ]) {
    // The entries are tried on the record that is not yet saved, so the refusal comes from the
    // entry and not from an outcome already kept.
    expect(() => complete(record, entry)).toThrow('MANUAL_COMPLETION')
  }
})

it('lets results that arrive together decode one after another, and a stopped one leave the queue', async () => {
  const started: string[] = []
  // The empty function only fills the variable until the promise executor, which runs at once,
  // puts the resolver in its place.
  let finishFirst = () => {}
  const firstDecode = new Promise<void>((resolve) => (finishFirst = resolve))
  // push answers the new length, which is at least 1, so the turn goes on to wait for firstDecode
  // after noting its name.
  const decode = (name: string, signal?: AbortSignal) =>
    inDecodeTurn(signal, async () => started.push(name) && firstDecode)
  const stop = new AbortController()
  const [first, stopped, last] = [decode('first'), decode('stopped', stop.signal), decode('last')]
  stop.abort()
  await expect(stopped).rejects.toThrow('GENERATION_RUN_V2_HTTP_ABORTED')
  // The stopped call has already been rejected while the first still holds its turn, so the stop
  // did not wait for the queue, and the last has not begun.
  expect(started).toEqual(['first'])
  finishFirst()
  await Promise.all([first, last])
  expect(started).toEqual(['first', 'last'])
})

/*
 * The tests run the journal from plain documents up to the stores built on it. Tables of documents
 * pin down what the reader accepts, which message a refusal carries and which version a rewrite
 * chooses. The tests that touch files each work in a temporary folder, with a fixed clock in place
 * of the real time where time matters. Versions, expiry times and the limit of 128 records are set
 * exactly at their borders, so small changes to these numbers change what is tested.
 */
import { describe, expect, it } from 'vitest'
import { HEX, IMAGE_PROFILE } from '#shared/models/protocols/testing.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { MANUAL_RECORD_RULES } from '../../records/run-v2/manual-record.ts'
import * as referenceRecord from '../../records/references/reference-record.ts'
import { APPROVAL, preparedFor, PREVIEW, QUOTE, START, TARGET } from '../../runs/v2/testing.ts'
import { jsonOf, putFile } from '#main/storage/projects/testing.ts'
import { REFERENCE_RECORD_RULES } from '../../records/record-states.ts'
import { journalFilePath, readStorageIdentity } from '#main/storage/grants/work/staging-paths.ts'
import { normalizeJournalDocument } from './journal-schema.ts'
import { createManualSubmissionStore, retireUnsubmittedManualPreviews } from './manual-submissions.ts'
import { readDocument, withEntries, writeDocument } from './pending-document.ts'
import { createReferencePreparationStore } from './reference-preparations.ts'
import type { GenerationPendingEntry } from '../../records/results/journal-types.ts'

const file = {
  contentSha256: 'a'.repeat(64),
  promotedRelativePath: '.tessary/artifacts/1.png',
  sizeBytes: 1,
  stagingFileName: 's.png',
}
const names = {
  commitLeaseId: 'lease',
  createdAt: 1,
  generationAttemptId: 'attempt',
  journalId: 'entry',
  nodeId: 'node',
  taskId: 'task',
  workflowFileName: 'a.kelpflow.json',
  workflowId: 'a',
}
/**
 * The normal form that every readable document below must come to, whichever version it was
 * written in.
 */
const picture: GenerationPendingEntry = { ...names, assets: [{ ...file, ordinal: 0 }], phase: 'prepared-promoting' }
const video: GenerationPendingEntry = { ...picture, resultPolicy: 'media-result-v1', nodeType: 'video' }
/**
 * A text result has no files, so its empty asset list is valid only at level 5.
 */
const transcript: GenerationPendingEntry = { ...picture, assets: [], resultPolicy: 'text-result-v1', nodeType: 'audio' }
/**
 * Builds a version 3 document with one entry that differs from the valid picture in the given
 * fields only, so a refusal can be traced to that change.
 */
const v3 = (change: object) => ({ version: 3, entries: [{ ...picture, ...change }] })
const withAsset = (change: object) => v3({ assets: [{ ...file, ordinal: 0, ...change }] })
const GENERAL = '生成 pending journal 损坏或无效。'

describe('the pending journal', () => {
  it.each<[string, object]>([
    ['version 1', { version: 1, entries: [{ ...names, ...file, phase: 'promoted-pending' }] }],
    ['version 2', { version: 2, entries: [{ ...picture, phase: 'promoted-pending' }] }],
    [
      'numbers as texts',
      { ...withAsset({ sizeBytes: '1', promotedRelativePath: '.tessary\\artifacts\\1.png' }), version: '3' },
    ],
    ['version 8', { version: 8, entries: [picture], submissions: [], referencePreparations: [], localFrames: [] }],
  ])('reads %s', (_what, document) => {
    expect(normalizeJournalDocument(document).entries).toEqual([picture])
  })

  // The expected message also fixes the order of the checks. A video in version 3 fails on its
  // unknown keys with the general message, before its policy is looked at; the text entry with an
  // asset in version 5 passes the asset and key checks and fails on the policy.
  it.each<[object, string]>([
    [{ version: '4', entries: [] }, '生成 pending journal 版本不受支持。'],
    [{ version: 9, entries: [] }, '生成 pending journal 版本不受支持。'],
    [{ version: 4, entries: [], submissions: [] }, GENERAL],
    [{ version: 6, entries: [], submissions: [] }, '生成参考准备记录无效。'],
    [{ version: 3, entries: [picture, picture] }, GENERAL],
    [{ version: 3, entries: [video] }, GENERAL],
    [
      { version: 5, submissions: [], entries: [{ ...transcript, assets: picture.assets }] },
      '生成 pending 媒体策略无效。',
    ],
    [v3({ taskId: ' ' }), '生成 pending journal taskId 缺失。'],
    [v3({ phase: 'sealed-recoverable' }), 'sealed pending 缺少恢复信封。'],
    [v3({ recoveryEnvelope: {} }), 'prepared pending 不得携带恢复信封。'],
    [withAsset({ ordinal: 1 }), GENERAL],
    [withAsset({ promotedRelativePath: '.tessary/artifacts/../../a.kelpflow.json' }), GENERAL],
    [withAsset({ stagingFileName: '../project.json' }), GENERAL],
  ])('refuses case %#', (document, message) => {
    expect(() => normalizeJournalDocument(document)).toThrow(message)
  })

  // The entries raise the version: a video lifts 3 to 4, and a text result lifts 5 to 7, which
  // adds an empty referencePreparations. Without entries, version 4 falls back to 3, but a
  // document with submissions stays at 5.
  it.each<[number, GenerationPendingEntry[], object]>([
    [3, [video], { version: 4 }],
    [4, [], { version: 3 }],
    [5, [video], { version: 5, submissions: ['kept'] }],
    [5, [transcript], { version: 7, submissions: ['kept'], referencePreparations: [] }],
  ])('rewrites the entries of version %i, case %#', (version, entries, expected) => {
    // Spreading false adds nothing, so only versions from 5 on get a submissions section.
    const previous = { version, entries: [], ...(version >= 5 && { submissions: ['kept'] }) }
    expect(withEntries(previous, entries)).toEqual({ ...expected, entries })
  })

  it('never overwrites what another writer put there after the read', () => {
    const request = { projectFolderPath: temporaryFolder() }
    const path = journalFilePath(request)
    // The document is read while the arguments are evaluated, before the write starts. The hook
    // then puts a foreign entry in the file at the last stage before writing, which is the gap the
    // conflict check must cover.
    const write = () =>
      writeDocument(request, readDocument(request), { version: 3, entries: [picture] }, (stage) => {
        if (stage === 'before-scoped-file-write') putFile(path, v3({ journalId: 'other' }))
      })
    expect(write).toThrow('GENERATION_RUN_V2_MANUAL_JOURNAL_CONFLICT')
    // The foreign entry must still be there: a refused write leaves the file as it found it.
    expect(jsonOf(path)).toEqual(v3({ journalId: 'other' }))
  })
})

it('moves a manual submission only at its version, through its approval, and retires mere previews', () => {
  const rules = MANUAL_RECORD_RULES
  const access = { request: { projectFolderPath: temporaryFolder() }, guard: () => true }
  const root = readStorageIdentity(access.request.projectFolderPath)
  // Each call makes a new store over the same folder, so what one store sees of another's work has
  // gone through the file.
  const storeOf = (generationAttemptId: string, storageIdentity: string = root) =>
    createManualSubmissionStore(rules, {
      ...access,
      now: () => START,
      target: { ...TARGET, generationAttemptId, storageIdentity },
    })
  const captureOf = (clientRunId: string) => ({
    prepared: preparedFor(IMAGE_PROFILE, { clientRunId }),
    accountDigest: HEX,
    preview: PREVIEW,
  })
  const store = storeOf('run-1')
  // Both captures carry a preview, so both records start without an approval at version 0.
  store.capture(captureOf('run-1'))
  storeOf('preview').capture(captureOf('preview'))
  // The version grows by one with each event: claimed at 0, quoted at 1, so the approval has to
  // name 2.
  store.append(0, { type: 'quote-claimed', ordinal: 1 })
  store.append(1, { type: 'quoted', quote: QUOTE })

  expect(() => store.capture(captureOf('run-1'))).toThrow('MANUAL_ATTEMPT_EXISTS')
  // Refused calls must not use up the version. After this one and the two bad approvals, the good
  // approval still succeeds at 2 and leads to 3.
  expect(() => store.append(2, { type: 'approved' })).toThrow('MANUAL_APPROVAL_REQUIRED')
  // The store's clock stands at START, so this approval lies one millisecond in the future.
  expect(() => store.approve(2, { ...APPROVAL, at: START + 1 })).toThrow('MANUAL_APPROVAL')
  expect(() => store.approve(2, { ...APPROVAL, userChargeLimitPoints: '1' })).toThrow('MANUAL_APPROVAL')
  expect(store.approve(2, APPROVAL).state.version).toBe(3)
  // The approval has moved the record to 3, so a caller that still holds 2 is out of date.
  expect(() => store.append(2, { type: 'dispatch-requested' })).toThrow('MANUAL_JOURNAL_CONFLICT')
  expect(() => storeOf('run-1', '0:0').read()).toThrow('MANUAL_ROOT_CHANGED')
  // The callback agrees to everything, yet run-1 stays, because it has an approval.
  expect(retireUnsubmittedManualPreviews(rules, { ...access, shouldRetire: () => true })).toEqual(['preview'])
  expect(readDocument(access.request).value).toMatchObject({ version: 5, submissions: [store.read()] })
})

describe('renewing a reference preparation', () => {
  const file = { sha256: HEX, mimeType: 'audio/wav', sizeBytes: 1 }
  const asset = { id: 'asset', type: 'audio', ...file, width: null, height: null, durationMs: 1 }
  // The uploaded asset expires exactly at START; a renewal at START finds it expired, and one a
  // millisecond earlier does not.
  const expiresAt = new Date(START).toISOString()
  const metadata = { ok: true, protocol: 'runtime-media-input-v1', asset: { ...asset, expiresAt } }
  // The number goes into the source asset id, which makes the manifests distinct and lets the last
  // test read back which records remain.
  const manifestOf = (number: number) => ({
    accountDigest: HEX,
    appId: 'app',
    contextDigest: HEX,
    sources: [{ sourceIndex: 0, sourceAssetId: String(number), kind: 'audio', ...file, origin: null }],
  })
  const upload = [
    { type: 'requested', index: 0 },
    { type: 'acknowledged', index: 0, assetId: 'asset' },
    { type: 'metadata', index: 0, metadata },
  ]
  // Fills the section with 128 records. The first stops after the request, so its outcome is
  // unknown; the others went through all three steps and are verified.
  const stored = Array.from({ length: 128 }, (_, at) =>
    upload.slice(0, at === 0 ? 1 : 3).reduce(referenceRecord.advance, referenceRecord.initial(manifestOf(at))),
  )
  const rules: typeof REFERENCE_RECORD_RULES = {
    ...REFERENCE_RECORD_RULES,
    // Only record 1 counts as used by a run, which protects it from renewal and removal.
    isUsedByUnfinishedRun: ({ id }) => id === stored[1]!.id,
  }

  // Starts from a new folder with the same 128 records each time, so the cases do not affect one
  // another.
  function renewed(number: number, time = START) {
    const request = { projectFolderPath: temporaryFolder() }
    const { id, manifest } = referenceRecord.initial(manifestOf(number))
    putFile(journalFilePath(request), { version: 6, entries: [], submissions: [], referencePreparations: stored })
    createReferencePreparationStore(rules, { request, id, guard: () => true }).renew(manifest, time)
    return rules.cleanList(readDocument(request).value.referencePreparations)
  }

  it.each([
    ['leaves an upload of unknown outcome', 0, START, 'requested'],
    ['leaves one that a run still uses', 1, START, 'verified'],
    ['leaves one that the service still keeps', 2, START - 1, 'verified'],
    ['starts an expired one afresh', 2, START, 'captured'],
  ])('%s', (_what, number, time, phase) => {
    expect(renewed(number, time)[number]!.entries[0]!.phase).toBe(phase)
  })

  // Record 0 has an unknown outcome and record 1 is in use, so record 2 is the first that may go.
  // The new one is put at the end and the count stays at 128.
  it('gives the place of the oldest dispensable record to the 129th', () => {
    const numbers = renewed(128).map(({ manifest }) => Number(manifest.sources[0]!.sourceAssetId))
    expect([numbers.length, numbers.slice(0, 3), numbers.at(-1)]).toEqual([128, [0, 1, 3], 128])
  })
})

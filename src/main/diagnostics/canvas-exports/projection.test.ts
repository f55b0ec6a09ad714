/*
 * Tests the way from a captured canvas and its ledger to the verdict and the written archive.
 * Small builders make a ledger of one attempt and a node whose ids lead to the same references, so
 * a case states only what differs. The projection and the evidence behind it run for real, with
 * the ledger access replaced by two plain functions. The last tests write true archives and search
 * their bytes, then try records that the schema has to refuse.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { buildSafeDiagnosticsArchive, createSafeDiagnosticsArchive } from './safe-archive.ts'
import { validateSafeLedger, validateSafeSnapshot } from './safe-records.ts'
import type { RefKind, SafeDiagnosticsRef, SafeGenerationLedger, SafeGenerationLedgerEvent } from '../ledger/types.ts'
import { projectCandidate } from './projection.ts'
import type { CapturedImageNode, SafeDiagnosticsCaptureCandidate } from '#shared/diagnostics/capture.ts'
import type { SafeDiagnosticsAuthority } from '../captures/types.ts'

/**
 * Gives a repeatable reference that no longer contains the name: 'try' becomes 'attempt_', 26
 * zeros and 747279. The padding brings short names to 32 digits.
 */
const refFor = <Kind extends RefKind>(kind: Kind, identity: string) =>
  `${kind}_${Buffer.from(identity).toString('hex').padStart(32, '0')}` as SafeDiagnosticsRef<Kind>

/**
 * The two times lie 67 seconds apart. An event at the earlier one is past the 30 seconds that a
 * page has to show its result.
 */
const NOW = '2026-03-04T05:06:07.000Z'
const EARLIER = '2026-03-04T05:05:00.000Z'

/**
 * Storage kind and workflow id together give 'project:story', the scope that a candidate must name
 * to be accepted.
 */
const authority: SafeDiagnosticsAuthority = {
  authorityEpoch: 1,
  canvasId: 'story',
  grantId: 'grant',
  ledgerHighWatermark: 4,
  locatorKey: 'place',
  primaryDigest: 'digest',
  rootIdentity: '1:2',
  rootPath: '/x',
  storageKind: 'project',
  workflowFileName: 'story.json',
  workflowId: 'story',
}

/**
 * A case must name the stage; the builder below supplies the rest.
 */
type Event = Partial<SafeGenerationLedgerEvent> & Pick<SafeGenerationLedgerEvent, 'stage'>

/**
 * Events are numbered from 1 in the order given and succeed at the earlier time unless they say
 * otherwise. The second argument is spread last, so it can replace any field of the attempt, its
 * events included.
 */
const ledgerOf = (events: readonly Event[], change: Partial<SafeGenerationLedger['attempts'][number]> = {}) =>
  ({
    schemaVersion: 1,
    evidenceTruncated: false,
    droppedAttemptCount: 0,
    droppedEventCount: 0,
    updatedAt: NOW,
    attempts: [
      {
        attemptRef: refFor('attempt', 'try'),
        workflowRef: refFor('workflow', 'story'),
        nodeRef: refFor('node', 'picture'),
        taskRef: refFor('task', 'job'),
        storageKind: 'project',
        mediaKind: 'image',
        acceptedAt: EARLIER,
        lastEventAt: NOW,
        terminal: true,
        events: events.map((event, index) => ({
          sequence: index + 1,
          at: EARLIER,
          status: 'succeeded',
          reasonCode: 'NONE',
          ...event,
        })),
        ...change,
      },
    ],
  }) satisfies SafeGenerationLedger

/**
 * These ids yield the very references of the attempt above. Changing one of them breaks or loosens
 * the match.
 */
const node: CapturedImageNode = {
  nodeId: 'picture',
  runStatus: 'success',
  inputChanged: false,
  generationAttemptId: 'try',
  taskId: 'job',
  assetId: 'asset-one',
}

/**
 * The node count stays at 2 for one or two image nodes, since a snapshot may not count fewer nodes
 * than it lists.
 */
function projected(
  ledger: SafeGenerationLedger,
  nodes: readonly CapturedImageNode[] = [node],
  scope = 'project:story',
) {
  const candidate: SafeDiagnosticsCaptureCandidate = {
    schemaVersion: 1,
    captureBoundary: 'boundary_1',
    semanticRevisionBefore: 3,
    semanticRevision: 3,
    semanticRevisionAfter: 3,
    mountKey: 'mount',
    scopeKey: scope,
    nodeCount: 2,
    edgeCount: 0,
    imageNodes: nodes,
  }
  // The batch hands out the same function that built the ledger, so both sides agree on every
  // reference.
  const ledgers = {
    readLedger: () => ledger,
    withReferenceBatch: <Value>(project: (given: typeof refFor) => Value) => project(refFor),
  }
  return projectCandidate(authority, candidate, ledgers, NOW)
}

/**
 * A complete run up to the confirmed picture. The applied event has to say whether the content
 * changed, or the confirmation alone would leave the evidence insufficient.
 */
const delivered: Event[] = [
  { stage: 'accepted', status: 'pending' },
  { stage: 'materialized' },
  { stage: 'sealed' },
  { stage: 'durable-committed', journalState: 'finalized' },
  { stage: 'runtime-applied', contentChanged: true, assetReferenceChanged: true },
  { stage: 'presentation-confirmed', sourceIdentityMatched: true },
]
/**
 * The submission comes first because a cloud failure is believed only for a run that was
 * submitted.
 */
const failed = (reasonCode: SafeGenerationLedgerEvent['reasonCode']): Event[] => [
  { stage: 'submitted' },
  { stage: 'failed', status: 'failed', reasonCode },
]

// Traced for the recovered result: recovery counts as the commit and silences the sealed event's
// call for it, the picture was applied 67 seconds before the export, and no confirmation follows,
// so it was not switched. The bare refusal has the reason NONE, which proves no mismatch but
// contradicts the commit beside it.
it.each<[string, readonly Event[], Partial<CapturedImageNode>, string]>([
  ['a picture that is shown', delivered, {}, 'success-changed'],
  ['a page that saw another change', delivered, { contentChanged: false }, 'insufficient-evidence'],
  ['a commit beside a refusal', [...delivered, { stage: 'rejected' }], {}, 'insufficient-evidence'],
  ['a node of another task', delivered, { taskId: 'other' }, 'insufficient-evidence'],
  ['a node that names no task', delivered, { taskId: undefined }, 'success-changed'],
  ['a run that failed at the service', failed('CLOUD_FAILED'), {}, 'cloud-failed'],
  [
    'a run of uncertain fate',
    failed('CLOUD_FAILED'),
    { runOutcomeCode: 'submission-uncertain' },
    'insufficient-evidence',
  ],
  ['a result that could not be written', failed('ASSET_STAGING_FAILED'), {}, 'insufficient-evidence'],
  [
    'the result of another task',
    [{ stage: 'rejected', reasonCode: 'TASK_IDENTITY_MISMATCH', taskMatched: false }],
    {},
    'identity-rejected',
  ],
  [
    'a recovered result',
    [{ stage: 'sealed', journalState: 'recovery-required' }, { stage: 'recovered' }, { stage: 'runtime-applied' }],
    {},
    'presentation-not-switched',
  ],
])('judges %s', (_name, events, change, outcome) => {
  expect(projected(ledgerOf(events), [{ ...node, ...change }]).classification.outcome).toBe(outcome)
})

it('judges the attempt that moved last, and nothing without one', () => {
  const older = ledgerOf(failed('CLOUD_FAILED'), { attemptRef: refFor('attempt', 'first'), lastEventAt: EARLIER })
  const ledger = ledgerOf(delivered)
  const both = { ...ledger, attempts: [...ledger.attempts, ...older.attempts] }
  // Both attempts have a node here, so only the time of the last event can decide between them.
  const nodes = [node, { ...node, generationAttemptId: 'first' }]
  expect(projected(both, nodes).classification).toMatchObject({
    outcome: 'success-changed',
    assetReferenceChanged: true,
  })
  // The ledger still holds a delivered result, yet no node stands for it, so it must not be
  // judged.
  expect(projected(both, []).classification).toEqual({ schemaVersion: 1, outcome: 'insufficient-evidence' })
})

it('judges a failed run although its node no longer names it, but no older result of that node', () => {
  // The task is removed, as the builder would otherwise give this attempt the task of the first
  // one.
  const other = { attemptRef: refFor('attempt', 'second'), nodeRef: refFor('node', 'other'), taskRef: undefined }
  const judge = (events: readonly Event[], change: Partial<CapturedImageNode> = {}) => {
    // The delivered attempt is the older one and stands first in the list, so a search that
    // trusted the list's order would find the wrong attempt.
    const [shown, latest] = [ledgerOf(delivered, { lastEventAt: EARLIER }), ledgerOf(events, other)]
    // This node names no attempt. Only its error status and its node reference can lead to the
    // failed run.
    const unnamed = { nodeId: 'other', runStatus: 'error', inputChanged: false, ...change } as const
    return projected({ ...shown, attempts: [...shown.attempts, ...latest.attempts] }, [node, unnamed]).classification
  }
  expect(judge(failed('CLOUD_FAILED')).outcome).toBe('cloud-failed')
  expect(judge(failed('CLOUD_FAILED'), { runOutcomeCode: 'submission-uncertain' }).outcome).toBe(
    'insufficient-evidence',
  )
  // An idle node claims no failure, so the choice falls back to the delivered picture of the other
  // node.
  expect(judge(failed('CLOUD_FAILED'), { runStatus: 'idle' }).outcome).toBe('success-changed')
  // Here the newest attempt of the node has not failed. The error status alone must not make it
  // the one judged.
  expect(judge([{ stage: 'accepted' }]).outcome).toBe('success-changed')
})

it('refuses the capture of another canvas', () => {
  // Without image nodes, the foreign scope is all that can cause the refusal.
  expect(() => projected(ledgerOf(delivered), [], 'project:other')).toThrow('SAFE_DIAGNOSTICS_CAPTURE_INCONSISTENT')
})

it('writes an archive without a single identity', () => {
  const root = temporaryFolder()
  const input = {
    ...projected(ledgerOf(delivered)),
    exportedAt: NOW,
    appVersion: '1.2.3',
    build: { buildCommit: 'a'.repeat(40), buildDirty: false },
    platform: 'linux',
  }
  const assistant = { availability: 'recorded', evidenceTruncated: true, timeline: { runs: [] }, summary: ['诊断摘要'] }
  const plain = createSafeDiagnosticsArchive(root, buildSafeDiagnosticsArchive(input))
  // Readable text in place of a real zip, so that the search below can find it in the outer
  // archive.
  const generations = { zipBytes: Buffer.from('generations'), evidenceTruncated: false }
  const withAssistant = createSafeDiagnosticsArchive(
    root,
    buildSafeDiagnosticsArchive({ ...input, assistant }, generations),
  )
  // Ledger and generation material are both complete. The truncation of the second archive can
  // come only from the assistant's part.
  expect(plain).toMatchObject({ evidenceTruncated: false, classification: { outcome: 'success-changed' } })
  expect(withAssistant).toMatchObject({ evidenceTruncated: true, assistantAvailability: 'recorded' })
  // Colons and the dot of the export time become hyphens, and 36 characters of a unique id keep
  // two exports of the same moment apart.
  expect(plain.archiveName).toMatch(/^Tessary Hub-画布与生成安全诊断包-2026-03-04T05-06-07-000Z-[0-9a-f-]{36}\.zip$/)
  expect(withAssistant.archiveName).toContain('Tessary Hub-助手画布与生成安全诊断包-')
  const folder = join(root, '.tessary/diagnostics/exports')
  const archives = [plain, withAssistant].map(({ archiveName }) => readFileSync(join(folder, archiveName), 'utf8'))
  // 'try' is sought with its quotes, since the bare letters could stand inside an ordinary word.
  const identities = ['picture', '"try"', 'job', 'asset-one', 'mount', 'project:story', 'grant', root]
  expect(identities.filter((identity) => archives.some((archive) => archive.includes(identity)))).toEqual([])
  // Also proves that the archive's content can be read as plain text. If it were compressed, the
  // search for identities would find nothing and mean nothing.
  expect(archives[0]).toContain(refFor('asset', 'asset-one'))
  expect(['assistant-timeline.json', '诊断摘要', 'generations'].every((part) => archives[1]!.includes(part))).toBe(true)
})

it('admits no record that could carry more than it should', () => {
  const ledger = ledgerOf(delivered)
  const attempt = ledger.attempts[0]!
  const [event] = attempt.events
  // Replaces the attempt's events by its first one with a single field changed, so a refusal has
  // one cause.
  const withEvent = (change: object) => ({ ...ledger, attempts: [{ ...attempt, events: [{ ...event, ...change }] }] })
  // The same ledger passes with forty attempts, which shows that the count alone makes the refusal
  // of forty-one.
  expect(validateSafeLedger({ ...ledger, attempts: Array(40).fill(attempt) }).attempts).toHaveLength(40)
  const { canvasSnapshot } = projected(ledger)
  // Each entry is a function, so the error arises inside the expectation. The cases cover free
  // text in a closed field, a raw id in place of a reference, a count below the listed nodes and a
  // field that the schema does not know.
  const refused = [
    () => validateSafeLedger({ ...ledger, attempts: Array(41).fill(attempt) }),
    () => validateSafeLedger(withEvent({ journalState: 'committed' })),
    () => validateSafeLedger(withEvent({ reasonCode: 'a sentence' })),
    () => validateSafeLedger({ ...ledger, attempts: [{ ...attempt, nodeRef: 'picture' }] }),
    () => validateSafeSnapshot({ ...canvasSnapshot, nodeCount: 0 }),
    () => validateSafeSnapshot({ ...canvasSnapshot, title: '片名' }),
  ]
  for (const refuse of refused) expect(refuse).toThrow('SAFE_DIAGNOSTICS_SCHEMA_INVALID')
})

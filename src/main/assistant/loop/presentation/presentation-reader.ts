/*
 * Wraps a run store so that one display asks for each ledger at most once, taking it from a
 * snapshot when that holds it and from the store otherwise. The wrapper is bound to a single run
 * scope: the snapshot is checked on creation, and the input of each wrapped read is checked again
 * when it is called. Answers live as long as the wrapper, so a later display that wants fresh
 * ledgers needs a new one.
 */
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { empty } from '../../records/presentation/media-activities.ts'
import type { PresentationLedgers, PresentationSnapshot } from '../../records/harness/presentation-methods.ts'

/** The reads that a presentation snapshot can answer. */
export interface PresentationReads {
  readonly readHarnessJournal: PresentationLedgers['journal']
  readonly readHarnessGenerations: PresentationLedgers['generations']
  readonly readHarnessPublicProgress: PresentationLedgers['publicProgress']
  readonly readHarnessUserThoughts: PresentationLedgers['userThoughts']
  readonly readHarnessMessageMediaPreparationPresentation: NonNullable<PresentationLedgers['inputMedia']>
  readonly readHarnessModelSession: PresentationLedgers['session']
  readonly readHarnessMediaUploads: PresentationLedgers['mediaUploads']
  readonly readHarnessMediaEvidence: PresentationLedgers['mediaEvidence']
  readonly readHarnessMediaPresentationSources: PresentationLedgers['mediaSources']
}

/** A run store may lack some of them. */
export type PresentationStore = {
  readonly [Read in keyof PresentationReads]?: (input: { readonly scope: RunScope }) => Promise<PresentationReads[Read]>
}

const FIELDS = {
  readHarnessJournal: 'journal',
  readHarnessGenerations: 'generations',
  readHarnessPublicProgress: 'publicProgress',
  readHarnessUserThoughts: 'userThoughts',
  readHarnessMessageMediaPreparationPresentation: 'inputMedia',
  readHarnessModelSession: 'session',
  readHarnessMediaUploads: 'mediaUploads',
  readHarnessMediaEvidence: 'mediaEvidence',
  readHarnessMediaPresentationSources: 'mediaSources',
} as const satisfies Readonly<Record<keyof PresentationReads, keyof PresentationLedgers>>

function assertSame(scope: unknown, expected: RunScope): void {
  // Compared as canonical text, because two scopes are separate objects and would never be equal
  // by identity.
  const isSame = canonicalJson(runScope(scope)) === canonicalJson(expected)
  if (!isSame) throw codedError('HARNESS_PRESENTATION_SCOPE_MISMATCH')
}

/** The run store as one display reads it: each ledger once, and from the snapshot where there is one. */
export function createHarnessPresentationReader<Store extends PresentationStore>(
  runStore: Store,
  scope: RunScope,
  snapshot?: PresentationSnapshot,
): Store {
  const own = runScope(scope)
  if (snapshot) assertSame(snapshot.run?.scope, own)
  // A snapshot without a journal contributes no ledgers, so each read then falls through to the
  // store.
  const ledgers: Partial<PresentationLedgers> = snapshot && 'journal' in snapshot ? snapshot : {}

  const reads = Object.entries(FIELDS).flatMap(([name, field]) => {
    const read = runStore[name as keyof PresentationReads] as ((input: object) => Promise<unknown>) | undefined
    // A read that the store lacks stays absent, so callers can still test for it.
    if (!read) return []
    // With a full snapshot, missing input media counts as known to be empty and the store isn't
    // asked; any other ledger that is undefined is read from the store.
    const held = field === 'inputMedia' && 'journal' in ledgers ? (ledgers.inputMedia ?? empty) : ledgers[field]
    let answer: Promise<unknown> | undefined
    const readOnce = async (input: object): Promise<unknown> => {
      assertSame(snapshotExact(input, ['scope']).scope, own)
      // The promise is kept, not its value, so overlapping calls share one store read. A rejection
      // is kept too, and later calls meet the same failure.
      return (answer ??= held === undefined ? read({ scope: own }) : Promise.resolve(held))
    }
    return [[name, readOnce] as const]
  })
  // The wrapped reads come last so that they replace the store's own.
  return Object.freeze({ ...runStore, ...Object.fromEntries(reads) })
}

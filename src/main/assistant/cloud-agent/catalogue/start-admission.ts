/*
 * Keeps a journal for each run scope whose single record proves how the run was first prepared:
 * its catalogue, its cleaned identity and a digest of its start descriptor. Both entry points
 * first read the stored proof, then build a fresh one from their arguments and compare the two in
 * canonical form. A run of the first catalogue passes without a record, unless its scope already
 * has one. The factory holds no state but the root folder, so every call goes back to the journal.
 */
import { join } from 'node:path'
import { digest } from '#shared/kit/canonical-json.ts'
import { scopeDigest, type RunScope } from '#shared/kit/runtime-scopes.ts'
import { createJournal, type RuntimeJournal } from '#main/platform/files/journal.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { DIGEST, exact, fail, safeId, sameCanonical } from '../schema/fields.ts'
import { cleanIdentity } from '../schema/identity.ts'
import type { ProviderProcessRunIdentity, ProviderProcessRunState, ProviderStartDescriptor } from '../types.ts'

// Written before the start descriptor of a run with the second catalogue, once and for good. After a crash between the
// two it tells a descriptor that only has to be written again from one that somebody has changed.

const FOLDER = 'provider-process-start-admissions'
/**
 * Checked again on reading, so a changed value would make records already written fail as invalid.
 */
const RECORD_KIND = 'provider-start-admitted-v2'

/**
 * Holds a digest in place of the descriptor: it can show that a descriptor differs, but cannot
 * bring one back.
 */
interface Proof {
  readonly toolCatalogVersion: typeof CATALOG_V2
  readonly identity: ProviderProcessRunIdentity
  readonly descriptorDigest: string
}

type Descriptor = ProviderStartDescriptor | undefined

/** What names the frozen start of a run in its grants, plans and records. */
export const startDescriptorDigest = (descriptor: ProviderStartDescriptor): string =>
  digest('assistant-provider-start-descriptor-v2', descriptor)

/**
 * An absent descriptor and one of the first catalogue both give false.
 */
const isSecond = (descriptor: Descriptor): descriptor is ProviderStartDescriptor =>
  descriptor?.toolCatalogVersion === CATALOG_V2

/**
 * A descriptor outside the second catalogue gets here only when its scope already has a record.
 * Throwing then keeps an admitted run from falling back to the first catalogue.
 */
function proofOf(identity: ProviderProcessRunIdentity, descriptor: Descriptor): Proof {
  if (!isSecond(descriptor)) {
    return fail('IDENTITY_CONFLICT', 'initial provider capability admission cannot change its catalog')
  }
  return Object.freeze({
    toolCatalogVersion: CATALOG_V2,
    identity: cleanIdentity(identity),
    descriptorDigest: startDescriptorDigest(descriptor),
  })
}

/**
 * Null is a conflict too: a second-catalogue descriptor without a record cannot be vouched for
 * afterwards.
 */
function assertSame(stored: Proof | null, proof: Proof): void {
  if (!stored || !sameCanonical(stored, proof)) {
    fail('IDENTITY_CONFLICT', 'initial provider preparation differs from its durable capability admission')
  }
}

/** As the first preparation left it: nothing was sent, and nothing came back. */
function isUntouched(state: ProviderProcessRunState, identity: ProviderProcessRunIdentity): boolean {
  const numbers = [
    state.startAttempts,
    state.resumeAttempts,
    state.afterSequence,
    state.projectedSequence,
    state.tools.length,
  ]
  // All of it must hold at once. A state still in phase 'prepared' with startAttempts at 1 already
  // fails, since a request may have gone out.
  return (
    sameCanonical(state.identity, identity) &&
    state.generation === 1 &&
    state.phase === 'prepared' &&
    numbers.every((count) => count === 0) &&
    [state.providerRunId, state.eventDigest, state.projectedDigest].every((text) => text === '') &&
    [state.inputAdmission, state.terminal, state.detached].every((fact) => fact === null) &&
    state.cancelIntent.state === 'none' &&
    state.finalization.phase === 'none'
  )
}

export function createAssistantProviderStartAdmissionV2(rootDirectory: string) {
  // The scope digest both names the folder and is given to the journal, so each scope has a
  // journal of its own.
  const journalOf = (scope: RunScope): RuntimeJournal => {
    const owner = scopeDigest(scope)
    return createJournal({
      ownedRoot: rootDirectory,
      relativeDirectory: `${FOLDER}/${owner}`,
      journal: 'provider-start-admission',
      store: 'run',
      scopeDigest: owner,
    })
  }

  // Gives null when there is no folder, and also when the journal is empty, so a preparation that
  // stopped before its append can be made again. Anything else must be exactly one valid record,
  // or this throws.
  async function read(scope: RunScope): Promise<Proof | null> {
    // Reading makes no folder.
    if (!linkStatusIfPresent(join(rootDirectory, FOLDER, scopeDigest(scope)))) return null
    const records = await journalOf(scope).readAllRecovered()
    const [record] = records
    if (!record) return null
    // A second record is refused even if it equals the first, because a preparation appends only
    // where it found none.
    if (records.length > 1 || record.kind !== RECORD_KIND) {
      return fail('TAIL_INVALID', 'initial provider capability admission is invalid')
    }
    const payload = exact(
      record.payload,
      ['toolCatalogVersion', 'identity', 'descriptorDigest'],
      [],
      'initial provider capability admission',
    )
    const identity = cleanIdentity(payload.identity)
    // Ties the record to the place it was found in. A well-formed record of another scope fails,
    // and so does one whose time is not the creation time of its own identity.
    const isOfRun =
      payload.toolCatalogVersion === CATALOG_V2 &&
      scopeDigest(identity.scope) === scopeDigest(scope) &&
      record.occurredAt === identity.createdAt
    if (!isOfRun) fail('TAIL_INVALID', 'initial provider capability admission identity is invalid')
    const descriptorDigest = safeId(payload.descriptorDigest, DIGEST, 'provider start descriptor digest')
    return Object.freeze({ toolCatalogVersion: CATALOG_V2, identity, descriptorDigest })
  }

  return Object.freeze({
    /** Admits the first preparation of a run, and refuses any other that follows. */
    async prepare(identity: ProviderProcessRunIdentity, descriptor: Descriptor): Promise<void> {
      const { scope, createdAt } = cleanIdentity(identity)
      const stored = await read(scope)
      // Stands before the catalogue test below. The other way round, an admitted run that returned
      // with a first-catalogue descriptor would pass unnoticed.
      if (stored) return assertSame(stored, proofOf(identity, descriptor))
      if (!isSecond(descriptor)) return
      const proof = proofOf(identity, descriptor)
      const journal = journalOf(scope)
      // The append names the tail found here as the one it expects, so recovery has to come first.
      const { cursor } = await journal.recover()
      await journal.append({ kind: RECORD_KIND, payload: proof, occurredAt: createdAt, expected: cursor })
      // Reads the record back through the full checks, so the preparation resolves only when what
      // is stored equals the proof.
      assertSame(await read(scope), proof)
    },

    /** Whether a start descriptor that is missing may be written again; false for a run that has no admission. */
    async assertRecoverable(
      identity: ProviderProcessRunIdentity,
      descriptor: Descriptor,
      state: ProviderProcessRunState,
    ): Promise<boolean> {
      const clean = cleanIdentity(identity)
      const stored = await read(clean.scope)
      // False needs both: no record and no second catalogue. With either one present, the proofs
      // have to agree.
      if (!stored && !isSecond(descriptor)) return false
      assertSame(stored, proofOf(clean, descriptor))
      // An equal descriptor is not enough. Once the run has moved on, writing its start again
      // could hide that something was already sent.
      if (!isUntouched(state, clean)) {
        fail('IDENTITY_CONFLICT', 'missing initial descriptor cannot be repaired after provider preparation advanced')
      }
      return true
    },
  })
}

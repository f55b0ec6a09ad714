/*
 * Keeps two kinds of journal beside a run's process journal: one ledger for the whole run and one
 * start descriptor for each generation. Records are checked on every read, and each write is read
 * back before it counts as done. The last ledger entry decides which process journal currentRoute
 * leads to; while the ledger is empty, an entry is made up from the process journal of generation
 * 1. Methods that read and then write take no turn of their own, so the caller must keep other
 * writers of the same scope out, as preparation does with inTurn.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { RuntimeJournal } from '#main/platform/files/journal.ts'
import { createAssistantProviderStartAdmissionV2 } from '../catalogue/start-admission.ts'
import { BINDING_FIELDS, CATALOG_V2, catalogVersionOf } from '../schema/catalog-binding.ts'
import { exact, fail, sameCanonical } from '../schema/fields.ts'
import { cleanGenerationProof, cleanIdentity } from '../schema/identity.ts'
import { cleanStartDescriptor } from '../schema/start-descriptor.ts'
import type {
  GenerationEntry,
  ProviderProcessRunIdentity,
  ProviderProcessRunState,
  ProviderStartDescriptor,
  RoutedRun,
} from '../types.ts'
import { cleanImmutableQueryData } from '../wire/verified-queries.ts'
import { createJournalRoutes, type JournalRoutes, LEGACY_GENERATION_KEY } from './journals.ts'

// A run that asks the user a question goes on in a new model call: its next generation. The ledger holds one record for
// each, chained by the proof that the question was answered; beside it lies what each call was started with.

const DESCRIPTOR = 'provider-process-start-descriptor'
const OPENED = 'provider-process-generation-opened'

type Descriptor = ProviderStartDescriptor | undefined

export interface GenerationStoreOptions {
  readonly rootDirectory: string
  readonly journalFor: JournalRoutes
  readonly readCurrent: (route: RoutedRun) => Promise<ProviderProcessRunState | null>
}

/**
 * Depends on nothing but scope and model call, so the key of an older run can be worked out later
 * and comes out the same each time.
 */
export const generationKeyOf = (scope: RunScope, modelCallRef: string): string =>
  `generation-${digest('assistant-provider-process-generation-key-v1', { scope, modelCallRef }).slice(0, 40)}`

/** A run that was prepared before there were generation keys is the same request as its keyed form. */
export function sameProviderIdentity(stored: ProviderProcessRunIdentity, incoming: ProviderProcessRunIdentity) {
  // One key on the stored side is enough to demand full equality, so a keyed run never matches a
  // request without keys. Only when the stored identity has neither are both left out of the
  // incoming one.
  if (stored.generationKey || stored.modelCallRef) return sameCanonical(stored, incoming)
  const { generationKey: _key, modelCallRef: _call, ...request } = incoming
  return sameCanonical(stored, request)
}

/**
 * Checks one ledger record against its place, its run and the entry before it. The caller must
 * pass entries in order, since the chain is only followed from neighbour to neighbour.
 */
function readEntry(record: JournalRecord, index: number, scope: RunScope, previous?: GenerationEntry): GenerationEntry {
  const invalid = (text: string): never => fail('TAIL_INVALID', text)
  if (record.kind !== OPENED) invalid('provider generation ledger contains an unknown record')
  const label = 'provider generation entry'
  const given = exact(record.payload, ['generation', 'generationKey', 'identity'], ['generationProof'], label)
  // Index 0 must hold generation 1, index 1 generation 2; a gap, a repeat or a swap makes the
  // whole ledger unreadable.
  if (given.generation !== index + 1) invalid('provider generation ledger is not contiguous')
  const identity = cleanIdentity(given.identity)
  const { generationKey, modelCallRef } = identity
  // The key stands in the record twice, beside the identity and within it, and both must agree.
  // The scopes are compared by digest.
  const isOwn = scopeDigest(identity.scope) === scopeDigest(scope) && generationKey === given.generationKey
  if (!isOwn || !generationKey || !modelCallRef) invalid('provider generation identity is incomplete or changed')
  const entry = { generation: index + 1, generationKey: generationKey!, identity }
  if (!previous) {
    if (given.generationProof === undefined) return Object.freeze(entry)
    return invalid('first provider generation cannot have continuation proof')
  }
  const unproven = 'provider generation proof does not connect adjacent model calls'
  if (given.generationProof === undefined) return invalid(unproven)
  const generationProof = cleanGenerationProof(given.generationProof)
  const { previousModelCallRef, nextModelCallRef } = generationProof
  // If generation 1 was call A and this entry is call B, the proof must name A as previous and B
  // as next. A proof from A to C, or one from another call to B, is refused.
  const connects = previousModelCallRef === previous.identity.modelCallRef && nextModelCallRef === modelCallRef
  return connects ? Object.freeze({ ...entry, generationProof }) : invalid(unproven)
}

const isWithin = (incoming: readonly string[], first: readonly string[]): boolean =>
  incoming.every((name) => first.includes(name))

/** A later model call may do less than the first, never more. */
function assertSameCatalog(first: Descriptor, incoming: Descriptor): void {
  const conflict = (text: string): never => fail('IDENTITY_CONFLICT', text)
  if (catalogVersionOf(first) !== catalogVersionOf(incoming)) {
    conflict('provider run cannot change its frozen tool catalog between model calls')
  }
  // Beyond the version, only catalogs of CATALOG_V2 are compared; for others an equal version is
  // enough.
  if (first?.toolCatalogVersion !== CATALOG_V2 || !incoming) return
  // With first tools [a, b], a later [a] or an empty list passes and [a, c] fails. The mode has no
  // order of more or less, so it must be equal.
  const isNarrower =
    incoming.assistantModeId === first.assistantModeId &&
    isWithin(incoming.toolNames, first.toolNames) &&
    isWithin(incoming.actionPermissions, first.actionPermissions)
  if (!isNarrower) conflict('provider run cannot expand its frozen permissions or confirmation policy')
  // These fields may not even shrink: each must be identical to the one in the first descriptor.
  if (BINDING_FIELDS.some((field) => incoming[field] !== first[field])) {
    conflict('provider run cannot replace its frozen node capability binding')
  }
}

export function createAssistantProviderProcessGenerationStoreV1(options: GenerationStoreOptions) {
  const { rootDirectory, journalFor, readCurrent } = options
  if (!rootDirectory || !journalFor || !readCurrent) {
    fail('INVALID', 'provider generation store dependencies are invalid')
  }
  const startAdmission = createAssistantProviderStartAdmissionV2(rootDirectory)
  const descriptorJournalFor = createJournalRoutes({
    rootDirectory,
    folder: 'provider-process-start-descriptors',
    journal: DESCRIPTOR,
  })
  const ledgerFor = createJournalRoutes({
    rootDirectory,
    folder: 'provider-process-generation-ledgers',
    journal: 'provider-process-generation-ledger',
  })
  // No generation is passed on, so every generation of a run shares the one ledger at the default
  // route.
  const generationJournalFor = (scope: RunScope): RoutedRun => ledgerFor(scope)

  /** The same object for the same stored record. */
  async function readDescriptorCurrent(journal: RuntimeJournal, scope: RunScope): Promise<Descriptor> {
    // A descriptor journal holds one record at most. None is a normal answer, as a run may have
    // been prepared without a descriptor; a second one is an error even if it is equal.
    const [record, ...others] = await journal.readAllRecovered()
    if (!record) return undefined
    if (others.length > 0 || record.kind !== DESCRIPTOR) {
      fail('TAIL_INVALID', 'provider start descriptor journal is invalid')
    }
    const clean = (payload: unknown) =>
      cleanStartDescriptor(exact(payload, ['descriptor'], [], 'provider start descriptor record').descriptor, scope)
    return cleanImmutableQueryData('provider-start-descriptor-record-v1', record.payload, clean, scopeDigest(scope))
  }

  function readDescriptor(scope: RunScope, generationKey?: string, generation = 1): Promise<Descriptor> {
    return readDescriptorCurrent(descriptorJournalFor(scope, generation, generationKey).journal, scope)
  }

  // Writes a descriptor once. Repeating it with an equal one returns what is stored, whatever
  // occurredAt says, and a different one is a conflict, so a preparation can be run again after a
  // crash.
  async function persistStartDescriptor(
    scope: RunScope,
    given: ProviderStartDescriptor,
    occurredAt: number,
    generation = 1,
    generationKey = LEGACY_GENERATION_KEY,
  ): Promise<ProviderStartDescriptor> {
    const { journal } = descriptorJournalFor(scope, generation, generationKey)
    // Cleaned before the comparison, because the stored one comes back cleaned as well.
    const descriptor = cleanStartDescriptor(given, scope)
    const stored = await readDescriptorCurrent(journal, scope)
    if (stored) {
      return sameCanonical(stored, descriptor) ? stored : fail('IDENTITY_CONFLICT', 'provider start descriptor changed')
    }
    await journal.appendCurrentVerified({ kind: DESCRIPTOR, payload: { descriptor }, occurredAt })
    const written = await readDescriptorCurrent(journal, scope)
    return written && sameCanonical(written, descriptor)
      ? written
      : fail('TAIL_INVALID', 'provider start descriptor failed readback')
  }

  async function readGenerationEntries(scope: RunScope): Promise<readonly GenerationEntry[]> {
    const records = await generationJournalFor(scope).journal.readAllRecovered()
    const entries: GenerationEntry[] = []
    for (const [index, record] of records.entries()) entries.push(readEntry(record, index, scope, entries.at(-1)))
    if (entries.length > 0) return Object.freeze(entries)
    // An empty ledger can still belong to a run that was prepared, either without keys or cut off
    // before its entry was written. Its identity is then taken from the process journal.
    const identity = (await readCurrent(journalFor(scope)))?.identity
    if (!identity) return Object.freeze([])
    // Such an entry exists in memory only and is marked legacy, which is how other methods tell it
    // from a stored one. The key made from the request digest serves as a label: generation 1 has
    // the same folder under any key.
    const generationKey = identity.generationKey ?? `legacy-${identity.requestDigest.slice(0, 32)}`
    return Object.freeze([Object.freeze({ generation: 1, generationKey, identity, legacy: true as const })])
  }

  async function appendGenerationEntry(
    { journal, scope }: RoutedRun,
    { generation, generationKey, identity, generationProof }: GenerationEntry,
    occurredAt: number,
  ): Promise<GenerationEntry> {
    const payload = { generation, generationKey, identity, ...(generationProof && { generationProof }) }
    await journal.appendCurrentVerified({ kind: OPENED, payload, occurredAt })
    // Reading back runs the new record through readEntry together with the whole chain. A last
    // entry marked legacy would mean that the ledger still reads as empty, so it does not count as
    // written.
    const last = (await readGenerationEntries(scope)).at(-1)
    return last && !last.legacy && sameCanonical(last.identity, identity)
      ? last
      : fail('TAIL_INVALID', 'provider generation ledger failed readback')
  }

  // Returns null if the model call cannot be learned from the descriptor of generation 1. The
  // caller then leaves the made-up entry as it is.
  async function completeIdentity(identity: ProviderProcessRunIdentity, scope: RunScope) {
    if (identity.generationKey && identity.modelCallRef) return identity
    const modelCallRef = (await readDescriptor(scope))?.modelCallRef
    if (!modelCallRef) return null
    return cleanIdentity({ ...identity, modelCallRef, generationKey: generationKeyOf(scope, modelCallRef) })
  }

  return Object.freeze({
    descriptorJournalFor,
    generationJournalFor,
    readDescriptorCurrent,
    readDescriptor,
    persistStartDescriptor,
    readGenerationEntries,
    appendGenerationEntry,

    /** Writes down the entry that was made up for an older run, once its model call is known. */
    async ensureLegacyLedgerEntry(
      scope: RunScope,
      entries: readonly GenerationEntry[],
    ): Promise<readonly GenerationEntry[]> {
      const [first, ...others] = entries
      // Stored entries carry no legacy mark, so a second call changes nothing.
      if (!first?.legacy || others.length > 0) return entries
      const identity = await completeIdentity(first.identity, scope)
      if (!identity) return entries
      const entry = { generation: 1, generationKey: identity.generationKey!, identity }
      // The time is the run's own createdAt and not the present, so the entry is dated by the
      // preparation it stands for.
      await appendGenerationEntry(generationJournalFor(scope), entry, identity.createdAt)
      return readGenerationEntries(scope)
    },

    /** Refuses a caller that speaks for an older generation. */
    async currentRoute(scope: RunScope, requestId?: string): Promise<RoutedRun> {
      const entry = (await readGenerationEntries(scope)).at(-1)
      // Without an entry nothing has been prepared yet, and the route is that of generation 1 with
      // the legacy key.
      if (!entry) return journalFor(scope)
      // Leaving out requestId skips the check and gives whichever generation is newest.
      if (requestId !== undefined && requestId !== entry.identity.requestId) {
        fail('SCOPE_MISMATCH', 'provider process generation is no longer current')
      }
      return Object.freeze({ ...journalFor(scope, entry.generation, entry.generationKey), entry })
    },

    async assertRunCatalogContinuity(
      scope: RunScope,
      incoming: Descriptor,
      firstEntry: GenerationEntry | undefined,
      state: ProviderProcessRunState,
      identity: ProviderProcessRunIdentity,
    ): Promise<void> {
      // The generation is left at its default of 1: later calls are measured against the first
      // descriptor and not the one before them. If the first had [a, b] and the second [a], a
      // third may have b again.
      let first = await readDescriptor(scope, firstEntry?.generationKey)
      // incoming is tested last, so assertRecoverable is asked even if the caller brought no
      // descriptor.
      if (!first && (await startAdmission.assertRecoverable(identity, incoming, state)) && incoming) {
        const generationKey = firstEntry?.generationKey ?? identity.generationKey
        // Stored under the first generation with the run's createdAt, the incoming descriptor
        // becomes the one that all later calls are compared with.
        first = await persistStartDescriptor(scope, incoming, identity.createdAt, 1, generationKey)
      }
      assertSameCatalog(first, incoming)
    },

    async prepareInitialAdmission(
      identity: ProviderProcessRunIdentity,
      descriptor: Descriptor,
      entry: GenerationEntry | undefined,
    ): Promise<void> {
      // Called when the process journal has no state. That journal is written before descriptor
      // and ledger, so finding either of them means it once existed and is now gone, not that a
      // crash came early.
      const isVersioned = descriptor?.toolCatalogVersion === CATALOG_V2
      // Without its journal a run that was started could be started, and paid for, once more.
      if (entry || (isVersioned && (await readDescriptor(identity.scope, identity.generationKey)))) {
        fail(
          'IDENTITY_CONFLICT',
          'missing provider process facts cannot be recreated after initial preparation completed',
        )
      }
      await startAdmission.prepare(identity, descriptor)
    },
  })
}

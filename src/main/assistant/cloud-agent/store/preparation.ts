/*
 * Takes a request to prepare a run down one of three ways. If the current generation has no state
 * it is a first preparation; if its stored identity is the same, a repeat; otherwise the request
 * must prove that it is the next generation. Input is cleaned first, and then all reading,
 * deciding and writing happens in one turn for the scope, so the choice still holds when the
 * writes are made. Records are dated with the identity's createdAt, which keeps a repeated
 * preparation equal to the first.
 */
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { exact, fail, sameCanonical } from '../schema/fields.ts'
import { cleanGenerationProof, cleanIdentity } from '../schema/identity.ts'
import { cleanStartDescriptor } from '../schema/start-descriptor.ts'
import type {
  GenerationEntry,
  ProcessStorePorts,
  ProviderProcessRunIdentity,
  ProviderProcessRunState,
  ProviderStartDescriptor,
  RoutedRun,
} from '../types.ts'
import { type createAssistantProviderProcessGenerationStoreV1, sameProviderIdentity } from './generations.ts'
import { type JournalRoutes, LEGACY_GENERATION_KEY } from './journals.ts'

// Preparing a run writes, in this order: the proof of its admission, its journal, its start, its entry in the ledger. A
// crash can come between any two, and the same preparation again writes what is missing.

export interface Prepared {
  readonly status: 'prepared'
  readonly state: ProviderProcessRunState
}

interface Preparation {
  readonly identity: ProviderProcessRunIdentity
  readonly descriptor: ProviderStartDescriptor | undefined
  readonly generationProof: unknown
}

interface PreparationPorts extends Pick<ProcessStorePorts, 'appendCurrent' | 'readRoutedCurrent'> {
  readonly generations: ReturnType<typeof createAssistantProviderProcessGenerationStoreV1>
  readonly journalFor: JournalRoutes
  readonly inTurn: <Result>(scope: RunScope, operation: () => Promise<Result>) => Promise<Result>
}

const prepared = (state: ProviderProcessRunState): Prepared => Object.freeze({ status: 'prepared', state })

export function createPreparation(ports: PreparationPorts) {
  const { generations, journalFor, inTurn, appendCurrent, readRoutedCurrent } = ports

  async function writePrepared(route: RoutedRun, identity: ProviderProcessRunIdentity) {
    const state = await appendCurrent(route, 'provider-process-prepared', { identity }, identity.createdAt)
    return sameCanonical(state.identity, identity)
      ? state
      : fail('TAIL_INVALID', 'provider process preparation readback differs')
  }

  // An entry given here means that the ledger knows the run while its process journal is empty. It
  // is handed on so that prepareInitialAdmission can refuse before anything is written.
  async function prepareFirst({ identity, descriptor }: Preparation, route: RoutedRun, entry?: GenerationEntry) {
    const { scope, createdAt, generationKey, modelCallRef } = identity
    await generations.prepareInitialAdmission(identity, descriptor, entry)
    const state = await writePrepared(route, identity)
    if (descriptor) await generations.persistStartDescriptor(scope, descriptor, createdAt, 1, generationKey)
    // An identity without keys gets no ledger entry, since readEntry would reject one. Later reads
    // make up an entry for it from the process journal.
    if (generationKey && modelCallRef) {
      const ledger = generations.generationJournalFor(scope)
      await generations.appendGenerationEntry(ledger, { generation: 1, generationKey, identity }, createdAt)
    }
    return prepared(state)
  }

  /** The same request again: only what a crash kept from being written is written now. */
  async function prepareAgain(
    { identity, descriptor }: Preparation,
    state: ProviderProcessRunState,
    entries: readonly GenerationEntry[],
  ) {
    const { scope, createdAt } = identity
    // The descriptor belongs to the newest generation, so a repeat of generation 2 must not write
    // to the folder of generation 1.
    const { generation = 1, generationKey = identity.generationKey } = entries.at(-1) ?? {}
    if (descriptor) {
      await generations.persistStartDescriptor(scope, descriptor, createdAt, generation, generationKey)
      // Must come after the descriptor is stored: for an identity without keys, the model call
      // that completes the ledger entry is read from there. If the ledger already has its entry,
      // this does nothing.
      if (descriptor.toolCatalogVersion === CATALOG_V2) await generations.ensureLegacyLedgerEntry(scope, entries)
    }
    return prepared(state)
  }

  async function prepareNext(
    { identity, descriptor, generationProof }: Preparation,
    state: ProviderProcessRunState,
    entries: readonly GenerationEntry[],
  ) {
    const conflict = (text: string): never => fail('IDENTITY_CONFLICT', text)
    const { scope, createdAt, generationKey, modelCallRef } = identity
    // The state is that of the current generation, which must have ended before another can follow
    // it.
    if (!state.terminal || !generationKey || !modelCallRef || generationProof === undefined) {
      return conflict('provider process generation cannot advance without terminal clarification proof')
    }
    // The ledger needs its real first entry before a second is added. With only a made-up one,
    // generation 2 would land at index 0 and the ledger would no longer read as contiguous.
    const current = (await generations.ensureLegacyLedgerEntry(scope, entries)).at(-1)
    const previousModelCallRef = current?.identity.modelCallRef
    if (!current || !previousModelCallRef) return conflict('previous provider generation has no model call identity')
    const proof = cleanGenerationProof(generationProof)
    if (proof.previousModelCallRef !== previousModelCallRef || proof.nextModelCallRef !== modelCallRef) {
      conflict('provider generation proof does not match adjacent model calls')
    }
    const generation = current.generation + 1
    const route = journalFor(scope, generation, generationKey)
    // A state can already be here if an earlier attempt stopped before its ledger entry. With the
    // same identity it is taken over and not written twice; with another it is a conflict.
    const stored = await readRoutedCurrent(route)
    if (stored && !sameCanonical(stored.identity, identity)) {
      conflict('provider generation path already belongs to another request')
    }
    const next = stored ?? (await writePrepared(route, identity))
    if (descriptor) {
      await generations.persistStartDescriptor(scope, descriptor, createdAt, generation, generationKey)
    }
    const entry = { generation, generationKey, identity, generationProof: proof }
    // Written last, because this entry is what makes the new generation current. If a crash comes
    // before it, the ledger still ends at the previous generation, and the same request arrives
    // here again with the same number and path.
    await generations.appendGenerationEntry(generations.generationJournalFor(scope), entry, createdAt)
    return prepared(next)
  }

  return async (input: unknown): Promise<Prepared> => {
    const optional = ['startDescriptor', 'generationProof'] as const
    const given = exact(input, ['identity'], optional, 'prepare provider process run')
    const identity = cleanIdentity(given.identity)
    const { scope } = identity
    // Before anything is written: a run whose start was refused must not be there to be resumed.
    const descriptor =
      given.startDescriptor === undefined ? undefined : cleanStartDescriptor(given.startDescriptor, scope)
    const preparation = { identity, descriptor, generationProof: given.generationProof }
    return inTurn(scope, async () => {
      const entries = await generations.readGenerationEntries(scope)
      const current = entries.at(-1)
      // The ledger's key goes first, as a later generation's folder depends on it. With no entry
      // the request's own key is used, and generation is undefined, which the route takes as 1.
      const generationKey = current?.generationKey ?? identity.generationKey ?? LEGACY_GENERATION_KEY
      const route = journalFor(scope, current?.generation, generationKey)
      const state = await readRoutedCurrent(route)
      if (!state) return prepareFirst(preparation, route, current)
      // Checked before the ways part, so a repeated request cannot bring in a wider catalog
      // either.
      await generations.assertRunCatalogContinuity(scope, descriptor, entries[0], state, identity)
      // Only the newest generation can count as the same request. Once generation 2 is current, a
      // repeat of generation 1 goes to prepareNext and fails there without a fitting proof.
      const isSame = sameProviderIdentity(state.identity, identity)
      return (isSame ? prepareAgain : prepareNext)(preparation, state, entries)
    })
  }
}

/*
 * Chooses the start descriptor, if there is one, that a run's journal records are folded with, and
 * gives the fold a prefix cache that belongs to that choice. Reading folds a list of records into
 * a state, while writing uses a check made beforehand that folds the old and the added records
 * together. Both scan for records that depend on the start, and both refuse owned records that
 * have none. Caches are held per descriptor object, scope and generation, so a prefix folded under
 * one start is not handed to a fold under another.
 */
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { RecordCheck, RuntimeJournal } from '#main/platform/files/journal.ts'
import { isRetainedCandidateV2 } from '../records/tool-families.ts'
import { fail } from '../schema/fields.ts'
import { assertFolds, type FoldContext, foldGivingWay } from '../schema/fold.ts'
import { cleanIdentity } from '../schema/identity.ts'
import type {
  FoldPrefixCache,
  ProviderProcessRunState,
  ProviderStartDescriptor,
  RecordFamily,
  RoutedRun,
} from '../types.ts'
import { createAssistantProviderProcessFoldPrefixV2 } from './fold-prefix.ts'
import { LEGACY_GENERATION_KEY } from './journals.ts'

type Records = readonly JournalRecord[]
type Descriptor = ProviderStartDescriptor | undefined

export interface DescriptorRoutes {
  readonly descriptorJournalFor: (
    scope: RunScope,
    generation?: number,
    generationKey?: string,
  ) => { readonly journal: RuntimeJournal }
  readonly readDescriptorCurrent: (journal: RuntimeJournal, scope: RunScope) => Promise<Descriptor>
}

/** They were accepted under the run's start and are checked against it whenever they are read. */
const OWNED_KINDS = new Set([
  'provider-process-tool-query-opened-v2',
  'provider-process-tool-query-failed-v2',
  'provider-process-tool-retained-outcome-v2',
  'provider-process-mutation-source-chunk-v2',
  'provider-process-mutation-source-sealed-v2',
])

/**
 * A preclaim outcome depends on the start only if its evidence names an accepted source; the other
 * kinds count by their name alone.
 */
function isOwned({ kind, payload }: JournalRecord): boolean {
  if (kind !== 'provider-process-tool-preclaim-outcome-v2') return OWNED_KINDS.has(kind)
  return asRecord(asRecord(asRecord(payload).outcome).evidence).acceptedSource !== undefined
}

/**
 * Such a request makes the start be looked up, but unlike an owned record it may still be folded
 * when none is found.
 */
const isRetainedRequest = ({ kind, payload }: JournalRecord): boolean =>
  kind === 'provider-process-tool-requested' && isRetainedCandidateV2(asRecord(payload))

/** Folds each journal with the start that it was written under, and from where it was last folded. */
export function createAssistantProviderProcessQueryRoutingV2(
  { descriptorJournalFor, readDescriptorCurrent }: DescriptorRoutes,
  families: readonly RecordFamily[],
) {
  // Keyed by object identity: two equal descriptors that are separate objects do not share a
  // cache, and the caches go when their descriptor is collected.
  const byDescriptor = new WeakMap<ProviderStartDescriptor, Map<string, FoldPrefixCache>>()
  // A WeakMap cannot take undefined as a key, so folds without a start need a map of their own.
  const withoutDescriptor = new Map<string, FoldPrefixCache>()

  function cacheFor(key: string, descriptor: Descriptor): FoldPrefixCache {
    const caches = descriptor ? (byDescriptor.get(descriptor) ?? new Map<string, FoldPrefixCache>()) : withoutDescriptor
    if (descriptor) byDescriptor.set(descriptor, caches)
    const cache = caches.get(key) ?? createAssistantProviderProcessFoldPrefixV2()
    caches.set(key, cache)
    return cache
  }

  function contextFor(scope: RunScope, generation: number, startDescriptor: Descriptor): FoldContext {
    // Generations 1 and 2 of one scope get keys ending in ":1" and ":2", so their prefixes stay
    // apart.
    const foldPrefixCache = cacheFor(`${scopeDigest(scope)}:${generation}`, startDescriptor)
    // Without a start the key is left out altogether, not set to undefined.
    return { scope, generation, families, foldPrefixCache, ...(startDescriptor && { startDescriptor }) }
  }

  function assertDescribed(descriptor: Descriptor, needsOne: boolean): void {
    if (needsOne && !descriptor) {
      fail('TAIL_INVALID', 'versioned owner recovery requires the original durable start descriptor')
    }
  }

  async function readFor(scope: RunScope, generation: number, generationKey: string | undefined): Promise<Descriptor> {
    const { journal } = descriptorJournalFor(scope, generation, generationKey ?? LEGACY_GENERATION_KEY)
    return readDescriptorCurrent(journal, scope)
  }

  async function readRoutedDescriptorCurrent({ scope, entry, ...route }: RoutedRun): Promise<Descriptor> {
    // Spread last, so a generation or key held by the entry wins over the one on the route.
    const { generation, generationKey } = { ...route, ...entry }
    return readFor(scope, generation, generationKey)
  }

  return Object.freeze({
    readRoutedDescriptorCurrent,

    async foldCurrentRecords(
      records: Records,
      scope: RunScope,
      generation: number,
      includePrivate = false,
    ): Promise<ProviderProcessRunState> {
      const owned = records.some(isOwned)
      let descriptor: Descriptor
      if (owned || records.some(isRetainedRequest)) {
        // One of the records matched above, so the list cannot be empty and its first record
        // exists. The identity in that record's payload supplies the generation key.
        const { generationKey } = cleanIdentity(asRecord(records[0]!.payload).identity)
        descriptor = await readFor(scope, generation, generationKey)
      }
      assertDescribed(descriptor, owned)
      return foldGivingWay(records, contextFor(scope, generation, descriptor), includePrivate)
    },

    /** Refuses new records that would leave the journal unreadable. The start is read beforehand: the check cannot wait. */
    async checkFor(routed: RoutedRun): Promise<RecordCheck> {
      const descriptor = await readRoutedDescriptorCurrent(routed)
      return (before, added) => {
        // The old records count as well: a plain record added after an owned one is still checked
        // with the start.
        const owned = before.some(isOwned) || added.some(isOwned)
        const needed = owned || before.some(isRetainedRequest) || added.some(isRetainedRequest)
        assertDescribed(descriptor, owned)
        // The start is withheld when no record needs it, so the check folds under the same
        // condition as foldCurrentRecords and can share its cached prefixes.
        assertFolds(before, added, contextFor(routed.scope, routed.generation, needed ? descriptor : undefined))
      }
    },
  })
}

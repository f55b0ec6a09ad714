import { runScope, type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { createKeyedLock } from '#shared/kit/waiting.ts'
import type { GuardedAppend, JournalEntry, JournalOptions } from '#main/platform/files/journal.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import { comparablePath } from '#main/platform/files/paths.ts'
import { createAssistantProviderProcessToolStoreV1 } from '../records/tool-entries.ts'
import { exact, fail, isRunStoreFault, LOCAL_ID, safeId, safeTime, sameCanonical } from '../schema/fields.ts'
import { cleanGenerationProof, cleanIdentity } from '../schema/identity.ts'
import { cleanStartDescriptor } from '../schema/start-descriptor.ts'
import type {
  GenerationEntry,
  ProcessStoreOperation,
  ProcessStorePorts,
  ProviderProcessRunIdentity,
  ProviderProcessRunState,
  ProviderStartDescriptor,
  RecordFamily,
  RoutedRun,
} from '../types.ts'
import { createAssistantProviderProcessGenerationStoreV1, sameProviderIdentity } from './generations.ts'
import { createJournalRoutes, LEGACY_GENERATION_KEY } from './journals.ts'
import { createAssistantProviderProcessQueryRoutingV2 } from './query-routing.ts'
import { createAssistantProviderProcessRunAdmissionV1 } from './run-admission.ts'
import { createRunOperations } from './run-operations.ts'
import { withCurrentProviderStorageStepV1 } from './storage-step.ts'

export interface ProcessRunStoreOptions {
  /** The assistant's folder of one canvas. */
  readonly rootDirectory: string
  /** Each folds, shows and writes the tool records of its own. */
  readonly families?: readonly RecordFamily[]
  readonly journalFaults?: JournalOptions['faults']
  readonly clock?: () => number
}

export type ReadAnswer<Value> = ({ readonly status: 'ok' } & Value) | { readonly status: 'missing' | 'corrupt' }

export interface Prepared {
  readonly status: 'prepared'
  readonly state: ProviderProcessRunState
}

/**
 * One turn for each run of a folder, whoever opened the store. A preparation writes several journals, and no start may
 * come between them. Not re-entrant: what holds it works on the routed journals and calls no operation of the store.
 */
const processTurns = createKeyedLock()

const prepared = (state: ProviderProcessRunState): Prepared => Object.freeze({ status: 'prepared', state })

/** The journals of all cloud runs in one folder. A run's state lies in its journal alone, and is folded at every read. */
export function createAssistantProviderProcessRunStoreV1(options: ProcessRunStoreOptions) {
  const { rootDirectory, families = [], journalFaults, clock } = options
  const rootKey = comparablePath(rootDirectory)
  const inTurn = <Result>(scope: RunScope, operation: () => Promise<Result>): Promise<Result> =>
    processTurns(`${rootKey}\0${scopeDigest(scope)}`, operation)

  const journalFor = createJournalRoutes({
    rootDirectory,
    folder: 'provider-process-runs',
    journal: 'provider-process-run',
    ...(journalFaults && { faults: journalFaults }),
    validateRecoveryRecords: ({ scope, generation }, records) => routing.foldCurrentRecords(records, scope, generation),
  })
  const generations = createAssistantProviderProcessGenerationStoreV1({
    rootDirectory,
    journalFor,
    readCurrent: (route) => readRoutedCurrent(route),
  })
  const routing = createAssistantProviderProcessQueryRoutingV2(generations, families)

  const readAs =
    (includePrivate: boolean, refusal: string) =>
    async ({ journal, scope, generation }: RoutedRun): Promise<ProviderProcessRunState | null> => {
      try {
        const records = await journal.readAllRecovered()
        return records.length === 0
          ? null
          : await routing.foldCurrentRecords(records, scope, generation, includePrivate)
      } catch (error) {
        return isRunStoreFault(error) ? Promise.reject(error) : fail('TAIL_INVALID', refusal, error)
      }
    }
  const readRoutedCurrent = readAs(false, 'provider process journal could not be read')

  /** Folds what was read back, not what was handed in. */
  async function stateAfter(
    { scope, generation }: RoutedRun,
    append: Promise<GuardedAppend>,
    refusal: string,
  ): Promise<ProviderProcessRunState> {
    const records: readonly JournalRecord[] = (await append).records
    return records.length > 0 ? routing.foldCurrentRecords(records, scope, generation) : fail('TAIL_INVALID', refusal)
  }

  async function appendOne(routed: RoutedRun, entry: JournalEntry, guard?: () => number) {
    const check = await routing.checkFor(routed)
    const beforeAppend = guard && (() => safeTime(guard()))
    const append = routed.journal.appendCurrentVerified({ ...entry, ...(beforeAppend && { beforeAppend }) }, check)
    return stateAfter(routed, append, 'provider process append did not survive readback')
  }

  const ports = Object.freeze<ProcessStorePorts>({
    withCurrent: (scope, requestId, operation) =>
      withCurrentProviderStorageStepV1(rootDirectory, scope, () =>
        inTurn(scope, async () => operation(await generations.currentRoute(scope, requestId))),
      ),
    withHistory: (scope, operation) =>
      inTurn(scope, async () => {
        const entries = await generations.readGenerationEntries(scope)
        const routes = entries.map((entry) => ({
          ...journalFor(scope, entry.generation, entry.generationKey),
          entry,
        }))
        return operation(Object.freeze(routes))
      }),
    readRoutedCurrent,
    readRoutedPrivateCurrent: readAs(true, 'provider process private owner journal could not be read'),
    readRoutedRecordsCurrent: ({ journal }) => journal.readAllRecovered(),
    readRoutedDescriptorCurrent: routing.readRoutedDescriptorCurrent,
    appendCurrent: (routed, kind, payload, occurredAt) =>
      appendOne(routed, { kind, payload, occurredAt: safeTime(occurredAt) }),
    appendGuardedCurrent: (routed, kind, payload, guard) => appendOne(routed, { kind, payload, occurredAt: 0 }, guard),
    async appendManyCurrent(routed, entries) {
      for (const { occurredAt } of entries) safeTime(occurredAt)
      const check = await routing.checkFor(routed)
      const append = routed.journal.appendManyCurrentVerified({ entries }, check)
      return stateAfter(routed, append, 'provider process batch append did not survive readback')
    },
    ...(clock && { clock }),
  })

  async function writePrepared(route: RoutedRun, identity: ProviderProcessRunIdentity) {
    const state = await ports.appendCurrent(route, 'provider-process-prepared', { identity }, identity.createdAt)
    return sameCanonical(state.identity, identity)
      ? state
      : fail('TAIL_INVALID', 'provider process preparation readback differs')
  }

  interface Preparation {
    readonly identity: ProviderProcessRunIdentity
    readonly descriptor: ProviderStartDescriptor | undefined
    readonly generationProof: unknown
  }

  async function prepareFirst({ identity, descriptor }: Preparation, route: RoutedRun, entry?: GenerationEntry) {
    const { scope, createdAt, generationKey, modelCallRef } = identity
    await generations.prepareInitialAdmission(identity, descriptor, entry)
    const state = await writePrepared(route, identity)
    if (descriptor) await generations.persistStartDescriptor(scope, descriptor, createdAt, 1, generationKey)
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
    const { generation = 1, generationKey = identity.generationKey } = entries.at(-1) ?? {}
    if (descriptor) {
      await generations.persistStartDescriptor(scope, descriptor, createdAt, generation, generationKey)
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
    if (!state.terminal || !generationKey || !modelCallRef || generationProof === undefined) {
      return conflict('provider process generation cannot advance without terminal clarification proof')
    }
    const current = (await generations.ensureLegacyLedgerEntry(scope, entries)).at(-1)
    const previousModelCallRef = current?.identity.modelCallRef
    if (!current || !previousModelCallRef) return conflict('previous provider generation has no model call identity')
    const proof = cleanGenerationProof(generationProof)
    if (proof.previousModelCallRef !== previousModelCallRef || proof.nextModelCallRef !== modelCallRef) {
      conflict('provider generation proof does not match adjacent model calls')
    }
    const generation = current.generation + 1
    const route = journalFor(scope, generation, generationKey)
    const stored = await readRoutedCurrent(route)
    if (stored && !sameCanonical(stored.identity, identity)) {
      conflict('provider generation path already belongs to another request')
    }
    const next = stored ?? (await writePrepared(route, identity))
    if (descriptor) {
      await generations.persistStartDescriptor(scope, descriptor, createdAt, generation, generationKey)
    }
    const entry = { generation, generationKey, identity, generationProof: proof }
    await generations.appendGenerationEntry(generations.generationJournalFor(scope), entry, createdAt)
    return prepared(next)
  }

  async function prepare(input: unknown): Promise<Prepared> {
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
      const generationKey = current?.generationKey ?? identity.generationKey ?? LEGACY_GENERATION_KEY
      const route = journalFor(scope, current?.generation, generationKey)
      const state = await readRoutedCurrent(route)
      if (!state) return prepareFirst(preparation, route, current)
      await generations.assertRunCatalogContinuity(scope, descriptor, entries[0], state, identity)
      const isSame = sameProviderIdentity(state.identity, identity)
      return (isSame ? prepareAgain : prepareNext)(preparation, state, entries)
    })
  }

  /** Only malformed input fails: whatever is wrong with the journals is "corrupt". */
  function reading<Value extends object>(label: string, read: (route: RoutedRun) => Promise<Value | null>) {
    return async (input: unknown): Promise<ReadAnswer<Value>> => {
      const given = exact(input, ['scope'], ['requestId'], label)
      const scope = runScope(given.scope)
      const requestId = given.requestId === undefined ? undefined : safeId(given.requestId, LOCAL_ID, 'request id')
      return inTurn(scope, async () => {
        try {
          const value = await read(await generations.currentRoute(scope, requestId))
          return Object.freeze(value ? { status: 'ok' as const, ...value } : { status: 'missing' as const })
        } catch {
          return Object.freeze({ status: 'corrupt' as const })
        }
      })
    }
  }

  const ofFamilies: Record<string, ProcessStoreOperation> = {}
  for (const { operations } of families) Object.assign(ofFamilies, operations?.(ports))

  return Object.freeze({
    ...ofFamilies,
    prepare,
    read: reading('read provider process run', async (route) => {
      const state = await readRoutedCurrent(route)
      return state && { state }
    }),
    readStartDescriptor: reading('read provider start descriptor', async (route) => {
      const descriptor = await routing.readRoutedDescriptorCurrent(route)
      return descriptor ? { descriptor } : null
    }),
    ...createRunOperations(ports),
    ...createAssistantProviderProcessRunAdmissionV1(ports),
    ...createAssistantProviderProcessToolStoreV1(ports),
  })
}

export type ProviderProcessRunStore = ReturnType<typeof createAssistantProviderProcessRunStoreV1>

/*
 * Builds the store that writes and reads the cloud runs of one folder. Journal routes, generations
 * and query routing are wired to each other first, then wrapped in ports, and the record families
 * and operation groups are built on those ports. A write obtains a check for the routed journal,
 * appends, and folds the records that came back into the state it returns. A read finds the route
 * of the current generation and folds its journal anew. Ports that take a routed run do not take
 * the turn themselves, so their caller gets the route inside `withCurrent` or `withHistory`.
 */
import { runScope, type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { createKeyedLock } from '#shared/kit/waiting.ts'
import type { GuardedAppend, JournalEntry, JournalOptions } from '#main/platform/files/journal.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import { comparablePath } from '#main/platform/files/paths.ts'
import { createAssistantProviderProcessToolStoreV1 } from '../records/tool-entries.ts'
import { exact, fail, isRunStoreFault, LOCAL_ID, safeId, safeTime } from '../schema/fields.ts'
import type {
  ProcessStoreOperation,
  ProcessStorePorts,
  ProviderProcessRunState,
  ReadAnswer,
  RecordFamily,
  RoutedRun,
} from '../types.ts'
import { createAssistantProviderProcessGenerationStoreV1 } from './generations.ts'
import { createJournalRoutes } from './journals.ts'
import { createPreparation } from './preparation.ts'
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

/**
 * One turn for each run of a folder, whoever opened the store. A preparation writes several journals, and no start may
 * come between them. Not re-entrant: what holds it works on the routed journals and calls no operation of the store.
 */
const processTurns = createKeyedLock()

/** The journals of all cloud runs in one folder. A run's state lies in its journal alone, and is folded at every read. */
export function createAssistantProviderProcessRunStoreV1(options: ProcessRunStoreOptions) {
  const { rootDirectory, families = [], journalFaults, clock } = options
  const rootKey = comparablePath(rootDirectory)
  // The lock lives in the module, so two stores opened on the same folder share a run's turn. The
  // NUL cannot occur in a path, which keeps two different pairs of folder and digest from forming
  // the same key.
  const inTurn = <Result>(scope: RunScope, operation: () => Promise<Result>): Promise<Result> =>
    processTurns(`${rootKey}\0${scopeDigest(scope)}`, operation)

  const journalFor = createJournalRoutes({
    rootDirectory,
    folder: 'provider-process-runs',
    journal: 'provider-process-run',
    ...(journalFaults && { faults: journalFaults }),
    // `routing` is declared further down. That works because this arrow runs when a journal is
    // recovered, after the factory has finished; called during construction it would throw a
    // ReferenceError.
    validateRecoveryRecords: ({ scope, generation }, records) => routing.foldCurrentRecords(records, scope, generation),
  })
  const generations = createAssistantProviderProcessGenerationStoreV1({
    rootDirectory,
    journalFor,
    // Wrapped in an arrow because the three depend on each other in a circle: generations need
    // this reader, the reader needs `routing`, and `routing` is built from generations.
    readCurrent: (route) => readRoutedCurrent(route),
  })
  const routing = createAssistantProviderProcessQueryRoutingV2(generations, families)

  // Makes the two readers of a whole state, which differ in whether private records are folded in
  // and in the wording of their refusal. An empty journal gives null, not a failure.
  const readAs =
    (includePrivate: boolean, refusal: string) =>
    async ({ journal, scope, generation }: RoutedRun): Promise<ProviderProcessRunState | null> => {
      try {
        const records = await journal.readAllRecovered()
        // The `await` keeps a rejected fold inside this `try`. Returning the bare promise would
        // carry the rejection past the `catch` below.
        return records.length === 0
          ? null
          : await routing.foldCurrentRecords(records, scope, generation, includePrivate)
      } catch (error) {
        // A fault of the store keeps its own code. Anything else, such as a file error, becomes
        // TAIL_INVALID with the first error passed along.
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
    // After an append at least one record must be there, so an empty readback is refused here,
    // where a plain read would answer null.
    return records.length > 0 ? routing.foldCurrentRecords(records, scope, generation) : fail('TAIL_INVALID', refusal)
  }

  // The check is obtained before the append and handed to the journal with the entry, so both
  // belong to the same turn of the run.
  async function appendOne(routed: RoutedRun, entry: JournalEntry, guard?: () => number) {
    const check = await routing.checkFor(routed)
    // A guard's number has to pass `safeTime` just as the time of a plain append does. Without a
    // guard the journal gets no `beforeAppend` key at all.
    const beforeAppend = guard && (() => safeTime(guard()))
    const append = routed.journal.appendCurrentVerified({ ...entry, ...(beforeAppend && { beforeAppend }) }, check)
    return stateAfter(routed, append, 'provider process append did not survive readback')
  }

  const ports = Object.freeze<ProcessStorePorts>({
    // The storage step is taken first, then the run's turn, and the route is looked up inside
    // both. The operation thus works on the generation that is current when its turn comes, not on
    // the one that was current when it was called.
    withCurrent: (scope, requestId, operation) =>
      withCurrentProviderStorageStepV1(rootDirectory, scope, () =>
        inTurn(scope, async () => operation(await generations.currentRoute(scope, requestId))),
      ),
    // Gives the operation one route for each generation entry, in the order they were read, while
    // holding the run's turn. Unlike `withCurrent` it does not go through a storage step.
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
    // Hands out the recovered records unfolded, and errors keep the form the journal gave them.
    readRoutedRecordsCurrent: ({ journal }) => journal.readAllRecovered(),
    readRoutedDescriptorCurrent: routing.readRoutedDescriptorCurrent,
    appendCurrent: (routed, kind, payload, occurredAt) =>
      appendOne(routed, { kind, payload, occurredAt: safeTime(occurredAt) }),
    // The 0 only fills the field: the number that matters comes from the guard, when the journal
    // calls `beforeAppend`.
    appendGuardedCurrent: (routed, kind, payload, guard) => appendOne(routed, { kind, payload, occurredAt: 0 }, guard),
    async appendManyCurrent(routed, entries) {
      // All times are checked before the journal is touched, so one bad time refuses the whole
      // batch and nothing of it is written.
      for (const { occurredAt } of entries) safeTime(occurredAt)
      const check = await routing.checkFor(routed)
      const append = routed.journal.appendManyCurrentVerified({ entries }, check)
      return stateAfter(routed, append, 'provider process batch append did not survive readback')
    },
    ...(clock && { clock }),
  })

  /** Only malformed input fails: whatever is wrong with the journals is "corrupt". */
  function reading<Value extends object>(label: string, read: (route: RoutedRun) => Promise<Value | null>) {
    return async (input: unknown): Promise<ReadAnswer<Value>> => {
      // Input is checked outside the `try`, which is why malformed input rejects while a failing
      // read turns into an answer. A request id may be left out, but one that is given must be
      // valid.
      const given = exact(input, ['scope'], ['requestId'], label)
      const scope = runScope(given.scope)
      const requestId = given.requestId === undefined ? undefined : safeId(given.requestId, LOCAL_ID, 'request id')
      return inTurn(scope, async () => {
        try {
          const value = await read(await generations.currentRoute(scope, requestId))
          // The fields of the value lie beside the status: `{ state }` becomes `{ status: 'ok',
          // state }`, and null becomes `{ status: 'missing' }`.
          return Object.freeze(value ? { status: 'ok' as const, ...value } : { status: 'missing' as const })
        } catch {
          return Object.freeze({ status: 'corrupt' as const })
        }
      })
    }
  }

  const ofFamilies: Record<string, ProcessStoreOperation> = {}
  // Families share the ports of the store itself. If two of them offer an operation of the same
  // name, the later family's stays.
  for (const { operations } of families) Object.assign(ofFamilies, operations?.(ports))

  // Family operations are spread first, so the store's own operations win where names collide.
  return Object.freeze({
    ...ofFamilies,
    prepare: createPreparation({ generations, journalFor, inTurn, ...ports }),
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

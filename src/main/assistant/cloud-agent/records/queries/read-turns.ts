/*
 * Carries out steps on a canvas read in the turn of its run, after proving that the stored records
 * still belong to the call. `inspect` checks the owner, the preparation, the descriptor and the
 * source; `bind` adds the demand for an opening that fits a given reference. `inBound` does this
 * inside `withCurrent`, whereas `inLease` first takes the execution lease and leaves the
 * inspecting to its `work`. Hooks and inputs have their own checks, meant to come before any of
 * these.
 */
import type { Fail } from '#shared/kit/records.ts'
import { isOneOf, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../../../records/tools/accepted-identity.ts'
import type { CoreRunStore, RunLease } from '../../../store/types.ts'
import { toolIdentityOf } from '../../plans/plan-fields.ts'
import { exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import type {
  ProcessStorePorts,
  ProviderProcessRunState,
  ProviderProcessToolRecord,
  ProviderStartDescriptor,
  RoutedRun,
} from '../../types.ts'
import { callEntryOf, isUnanswered } from '../call-entry.ts'
import { assertOperations, dataPort } from '../plain-ports.ts'
import { assertResultWanted } from '../result-items.ts'
import { assertFailureSource, type ReadFailure } from './failures.ts'
import {
  assertDescriptor,
  assertSource,
  bindReference,
  cleanOpened,
  cleanReference,
  REFERENCE_FIELDS,
} from './openings.ts'
import type { ReadPreparation } from './preparation.ts'
import {
  type OpenedRead,
  QUERY_OWNER_SCHEMA,
  type ReadRecords,
  readRecordsOf,
  type ReadReference,
} from './read-records.ts'

// How the operations on a read look at it: always in the run's turn, and with everything about it proved again.

export interface InspectedRead {
  readonly current: ProviderProcessRunState
  readonly tool: ProviderProcessToolRecord
  readonly records: ReadRecords
  /** There once the read was opened. */
  readonly opened?: OpenedRead
  /**
   * Present once a preparation, stored or given, has been proved against the run's descriptor. A
   * read that has neither goes without it.
   */
  readonly start?: ProviderStartDescriptor
}
/**
 * A read with its opening and descriptor certain to be there, as `bind` hands it on.
 */
export type BoundRead = InspectedRead & Required<Pick<InspectedRead, 'opened' | 'start'>>

export interface ReadRuntimeStore {
  readonly runStore: Pick<CoreRunStore, 'getRun'>
  readonly withProviderLocalToolExecutionLease: RunLease
}

/**
 * `inspect` accepts a read in any of these states, finished ones too. A step that needs a live
 * read must also call `assertActive`.
 */
const OPENED_STATES = ['query-opened', 'query-sealed', 'query-failed']
/**
 * If one of these members is present, another kind of owner has taken the call, and no read may be
 * opened on it.
 */
const FOREIGN_PARTS = ['ownerExecutionV2', 'preclaimExecutionV2', 'preclaim'] as const

const conflict: Fail = (reason) => fail('IDENTITY_CONFLICT', reason ?? 'provider query differs')

export const refuseStep = (reason: string): never => fail('TRANSITION_INVALID', reason)

/** Live operations beside an input: exactly these ports, with at least these operations. */
export function portsOf<Ports extends { readonly runtimeStore: ReadRuntimeStore }>(
  hooks: unknown,
  needed: Readonly<Record<Exclude<keyof Ports, 'runtimeStore'>, readonly string[]>>,
): Ports {
  const given = dataPort(hooks, 'provider query hooks')
  // `runtimeStore` is added here because its one needed operation is the same for all callers, who
  // name only their own ports.
  const operations: UnknownRecord = { ...needed, runtimeStore: ['withProviderLocalToolExecutionLease'] }
  const names = Object.keys(operations)
  // Equal counts together with the presence of each name mean the sets are the same, so one extra
  // port is refused just as a missing one is.
  if (Object.keys(given).length !== names.length || !names.every((name) => Object.hasOwn(given, name))) {
    fail('INVALID', 'provider query hooks have other members')
  }
  for (const name of names) assertOperations(dataPort(given[name], name), operations[name] as readonly string[], name)
  // `runStore` is an object inside a port, not an operation of it, and so needs its own check.
  const { runStore } = given.runtimeStore as ReadRuntimeStore
  assertOperations(dataPort(runStore, 'run store'), ['getRun'], 'run store')
  return given as unknown as Ports
}

/**
 * Refuses unless the call is unanswered and its owner is in the expected state. Callers working on
 * another stage pass that state instead of the default.
 */
export function assertActive({ current, tool }: InspectedRead, ownerState = 'query-opened'): void {
  const isActive = isUnanswered(current, tool) && tool.owner.state === ownerState
  if (!isActive) refuseStep('provider query is no longer being read')
}

export function readReferenceInput(input: unknown, label: string) {
  // `now` is taken off first, so that only the fields of the reference reach its cleaning.
  const { now, ...reference } = exact(input, [...REFERENCE_FIELDS, 'now'], [], label)
  return { reference: cleanReference(reference), now: safeTime(now) }
}

export function createReadTurns(ports: ProcessStorePorts) {
  const { clock = Date.now, withCurrent } = ports

  async function inspect(
    routed: RoutedRun,
    identity: AcceptedToolIdentity,
    given?: ReadPreparation,
  ): Promise<InspectedRead> {
    const current = await ports.readRoutedPrivateCurrent(routed)
    const tool = callEntryOf(current, identity)
    const { owner } = tool
    const records = readRecordsOf(tool)
    // The stored opening is cleaned again on each look; the comparisons below use the cleaned one.
    const opened = records.opened && cleanOpened(records.opened)
    const failure = records.failure as ReadFailure | undefined
    if (opened) {
      // Identity and preparation are compared by canonical form, so the order of members does not
      // matter. A preparation is compared only if the caller gave one.
      const isOwn =
        owner.schema === QUERY_OWNER_SCHEMA &&
        isOneOf(owner.state, OPENED_STATES) &&
        sameCanonical(opened.preparation.identity, identity) &&
        (!given || sameCanonical(opened.preparation, given))
      if (!isOwn) conflict('provider query was opened for something else')
    } else if (owner.state === 'query-failed' && failure?.source.kind === 'rejected') {
      // A rejected read has no opening to check, so its failure is proved against the descriptor
      // and records instead. A failed read with neither an opening nor a rejected source falls
      // through to the conflict below.
      const start = await ports.readRoutedDescriptorCurrent(routed)
      assertFailureSource(current!, failure, await ports.readRoutedRecordsCurrent(routed), start)
    } else {
      // Without an opening or a rejection, the call must be wholly unowned: state `none`, no owner
      // schema and none of the foreign parts.
      const isFree =
        owner.state === 'none' && owner.schema === undefined && FOREIGN_PARTS.every((part) => tool[part] === undefined)
      if (!isFree) conflict('provider tool call has another owner')
    }
    const inspected = { current: current!, tool, records }
    // The stored preparation goes first. Where both exist they were found equal above, so the
    // choice changes nothing.
    const preparation = opened?.preparation ?? given
    // Nothing is left to prove without a preparation, as with a free call that is merely looked
    // at.
    if (!preparation) return inspected
    const start = assertDescriptor(preparation, await ports.readRoutedDescriptorCurrent(routed))
    assertSource(current!, preparation, await ports.readRoutedRecordsCurrent(routed))
    return { ...inspected, start, ...(opened && { opened }) }
  }

  // Finds the read by the identity within the reference, then holds the whole reference against
  // the opening.
  async function bind(routed: RoutedRun, reference: ReadReference): Promise<BoundRead> {
    const read = await inspect(routed, toolIdentityOf(reference))
    if (!read.opened) return conflict('provider query was never opened')
    bindReference(reference, read.opened)
    // The cast holds because an opening carries a preparation, and with one `inspect` also sets
    // `start`.
    return read as BoundRead
  }

  return Object.freeze({
    inspect,
    bind,
    // Binding happens inside `withCurrent`, so `work` gets a read proved in the same turn in which
    // it acts.
    inBound: <Result>(
      reference: ReadReference,
      work: (read: BoundRead, routed: RoutedRun) => Result | Promise<Result>,
    ): Promise<Result> =>
      withCurrent(reference.scope, reference.requestId, async (routed) => work(await bind(routed, reference), routed)),

    // Never earlier than the time given, even if the clock lags: for 1,000 and a clock at 990 the
    // answer is 1,000.
    timeAfter: (now: number): number => Math.max(now, safeTime(clock())),

    /** No stop and no end of the run comes between the steps of `work`. It may ask again whether the run goes on. */
    async inLease<Result extends { readonly status: string }>(
      { runStore, withProviderLocalToolExecutionLease }: ReadRuntimeStore,
      { requestId, scope }: AcceptedToolIdentity,
      work: (routed: RoutedRun, assertRunning: () => Promise<void>) => Promise<Result>,
    ): Promise<Result> {
      const assertRunning = () => assertResultWanted(runStore, scope)
      // The lease is taken before the turn, and the run is checked under the lease. Checking
      // earlier would leave a gap in which the run could end before `work` starts.
      const answer = await withProviderLocalToolExecutionLease({ scope }, async () => {
        await assertRunning()
        return withCurrent(scope, requestId, (routed) => work(routed, assertRunning))
      })
      // A blocked lease becomes a refused transition, so callers need to handle only the results
      // of `work`.
      return answer.status === 'blocked' ? refuseStep('the run takes no more reads') : (answer as Result)
    },
  })
}

export type ReadTurns = ReturnType<typeof createReadTurns>

/** By which the owner of live captures knows one. */
export const captureReferenceOf = (reference: ReadReference) => ({
  identity: toolIdentityOf(reference),
  ...pickMembers(reference, ['captureId', 'openedDigest']),
})

/*
 * Keeps a journal for each assistant run under one folder and answers from the state derived from
 * it. A change to an existing run takes one path: the input is cleaned, the derived state is
 * loaded, the change is checked against it, and an event goes with its payload to
 * `appendMutation`. A run has to be created first and bound to its thread next, because work
 * events and goal revisions are refused until the binding digest is there. Once the run is
 * terminal, its goal, stop intent and caller events are closed. Repeating a creation, binding or
 * stop with the same facts returns the current record instead of writing twice.
 */
import { isAbsolute, resolve } from 'node:path'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { type RunScope, runScope, scopeDigest, threadScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { HarnessRunMethods } from '../records/harness/store-methods.ts'
import { isExecutionTruth, isInFlight } from '../records/runs/clean-execution.ts'
import {
  cleanGoalRevisionTransition,
  cleanRunCreate,
  cleanStop,
  runDigestOf,
  transitionDigestOf,
} from '../records/runs/clean-run.ts'
import { rulesFor, runStoreError } from '../records/runs/fields.ts'
import {
  cleanRuntimeEvent,
  isCallerEventKind,
  makeRuntimeEvent,
  TERMINAL_EVENT_KINDS,
  validReplayedTerminalTail,
} from '../records/runs/run-event.ts'
import { goalRevisedEvent } from '../records/runs/run-reducers.ts'
import type { AssistantRun, DerivedRunState, GoalRevisionTransition, RuntimeEvent } from '../records/runs/types.ts'
import { createPagination, type Sliceable } from './page-cursors.ts'
import { createItemOperations } from './run-items.ts'
import { createSettlementOperations, type SettlementNeeds } from './run-settlement.ts'
import { createRunStates } from './run-states.ts'
import { createInputReader } from './store-inputs.ts'
import { threadScopeOf } from './thread-of-run.ts'
import type { CoreRunStore, RunRecovery, RunStorePorts, ThreadProofPort } from './types.ts'

/**
 * `threadStore` is taken out of the settlement needs and put back as optional. Creating and
 * reading runs work without it, but a first binding does not.
 */
export interface RunStoreNeeds extends Omit<SettlementNeeds, 'threadStore'> {
  /** The folder of the assistant's memory. */
  readonly ownedRoot: string
  /**
   * `bindThread` asks it whether the thread has already recorded this run.
   */
  readonly threadStore?: ThreadProofPort
}

/**
 * `fail` throws under this one code; errors with another code go through `runStoreError`. Many
 * callers write `return fail(...)` so that TypeScript narrows the values used further down.
 */
const { integer, fail } = rulesFor('TRANSITION_INVALID')

/**
 * Compares by content, so an object read back from a journal equals one freshly built from input,
 * which `===` would deny.
 */
const isSame = (left: unknown, right: unknown) => canonicalJson(left) === canonicalJson(right)
const missingRun = () => runStoreError('SCOPE_INVALID', 'run does not exist')

/** An event fits the run as it stands, or is refused before anything is written. */
function assertEvent({ record, items, bindingDigest }: DerivedRunState, event: RuntimeEvent): void {
  // Comes first because the binding ties the run to its thread; work recorded before it would
  // belong to no confirmed thread.
  if (!bindingDigest) fail('unbound run cannot accept work events')
  if (record.terminal) throw runStoreError('TERMINAL_IMMUTABLE', 'terminal run cannot accept runtime events')
  // Work started before a goal revision still carries the old number. With the goal at revision 2,
  // an event of revision 1 is refused, so late results cannot count towards the new goal.
  if (event.goalRevision !== record.goal.revision) fail('runtime event goal revision is stale')
  // The question has to be stored as a completed item before this event points to it, so the
  // caller completes the prompt item first and appends the event second.
  if (event.kind === 'clarification-required') {
    const prompt = items.get(event.itemId ?? '')?.item
    const isPrompt = prompt?.kind === 'result' && prompt.source === 'harness-understanding'
    if (!isPrompt || prompt.state !== 'completed')
      fail('clarification event does not reference one completed prompt item')
    // The record holds a single `clarificationRef`, and the answer is matched against it. A second
    // question would leave the first without a way to be answered.
    if (record.clarificationRef) fail('run already has one pending clarification')
  }
  if (event.kind === 'clarification-answered') {
    // Both halves are needed: the run must be waiting, and the answer must name the very item it
    // waits for.
    const isPending = record.status === 'waiting-clarification' && record.clarificationRef === event.itemId
    if (!isPending) fail('clarification answer does not match the pending prompt')
  }
}

/**
 * Refuses a goal revision whose account of the run differs from the record. The caller has to name
 * what it cuts off and what it keeps, which proves that it decided on the current state and not on
 * an older one.
 */
function assertRevision({ record }: DerivedRunState, transition: GoalRevisionTransition): void {
  if (record.terminal ?? record.stopIntent) fail('stopped or terminal run cannot revise its goal')
  if (transition.supersededRevision !== record.goal.revision) fail('goal revision is stale')
  // The whole list has to agree. With i1 and i2 active, a transition that invalidates only i1 is
  // refused, since i2 would go on working for the old goal.
  if (!isSame(transition.invalidated.itemIds, record.activeItemIds)) {
    fail('goal revision did not invalidate the exact active items')
  }
  // References that `isExecutionTruth` rejects are dropped from the record's side before
  // comparing, so a transition that lists one of them fails.
  if (!isSame(transition.preservedExecutionTruthRefs, record.executionTruthRefs.filter(isExecutionTruth))) {
    fail('goal revision execution truth does not match canonical state')
  }
}

/**
 * The journals of all runs in one folder. `createHarnessMethods` adds the agent loop's own operations, which write
 * through the same two ports.
 */
export function createAssistantRunStoreV1<Methods extends object = HarnessRunMethods>(
  needs: RunStoreNeeds,
  createHarnessMethods?: (ports: RunStorePorts) => Methods,
): CoreRunStore & Methods {
  const { threadStore, executionOwners, assertFailureSettlement } = needs
  // A relative path would change its meaning with the working directory of the process, so it is
  // refused before any journal is touched.
  if (typeof needs.ownedRoot !== 'string' || !isAbsolute(needs.ownedRoot)) {
    throw runStoreError('SCOPE_INVALID', 'ownedRoot must be absolute')
  }
  const ownedRoot = resolve(needs.ownedRoot)
  // One instance serves the operations below as well as the item, settlement and harness methods,
  // so they all load and append through the same object.
  const states = createRunStates(ownedRoot)
  // `readWrite` also yields `expected`, the cursor the caller last saw, which is handed on to
  // `appendMutation`. `read` serves the calls that take no such cursor.
  const inputs = createInputReader('RUN_STORE')
  const { read, readWrite } = inputs
  const { page, readPageOffset } = createPagination('RUN_STORE')

  const readScope = (input: unknown, label: string): RunScope =>
    runScope(read(input, ['scope'], 'SCOPE_INVALID', label).scope)

  // For operations where a missing run is an error. `getRun`, `readPaged` and `inspect` call
  // `states.load` directly, because absence is an ordinary answer there.
  async function loadExisting(scope: RunScope): Promise<DerivedRunState> {
    const state = await states.load(scope)
    if (!state) throw missingRun()
    return state
  }

  // Shared by the event and item lists. The cursor is decoded before the journal is loaded, so a
  // bad one fails early. List kind and scope digest go into reading the cursor and cutting the
  // page alike, which ties a cursor to one list of one run. A missing run gives an empty page.
  async function readPaged<Item>(
    input: unknown,
    kind: 'events' | 'items',
    listOf: (state: DerivedRunState) => Sliceable<Item>,
  ) {
    const label = kind === 'events' ? 'readEvents input' : 'readItems input'
    const fields = read(input, ['scope', 'limit'], 'SCOPE_INVALID', label, ['before'])
    const scope = runScope(fields.scope)
    const offset = readPageOffset(fields.before, kind, scopeDigest(scope))
    const state = await states.load(scope)
    return page(state ? listOf(state) : [], offset, fields.limit, kind, scopeDigest(scope))
  }

  /** A settled run has one end, and after it only what may come late. */
  async function hasSoundTail({ record, events }: DerivedRunState): Promise<boolean> {
    // A run without a terminal record must not hold a single terminal event; one with it must hold
    // exactly one, checked at the end.
    const ends = events.slice().filter(({ kind }) => isOneOf(kind, TERMINAL_EVENT_KINDS))
    if (!record.terminal) return ends.length === 0
    // The raw journal records are needed here, because the derived state does not tell what was
    // written after the settlement.
    const records = await states.journals.journal(scopeDigest(record.scope)).readAll()
    const settled = records.findIndex(({ kind }) => kind === 'terminal-settled')
    // With records created, bound, settled and X, `settled` is 2 and only X is tested. If the
    // settlement is the last record, the slice is empty and `every` holds.
    const isSound = settled !== -1 && records.slice(settled + 1).every(validReplayedTerminalTail)
    return isSound && ends.length === 1 && record.status === record.terminal.status
  }

  // The order of the checks matters. The tail is judged before the terminal state, so a run with
  // wrong records behind its settlement is not reported as finished. The binding is asked for only
  // afterwards, since a settled run is reported as terminal with or without it.
  async function inspect(scope: RunScope): Promise<RunRecovery> {
    const state = await states.load(scope)
    if (!state) return { status: 'recovery-required', reasonCode: 'run-missing' }
    const { record: run, bindingDigest } = state
    if (!(await hasSoundTail(state))) {
      return { status: 'recovery-required', run, reasonCode: 'post-terminal-tail-invalid' }
    }
    if (run.terminal) return { status: 'terminal', run, terminal: run.terminal }
    if (!bindingDigest) return { status: 'recovery-required', run, reasonCode: 'thread-binding-missing' }
    // One reference still in flight is enough to hold the run back: its outcome lies with an
    // external owner and has to be settled there first.
    return run.executionTruthRefs.some(isInFlight)
      ? { status: 'waiting-external', run, reasonCode: 'external-owner-settlement-required' }
      : { status: 'ready', run }
  }

  const store: CoreRunStore = {
    ...createItemOperations(states, inputs),
    ...createSettlementOperations(states, inputs, { threadStore, executionOwners, assertFailureSettlement }),
    withSettlementReservation: ({ scope }, operation) => states.withSettlementReservation(scope, operation),

    async createRun(input) {
      const run = cleanRunCreate(read(input, ['run'], 'TRANSITION_INVALID', 'createRun input').run)
      const runDigest = runDigestOf(run)
      const known = await states.load(run.scope)
      if (known) {
        // The digest covers the creation facts, so a repeated call is recognised even when the run
        // has moved on. The caller then gets the record as it is now, not as it was created.
        if (known.record.runDigest === runDigest) return known.record
        throw runStoreError('CURSOR_CONFLICT', 'run identity already exists with different creation facts')
      }
      const { scope, goal, createdAt } = run
      // Id and time come from the run itself, not from a clock or a random value: run r1 always
      // gets `run-created-r1`.
      const event = makeRuntimeEvent(scope, `run-created-${scope.runId}`, 'run-created', createdAt, {
        sourceMessageId: goal.sourceMessageId,
      })
      return (await states.create(run, runDigest, event)).record
    },

    // Records the run's side of a binding that the thread's side must already hold. The order is
    // therefore fixed: create the run, bind it in the thread, then call this.
    async bindThread(input) {
      const keys = ['scope', 'threadBindingDigest', 'now'] as const
      const fields = readWrite(input, keys, 'TRANSITION_INVALID', 'bindThread input')
      const scope = runScope(fields.scope)
      const { threadBindingDigest: bindingDigest } = fields
      if (!matches(bindingDigest, HEX64_PATTERN)) return fail('thread binding digest is invalid')
      const now = integer(fields.now, 'thread binding time')
      const state = await loadExisting(scope)
      // Has to come before the status check, because a bound run may have left `created` and a
      // harmless repeat would be refused there.
      if (state.bindingDigest) {
        return state.bindingDigest === bindingDigest ? state.record : fail('thread binding conflicts')
      }
      if (state.record.status !== 'created' || !threadStore) {
        return fail('run is not ready for a verified thread binding')
      }
      const { runDigest } = state.record
      const binding = { scope: threadScopeOf(scope), runId: scope.runId, runDigest, bindingDigest }
      // Without this proof a run could claim a thread that knows nothing of it, and the two
      // journals would disagree.
      if (!(await threadStore.verifyRunBinding(binding))) return fail('ThreadStore binding proof is missing')
      const event = makeRuntimeEvent(scope, `thread-bound-${scope.runId}`, 'thread-bound', now)
      const payload = { bindingDigest, event, now }
      return (await states.appendMutation(state, fields.expected, 'thread-bound', payload, now)).state.record
    },

    async getRun(input) {
      return (await states.load(readScope(input, 'getRun input')))?.record ?? null
    },

    async listRuns(input) {
      const fields = read(input, ['threadScope', 'limit'], 'SCOPE_INVALID', 'listRuns input', ['before'])
      const thread = threadScope(fields.threadScope)
      const owner = scopeDigest(thread)
      // Copied because `sort` works in place and the list belongs to `states`.
      const runs = [...(await states.list(thread))]
      // Newest first, equal times by ascending run id: a at 5, b at 5 and c at 9 give c, a, b.
      // Pages are cut by offset, so a tie without a fixed order could repeat or skip a run between
      // two pages.
      const byAge = (a: AssistantRun, b: AssistantRun) =>
        b.createdAt - a.createdAt || (a.scope.runId < b.scope.runId ? -1 : 1)
      return page(runs.sort(byAge), readPageOffset(fields.before, 'runs', owner), fields.limit, 'runs', owner)
    },

    async appendEvent(input) {
      const fields = readWrite(input, ['event'], 'TRANSITION_INVALID', 'appendEvent input')
      const event = cleanRuntimeEvent(fields.event)
      // An end that is written past the settlement would leave a run that nothing can settle any more.
      if (!isCallerEventKind(event.kind)) return fail('runtime event belongs to a store operation')
      const state = await loadExisting(event.scope)
      assertEvent(state, event)
      const known = state.events.get(event.eventId)
      // The same id with the same content counts as already written and adds nothing; with other
      // content it is refused, so an event id never stands for two facts.
      if (known) return isSame(known, event) ? state.record : fail('runtime event id conflicts')
      return (await states.appendMutation(state, fields.expected, 'runtime-event', { event }, event.at)).state.record
    },

    async reviseGoal(input) {
      const fields = readWrite(input, ['scope', 'transition'], 'TRANSITION_INVALID', 'reviseGoal input')
      const scope = runScope(fields.scope)
      const transition = cleanGoalRevisionTransition(fields.transition)
      // The transition carries a scope of its own. Both must name the same run, or a revision made
      // for one run could be written to another.
      if (scopeDigest(transition.scope) !== scopeDigest(scope)) {
        throw runStoreError('SCOPE_INVALID', 'scope does not match the run owner')
      }
      const state = await states.load(scope)
      if (!state?.bindingDigest) throw runStoreError('SCOPE_INVALID', 'bound run does not exist')
      const event = goalRevisedEvent(transition)
      const applied = state.events.get(event.eventId)
      // Recognises a repeat before `assertRevision` can refuse it. After a transition from
      // revision 1 to 2 the goal stands at 2, so sending it again would look stale there. The
      // digest kept in `evidenceDigest` tells a true repeat from another transition with the same
      // event id.
      if (applied && state.record.goal.revision === transition.nextGoal.revision) {
        const isRepeat = applied.evidenceDigest === transitionDigestOf(transition)
        return isRepeat ? state.record : fail('goal revision identity conflicts')
      }
      assertRevision(state, transition)
      const payload = { transition, event }
      const { transitionedAt } = transition
      return (await states.appendMutation(state, fields.expected, 'goal-revised', payload, transitionedAt)).state.record
    },

    readEvents: (input) => readPaged(input, 'events', ({ events }) => events),
    // Only the `item` of an entry leaves the store, and the array makes the values sliceable for
    // paging.
    readItems: (input) => readPaged(input, 'items', ({ items }) => Array.from(items.values(), ({ item }) => item)),

    // Answers false, not an error, for a missing run or event: `event` stays undefined and the
    // comparison of its kind fails. A completed request without recorded usage is no proof either.
    async verifyModelUsageEvent(input) {
      const keys = ['scope', 'eventId', 'modelCallRef', 'modelPurpose'] as const
      const fields = read(input, keys, 'SCOPE_INVALID', 'model usage proof')
      const event = (await states.load(runScope(fields.scope)))?.events.get(String(fields.eventId))
      const isOfCall = event?.modelCallRef === fields.modelCallRef && event?.modelPurpose === fields.modelPurpose
      return isOfCall && event?.kind === 'model-request-completed' && event.usage !== undefined
    },

    async requestStop(input) {
      const fields = readWrite(input, ['scope', 'stop'], 'TRANSITION_INVALID', 'requestStop input')
      const scope = runScope(fields.scope)
      const stop = cleanStop(fields.stop)
      const state = await states.load(scope)
      if (!state || state.record.terminal) return fail('run cannot accept a stop intent')
      const { goal, stopIntent } = state.record
      // A stop is aimed at one revision of the goal. One requested for revision 1 does not end the
      // work on revision 2.
      if (stop.goalRevision !== goal.revision) return fail('stop goal revision is stale')
      // Checked after the revision, so a repeated stop is accepted only while the goal it was
      // meant for still stands.
      if (stopIntent) return isSame(stopIntent, stop) ? state.record : fail('stop intent conflicts')
      const { stopId, goalRevision, reason: reasonCode, requestedAt } = stop
      const extra = { goalRevision, reasonCode }
      const event = makeRuntimeEvent(scope, `stop-requested-${stopId}`, 'stop-requested', requestedAt, extra)
      const payload = { stop, event }
      return (await states.appendMutation(state, fields.expected, 'stop-requested', payload, requestedAt)).state.record
    },

    async verifyTail(input) {
      const scope = readScope(input, 'verifyTail input')
      const { terminal } = (await loadExisting(scope)).record
      // Goes to the journal itself, since the loaded state alone does not show that the tail on
      // disk holds.
      const { cursor } = await states.journals.journal(scopeDigest(scope)).verifyTail()
      // `terminalStatus` is absent, not undefined, while the run is open, because spreading an
      // undefined value adds no key.
      return Object.freeze({
        scope,
        cursor,
        ...(terminal && { terminalStatus: terminal.status }),
        verifiedAt: Date.now(),
      })
    },

    async getBindingProof(input) {
      const state = await states.load(readScope(input, 'get binding proof input'))
      // A missing run and an unbound one give the same null; a caller who must tell them apart
      // needs `getRun` or `recover`.
      if (!state?.bindingDigest) return null
      const { scope, runDigest } = state.record
      return Object.freeze({ runId: scope.runId, runDigest, bindingDigest: state.bindingDigest })
    },

    // Turns a failure while loading or checking into an answer, with the error's own code where it
    // has one. A malformed scope still throws, because it is read before the `try`.
    async recover(input) {
      const scope = readScope(input, 'recover run input')
      try {
        // The `await` keeps a rejection inside this `try`; without it the promise would leave the
        // method and the `catch` would not run.
        return Object.freeze(await inspect(scope))
      } catch (error) {
        return Object.freeze({ status: 'recovery-required', reasonCode: errorCode(error) ?? 'run-tail-invalid' })
      }
    },
  }

  const ports: RunStorePorts = {
    ownedRoot,
    load: states.load,
    appendMutation: states.appendMutation,
    threadStore: threadStore!,
  }
  // The harness methods are spread last, so one with the name of a core operation replaces it.
  // Without a factory nothing is added.
  return Object.freeze({ ...store, ...(createHarnessMethods?.(ports) as Methods) })
}

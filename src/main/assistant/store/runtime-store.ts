/*
 * Joins the thread store and the run store of one folder into a single frozen object. Each store
 * needs proofs from the other, so the thread store gets a forwarding port and the run store, made
 * second, gets the thread store itself. Stops, settlements and leased steps queue in one lock
 * keyed by the run's scope digest. Binding writes the thread before the run, while settling writes
 * the run before the thread. Writes that can meet a moved cursor read their record again inside
 * atCurrentCursor.
 */
import { isAbsolute } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { createKeyedLock } from '#shared/kit/waiting.ts'
import { GENESIS_CURSOR } from '#main/platform/files/journal-records.ts'
import type { HarnessRunMethods, HarnessThreadMethods } from '../records/harness/store-methods.ts'
import type { AssistantRun } from '../records/runs/types.ts'
import type { AssistantThread } from '../records/threads/types.ts'
import { atCurrentCursor } from './current-cursor.ts'
import { createAssistantRunStoreV1, type RunStoreNeeds } from './run-store.ts'
import { threadScopeOf } from './thread-of-run.ts'
import { createAssistantThreadStoreV1, type ThreadStoreNeeds } from './thread-store.ts'
import type {
  ExecutionOwners,
  FolderRuntimeStore,
  RunLease,
  RunProofPort,
  RunStore,
  RunStorePorts,
  RuntimeStore,
  ThreadProofPort,
  ThreadStore,
  ThreadStorePorts,
} from './types.ts'

/** What the agent loop adds to the stores of every folder. */
export interface HarnessStoreParts
  extends
    Pick<RunStoreNeeds, 'assertFailureSettlement'>,
    Pick<ThreadStoreNeeds, 'acceptedGoalSubmissions' | 'cleanMedia'> {
  readonly createRunMethods?: (ports: RunStorePorts) => HarnessRunMethods
  readonly createThreadMethods?: (ports: ThreadStorePorts) => HarnessThreadMethods
}

/**
 * Without executionOwners the run store gets NOBODY, whose verify answers null for whatever it is
 * asked.
 */
export interface RuntimeStoreNeeds {
  readonly ownedRoot: string
  readonly executionOwners?: ExecutionOwners
  readonly harness?: HarnessStoreParts
}

/**
 * Bounds for atCurrentCursor. The callbacks passed with them read the run or the thread
 * themselves, so a repeated attempt names a fresh cursor.
 */
const MAX_RUN_ATTEMPTS = 8
const MAX_THREAD_ATTEMPTS = 3
/**
 * The shared answer of a lease that did not call its operation.
 */
const BLOCKED = Object.freeze({ status: 'blocked' } as const)
const NOBODY: ExecutionOwners = { verify: () => null }

const storeError = (reason: string, text: string) => codedError(`ASSISTANT_RUNTIME_STORE_${reason}`, text)

/** A port onto a store that is made later: each call goes to the store as it is then. */
function forwarding<Port extends object>(storeOf: () => Port): Port {
  // Only property reads are forwarded, so spreading the port or listing its keys would show an
  // empty object. The run store is a const made after the thread store, so reading a port method
  // while the thread store is still being built would throw.
  return new Proxy({} as Port, { get: (_target, name) => Reflect.get(storeOf(), name) as unknown })
}

/**
 * Both journals of one folder, kept in step. What one of them says of the other is written only after the other holds
 * it, so a crash leaves a state that the same call completes.
 */
export function createAssistantRuntimeStoreV1(needs: RuntimeStoreNeeds): FolderRuntimeStore {
  const { ownedRoot, executionOwners = NOBODY, harness = {} } = needs
  // Checked before either store is made, because a relative path would depend on the working
  // directory of the process.
  if (typeof ownedRoot !== 'string' || !isAbsolute(ownedRoot)) {
    throw storeError('SCOPE_INVALID', 'ownedRoot must be an absolute path')
  }
  // The run store's parts are picked out by name; what remains, acceptedGoalSubmissions and
  // cleanMedia, goes to the thread store.
  const { createRunMethods, createThreadMethods, assertFailureSettlement, ...threadParts } = harness
  const inRunOrder = createKeyedLock()

  const threadStore: ThreadStore = createAssistantThreadStoreV1(
    { ownedRoot, runStore: forwarding<RunProofPort>(() => runStoreCore), ...threadParts },
    createThreadMethods,
  )
  const runStoreCore: RunStore = createAssistantRunStoreV1(
    { ownedRoot, threadStore: threadStore as ThreadProofPort, executionOwners, assertFailureSettlement },
    createRunMethods,
  )

  /** Stops, settlements and leased steps of one run wait for each other. The order is not re-entrant. */
  const linearized = <Result>(scope: RunScope, operation: () => Promise<Result>) =>
    inRunOrder(scopeDigest(scope), operation)

  /** Runs under the settlement's reservation, always against the run as it stands then. */
  function settling<Input extends { readonly scope: RunScope }>(
    write: (input: Input & { readonly expected: AssistantRun['cursor'] }) => Promise<AssistantRun>,
  ) {
    // The nesting matters: the lock first, then the reservation, then the attempts. Input is
    // spread first, so the cleaned scope and the cursor read here replace whatever the caller
    // passed under those names.
    return (input: Input): Promise<AssistantRun> => {
      const scope = runScope(input.scope)
      return linearized(scope, () =>
        runStoreCore.withSettlementReservation({ scope }, () =>
          atCurrentCursor(MAX_RUN_ATTEMPTS, async () => {
            // Read inside the attempt, as a cursor read outside would stay stale on each repeat. A
            // run that does not exist is written against GENESIS_CURSOR, which leaves the decision
            // to the write.
            const run = await runStoreCore.getRun({ scope })
            return write({ ...input, scope, expected: run?.cursor ?? GENESIS_CURSOR })
          }),
        ),
      )
    }
  }

  // These two methods replace the core ones for callers. Code already inside the lock must use
  // runStoreCore, since the wrapped methods would wait for the turn that their own caller holds.
  const runStore: RuntimeStore['runStore'] = Object.freeze({
    ...runStoreCore,
    requestStop: settling(runStoreCore.requestStop),
    settleTerminal: settling(runStoreCore.settleTerminal),
  })

  // The label serves only the error text; leases of different labels share one order per run. The
  // lock is held until the operation's promise settles, so an operation that awaits a stop, a
  // settlement or another lease of the same run never finishes.
  function createLease(label: string): RunLease {
    return async (input, operation) => {
      const scope = runScope(input.scope)
      if (typeof operation !== 'function') throw storeError('SCOPE_INVALID', `${label} lease requires an operation`)
      return linearized(scope, async () => {
        // Read within the turn, so a stop or settlement that came earlier in the order is seen
        // before the operation starts.
        const run = await runStoreCore.getRun({ scope })
        return !run || run.terminal || run.stopIntent ? BLOCKED : operation()
      })
    }
  }

  // The thread's write yields the digest that the run's write stores, so the two cannot change
  // places. Both cursors come from the records passed in, which must therefore be fresh.
  async function bind(thread: AssistantThread, run: AssistantRun, now: number) {
    const { scope, runDigest, cursor } = run
    const { runId } = scope
    const bound = await threadStore.bindRun({ expected: thread.cursor, scope: thread.scope, runId, runDigest, now })
    const threadBindingDigest = bound.bindingDigest
    const boundRun = await runStoreCore.bindThread({ expected: cursor, scope, threadBindingDigest, now })
    return { thread: bound.thread, run: boundRun, bindingDigest: threadBindingDigest }
  }

  return Object.freeze<FolderRuntimeStore>({
    threadStore,
    runStore,
    withProviderToolSubmissionLease: createLease('provider tool submission'),
    withProviderCanvasClaimLease: createLease('provider Canvas claim'),
    withProviderLocalToolExecutionLease: createLease('provider local tool execution'),

    async createAndBindRun({ run: creation, now = creation.createdAt }) {
      const scope = threadScopeOf(runScope(creation.scope))
      async function readActive(): Promise<AssistantThread> {
        const thread = await threadStore.getThread({ scope })
        if (thread?.state === 'active') return thread
        throw storeError('THREAD_NOT_ACTIVE', 'run requires an active canonical thread')
      }
      // Refuses before a run is created that no active thread could take. The thread is read again
      // for each binding attempt, because it may change in between.
      await readActive()
      const run = await runStoreCore.createRun({ run: creation })
      // Something may be written of an earlier run, such as the thread's name.
      const bound = await atCurrentCursor(MAX_THREAD_ATTEMPTS, async () => bind(await readActive(), run, now))
      const { runDigest, status, scope: bornScope } = bound.run
      const binding = { scope, runId: bornScope.runId, runDigest, bindingDigest: bound.bindingDigest }
      // Success needs both sides: the run has left 'created', and the thread store confirms the
      // same run and binding digests.
      if (status === 'created' || !(await threadStore.verifyRunBinding(binding))) {
        throw storeError('BINDING_READBACK_FAILED', 'cross-store run binding did not converge')
      }
      return Object.freeze(bound)
    },

    // Repeats the binding from the records as they stand. A missing run or thread is answered as a
    // status, not thrown, and nothing is written then.
    async reconcileRunBinding({ scope: given, now }) {
      const scope = runScope(given)
      const run = await runStoreCore.getRun({ scope })
      const thread = await threadStore.getThread({ scope: threadScopeOf(scope) })
      if (!run || !thread) {
        return Object.freeze({ status: 'recovery-required', reasonCode: 'cross-store-owner-missing' })
      }
      return Object.freeze({ status: 'ready', ...(await bind(thread, run, now)) })
    },

    async settleRunAndThread({ scope: given, terminal, now = terminal.settledAt }) {
      const scope = runScope(given)
      // Without this check a missing run would reach settleTerminal with GENESIS_CURSOR.
      if (!(await runStoreCore.getRun({ scope }))) throw storeError('RUN_MISSING', 'run does not exist')
      const run = await runStore.settleTerminal({ scope, terminal })
      const thread = await atCurrentCursor(MAX_THREAD_ATTEMPTS, async () => {
        const current = await threadStore.getThread({ scope: threadScopeOf(scope) })
        if (!current) throw storeError('THREAD_MISSING', 'thread does not exist')
        const { activeRunId, cursor: expected, scope: threadScope } = current
        const { runId } = scope
        // The thread has already let go of this run or holds another one, so it is answered
        // unchanged. A repeated call therefore cannot release a later run.
        if (activeRunId !== runId) return current
        // Taken from the stored run and not from the input, so the thread repeats what the run's
        // journal says.
        const terminalStatus = run.terminal!.status
        return threadStore.settleRunReference({ expected, scope: threadScope, runId, terminalStatus, now })
      })
      return Object.freeze({ thread, run })
    },
  })
}

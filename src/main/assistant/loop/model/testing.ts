/*
 * Sets up a complete run in memory for tests of the model port: its records, a wire that makes the
 * service's answers, a clock and the port state on top. The store spreads the run's journal,
 * session and turn record methods over the memory ports and adds small readers and an event list
 * of its own. Port state and budget owner share that one store, so what a test does through either
 * shows in `run.state` and `published`. A test that needs an open task calls `createTask` before
 * it saves a turn request.
 */
import { NOW } from '#shared/assistant/model/testing.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { DEFAULT_LIMITS } from '#shared/settings/task-spending.ts'
import type { JournalMethods } from '../../records/harness/run-methods.ts'
import type { MainGenerationState } from '../../records/generation/types.ts'
import type { GoalInputs } from '../../records/goals/types.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import { createWire, type WireOptions } from '../../records/model/testing.ts'
import type { RuntimeEvent } from '../../records/runs/types.ts'
import type { RunStorageOwner } from '../../store/router-types.ts'
import { createJournalMethods } from '../run-methods/journal-methods.ts'
import { createModelSessionMethods } from '../run-methods/session-methods.ts'
import { createMemoryRun, type MemoryRun, SCOPE } from '../run-methods/testing.ts'
import { createModelTurnRecordMethods } from '../run-methods/turn-record-methods.ts'
import { type BudgetOwnerOptions, createHarnessModelBudgetOwner } from './budget-owner.ts'
import type { ModelRunStore } from './port-context.ts'
import { createModelPortState } from './port-state.ts'

/**
 * Sixty-four hex digits, the shape of a SHA-256 digest written in hex.
 */
export const ACCOUNT = 'a'.repeat(64)

/**
 * Stands in until the run has recorded goal inputs, so a reader gets version 0 with empty lists
 * and not undefined.
 */
const NO_GOALS: GoalInputs = { version: 0, requests: [], applications: [] }
const NO_GENERATIONS: MainGenerationState = { version: 0, events: [], operations: {} }

/** What the model port needs of the stores, with the real rules of the run's records. */
export function createMemoryStore(run: MemoryRun, ports: MemoryRun['ports'] = run.ports) {
  // Holds the events in the order they first came. Tests get this very array, so later events show
  // up in it.
  const published: RuntimeEvent[] = []
  // Runs an operation at once, with no queue. `retain` hands back the same owner and `release`
  // does nothing, so no holders are counted.
  const owner: RunStorageOwner = { run: async (operation) => operation(), retain: () => owner, release: () => {} }
  const runStore: ModelRunStore & JournalMethods = {
    ...createJournalMethods(ports),
    ...createModelSessionMethods(ports),
    ...createModelTurnRecordMethods(ports),
    // Looks at `run.state` on every call, so a change made between two reads shows in the second.
    readHarnessGoalInputs: async () => snapshotOf(run.state.mainGoalInputs ?? NO_GOALS),
    readHarnessGenerations: async () => snapshotOf(run.state.mainGenerations ?? NO_GENERATIONS),
    getRun: async () => run.state.record,
    async appendEvent({ event }) {
      // An event whose id is already there is dropped, whatever else it holds. That is why asking
      // twice about one price leaves a single event in `published`.
      if (!published.some(({ eventId }) => eventId === event.eventId)) published.push(event)
      return run.state.record
    },
  }
  return { published, runtimeStore: { captureRunStorageOwner: (_: RunScope) => owner, runStore } }
}

export interface PortRunOptions extends WireOptions {
  readonly registryRevision?: string
  readonly owner?: Partial<BudgetOwnerOptions>
}

/** A run of one model task, with the real rules of its records and a clock that stands still. */
export function createPortRun({ registryRevision = 'main-canvas-tools-v60', owner, ...options }: PortRunOptions = {}) {
  // `registryRevision` and `owner` were taken out above; what remains are the wire's own options.
  const wire = createWire(options)
  const run = createMemoryRun()
  // An object and not a plain number, because tests set `time.now` and the clock must see the new
  // value on its next call.
  const time = { now: NOW }
  const clock = () => time.now
  const { published, runtimeStore } = createMemoryStore(run)
  const state = createModelPortState({ scope: SCOPE, runtimeStore, clock })
  const selection = {
    status: 'eligible',
    appId: 'app',
    modelId: 'model',
    accountDigest: ACCOUNT,
    capability: wire.capability,
  } as const
  // `owner` is spread last and so wins over these defaults; the changes given to `budgetOwner` win
  // over both.
  const budgetOptions: BudgetOwnerOptions = {
    scope: SCOPE,
    runtimeStore,
    clock,
    selection,
    budget: wire.create.budget,
    registryRevision,
    executionMode: 'generation-confirm',
    generationBudget: { currency: 'points', limits: DEFAULT_LIMITS, maxRequests: 8 },
    initialContext: { summary: 'Empty.' },
    ...owner,
  }
  // Makes a new owner on each call over the same store, so `createTask` reads the authorization
  // through another object than the one that offered it.
  const budgetOwner = (changes: Partial<BudgetOwnerOptions> = {}) =>
    createHarnessModelBudgetOwner({ ...budgetOptions, ...changes })

  /** Offers the budget and has the task created. */
  async function createTask(): Promise<void> {
    // The offer comes first, since the authorization is read back from it. The four writes then
    // follow a task's life: authorized, dispatched, acknowledged, reported.
    await budgetOwner().offer()
    const { authorizationRef } = await budgetOwner().readAuthorization()
    const { capability, create } = wire
    const { runDigest } = run.state.record
    const authorization = { runDigest, goalRevision: 1, accountDigest: ACCOUNT, authorizationRef, capability, create }
    await state.write({ type: 'task-authorized', authorization })
    await state.write({ type: 'task-dispatched' })
    await state.write({ type: 'task-ack', ack: wire.ackOf('open') })
    await state.write({ type: 'task-status', status: wire.taskStatus() })
  }

  // Replaces the wire's own revision, so that the turn and the budget carry the same one.
  const turnRequest = (localTurnId = 'turn-1') => ({ ...wire.request(localTurnId), registryRevision })

  return { run, wire, state, time, published, runtimeStore, selection, budgetOwner, createTask, turnRequest }
}

export type PortRun = ReturnType<typeof createPortRun>

/*
 * Builds a run for driver tests: a real runtime store over a temporary folder, a thread, a run
 * bound in it, and a driver whose model answers at once unless the test replaces it. The thread
 * and the run exist before the driver is made. The returned functions read both back from the
 * store that the driver works on, while `asked`, `notices` and `handles` change as the driver goes
 * along.
 */
import { temporaryFolder } from '#main/platform/files/testing.ts'
import type { HarnessModelPort, KernelModel } from '../../records/model/port.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import type { AssistantThread } from '../../records/threads/types.ts'
import type { RuntimeStore } from '../../store/types.ts'
import type { RunStorageOwner } from '../../store/router-types.ts'
import { createAssistantRuntimeStoreV1 } from '../../store/runtime-store.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import { acceptedGoalSubmissions, createHarnessThreadMethods } from '../goals/thread-methods.ts'
import { createRunHarnessMethods } from '../run-methods/run-harness-methods.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { aTool } from '../kernel/testing.ts'
import {
  createMainHarnessDriverV1,
  type DriverStore,
  type HarnessSettlementResult,
  type MainHarnessDriver,
  type MainHarnessDriverOptions,
} from './run-driver.ts'
import { createHarnessTaskProjector } from './task-projector.ts'

export const NOW = 1_000

export interface DrivenRun {
  readonly driver: MainHarnessDriver
  readonly drive: () => Promise<HarnessSettlementResult>
  readonly run: () => Promise<AssistantRun>
  readonly thread: () => Promise<AssistantThread>
  readonly store: RuntimeStore
  readonly runtimeStore: DriverStore & RuntimeStore
  /** What the model was asked for, in order. */
  readonly asked: string[]
  readonly notices: unknown[]
  /** Handles on the run's storage. */
  readonly handles: { open: number }
}

/** A run in real stores, with whatever model and tools the test gives it. */
export async function createDrivenRun(options: Partial<MainHarnessDriverOptions> = {}): Promise<DrivenRun> {
  const store: RuntimeStore = createAssistantRuntimeStoreV1({
    ownedRoot: temporaryFolder(),
    executionOwners: { verify: (reference) => reference },
    harness: {
      createRunMethods: createRunHarnessMethods,
      createThreadMethods: createHarnessThreadMethods,
      acceptedGoalSubmissions,
    },
  })
  const handles = { open: 0 }
  // Each capture and each retain adds one handle and each release takes one off, so a count back
  // at 0 means that the driver let go of all it took. A double release is counted twice.
  const captureRunStorageOwner = (): RunStorageOwner => {
    handles.open += 1
    return { run: (operation) => operation(), retain: captureRunStorageOwner, release: () => void (handles.open -= 1) }
  }
  // Only the driver's copy counts handles; `store` keeps its own capture method, so what a test
  // does with it directly leaves the count alone.
  const runtimeStore = { ...store, captureRunStorageOwner }
  const threadScope = threadScopeOf(SCOPE)
  await store.threadStore.createThread({ scope: threadScope, now: NOW })
  const goal = { revision: 1, summary: 'Hello', sourceMessageId: 'm1' }
  const creation = {
    scope: SCOPE,
    kind: 'model-task',
    goal,
    createdAt: NOW,
    runtimeProtocol: 'main-harness-v1',
  } as const
  await store.createAndBindRun({ run: creation })

  const asked: string[] = []
  // The cast lets one small object stand for the result types of both `cancel` and `close`.
  const settled = async () => ({ ok: true }) as never
  // The methods in `options.model` are spread last, so a test may replace a single one. A replaced
  // method no longer adds to `asked` by itself.
  const model: KernelModel & Pick<HarnessModelPort, 'close'> = {
    async request({ turnId }) {
      asked.push(`request ${turnId}`)
      return { status: 'completed', text: 'Done.', toolCalls: [] }
    },
    async recover({ purpose, taskId, turnId }) {
      asked.push(`recover ${purpose}`)
      return { status: 'cancelled', taskId, turnId }
    },
    async cancel({ turnId }) {
      asked.push(`cancel ${turnId}`)
      return settled()
    },
    async close() {
      asked.push('close')
      return settled()
    },
    ...options.model,
  }
  // One later than the creation of the thread and the run, 1,001 against 1,000, so the driver's
  // times can be told apart from theirs.
  const clock = () => NOW + 1
  const notices: unknown[] = []
  // `model` stands after `options`, since the merged model has to win over `options.model`. A test
  // that passes its own `notify` finds `notices` empty.
  const driver = createMainHarnessDriverV1({
    runtimeStore,
    projector: createHarnessTaskProjector({ runtimeStore, scope: SCOPE, clock }),
    clock,
    policy: { beforeTurn: () => undefined, beforeExecute: () => undefined },
    tools: [aTool('look')],
    notify: (notice) => notices.push(notice),
    ...options,
    model,
  })
  const run = async (): Promise<AssistantRun> => (await store.runStore.getRun({ scope: SCOPE }))!
  const drive = () => driver.drive({ scope: SCOPE, initialMessages: [] })
  const thread = async () => (await store.threadStore.getThread({ scope: threadScope }))!
  return { driver, drive, run, thread, store, runtimeStore, asked, notices, handles }
}

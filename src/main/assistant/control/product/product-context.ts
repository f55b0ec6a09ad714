/*
 * Checks the ports of the control product once, when it is built, and gives the groups of
 * operations what they share. Times and ids pass through checks here before they reach a record,
 * and failures get a code with a common prefix. Commands are read with exact keys, so an unknown
 * one is refused. A run is ended through the context, which writes the last message first and then
 * settles run and thread together. Writes that depend on the thread's cursor go through a helper
 * that reads the thread again before each attempt.
 */
import { type JsonObject, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import type { RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { AssistantRuntimeMode } from '#shared/assistant/runtime/risk-policy.ts'
import type { RunTerminal } from '../../records/runs/types.ts'
import type { AssistantThread } from '../../records/threads/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RuntimeStore } from '../../store/types.ts'
import type { ModelTaskRuntime } from '../../tasks/model-task-runtime.ts'
import type { TaskStarter } from '../../tasks/start/task-starter.ts'
import { fieldId } from '../../tasks/task-fields.ts'
import type { ChoiceOwnership } from '../choice-ownership.ts'

/** Runs of the cloud service. */
export interface ProviderRunCoordinator {
  /**
   * The answer may come at once or as a promise, so callers have to await it.
   */
  readonly hasRun: (scope: RunScope) => Promise<boolean> | boolean
  readonly cancel: (scope: RunScope) => Promise<{ readonly ok: boolean; readonly status: string }>
  readonly resume: (
    scope: RunScope,
    trigger: 'user-resume',
    onProgress?: (reason: string) => void,
  ) => Promise<{ readonly status: string } | undefined>
}

export type IdKind = 'submission' | 'run' | 'thread' | 'assistant-message' | 'stop' | 'clarification-answered-event'

export interface ControlProductNeeds {
  readonly clock: () => number
  readonly createId: (kind: IdKind) => string
  /**
   * Null or any missing operation is allowed. Callers ask with `?.` and must handle the case that
   * nobody answers.
   */
  readonly modelTaskRuntime: Partial<ModelTaskRuntime> | null
  readonly runtimeStore: Pick<RuntimeStore, 'threadStore' | 'runStore' | 'settleRunAndThread'>
  readonly taskStarter: TaskStarter
  readonly onProgress?: (progress: { readonly scope: RunScope; readonly reason: string }) => unknown
  readonly providerRunCoordinator?: ProviderRunCoordinator
  /**
   * When this is left out, the submission choices create one of their own.
   */
  readonly submissionChoiceOwnership?: ChoiceOwnership
}

/** What the command of a page says of its canvas. */
export interface CommandCanvas {
  readonly safeCanvasSummary: JsonObject
  readonly assistantModeId?: AssistantRuntimeMode
}

export type ProductFault = 'INVALID' | 'CONFLICT' | 'RECOVERY_REQUIRED' | 'UNAVAILABLE'

/**
 * Throws, for example, `ASSISTANT_RUNTIME_CONTROL_PRODUCT_CONFLICT` for `CONFLICT`. The return
 * type `never` lets callers write `return failProduct(...)` and have the compiler rule out the
 * failed case in the lines after it.
 */
export function failProduct(fault: ProductFault, text: string, cause?: unknown): never {
  const options = cause === undefined ? undefined : { cause }
  throw codedError(`ASSISTANT_RUNTIME_CONTROL_PRODUCT_${fault}`, text, options)
}

export const refuseInput = (text: string): never => failProduct('INVALID', text)
export const requireRecovery = (text: string): never => failProduct('RECOVERY_REQUIRED', text)

/**
 * By default all keys are required. A caller with optional keys names the required ones apart: a
 * submission choice allows five keys and requires four, so `assistantModeId` may be missing.
 * `NoInfer` makes the compiler refuse a required key that is not among the allowed ones.
 */
export const readCommand = <const Key extends string>(
  input: unknown,
  keys: readonly Key[],
  label: string,
  requiredKeys: readonly NoInfer<Key>[] = keys,
) => snapshotExact(input, keys, { code: 'ASSISTANT_RUNTIME_CONTROL_PRODUCT_INVALID', label, requiredKeys })

const REQUIRED_KEYS = ['clock', 'createId', 'modelTaskRuntime', 'runtimeStore', 'taskStarter']
const OPTIONAL_KEYS = ['onProgress', 'providerRunCoordinator', 'submissionChoiceOwnership']

function checkNeeds(needs: ControlProductNeeds): void {
  if (!isPlainObject(needs)) return refuseInput('control product options must be a plain object')
  const keys = Object.keys(needs)
  // Checks both directions: no required key may be missing and no other key may appear. A misspelt
  // optional port is thus refused here and not silently ignored.
  const isExact =
    REQUIRED_KEYS.every((key) => keys.includes(key)) &&
    keys.every((key) => REQUIRED_KEYS.includes(key) || OPTIONAL_KEYS.includes(key))
  if (!isExact) refuseInput('control product options are incomplete or contain unknown keys')
  const areOperations = (...operations: unknown[]) => operations.every((operation) => typeof operation === 'function')
  const { clock, createId, taskStarter, runtimeStore, onProgress, providerRunCoordinator: coordinator } = needs
  const { threadStore, runStore } = runtimeStore ?? {}
  // The optional chaining turns a missing port into `undefined`, which fails the check with a
  // coded error and not with a TypeError.
  if (!areOperations(clock, createId, taskStarter?.start, threadStore?.getThread, runStore?.getRun)) {
    refuseInput('control product ports are unavailable')
  }
  if (coordinator && !areOperations(coordinator.cancel, coordinator.resume)) {
    refuseInput('provider run coordinator port is unavailable')
  }
  if (onProgress && !areOperations(onProgress)) refuseInput('progress owner port is unavailable')
  const ownership = needs.submissionChoiceOwnership
  if (ownership && !areOperations(ownership.acquire, ownership.owns, ownership.release)) {
    refuseInput('submission choice ownership port is unavailable')
  }
}

/** What the operations of the product share. */
export function createProductContext(needs: ControlProductNeeds) {
  checkNeeds(needs)
  const { clock, createId, runtimeStore } = needs
  const { threadStore } = runtimeStore

  function now(): number {
    const time = clock()
    // Zero is a valid time; a negative, fractional or NaN value is refused before it can reach a
    // record.
    return Number.isSafeInteger(time) && time >= 0 ? time : refuseInput('control clock is invalid')
  }
  const newId = (kind: IdKind) => fieldId(createId(kind), `${kind} id`, refuseInput)

  /** The user reads why the work has ended. That it ends matters more. */
  async function sayLast(scope: RunScope, body: string): Promise<void> {
    // The append is tried once at the cursor just read, and a thread that does not exist gets no
    // message.
    const thread = await threadStore.getThread({ scope: threadScopeOf(scope) })
    if (!thread) return
    await threadStore.appendMessage({
      expected: thread.cursor,
      message: {
        schema: 'assistant-thread-message-v1',
        scope: thread.scope,
        messageId: newId('assistant-message'),
        role: 'assistant',
        body,
        source: 'run-final-answer',
        sourceRunId: scope.runId,
        attachmentRefs: [],
        createdAt: now(),
      },
    })
  }

  return Object.freeze({
    ...needs,
    now,
    newId,
    // The message goes first, and its failure is swallowed so that it cannot keep the run from
    // being settled. The time is read after it, and the same value serves the terminal state and
    // the write.
    async endRun(scope: RunScope, terminal: Pick<RunTerminal, 'status' | 'reasonCode'>, lastWords: string) {
      await sayLast(scope, lastWords).catch(() => {})
      const settledAt = now()
      return runtimeStore.settleRunAndThread({ scope, terminal: { ...terminal, settledAt }, now: settledAt })
    },
  })
}

export type ProductContext = ReturnType<typeof createProductContext>

/**
 * Counts all attempts, so 3 means the first one and two repetitions.
 */
const MAX_ATTEMPTS = 3

/** Repeats a write at the thread's newest cursor when another one overtook it. */
export async function atThreadCursor<Result>(
  { runtimeStore: { threadStore } }: Pick<ProductContext, 'runtimeStore'>,
  scope: ThreadScope,
  write: (thread: AssistantThread | null) => Promise<Result>,
  isRepeated = (code: string) => code.includes('CURSOR_CONFLICT'),
): Promise<Result> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      // The thread is read again for each attempt, so `write` may run up to three times. It must
      // judge the thread it is given and not one read earlier.
      return await write(await threadStore.getThread({ scope }))
    } catch (error) {
      // An error without a code, or with one that `isRepeated` does not accept, is thrown at once.
      // The third failure is thrown whatever its code.
      if (attempt === MAX_ATTEMPTS || !isRepeated(errorCode(error) ?? '')) throw error
    }
  }
}

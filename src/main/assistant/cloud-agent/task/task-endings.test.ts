/*
 * Exercises how a cloud task ends when it does not end well. The first tables feed error codes
 * into the two classifiers and check the status and reason that come out. The middle part settles
 * a run by manual recovery against real stores in a temporary folder and reads the stored outcome
 * back. The last test follows one tool call through the tracker from uncertain to settled. Each
 * case builds its own state, so the cases can run in any order.
 */
import { describe, expect, it } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CREATION, RUN, THREAD } from '../../records/runs/testing.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { createAssistantRuntimeStoreV1 } from '../../store/runtime-store.ts'
import { CALL, openRunStore, startRun } from '../store/testing.ts'
import type { ProviderProcessRunState, ProviderProcessToolRecord } from '../types.ts'
import {
  classifyAssistantModelTaskFailureV1,
  classifyAssistantSelectedLayoutFailureV1,
  type FailureClass,
} from './failure-classes.ts'
import { settleAssistantProviderManualRecoveryV1 } from './manual-recovery.ts'
import { providerToolRecoveryReason } from './prepared-owners.ts'
import { createAssistantProviderToolRecoveryTrackerV1 } from './tool-evidence.ts'
import { assistantFinalAnswerHasUnexecutedActionXml } from './unexecuted-actions.ts'

const TASK = 'ASSISTANT_MODEL_TASK_RUNTIME'
const LAYOUT = 'ASSISTANT_SELECTED_LAYOUT_RUNTIME'

describe('a failure', () => {
  // Columns are error code, whether the run was stopped, the reason the provider gave, then the
  // expected status and reason code. Being stopped is not decisive on its own: a failed recovery
  // preflight turns from recovery-required into canceled, while a required tool recovery stays
  // recovery-required even when stopped. A known code also outranks the provider's words, as the
  // row with SAID shows.
  it.each<[string, boolean, string, FailureClass['status'], string]>([
    ['', false, '', 'failed', 'model-task-provider-failed'],
    ['', false, 'PROVIDER_STREAM_RATE_LIMITED', 'failed', 'PROVIDER_STREAM_RATE_LIMITED'],
    [`${TASK}_PROVIDER_TOOL_RECOVERY_REQUIRED`, true, '', 'recovery-required', 'PROVIDER_TOOL_RECOVERY_REQUIRED'],
    [`${TASK}_RECOVERY_PREFLIGHT_FAILED`, true, '', 'canceled', 'model-task-canceled'],
    [`${TASK}_RECOVERY_PREFLIGHT_FAILED`, false, '', 'recovery-required', 'model-task-recovery-preflight-failed'],
    [`${TASK}_CONTEXT_MODEL_CHANGED`, false, 'SAID', 'failed', 'assistant-context-changed'],
    ['ASSISTANT_CONTEXT_RUNTIME_PROTECTED_OVERFLOW', false, '', 'failed', 'assistant-context-too-large'],
    ['ASSISTANT_CONTEXT_RUNTIME_PAGE_INVALID', false, '', 'failed', 'assistant-context-invalid'],
    [
      'ASSISTANT_RUNTIME_FINAL_ANSWER_READBACK_MISMATCH',
      false,
      '',
      'recovery-required',
      'model-task-final-readback-mismatch',
    ],
  ])('%s, stopped %s, said "%s": %s', (code, isAborted, said, status, reasonCode) => {
    // A row without a code throws a plain Error, which leaves the provider's words or the general
    // reason to decide.
    const error = code ? codedError(code) : new Error('x')
    expect(classifyAssistantModelTaskFailureV1(error, isAborted, said)).toMatchObject({ status, reasonCode })
  })

  // Each row lists just the fields it cares about, since toMatchObject ignores the rest. An
  // arrangement whose prompt cannot be assembled is reported as a context that is too large.
  it.each<[string, boolean, Partial<FailureClass>]>([
    [`${LAYOUT}_RECOVERY_PREFLIGHT_FAILED`, true, { aborted: true, recoveryRequired: true, status: 'canceled' }],
    [`${LAYOUT}_PLAN_INVALID`, false, { status: 'failed', reasonCode: 'selected-layout-plan-invalid' }],
    [`${LAYOUT}_PROMPT_ASSEMBLY_FAILED`, false, { reasonCode: 'assistant-context-too-large' }],
  ])('of an arrangement, %s, stopped %s', (code, isAborted, expected) => {
    expect(classifyAssistantSelectedLayoutFailureV1(codedError(code), isAborted)).toMatchObject(expected)
  })
})

// It takes the opening bracket with the tag name to count as a claim, in either case and with
// underscore or hyphen. Merely mentioning the name in prose does not count.
it.each([
  ['好了。<TESSARY_ACTIONS>', true],
  ['好了。<tessary-actions version="1">', true],
  ['tessary-actions 是一种写法', false],
])('the answer %s claims changes: %s', (output, isClaimed) => {
  expect(assistantFinalAnswerHasUnexecutedActionXml(output)).toBe(isClaimed)
})

/**
 * Builds the few fields that recovery looks at. Overrides replace whole fields, so a given owner
 * is not merged with the prepared one. The cast to never lets the partial record pass wherever a
 * full one is expected.
 */
const tool = (fields: Partial<ProviderProcessToolRecord>) =>
  ({ executionState: 'executing', submissionState: 'not-ready', owner: { state: 'prepared' }, ...fields }) as never

describe('a run whose outcome nobody can prove', () => {
  async function settle(tools: readonly never[], reasonCode: string, providedEvidence?: unknown) {
    const root = temporaryFolder()
    const runtimeStore = createAssistantRuntimeStoreV1({ ownedRoot: root })
    // The thread has to exist before a run can be bound to it, and the provider process is started
    // after both.
    await runtimeStore.threadStore.createThread({ scope: THREAD, now: 1 })
    await runtimeStore.createAndBindRun({ run: CREATION })
    const processRunStore = openRunStore(root)
    await startRun(processRunStore)
    const read = await processRunStore.read({ scope: RUN })
    const stored = (read as { readonly state: ProviderProcessRunState }).state
    // The terminal is really written, but the returned state carries the tools of the test case.
    // The state handed in below gets the same list, so both views agree without driving real tool
    // calls.
    const recordTerminal = async (input: unknown) => ({ ...(await processRunStore.recordTerminal(input)), tools })
    const events: string[] = []
    // Events are kept by kind alone, and the clock stands at 2,000, after the thread's creation at
    // 1.
    const answer = await settleAssistantProviderManualRecoveryV1({
      appendRunEvent: async (_scope, kind) => (events.push(kind), {} as AssistantRun),
      clock: () => 2_000,
      processRunStore: { ...processRunStore, recordTerminal },
      runtimeStore,
      scope: RUN,
      state: { ...stored, tools },
      reasonCode,
      providedEvidence,
    })
    // Reading the run back checks what was stored, not just what the settlement returned.
    const run = await runtimeStore.runStore.getRun({ scope: RUN })
    return { answer, events, terminal: run!.terminal }
  }

  // What counts is whether the page may have written. No call, or an owner still prepared, gives
  // never-executed; a claimed owner gives executed-unknown. Evidence of a crossed side-effect
  // boundary gives the same even with an empty tool list.
  it.each<[string, readonly never[], unknown, string]>([
    ['without a call', [], undefined, 'never-executed'],
    ['before the page could write', [tool({})], undefined, 'never-executed'],
    [
      'after the page was let write',
      [tool({ owner: { state: 'claimed', claimedAt: 1 } })],
      undefined,
      'executed-unknown',
    ],
    [
      'that is said to have written',
      [],
      { riskClass: 'reversible-canvas', stage: 'execute', sideEffectBoundaryCrossed: true },
      'executed-unknown',
    ],
  ])('%s', async (_name, tools, evidence, executionEvidence) => {
    // The given reason, provider-lost, is not what ends up on the run: the stored reason is the
    // general one for tool recovery, and exactly one event is appended.
    const { events, terminal } = await settle(tools, 'provider-lost', evidence)
    const reasonCode = 'PROVIDER_TOOL_RECOVERY_REQUIRED'
    expect(terminal).toMatchObject({ status: 'recovery-required', reasonCode, executionEvidence })
    expect(events).toEqual(['model-request-failed'])
  })

  it('by an unconfirmed stop has no tool to blame', async () => {
    const { answer, events } = await settle([], 'PROVIDER_CANCEL_RECOVERY_REQUIRED')
    expect(events).toEqual([])
    expect(answer).toMatchObject({
      providerState: { finalization: { phase: 'finalized' }, terminal: { type: 'local' } },
    })
  })
})

// The tracker and the check of prepared owners must agree while a call is executing. Clearing the
// flag ends the uncertainty for the tracker, although the state object still lists the same call
// as executing.
it('a call is uncertain from its execution until its result was taken', () => {
  const state = { tools: [tool({ owner: { state: 'none' }, toolCallId: CALL.toolCallId })] }
  const tracker = createAssistantProviderToolRecoveryTrackerV1({ getState: () => state, toolNames: [] })
  expect([tracker.anyRequired(), providerToolRecoveryReason(state)]).toEqual([true, 'PROVIDER_TOOL_RECOVERY_REQUIRED'])
  tracker.requireExecution('persist-result')
  expect(tracker.uncertainResult()).toMatchObject({
    handled: true,
    result: { ok: false, toolResultUncertain: true, toolFailureEvidence: { stage: 'persist-result' } },
  })
  tracker.setExecutionRequired(false)
  expect(tracker.anyRequired()).toBe(false)
  // Not every stage name is accepted; the cast gets a wrong one past the type check so that the
  // runtime check is reached.
  expect(() => tracker.requireExecution('submit-result' as never)).toThrow(TypeError)
  // The record still says executing, yet an owner that reported a verified result changes the
  // answer from the one expected above.
  const reported = { owner: { state: 'reported', result: { status: 'verified' } } }
  expect(providerToolRecoveryReason({ tools: [tool(reported)] })).toBe('')
})

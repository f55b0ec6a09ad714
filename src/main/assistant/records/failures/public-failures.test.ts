/*
 * Runs the same reason codes through both ways of classing a failure, once with the stage and once
 * with the code alone, and pins down where the answers differ. It also checks the messages for an
 * uncertain tool result, which depend on the evidence handed in.
 */
import { expect, it } from 'vitest'
import {
  assistantPublicFailureForReasonV1,
  type FailureStage,
  normalizeAssistantRuntimeFailureV1,
} from './public-failures.ts'

it('tells a code in its stage, and alone', () => {
  // The columns are the code, the stage, whether a provider run existed, the class expected with
  // these facts and the class expected from the code alone. The three cursor rows show the
  // conditions at work: in `persist` the class depends on the provider run, and in `stream` no
  // rule holds. The `constructor` row makes sure that inherited object members are not taken for
  // known codes.
  const cases: [string, FailureStage, boolean, string, string][] = [
    ['model-context-limit', 'stream', false, 'context-too-large', 'context-too-large'],
    ['assistant-context-too-large', 'context', false, 'context-too-large', 'context-too-large'],
    ['PROVIDER_STREAM_SEQUENCE_GAP', 'stream', true, 'protocol-invalid', 'invalid-response'],
    ['RUN_STORE_CURSOR_CONFLICT', 'persist', true, 'local-storage-temporary', 'unknown'],
    ['RUN_STORE_CURSOR_CONFLICT', 'persist', false, 'interrupted', 'unknown'],
    ['RUN_STORE_CURSOR_CONFLICT', 'stream', false, 'unknown', 'unknown'],
    ['model-task-canceled', 'cancel', false, 'user-cancelled', 'unknown'],
    ['PROVIDER_CANCELLED', 'cancel', false, 'user-cancelled', 'unknown'],
    ['TASK_CANCELLED', 'cancel', false, 'unknown', 'unknown'],
    ['PROVIDER_TOOL_RECOVERY_REQUIRED', 'tool', false, 'tool-result-uncertain', 'tool-result-uncertain'],
    ['PROVIDER_TOOL_RECOVERY_REQUIRED', 'stream', false, 'unknown', 'tool-result-uncertain'],
    ['CLIENT_TASK_WATCH_DETACHED', 'stream', true, 'network-detached', 'unknown'],
    ['PROVIDER_STREAM_HTTP_ERROR', 'start', false, 'service-unavailable', 'service-unavailable'],
    ['model-task-provider-disabled', 'start', false, 'provider-unavailable', 'service-unavailable'],
    ['constructor', 'start', false, 'unknown', 'unknown'],
    ['', 'start', false, 'unknown', 'unknown'],
  ]
  for (const [reasonCode, stage, hasProviderRun, staged, alone] of cases) {
    const facts = { reasonCode, stage, hasProviderRun }
    // The code is compared along with the class, so that a failing assertion names its row.
    expect([reasonCode, normalizeAssistantRuntimeFailureV1(facts).failureClass]).toEqual([reasonCode, staged])
    expect([reasonCode, assistantPublicFailureForReasonV1(reasonCode).failureClass]).toEqual([reasonCode, alone])
  }
  // The cast gets an unlisted stage past the compiler, as the check under test happens at run
  // time.
  const verify = { stage: 'verify' as FailureStage }
  expect(() => normalizeAssistantRuntimeFailureV1(verify)).toThrow('PUBLIC_FAILURE_STAGE_INVALID')
})

it('says of an uncertain tool whether the canvas may have changed', () => {
  const messageFor = (evidence?: object) =>
    assistantPublicFailureForReasonV1('tool-recovery-required', evidence).message
  expect(messageFor({ riskClass: 'read-only', stage: 'execute', sideEffectBoundaryCrossed: false })).toContain(
    '画布未被修改',
  )
  const changed = { riskClass: 'reversible-canvas', stage: 'execute', sideEffectBoundaryCrossed: true }
  expect(messageFor(changed)).toContain('请先核对项目')
  expect(messageFor()).toContain('无法确认的阶段')
  // Evidence left out is answered with a cautious text, but evidence that is present and malformed
  // throws.
  expect(() => messageFor({ riskClass: 'none' })).toThrow('TOOL_FAILURE_EVIDENCE_INVALID')
})

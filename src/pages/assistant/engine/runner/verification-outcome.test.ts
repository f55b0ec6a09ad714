/*
 * Goes through a table of batches and derives each outcome twice, without and with a need for
 * clarification.
 */
import { expect, it } from 'vitest'
import { emptyLedger } from '#shared/canvas/assistant/protocol-failures.ts'
import type { CanvasActionType } from '#shared/canvas/assistant/types.ts'
import type { ActionVerification } from '../types.ts'
import { deriveVerificationOutcome } from './verification-outcome.ts'

const seen = (actionType: CanvasActionType, status: ActionVerification['status'] = 'verified'): ActionVerification => ({
  actionType,
  status,
  summary: '',
  targets: [],
})

// The columns are the name, the verifications, the types allowed by the step, the outcome and
// `unverified`, the last two as they are without clarification.
it.each([
  ['one that failed', [seen('v2_move_node'), seen('v2_create_node', 'skipped')], [], 'blocked', false],
  ['the work of the step', [seen('v2_move_node')], ['v2_move_node'], 'verified', false],
  ['other work than that of the step', [seen('v2_move_node')], ['v2_create_node'], 'blocked', true],
  ['nothing, outside a step', [], [], 'verified', false],
] as const)('%s', (_name, verifications, allowedActionTypes, outcome, unverified) => {
  const derive = (needsClarification: boolean) =>
    deriveVerificationOutcome({ verifications, allowedActionTypes, needsClarification, ledger: emptyLedger(1) })
  expect(derive(false)).toEqual({ outcome, unverified })
  // A failed action outweighs the question and stays blocked. A batch blocked merely for want of
  // proof becomes 'waiting', because clarification is considered before proof.
  expect(derive(true).outcome).toBe(outcome === 'blocked' && !unverified ? 'blocked' : 'waiting')
})

/*
 * Tests the goal summary, the offers and choices of both versions, and the risk decisions. The
 * offers use the real canonical JSON digest, and their ids are compared with each other, not with
 * fixed strings.
 */
import { describe, expect, it } from 'vitest'
import { digest } from '#shared/kit/canonical-json.ts'
import { DEFAULT_LIMITS } from '#shared/settings/task-spending.ts'
import { choiceForOffer, cleanChoice, createOffer, DEFAULT_TASK_LIMITS } from './execution-modes.ts'
import { createOffer as createLimitedOffer } from './execution-modes-v2.ts'
import { goalSummaryOf } from './goal-summary.ts'
import { decideAssistantRuntimeRiskV1 } from './risk-policy.ts'

it('a goal keeps a message that fits, and the beginning of a longer one, with no half character', () => {
  // The space and 1,999 characters make exactly 2,000 code points, so the text comes back whole,
  // leading space included.
  expect(goalSummaryOf(` ${'海'.repeat(1_999)}`)).toBe(` ${'海'.repeat(1_999)}`)
  // Each wave is two UTF-16 units: once the spaces are trimmed, the first cut at 4,000 units falls
  // after exactly 2,000 waves and splits none.
  expect(goalSummaryOf(`  ${'🌊'.repeat(2_001)}`)).toBe('🌊'.repeat(2_000))
})

describe('the offer of a task’s spending', () => {
  const { model: modelBudget, generation: generationBudget } = DEFAULT_TASK_LIMITS
  // The account must be a hex digit, since 64 of them have to pass as a digest.
  const offerTo = (account: string) =>
    createOffer({ accountDigest: account.repeat(64), modelBudget, generationBudget }, digest)
  const limited = { accountDigest: 'a'.repeat(64), materialLimits: DEFAULT_LIMITS, maxGenerationRequests: 8 }

  it('belongs to one account, and a choice to one offer', () => {
    const offer = offerTo('a')
    expect(offer.offerId).not.toBe(offerTo('b').offerId)
    expect(choiceForOffer('automatic', offer)).toEqual({ mode: 'automatic', offerId: offer.offerId })
    // choiceForOffer copies the limits of a second-version offer into the choice, and their
    // presence makes cleanChoice use the second-version reader.
    const choice = choiceForOffer('generation-confirm', createLimitedOffer(limited, digest))
    expect(cleanChoice(choice)).toMatchObject({ materialLimits: DEFAULT_LIMITS })
    expect(() => cleanChoice({ ...choice, mode: 'free' })).toThrow('ASSISTANT_EXECUTION_MODE_INVALID')
  })
})

// The empty mode in the last row falls back to the default, and the class still blocks the step.
it.each([
  ['low-risk-auto', 'reversible-canvas', 'auto-authorized'],
  ['ask-each-step', 'reversible-canvas', 'confirmation-required'],
  ['ask-each-step', 'read-only', 'auto-authorized'],
  ['low-risk-auto', 'cost-bearing', 'confirmation-required'],
  ['', 'unknown', 'blocked'],
])('in the mode "%s" a step that is %s is %s', (mode, risk, decision) => {
  expect(decideAssistantRuntimeRiskV1(mode, risk).decision).toBe(decision)
})

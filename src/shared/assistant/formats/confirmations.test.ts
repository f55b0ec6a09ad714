/*
 * Pins the records by which a user is asked to agree to something that costs points or needs
 * consent. Most records carry a summary in words, and the fixtures build it with the same function
 * that the cleaner's module exports. Valid records must come back with the expected text or
 * unchanged; the others differ from a valid one in a few members. Limits are tested at their last
 * valid value and one step beyond.
 */
import { describe, expect, it } from 'vitest'
import { generationInputHintsFromCapability } from '#shared/models/inputs/input-hints.ts'
import { capabilityOf, changed, IMAGE_PROFILE } from '#shared/models/protocols/testing.ts'
import {
  AUDIO_SCHEMA,
  clean as cleanGeneration,
  IMAGE_SCHEMA,
  MEDIA_SCHEMA,
  REVIEW_SCHEMA,
  SCHEMA,
  summary,
} from './generation-confirmation.ts'
import { clean as cleanEdit } from './generation-edit.ts'
import { clean as cleanEditor } from './generation-editor.ts'
import * as materialPause from './material-limit-pause.ts'
import * as modelBudget from './model-budget-confirmation.ts'
import * as modelTurn from './model-turn-confirmation.ts'
import * as voiceConsent from './voice-consent-confirmation.ts'

const ID = 'a'.repeat(48)

/**
 * Lives for exactly 300,000 from its creation. With the plain schema even 300,000 as the expiry is
 * refused, which is a lifetime one short.
 */
const GENERATION = {
  confirmationId: `generate-confirm-${ID}`,
  goalRevision: 1,
  nodeTitle: '图片1',
  modelTitle: 'M',
  specLabel: '标准',
  costPoints: 12.5,
  createdAt: 1,
  expiresAt: 300_001,
}
/**
 * `countMin` may not exceed `count`: 3 against 2 is refused below. The charge is a decimal text in
 * its shortest form, so "12.50" fails where "12.5" passes.
 */
const COUNTED = {
  kind: 'video',
  count: 2,
  aspectRatio: '16:9',
  specLabel: '标准',
  durationSeconds: 5,
  prompt: '海',
  chargePoints: '12.5',
  countMin: 1,
  quoteKind: 'upper_bound',
}
/**
 * The older shape of a review, without the lowest count and the kind of quote.
 */
const { countMin: _countMin, quoteKind: _quoteKind, ...PLAIN } = COUNTED
/**
 * Sound has neither an aspect ratio nor a duration here, and the fields are null instead of
 * missing. A voice needs its label: with `voiceLabel` null the record is refused.
 */
const SPEECH = {
  ...COUNTED,
  kind: 'audio',
  aspectRatio: null,
  durationSeconds: null,
  audioSettings: {
    purpose: 'speech',
    format: 'mp3',
    voice: 'lu',
    voiceLabel: '路',
    voiceDescription: null,
    language: null,
  },
}

/**
 * The summary is computed last, from the finished record, so it fits whatever schema and review
 * went in.
 */
function generation(schema: string, review?: object) {
  const record = { schema, ...GENERATION, ...(review && { review }) }
  return { ...record, summary: summary(record) }
}

describe('the confirmation of a generation', () => {
  it('says what it costs, and how surely', () => {
    const summaries = [
      generation(SCHEMA),
      generation(REVIEW_SCHEMA, PLAIN),
      generation(MEDIA_SCHEMA, COUNTED),
      generation(AUDIO_SCHEMA, SPEECH),
    ].map((record) => cleanGeneration(record).summary)
    const exact = '生成图片1 · M · 标准；12.5 积分'
    const bounded = '生成图片1 · M · 标准；最多 12.5 积分'
    // A review quoted as an upper bound puts "最多" (at most) before the amount; the two records
    // without such a quote state the price as exact.
    expect(summaries).toEqual([exact, exact, bounded, bounded])
  })

  // The member is changed after the summary was made. A cost of 13 therefore contradicts a summary
  // that still says 12.5.
  it.each([
    [generation(SCHEMA), 'expiresAt', 300_000],
    [generation(IMAGE_SCHEMA), 'expiresAt', 1],
    [generation(SCHEMA), 'costPoints', 13],
    [generation(SCHEMA), 'nodeTitle', '图\n片'],
    [generation(MEDIA_SCHEMA, COUNTED), 'review.chargePoints', '12.50'],
    [generation(MEDIA_SCHEMA, COUNTED), 'review.countMin', 3],
    [generation(MEDIA_SCHEMA, COUNTED), 'review.aspectRatio', '100000:1'],
    [generation(AUDIO_SCHEMA, SPEECH), 'review.audioSettings.voiceLabel', null],
    [generation(AUDIO_SCHEMA, SPEECH), 'review.audioSettings.purpose', 'voice-clone'],
  ])('refuses the record %# with %s %o', (record, path, member) => {
    expect(() => cleanGeneration(changed<object>(record, path, member))).toThrow(
      /GENERATION_(CONFIRMATION|REVIEW)_INVALID/,
    )
  })
})

describe('the edit of a generation', () => {
  const edit = { modelId: 'painter', specId: 'standard', prompt: '海边', parameters: { aspectRatio: '1:1', raw: true } }
  const profile = generationInputHintsFromCapability(capabilityOf(IMAGE_PROFILE))!.profiles[0]!
  // Operation, profile and selection have to fit together: the same profile with "image.edit", or
  // a selection of the spec "hd", is refused.
  const editor = {
    activityId: `main-activity-${'a'.repeat(32)}`,
    confirmationId: GENERATION.confirmationId,
    operation: 'image.generate',
    profile,
    referenceRoles: ['image_reference'],
    selection: edit,
  }

  it('stays within what the chosen spec accepts', () => {
    expect(cleanEditor(editor)).toEqual(editor)
    expect(() => cleanEditor({ ...editor, operation: 'image.edit' })).toThrow('ASSISTANT_GENERATION_EDITOR_INVALID')
    expect(() => cleanEditor({ ...editor, selection: { ...edit, specId: 'hd' } })).toThrow('EDITOR_INVALID')
  })

  // The prompt of 11,000 characters takes 33,000 bytes in UTF-8. The other cases are 25
  // parameters, a name that every object inherits, a name that starts with a digit, and a model id
  // with a path in it.
  it.each([
    { prompt: '海'.repeat(11_000) },
    { parameters: Object.fromEntries(Array.from({ length: 25 }, (_, index) => [`p${index}`, 1])) },
    { parameters: { ['constructor']: 1 } },
    { parameters: { '1st': 1 } },
    { modelId: '../painter' },
  ])('is refused %#', (member) => {
    expect(() => cleanEdit({ ...edit, ...member })).toThrow('ASSISTANT_GENERATION_EDIT_INVALID')
  })
})

describe('the pause at a limit', () => {
  // 80 of 100 points are spent, so 20 are left at most and the next charge of 30 exceeds them.
  // With 7 of 8 requests used, "request-limit" would be untrue as a reason and is refused.
  const pause = (members: object = {}) => {
    const record = {
      schema: materialPause.SCHEMA,
      confirmationId: `material-pause-${ID}`,
      goalRevision: 1,
      kind: 'video',
      limitPoints: '100',
      spentPoints: '80',
      heldPoints: '0',
      unresolvedPoints: '5.5',
      nextChargePoints: '30',
      requests: 7,
      requestLimit: 8,
      reason: 'next-exceeds-remaining',
      createdAt: 1,
      ...members,
    } as const
    // Made from the changed members, so the refusals below do not come from an outdated summary.
    return { ...record, summary: materialPause.summary(record) }
  }

  it('names what was spent and what is still open', () => {
    expect(materialPause.clean(pause()).summary).toBe(
      '下一次视频生成预计最多需要 30 积分，会超过本任务剩余额度。已实际消费 80 / 100 积分。另有最多 5.5 积分的执行结果待核对。已有结果已保留，下一次生成还没提交。可以调整本任务额度后继续，也可以在这里结束。',
    )
  })

  it.each([
    { reason: 'request-limit' },
    { reason: 'limit-reached', limitPoints: '0' },
    { requests: 33 },
    { heldPoints: '5.0' },
  ])('is refused with %o', (members) =>
    expect(() => materialPause.clean(pause(members))).toThrow('ASSISTANT_MATERIAL_PAUSE_INVALID'),
  )
})

it('lets the confirmations of the model and of a voice live only so long', () => {
  // The lifetime is counted from a creation time of 1, so the argument is exactly the difference
  // that the cleaners measure.
  const times = (lifetime: number) => ({ goalRevision: 1, createdAt: 1, expiresAt: 1 + lifetime })
  const budget = (lifetime: number, maxChargePoints = '6') => ({
    schema: modelBudget.SCHEMA,
    confirmationId: `model-budget-${ID}`,
    maxChargePoints,
    maxTurns: 32,
    ...times(lifetime),
    summary: modelBudget.summary({ maxChargePoints }),
  })
  const turn = (lifetime: number, maxChargePoints = '6') => ({
    schema: modelTurn.SCHEMA,
    confirmationId: `model-turn-${ID}`,
    maxChargePoints,
    turnIndex: 1,
    ...times(lifetime),
    summary: modelTurn.summary({ maxChargePoints }),
  })
  // An amount of 25 digits is fine for a budget and refused for a single turn, even one with a
  // lifetime of 1.
  const longAmount = '1'.repeat(25)
  // A budget may live for 300,000 and a turn for 600,000, twice as long; one more is refused for
  // either.
  expect(modelBudget.clean(budget(300_000, longAmount))).toEqual(budget(300_000, longAmount))
  expect(modelTurn.clean(turn(600_000))).toEqual(turn(600_000))
  expect(() => modelBudget.clean(budget(300_001))).toThrow('MODEL_BUDGET_CONFIRMATION_INVALID')
  expect(() => modelTurn.clean(turn(600_001))).toThrow('MODEL_TURN_CONFIRMATION_INVALID')
  expect(() => modelTurn.clean(turn(1, longAmount))).toThrow('MODEL_TURN_CONFIRMATION_INVALID')

  const consent = { id: `voice-consent-${ID}`, createdAt: 1, expiresAt: 2 }
  const review = { nodeTitle: '旁白', sampleTitle: '样本', terms: voiceConsent.TERMS } as const
  // The summary is built from the two titles in the review, which is why a sample title of blanks
  // is refused.
  expect(voiceConsent.fromRecord({ ...consent, review }, 1).summary).toBe(
    '确认“样本”的声音授权，用于“旁白”本次音色克隆。',
  )
  expect(() => voiceConsent.fromRecord({ ...consent, review: { ...review, sampleTitle: '   ' } }, 1)).toThrow(
    'VOICE_CONSENT_CONFIRMATION_INVALID',
  )
})

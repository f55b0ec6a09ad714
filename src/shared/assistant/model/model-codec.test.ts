/*
 * Builds one codec for each of the task protocols 1 to 4 and runs sample wire records through its
 * cleaning functions. Most groups go through `holds`, which feeds a good record and then copies
 * with one path changed; the others call the codec directly, where a clock, a grant or a second
 * record matters. Later records are spread from earlier ones, so an edit to a base record such as
 * `capacity`, `grant` or `taskAck` reaches many cases. The numbers inside the records have to
 * agree with each other, because many refusals rest on a sum or an equality that one change
 * breaks.
 */
import { describe, expect, it } from 'vitest'
import type { ModelCodec } from './codec-types.ts'
import { v1Digests, v2Digests } from './digests.ts'
import { modelCodec } from './model-codec.ts'
import { CAPABILITIES, changed, HEX, NOW, PICTURE, sampleInput, SOON, TOOL } from './testing.ts'

/**
 * The path is dotted, and a number in it is an index into an array, as in
 * `input.messages.0.content`.
 */
type Case = readonly [path: string, value: unknown]

/**
 * Joins every status and observation that carries a funding state. One time has six decimals and
 * the other has none, so both spellings are shown to pass.
 */
const FUNDING = {
  continuation: 'allowed',
  fundingRevision: 1,
  fundingUpdatedAt: '2026-01-01T00:00:00.123456Z',
  observedAt: '2026-01-01T00:00:00Z',
}
/**
 * The codecs are made while the module loads, so a capability that its codec refuses stops the
 * whole suite before a single test runs.
 */
const v1 = modelCodec(CAPABILITIES['model-task-v1'])
const v2 = modelCodec(CAPABILITIES['model-task-v2'])
const v3 = modelCodec(CAPABILITIES['model-task-v3'])
const v4 = modelCodec(CAPABILITIES['model-task-v4'])

/** The record passes, unchanged; each case changes one field and is refused with one of the wire's own codes. */
function holds(
  name: string,
  clean: (value: unknown) => unknown,
  record: object,
  refused: readonly Case[],
  accepted: readonly Case[] = [],
) {
  // With an empty `accepted` list the middle `it.each` registers no tests, so leaving the argument
  // out is harmless.
  describe(`${name}`, () => {
    it('is accepted as it is', () => expect(clean(record)).toEqual(record))
    // An accepted variant only has to get through; what the cleaner returns for it is not
    // compared.
    it.each(accepted)('accepts %s %j', (path, value) => {
      expect(() => clean(changed(record, path, value))).not.toThrow()
    })
    it.each(refused)('refuses %s %j', (path, value) => {
      // The pattern is anchored at both ends, so a stray TypeError from reading a missing field
      // fails the test instead of passing for a refusal.
      expect(() => clean(changed(record, path, value))).toThrow(/^(?:MODEL|HARNESS)_[A-Z0-9_]+$/)
    })
  })
}

// The cleaner is called directly and not through `modelCodec`, so a capability that names a task
// protocol is refused here instead of being sent on to another codec.
holds('a capability of turn protocol 1', v1.cleanModelTurnCapability, CAPABILITIES['model-task-v1'], [
  ['limits.more', 1],
  ['limits.turnsPerTask', 0],
  ['answerStreaming', false],
  ['taskProtocol', 'model-task-v3'],
])

// The list of capacity kinds may be neither empty nor hold a duplicate. One attempt per turn is
// refused here, just as the budget gate later insists on two.
holds('a capability of turn protocol 2', v2.cleanModelTurnCapability, CAPABILITIES['model-task-v2'], [
  ['admission.capacityKinds', []],
  ['admission.capacityKinds', ['exact', 'exact']],
  ['admission.maxAttemptsPerTurn', 1],
  ['admission.protocol', 'model-turn-admission-v3'],
])

// In the second case the key is still present with the value undefined. That is enough to enter
// the task protocol branch, where it fails, although `protocol` alone would have chosen version 2.
it.each([
  ['a task protocol that nobody knows', { ...CAPABILITIES['model-task-v4'], taskProtocol: 'model-task-v9' }],
  ['no task protocol where one is named', { ...CAPABILITIES['model-task-v2'], taskProtocol: undefined }],
  ['a turn protocol that nobody knows', { ...CAPABILITIES['model-task-v1'], protocol: 'model-turn-v3' }],
  ['nothing', null],
])('makes no codec for %s', (_, capability) => {
  expect(() => modelCodec(capability)).toThrow('HARNESS_MODEL_PROTOCOL_UNCONFIRMED')
})

/**
 * An empty result text is valid: this message is accepted as it stands below, and refused once it
 * lists a media asset.
 */
const toolMessage = {
  role: 'tool',
  sourceTurnId: 'turn-1',
  toolCallId: 'c1',
  outcome: 'succeeded',
  resultText: '',
  mediaAssetIds: [],
  receipt: null,
}
/**
 * The plainest assistant message, with no text, reasoning or calls. The cases add one thing at a
 * time to it, and the completion digests at the end are computed from it, so an edit here changes
 * those too.
 */
const assistantMessage = { role: 'assistant', content: '', reasoning: null, toolCalls: [] }
const call = { id: 'c1', name: 'look', argumentsText: '{}' }

// Several changes break a tie between fields: a previous turn and a turn index above 1 are each
// refused when they come alone. Lists refuse duplicates, as with the same call twice or the same
// tool twice. An `appId` of 129 characters is too long.
holds(
  'a turn input',
  v1.cleanTurnInput,
  sampleInput(1),
  [
    ['previousTurnId', 'turn-0'],
    ['turnIndex', 2],
    ['input.messages', []],
    ['input.messages.0.content', []],
    ['input.messages.0.content.0', { type: 'image', assetId: 'a' }],
    ['input.messages.0.content.0', { type: 'media', assetId: 'a' }],
    ['input.messages.1', { ...assistantMessage, reasoning: { mode: 'none', text: '' } }],
    ['input.messages.1', { ...assistantMessage, toolCalls: [call, call] }],
    ['input.messages.1', { ...toolMessage, mediaAssetIds: ['a'] }],
    ['input.messages.1', { role: 'system', content: '' }],
    ['input.tools', [TOOL, TOOL]],
    ['referenceAssets', [PICTURE]],
    ['more', 1],
    ['appId', 'a'.repeat(129)],
  ],
  [
    ['inputMediaProtocol', 'runtime-media-input-v1'],
    ['input.messages.1', toolMessage],
  ],
)

// The method is optional on the codec type and version 2 does not supply it, hence the `!`. The
// second call keeps the mode of the picture, so only the mismatch of type and mode is left to
// refuse.
it('takes a video as frames, never as a picture', () => {
  const video = { ...PICTURE, type: 'video' }
  expect(v1.cleanMediaReference!({ ...video, mode: 'video-frames' })).toMatchObject({ mode: 'video-frames' })
  expect(() => v1.cleanMediaReference!(video)).toThrow('MODEL_TURN_INPUT_UNCONFIRMED')
})

/**
 * The amount is one step of the sixth decimal, the finest that passes; a seventh decimal is
 * refused below.
 */
const createTask = {
  protocol: 'model-task-v1',
  appId: 'app',
  clientTaskId: 'client-task-1',
  modelId: 'model',
  budget: { currency: 'points', maxChargePoints: '0.000001', maxTurns: 16 },
}

// An amount has just one spelling: `1.50` fails for its trailing zero and `01` for its leading
// one. That matters because amounts travel as text.
holds('the creation of a task', v1.cleanCreateTask, createTask, [
  ['budget.maxTurns', 33],
  ['budget.maxChargePoints', '1.50'],
  ['budget.maxChargePoints', '01'],
  ['budget.maxChargePoints', '0.0000001'],
])
// The budget is replaced as a whole, since a wallet task names its funding in place of a ceiling.
// Adding `maxChargePoints` back is refused, so the two forms cannot be mixed.
holds(
  'the creation of a wallet task',
  v4.cleanCreateTask,
  {
    ...createTask,
    protocol: 'model-task-v4',
    budget: { currency: 'points', funding: 'per-turn-wallet-v1', maxTurns: 16 },
  },
  [
    ['budget.maxTurns', 33],
    ['budget.maxChargePoints', '1'],
    ['protocol', 'model-task-v3'],
  ],
)

// Admission

const media = { id: PICTURE.id, sha256: HEX, mode: 'native-image', representationId: 'r', representationSha256: HEX }
/**
 * The token counts add up: 5 of text and 2 of media make 7, which is also `admissionTokens`. The
 * digest is taken from `sampleInput(1)`, the same body that the consuming test passes later.
 */
const admissionV1 = {
  ok: true,
  protocol: 'model-turn-input-v1',
  fits: true,
  contextTokens: 1000,
  maxInputTokens: 900,
  admissionTokens: 7,
  turnAdmission: {
    id: 'adm-1',
    requestDigest: v1Digests.requestDigest(sampleInput(1)),
    capabilityRevision: 'rev-1',
    expiresAt: SOON,
    measurement: { kind: 'exact', textTokens: 5, mediaTokens: 2, totalInputTokens: 7, contextComplete: true },
    media: [],
    quote: { currency: 'points', maxTurnChargePoints: '0.5', taskMaxChargePoints: '10' },
  },
}

// With 6 text tokens the sum is 8 and no longer the stated 7. Frame times do not belong to a
// native image. An answer that says the input does not fit is still well formed, so cleaning lets
// it through.
holds(
  'an admission of turn protocol 1',
  v1.cleanTurnAdmissionResponse,
  admissionV1,
  [
    ['admissionTokens', 8],
    ['turnAdmission.measurement.textTokens', 6],
    ['turnAdmission.measurement.contextComplete', false],
    ['turnAdmission.media', [{ ...media, frameTimesMs: [0] }]],
  ],
  [['fits', false]],
)

/**
 * Sits exactly on the limit: 1000 tokens of context less 100 for output leave a target of 900, and
 * the text uses all 900. One token more is therefore enough to be over.
 */
const capacity = {
  kind: 'exact',
  contextTokens: 1000,
  inputTargetTokens: 900,
  outputReserveTokens: 100,
  textTokens: 900,
  mediaTokens: 0,
  totalInputTokens: 900,
  assessment: 'within',
  guaranteedFit: true,
  contextComplete: true,
}
/**
 * Shared by the admissions of protocol 2 and of the wallets. Its digest comes from
 * `sampleInput()`, which has to equal the body of `sampleInput(2)` for the consuming test to pass.
 */
const grant = {
  id: 'adm-1',
  requestDigest: v2Digests.requestDigest(sampleInput()),
  capabilityRevision: 'rev-1',
  expiresAt: SOON,
  media: [],
}
/**
 * The same three values that the budget gate of version 2 demands before it lets a turn in.
 */
const terms = { maxAttempts: 2, coverage: 'contract-ceiling-v1', billingBasis: 'logical-turn-v1' }
const quoteV2 = { currency: 'points', maxTurnChargePoints: '0.5', taskMaxChargePoints: '10', ...terms }
/**
 * The turn needs 0.5 points and the task has exactly 0.5 available, so equality counts as enough.
 */
const admissionV2 = {
  ok: true,
  protocol: 'model-turn-admission-v2',
  decision: 'admissible',
  capacity,
  funding: {
    currency: 'points',
    billingBasis: 'logical-turn-v1',
    requiredTurnReservePoints: '0.5',
    taskAuthorizedPoints: '10',
    taskAvailablePoints: '0.5',
  },
  turnAdmission: { ...grant, quote: quoteV2 },
}
/**
 * An estimate knows no media count and hence no total, so it guarantees nothing. It still says
 * `within`, which is refused; the cases that should pass set `indeterminate`.
 */
const estimated = { ...capacity, kind: 'estimated', mediaTokens: null, totalInputTokens: null, guaranteedFit: false }
/**
 * One token above the target of 900, with the assessment and the guarantee changed to match.
 */
const over = { ...capacity, textTokens: 901, totalInputTokens: 901, assessment: 'over', guaranteedFit: false }

// Each refusal contradicts a number elsewhere in the record. A reserve of 101 would leave 899 and
// not 900; 0.499999 points do not cover 0.5; 10.1 available exceeds the 10 authorized; a quote of
// 0.4 differs from the reserve of 0.5. An estimate with 901 text tokens is already over the
// target, so it cannot be indeterminate. A record that is over the limit is consistent in itself
// but cannot stand beside an admissible decision.
holds(
  'an admission of turn protocol 2',
  v2.cleanTurnAdmissionResponse,
  admissionV2,
  [
    ['capacity.outputReserveTokens', 101],
    ['capacity.contextComplete', false],
    ['capacity.guaranteedFit', false],
    ['capacity', { ...over, assessment: 'within', guaranteedFit: true }],
    ['capacity', over],
    ['capacity', estimated],
    ['capacity', { ...estimated, textTokens: 901, assessment: 'indeterminate' }],
    ['funding.taskAvailablePoints', '0.499999'],
    ['funding.taskAvailablePoints', '10.1'],
    ['turnAdmission', null],
    ['turnAdmission.quote.maxTurnChargePoints', '0.4'],
    ['turnAdmission.media', [media, media]],
    ['turnAdmission.media', [{ ...media, id: 'a'.repeat(81) }]],
    ['decision', 'funding_rejected'],
    ['decision', 'wallet_rejected'],
  ],
  [['capacity', { ...estimated, assessment: 'indeterminate' }]],
)

// A rejection must be borne out by its own figures. Needing 0.500001 points with 0.5 available
// justifies `funding_rejected`, while the same decision over the unchanged funding is refused.
it.each([
  ['too long an input', { capacity: over, decision: 'capacity_rejected', turnAdmission: null }, true],
  ['a refusal for the length of a short input', { decision: 'capacity_rejected', turnAdmission: null }, false],
  ['a refusal for money that is there', { decision: 'funding_rejected', turnAdmission: null }, false],
  [
    'too little money',
    {
      decision: 'funding_rejected',
      turnAdmission: null,
      funding: { ...admissionV2.funding, requiredTurnReservePoints: '0.500001' },
    },
    true,
  ],
])('judges %s', (_, change, isAccepted) => {
  // The merge is shallow, so a case that changes `capacity` or `funding` has to bring the whole
  // object.
  const clean = () => v2.cleanTurnAdmissionResponse({ ...admissionV2, ...change })
  if (isAccepted) expect(clean()).toMatchObject(change)
  else expect(clean).toThrow('MODEL_TURN_V2_UNCONFIRMED')
})

/**
 * Keeps the capacity and decision of version 2 and replaces the money. No task ceiling appears, in
 * the funding or in the quote. For version 3 the last spread is of `false`, which adds no key.
 */
const walletAdmission = (version: 3 | 4) => ({
  ...admissionV2,
  protocol: `model-turn-admission-v${version}`,
  funding: {
    currency: 'points',
    billingBasis: 'logical-turn-v1',
    funding: 'per-turn-wallet-v1',
    requiredTurnReservePoints: '0.5',
    walletAvailablePoints: '0.5',
    walletChargeExempt: false,
    ...(version === 4 && { walletUnlimited: false }),
  },
  turnAdmission: {
    ...grant,
    quote: { currency: 'points', maxTurnChargePoints: '0.5', funding: 'per-turn-wallet-v1', ...terms },
  },
})
/**
 * These hold for both wallet versions. The balance may be null only for a wallet without a limit,
 * so null is refused while the flags are false. The quote has to equal the reserve: 0.6 against
 * 0.5 fails.
 */
const common: readonly Case[] = [
  ['funding.walletAvailablePoints', '0.499999'],
  ['funding.walletAvailablePoints', null],
  ['decision', 'wallet_rejected'],
  ['turnAdmission.quote.taskMaxChargePoints', '1'],
  ['turnAdmission.quote.funding', undefined],
  ['turnAdmission.quote.maxTurnChargePoints', '0.6'],
  ['turnAdmission.quote.maxAttempts', 3],
]
// An exempt wallet states no balance, so setting the flag while 0.5 is still there is a
// contradiction.
holds('an admission of task protocol 3', v3.cleanTurnAdmissionResponse, walletAdmission(3), [
  ...common,
  ['funding.walletChargeExempt', true],
])
// Version 4 has two flags that lift the limit, and neither may stand beside a stated balance.
holds('an admission of task protocol 4', v4.cleanTurnAdmissionResponse, walletAdmission(4), [
  ...common,
  ['funding.walletUnlimited', true],
  ['funding.walletChargeExempt', true],
])

it('never refuses a wallet without a limit for its money', () => {
  // The two fields change together here, because either one alone is refused in the cases above.
  const funding = { ...walletAdmission(3).funding, walletAvailablePoints: null, walletChargeExempt: true }
  const answer = { ...walletAdmission(3), funding }
  expect(v3.cleanTurnAdmissionResponse(answer)).toEqual(answer)
  // The refusal reuses the good answer, so the only thing wrong with it is the decision.
  const refusal = { ...answer, decision: 'wallet_rejected', turnAdmission: null }
  expect(() => v3.cleanTurnAdmissionResponse(refusal)).toThrow('MODEL_TASK_V3_UNCONFIRMED')
})

// The last column picks the version of the sample input, which must be the one that the answer's
// digest was computed from.
it.each<[string, ModelCodec, object, 1 | 2]>([
  ['turn protocol 1', v1, admissionV1, 1],
  ['turn protocol 2', v2, admissionV2, 2],
  ['task protocol 4', v4, walletAdmission(4), 2],
])('starts a turn under %s only with an admission of this very body, in time', (_, codec, answer, version) => {
  const input = sampleInput(version)
  // An empty path means the answer goes in unchanged, so the same helper serves the cases that
  // only move the clock.
  const consume = (path: string, value: unknown, now = NOW) =>
    codec.assertAdmissionConsumable(path === '' ? answer : changed(answer, path, value), input, now)
  // The expiry is exclusive: one millisecond earlier the admission still counts, and at the very
  // instant it does not.
  expect(consume('', null, Date.parse(SOON) - 1)).toBe(true)
  expect(() => consume('', null, Date.parse(SOON))).toThrow()
  expect(() => consume('turnAdmission.requestDigest', HEX)).toThrow()
  expect(() => consume('turnAdmission.media', [media])).toThrow()
  // Here the body changes and the answer stays, so the digest in the grant belongs to another
  // input.
  expect(() => codec.assertAdmissionConsumable(answer, changed(input, 'clientTurnId', 'other'), NOW)).toThrow()
})

it('takes an estimated capacity only where the model offers that', () => {
  // This answer passes cleaning, as the accepted case above shows. What refuses it is the
  // capability held by the codec.
  const answer = { ...admissionV2, capacity: { ...estimated, assessment: 'indeterminate' } }
  expect(() => v2.assertAdmissionConsumable(answer, sampleInput(), NOW)).toThrow('MODEL_TURN_V2_UNCONFIRMED')
  // A codec keeps the capability it was made with, so a different offer needs a new codec.
  const tolerant = modelCodec(changed(CAPABILITIES['model-task-v2'], 'admission.capacityKinds', ['estimated']))
  expect(tolerant.assertAdmissionConsumable(answer, sampleInput(), NOW)).toBe(true)
})

// Answers about tasks and turns

const taskAck = {
  ok: true,
  protocol: 'model-task-v1',
  taskId: 'task-1',
  clientTaskId: 'client-task-1',
  modelId: 'model',
  state: 'open',
  closeReason: null,
  expiresAt: SOON,
}
// An open task has no close reason and a closed one needs it, so changing either field alone
// fails. 30 February has the right shape but is no day of the calendar, so matching the format is
// not enough.
holds('a task acknowledgement', v1.cleanTaskAck, taskAck, [
  ['closeReason', 'completed'],
  ['state', 'closed'],
  ['expiresAt', '2026-02-30T00:00:00Z'],
  ['protocol', 'model-task-v2'],
])
// A task that is still stopping may have expired but cannot be completed yet; that reason waits
// for the closed state.
it.each([
  ['stopping', 'completed', false],
  ['stopping', 'expired', true],
  ['closed', 'completed', true],
])('judges a task that is %s because it was %s', (state, closeReason, isAccepted) => {
  const clean = () => v1.cleanTaskAck({ ...taskAck, state, closeReason })
  if (isAccepted) expect(clean).not.toThrow()
  else expect(clean).toThrow()
})

/**
 * The points and turns equal those of the status below, which is compared with this grant.
 */
const ceilingGrant = {
  taskId: 'task-1',
  clientTaskId: 'client-task-1',
  modelId: 'model',
  maxChargePoints: '10',
  maxTurns: 16,
}
/**
 * The amounts add up to the authorized 10: 2.5 spent, 1 reserved and 6.5 available, with nothing
 * unresolved or released. With 15 of 16 turns created, exactly one is left, and the gate tests
 * count on that.
 */
const statusV1 = {
  ...taskAck,
  budget: {
    currency: 'points',
    authorizedPoints: '10',
    spentPoints: '2.5',
    reservedPoints: '1',
    unresolvedPoints: '0',
    availablePoints: '6.5',
    releasedPoints: '0',
    maxTurns: 16,
    createdTurns: 15,
  },
}
// `holds` passes a single value, so the wrapper supplies the grant. With 6.4 available the sum is
// only 9.9. A limit of 17 turns would hold in itself but differs from the 16 granted.
holds('a task with a ceiling', (value) => v1.cleanTaskStatus(value, ceilingGrant), statusV1, [
  ['budget.availablePoints', '6.4'],
  ['budget.createdTurns', 17],
  ['budget.maxTurns', 17],
  ['taskId', 'task-2'],
])
// The last case still adds up to 10, since the missing 0.000001 has moved to the unresolved
// points. The refusal therefore comes from the unresolved amount and not from the sum.
holds(
  'a task with a ceiling and a funding state',
  (value) => v2.cleanTaskStatus(value, ceilingGrant),
  { ...statusV1, protocol: 'model-task-v2', ...FUNDING },
  [
    ['continuation', 'task_closed'],
    ['state', 'closed'],
    ['fundingRevision', 0],
    ['observedAt', undefined],
    ['budget', { ...statusV1.budget, availablePoints: '6.499999', unresolvedPoints: '0.000001' }],
  ],
)

/**
 * `as const` keeps the funding name a literal type, which a plain string would lose.
 */
const walletTaskGrant = {
  taskId: 'task-1',
  clientTaskId: 'client-task-1',
  modelId: 'model',
  funding: 'per-turn-wallet-v1',
  maxTurns: 16,
} as const
/**
 * Without a ceiling there is nothing to add up to, so the authorized, available and released
 * points are absent.
 */
const walletStatus = {
  ...taskAck,
  protocol: 'model-task-v4',
  ...FUNDING,
  budget: {
    currency: 'points',
    funding: 'per-turn-wallet-v1',
    spentPoints: '2',
    reservedPoints: '0',
    unresolvedPoints: '0',
    maxTurns: 16,
    createdTurns: 15,
  },
}
// A limit of 15 turns agrees with the 15 created but not with the 16 granted, so it is the
// comparison with the grant that refuses it.
holds('a wallet task', (value) => v4.cleanTaskStatus(value, walletTaskGrant), walletStatus, [
  ['budget.authorizedPoints', '10'],
  ['budget.maxTurns', 15],
  ['budget.createdTurns', 17],
  ['budget.unresolvedPoints', '0.000001'],
  ['state', 'stopping'],
])

describe('the gate before a turn', () => {
  const expires = Date.parse(SOON)
  // The quotes come from the admissions above and each asks for 0.5 points, the amount that the
  // tests of the last points are built around.
  const { quote: ceilingQuote } = admissionV1.turnAdmission
  const { quote: walletQuote } = walletAdmission(4).turnAdmission
  const gates = {
    v1: [v1, statusV1, ceilingGrant, ceilingQuote],
    v2: [v2, { ...statusV1, protocol: 'model-task-v2', ...FUNDING }, ceilingGrant, quoteV2],
    v4: [v4, walletStatus, walletTaskGrant, walletQuote],
  } as const
  type Name = keyof typeof gates
  // The defaults write `ok: true`, which the status already says, so a call with just a name and a
  // time tests the status as it is.
  const pass = (name: Name, now: number, path = 'ok', value: unknown = true, watermark?: { continuation: string }) => {
    const [codec, status, taskGrant, quote] = gates[name]
    return codec.assertTurnBudget(changed(status, path, value), taskGrant, quote as never, now, watermark)
  }

  // 15 created turns of 16 let one more in and 16 do not. The end of the task is exclusive, like
  // the expiry of an admission.
  it.each(Object.keys(gates) as Name[])('under %s lets a turn in until the task ends or has no turn left', (name) => {
    expect(pass(name, expires - 1)).toMatchObject({ state: 'open' })
    expect(() => pass(name, expires)).toThrow()
    expect(() => pass(name, NOW, 'budget.createdTurns', 16)).toThrow()
  })
  // With 8.5 spent and 1 reserved, the 0.5 left equals the quote and passes.
  it('lets a turn take all that is left, and no more', () => {
    const budget = { ...statusV1.budget, spentPoints: '8.5', availablePoints: '0.5' }
    expect(() => pass('v1', NOW, 'budget', budget)).not.toThrow()
    // The spent points rise by what the available ones lose, so the total stays 10 and only the
    // shortage can cause the refusal.
    const less = { ...budget, spentPoints: '8.500001', availablePoints: '0.499999' }
    expect(() => pass('v1', NOW, 'budget', less)).toThrow('MODEL_TASK_BUDGET_UNCONFIRMED')
  })
  // The status still says `allowed`; the watermark alone stops the turn. Version 1 is left out
  // because its status has no continuation.
  it.each(['v2', 'v4'] as const)('under %s believes a newer decision', (name) => {
    expect(() => pass(name, NOW, 'ok', true, { continuation: 'review_required' })).toThrow()
  })
  // Status and grant are good, so the check of the quote's terms is what fails, and it has a code
  // of its own.
  it('refuses a quote for one attempt', () => {
    const [, status] = gates.v2
    const quote = { ...quoteV2, maxAttempts: 1 } as never
    expect(() => v2.assertTurnBudget(status, ceilingGrant, quote, NOW)).toThrow('HARNESS_MODEL_PROTOCOL_UNCONFIRMED')
  })
})

const turnIdentity = { taskId: 'task-1', turnId: 'turn-1', clientTurnId: 'client-turn-1', turnIndex: 1 }
/**
 * A completed turn carries its evidence: a terminal phase and sequence, a completion digest and no
 * error code.
 */
const turnStatus = {
  ok: true,
  protocol: 'model-turn-v1',
  ...turnIdentity,
  state: 'completed',
  revision: 3,
  phase: 'terminal',
  cancelRequested: false,
  terminalSequence: 4,
  completionDigest: HEX,
  code: null,
  completedAt: SOON,
  usage: { inputTokens: 1, outputTokens: 1, authoritative: true },
  settlement: { state: 'settled', chargedPoints: '0.1' },
  resultExpiresAt: null,
  eventsExpiresAt: SOON,
  statusExpiresAt: SOON,
}
// Each case takes away one part of that agreement, or adds a fault code to a turn that completed.
holds('a turn status', v1.cleanTurnStatus, turnStatus, [
  ['state', 'running'],
  ['terminalSequence', null],
  ['completionDigest', null],
  ['statusExpiresAt', null],
  ['code', 'MODEL_TURN_TIMEOUT'],
])
// Beside a continuation that is allowed, a completed turn must be settled with a known charge;
// reserved, released or disputed settlements are refused. Usage called authoritative cannot lack a
// token count.
holds(
  'a turn status with a funding state',
  v2.cleanTurnStatus,
  { ...turnStatus, protocol: 'model-turn-v2', ...FUNDING },
  [
    ['settlement.chargedPoints', null],
    ['settlement', { state: 'reserved', chargedPoints: null }],
    ['settlement', { state: 'released', chargedPoints: '1' }],
    ['settlement', { state: 'review_required', chargedPoints: null }],
    ['usage.inputTokens', null],
  ],
)

const terminal = { state: 'completed', finishReason: 'stop', completionDigest: HEX, code: null }
const terminalEvent = {
  version: 'model-turn-v1',
  turnId: 'turn-1',
  sequence: 4,
  type: 'turn_terminal',
  payload: terminal,
}
// A failed state contradicts the stop reason and the missing code. A funding observation has no
// place in version 1, and sequence numbers start above 0.
holds('the event of an end', v1.cleanTurnEvent, terminalEvent, [
  ['payload.completionDigest', null],
  ['payload.state', 'failed'],
  ['payload.fundingObservation', {}],
  ['sequence', 0],
])
// The text is a lone brace, so a piece of the arguments need not be valid JSON by itself.
holds(
  'the event of a tool call',
  v1.cleanTurnEvent,
  {
    ...terminalEvent,
    type: 'tool_delta',
    payload: { index: 0, field: 'arguments', text: '{' },
  },
  [
    ['payload.index', -1],
    ['payload.field', 'args'],
  ],
)

/**
 * Repeats the turn, sequence and digest of the event that carries it, and those must match.
 */
const fundingObservation = {
  protocol: 'model-turn-funding-observation-v1',
  taskId: 'task-1',
  turnId: 'turn-1',
  terminalSequence: 4,
  completionDigest: HEX,
  turnRevision: 3,
  ...FUNDING,
  taskExpiresAt: SOON,
  settlement: { state: 'settled', chargedPoints: '0.1' },
}
const observedEvent = { ...terminalEvent, version: 'model-turn-v2', payload: { ...terminal, fundingObservation } }
// The event itself names no task, so the expected id comes in as a second argument. The digest of
// 64 letters is well formed and fails only because the terminal payload has another.
holds('the event of an end that says how it was paid', (value) => v2.cleanTurnEvent(value, 'task-1'), observedEvent, [
  ['payload.fundingObservation', undefined],
  ['payload.fundingObservation.completionDigest', 'b'.repeat(64)],
  ['payload.fundingObservation.taskId', 'task-2'],
  ['payload.fundingObservation.settlement', { state: 'reserved', chargedPoints: null }],
])

it('takes funding only where the model announces it, and reasoning only in its own mode', () => {
  // This capability offers the funding through another route, so an event that carries it is
  // refused although the same event passes above.
  const reading = modelCodec(changed(CAPABILITIES['model-task-v2'], 'admission.fundingObservation', 'status-get-v1'))
  expect(() => reading.cleanTurnEvent(observedEvent, 'task-1')).toThrow('MODEL_TURN_V2_UNCONFIRMED')
  // The type and payload are replaced together; only the mode differs between the two calls, and
  // it has to be the one that the capability names.
  const thought = (mode: string) => ({ ...observedEvent, type: 'reasoning_delta', payload: { mode, text: 'a' } })
  expect(v2.cleanTurnEvent(thought('summary'), 'task-1')).toMatchObject({ type: 'reasoning_delta' })
  expect(() => v2.cleanTurnEvent(thought('native'), 'task-1')).toThrow('MODEL_TURN_V2_UNCONFIRMED')
})

const item = {
  id: 'asset-1',
  sha256: HEX,
  mode: 'native-image',
  turnId: 'turn-1',
  turnIndex: 1,
  source: 'initial',
  assetState: 'verified',
  requestState: 'included',
  deliveryState: 'unknown',
}
const snapshot = {
  ok: true,
  protocol: 'model-turn-media-v1',
  taskId: 'task-1',
  revision: 1,
  snapshot: true,
  items: [item],
  expiresAt: SOON,
}
// The 513 items have distinct ids, so their number alone is refused. An asset may appear once per
// turn: the same id under `turn-2` is accepted. An initial item names no tool call, and a tool
// item is refused at turn index 1 even when it names one.
holds(
  "a task's media",
  v1.cleanTurnMediaSnapshot,
  snapshot,
  [
    ['items', Array.from({ length: 513 }, (__, index) => ({ ...item, id: `asset-${index}` }))],
    ['items', [item, item]],
    ['items.0.toolCallId', 'c1'],
    ['items.0', { ...item, source: 'tool', toolCallId: 'c1' }],
    ['items.0.frameTimesMs', [1]],
  ],
  [
    ['items', [item, { ...item, turnId: 'turn-2' }]],
    ['items.0.errorCode', 'MEDIA_DECODE_FAILED'],
  ],
)
// The decode fault that version 1 accepts above is refused here, so the list of faults depends on
// the protocol.
it('knows one media fault under turn protocol 2', () => {
  const clean = (errorCode: string) =>
    v2.cleanTurnMediaSnapshot({ ...snapshot, protocol: 'model-turn-media-v2', items: [{ ...item, errorCode }] })
  expect(clean('MEDIA_REFERENCE_UNAVAILABLE')).toBeDefined()
  expect(() => clean('MEDIA_DECODE_FAILED')).toThrow('MODEL_TURN_V2_UNCONFIRMED')
})

it.each([
  [v1, 'model-task-v1'],
  [v2, 'model-task-v2'],
  [v3, 'model-task-v3'],
  [v4, 'model-task-v4'],
])('checks the close and the fence of %# under its own name', (codec, protocol) => {
  // The ids go into the answer and are also passed as what is expected, so the two agree unless a
  // case changes one.
  const closed = { taskId: 'task-1', clientCloseId: 'close-1' }
  const close = { ok: true, protocol, ...closed, state: 'closed', closeReason: 'completed', expiresAt: SOON }
  expect(codec.cleanTaskCloseAck(close, closed)).toEqual(close)
  expect(() => codec.cleanTaskCloseAck({ ...close, protocol: 'model-task-v9' }, closed)).toThrow()
  expect(() => codec.cleanTaskCloseAck({ ...close, state: 'stopping' }, closed)).toThrow()
  // The task id is null, so a fence can be confirmed where no task is named.
  const fenced = { clientTaskId: 'client-task-1', clientCancelId: 'cancel-1' }
  const fence = { ok: true, protocol, ...fenced, taskId: null, creationFenced: true }
  expect(codec.cleanTaskCreationFenceAck(fence, fenced)).toEqual(fence)
  expect(() => codec.cleanTaskCreationFenceAck({ ...fence, creationFenced: false }, fenced)).toThrow()
  // The overlong id stands on both sides, so the comparison would pass and only the length can be
  // refused.
  const long = { ...fenced, clientTaskId: 'a'.repeat(129) }
  expect(() => codec.cleanTaskCreationFenceAck({ ...fence, ...long }, long)).toThrow()
})

describe('a refusal', () => {
  // `more` is spread last, so a case can override `retryable` as well as add fields.
  const refusal = (code: string, more: object = {}) => ({ ok: false, code, retryable: false, ...more })
  const mediaError = refusal('MEDIA_LIMIT_EXCEEDED', { action: 'reduce_input' })

  // A code counts only with its own status, its own retry flag and no extra fields. Funding codes
  // are unknown to version 1, and wallet codes are unknown to version 2.
  it.each<[ModelCodec, object, number, boolean]>([
    [v1, refusal('MODEL_TURN_NOT_FOUND'), 404, true],
    [v1, refusal('MODEL_TURN_NOT_FOUND'), 409, false],
    [v1, refusal('MODEL_TURN_NOT_FOUND', { message: 'none' }), 404, false],
    [v1, refusal('MODEL_TASK_FUNDING_REVIEW_REQUIRED'), 409, false],
    [v2, refusal('MODEL_TASK_FUNDING_REVIEW_REQUIRED'), 409, true],
    [v2, refusal('MODEL_TASK_FUNDING_REVIEW_REQUIRED'), 503, false],
    [v2, refusal('MODEL_WALLET_INSUFFICIENT'), 409, false],
    [v4, refusal('MODEL_WALLET_INSUFFICIENT'), 409, true],
    [v4, refusal('MODEL_WALLET_INSUFFICIENT', { retryable: true }), 409, false],
    [v4, refusal('MODEL_WALLET_INSUFFICIENT'), 503, false],
    [v4, refusal('MODEL_WALLET_UNAVAILABLE', { retryable: true }), 503, true],
    [v4, refusal('MODEL_WALLET_UNAVAILABLE', { retryAfterMs: 1 }), 503, false],
  ])('%#: %j with status %i counts: %s', (codec, body, status, isAccepted) => {
    const clean = () => codec.cleanErrorEnvelope(body, status)
    if (isAccepted) expect(clean()).toEqual(body)
    else expect(clean).toThrow()
  })

  // The 65 asset ids are distinct, so that case tests the length of the list and not a duplicate.
  it.each<[object, number, boolean]>([
    [mediaError, 413, true],
    [mediaError, 409, false],
    [{ ...mediaError, action: 'none' }, 413, false],
    [{ ...mediaError, retryable: true }, 413, false],
    [{ ...mediaError, assetIds: ['a', 'a'] }, 413, false],
    [{ ...mediaError, assetIds: Array.from({ length: 65 }, (__, index) => `a${index}`) }, 413, false],
  ])('%#: of media, %j with status %i counts: %s', (body, status, isAccepted) => {
    for (const codec of [v1, v2, v4]) {
      const clean = () => codec.cleanModelInputError(body, status, true)
      if (isAccepted) expect(clean()).toEqual(body)
      else expect(clean).toThrow('MODEL_TURN_MEDIA_ERROR_UNCONFIRMED')
      // Where media was never negotiated even the good body is refused, and with a transport code,
      // so callers can tell the two situations apart.
      expect(() => codec.cleanModelInputError(body, status, false)).toThrow('MODEL_TURN_TRANSPORT_UNCONFIRMED')
    }
  })
})

// These values are fixed because the other side computes them too. If they change, the two sides
// no longer agree, and accepting a new snapshot would only hide that. The two versions give
// different digests for the same body.
it('keeps the digests that both sides compute', () => {
  const completion = { message: assistantMessage, finishReason: 'stop' } as never
  const result = { taskId: 't', turnId: 'u', completion }
  expect({
    request: [v1Digests.requestDigest({ a: 1 }), v2Digests.requestDigest({ a: 1 })],
    completion: [
      v1Digests.completionDigest(result),
      v2Digests.completionDigest({ ...result, expiresAt: 'x' } as never),
    ],
  }).toMatchInlineSnapshot(`
    {
      "completion": [
        "f53ebc1d9214f8c589279eb97da6cdc4b111bf246e18c6c2b030d19137feccca",
        "fb91fe314ab61963d52eb558f723086d81d1cfa53ca0f51d4aef4ae4606d1dda",
      ],
      "request": [
        "d9827305a7bfd8e1498ffc31a7a687f01ea035fbc97be1a95aa5440536bd9ca5",
        "1f126085f30d9b7c4a27a664d2b1afcbc963251e6a081bb17c82eb7a0f5445c7",
      ],
    }
  `)
})

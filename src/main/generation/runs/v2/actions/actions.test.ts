/*
 * Exercises an action from its discovery through the catalogue model to the prepared run. One
 * valid discovery, DISCOVERY, serves as the base; most cases change a single member by path and
 * compare the failure reason, where undefined means accepted. discoveryWith recomputes the
 * revision after its changes, draftOf makes a draft from DISCOVERY, and runOf wraps a draft in a
 * node, binding and catalogue model that agree with one another.
 */
import { describe, expect, it } from 'vitest'
import { errorCode } from '#shared/kit/errors.ts'
import {
  type AvailableDiscovery,
  type MjActionDescriptor,
  type MjSourceSnapshot,
  revision,
  sourceSnapshotDigest,
} from '#shared/models/midjourney/action-discovery.ts'
import { encode, fromReadback, type MjActionDraft } from '#shared/models/midjourney/action-draft.ts'
import { type ImageAction, promptModesOf, sourceRoleOf } from '#shared/models/midjourney/image-actions.ts'
import { ACTION_DRAFT, ACTION_PROFILE, changed, HEX, imageResult } from '#shared/models/protocols/testing.ts'
import { compileGenerationRunSelection, type CompilationInput } from '../input/selection.ts'
import { at, START } from '../testing.ts'
import { catalogFor, cleanCatalog, freezeGenerationIntentModel, pricePolicy } from './action-catalog.ts'
import { bindRequest, cleanDiscovery } from './discovery.ts'

/**
 * The path is dotted and a number in it is a list index, as in actions.0.promptModes.
 */
type Change = readonly [path: string, member: unknown]

const PROTOCOL = 'mj-actions-v4'
const SOURCE = { taskId: 'task', resultDigest: HEX }

/**
 * The result expires at 30 and the action at 600, while the base discovery expires at 60. That
 * passes just because actionExpiresAt takes precedence over resultExpiresAt as the upper bound.
 */
const SNAPSHOT: MjSourceSnapshot = {
  protocol: 'mj-source-snapshot-v4',
  ...SOURCE,
  modelId: 'painter',
  specId: 'standard',
  modelVersion: '8.2',
  imageProtocol: 'mj-imagine-v4',
  prompt: '海边',
  parameters: { ...ACTION_DRAFT.sourceParameters, aspectRatio: '1:1' },
  referenceCount: 1,
  resolution: '1K',
  resultExpiresAt: at(30),
  actionExpiresAt: at(600),
  outputs: ['first', 'second', 'third', 'fourth'].map((assetId, index) => ({
    role: 'candidate',
    index,
    assetId,
    sha256: HEX,
  })),
}

/**
 * The profile's id is the action's own name, which lets the run tests recognise the chosen profile
 * by profileId. A reroll lists no candidates, and the others offer indexes 0 and 1 but not 2.
 */
const descriptorOf = (action: ImageAction): MjActionDescriptor => ({
  action,
  sourceRole: sourceRoleOf(PROTOCOL, action),
  candidateIndexes: action === 'reroll' ? [] : [0, 1],
  promptModes: promptModesOf(action),
  inheritedParameters: { aspectRatio: '1:1', imageCount: 1 },
  feeBound: {
    pricingRevision: 'p1',
    currency: 'points',
    billingMode: 'fixed',
    quoteKind: 'exact',
    chargeMode: 'wallet',
    publicChargeLimitPoints: '1.5',
    userChargeLimitPoints: '1.5',
    maxCreateRequests: 1,
  },
  profile: { ...ACTION_PROFILE, id: action, imageActions: { protocol: PROTOCOL, action, resolution: '1K' } },
})

/**
 * Changes apply from left to right, so a later path can reach into a member that an earlier one
 * put in: the grid cases replace actions first and then edit actions.0.
 */
const withChanges = <Value>(value: Value, changes: readonly Change[]) =>
  changes.reduce((held, [path, member]) => changed(held, path, member), value)

/** With the revision that belongs to it, so that only the change itself can be refused. */
function discoveryWith(...changes: Change[]): AvailableDiscovery {
  // The actions stand in the order that checkAvailable demands, so in the paths below index 0 is
  // vary_subtle, 1 is reroll and 2 is remix_strong.
  const offered = {
    ok: true,
    protocol: PROTOCOL,
    appId: 'app',
    source: SOURCE,
    availability: 'available',
    reasonCode: null,
    observedAt: at(0),
    expiresAt: at(60),
    sourceSnapshot: SNAPSHOT,
    actions: (['vary_subtle', 'reroll', 'remix_strong'] as const).map(descriptorOf),
  } as const
  const discovery = withChanges(offered, changes)
  // The revision is spread in last, so a change to the path revision would be overwritten. A case
  // that needs a stale one has to bypass this helper.
  return { ...discovery, revision: revision(discovery) }
}

const DISCOVERY = discoveryWith()

function reasonOf(work: () => unknown): string | undefined {
  try {
    work()
    return undefined
  } catch (failure) {
    // A failure without a code is returned as its text, so an unexpected error shows up in the
    // comparison and does not pass as a refusal.
    return errorCode(failure)?.replace('GENERATION_RUN_V2_', '') ?? String(failure)
  }
}

function draftOf(action: ImageAction): MjActionDraft {
  const readback = { ok: true, discovery: DISCOVERY, origin: ACTION_DRAFT.origin }
  return fromReadback({ ...readback, sourceSnapshotDigest: sourceSnapshotDigest(SNAPSHOT) }, action)
}

/**
 * Prompt, ratio, item and encoded draft are written alike to the node's data and its settings,
 * because select refuses a node whose two copies differ. A case can then break one side with a
 * single change.
 */
function runOf(intent: MjActionDraft, prompt = SNAPSHOT.prompt, discovery = DISCOVERY): CompilationInput {
  const shared = { mjActionJson: encode(intent), aspectRatio: '1:1' }
  const generationSettings = { ...shared, modelItemId: 'item', sizePreset: 'standard' }
  const data = { ...shared, kind: 'image', modelId: 'item', specId: 'standard', prompt }
  return {
    request: {
      source: prompt,
      node: { id: 'node', kind: 'image', nodeView: 'content', modelMode: 'preset', input: prompt, generationSettings },
    },
    originalNode: { id: 'node', type: 'tessary-v2-basic-image', data },
    binding: { kind: 'image', appId: 'app', modelId: 'painter', modelItemId: 'item' },
    catalogModel: catalogFor({ intent, discovery, title: '画师' }),
    executionIdentity: { executionRequestId: 'request', generationAttemptId: 'run-1' },
    pinnedReferences: [],
    fundingContext: { protocol: 'standalone-generation-v1' },
    maxUserChargePoints: '1.5',
  }
}

describe('a discovery', () => {
  it('has the digests that the service computes, whenever it was observed', () => {
    // Only the digests are computed from this: cleanDiscovery would refuse it for its empty
    // actions. The small snapshot keeps the pinned values independent of the larger fixture.
    const small = { ...DISCOVERY, sourceSnapshot: SOURCE as MjSourceSnapshot, actions: [] }
    expect(revision({ ...small, observedAt: at(5) })).toBe('mja4-447a76154474ad4591075b88af9426dad2d4ec93')
    expect(sourceSnapshotDigest(small.sourceSnapshot)).toBe(
      'ebdc6c3ff0a107f53a1f85fee00144be241f40319fe132ac188d80d0507474c5',
    )
  })

  // Expiry is tested at both ends: 0 equals observedAt and is refused, 600 equals actionExpiresAt
  // and is accepted, 601 is past it. Repeating vary_subtle at index 1 breaks the strictly rising
  // order of actions. A wallet fee needs equal limits, so 1 against 1.5 fails, and exempt would
  // need a user limit of 0. Offering remix_strong with inherit alone is allowed.
  it.each<[...Change, string | undefined]>([
    ['sourceSnapshot.parameters.seed', 4_294_967_296, 'CONTRACT'],
    ['sourceSnapshot.parameters.imageWeight', 1.005, 'ACTION_SOURCE'],
    ['sourceSnapshot.referenceCount', 0, 'CONTRACT'],
    ['sourceSnapshot.prompt', '  ', 'ACTION_SOURCE'],
    ['sourceSnapshot.protocol', 'mj-source-snapshot-v3', 'ACTION_SOURCE'],
    ['sourceSnapshot.outputs.1.assetId', 'first', 'ACTION_SOURCE'],
    ['sourceSnapshot.outputs.0.role', 'grid', 'ACTION_SOURCE'],
    ['sourceSnapshot.taskId', 'other', 'ACTION_DISCOVERY'],
    ['source.resultDigest', null, 'DIGEST'],
    ['expiresAt', at(0), 'ACTION_DISCOVERY'],
    ['expiresAt', at(600), undefined],
    ['expiresAt', at(601), 'ACTION_DISCOVERY'],
    ['actions', [], 'ACTION_DISCOVERY'],
    ['actions.1', descriptorOf('vary_subtle'), 'ACTION_DISCOVERY'],
    ['actions.0.candidateIndexes', [2, 1], 'ACTION_DESCRIPTOR'],
    ['actions.1.candidateIndexes', [0], 'ACTION_DESCRIPTOR'],
    ['actions.0.promptModes', ['inherit', 'replace'], 'ACTION_DESCRIPTOR'],
    ['actions.2.promptModes', ['inherit'], undefined],
    ['actions.0.feeBound.userChargeLimitPoints', '1', 'ACTION_FEE'],
    ['actions.0.feeBound.chargeMode', 'exempt', 'ACTION_FEE'],
    ['actions.0.profile.imageActions.action', 'vary_strong', 'ACTION_DESCRIPTOR'],
    ['actions.0.profile.modelId', 'other', 'ACTION_DESCRIPTOR'],
  ])('with %s as %j gives %s', (path, member, reason) => {
    expect(reasonOf(() => cleanDiscovery(discoveryWith([path, member])))).toBe(reason)
  })

  it('is refused when its revision names other terms', () => {
    // An expiry of 61 is valid in itself, being after observedAt and before 600. The old revision
    // is kept on purpose, so the comparison of revisions is what refuses it.
    expect(reasonOf(() => cleanDiscovery({ ...DISCOVERY, expiresAt: at(61) }))).toBe('ACTION_DISCOVERY')
  })

  // A null digest is tolerated for an unavailable source under v4 alone, so v3 fails with DIGEST
  // before its reason code is looked at. Given a digest, v3 then fails on SOURCE_REVOKED, a reason
  // that the v4 list has and the older list lacks.
  it.each([
    ['mj-actions-v4', 'SOURCE_REVOKED', null, undefined],
    ['mj-actions-v3', 'SOURCE_EXPIRED', null, 'DIGEST'],
    ['mj-actions-v3', 'SOURCE_REVOKED', HEX, 'CONTRACT'],
  ])('unavailable under %s for %s with the digest %s gives %s', (protocol, reasonCode, resultDigest, reason) => {
    const nothing = { availability: 'unavailable', expiresAt: null, revision: null, sourceSnapshot: null, actions: [] }
    const discovery = { ...DISCOVERY, ...nothing, protocol, reasonCode, source: { ...SOURCE, resultDigest } }
    expect(reasonOf(() => cleanDiscovery(discovery))).toBe(reason)
  })
})

describe('the model of an action', () => {
  const intent = draftOf('vary_subtle')
  const model = catalogFor({ intent, discovery: DISCOVERY, title: '画师' })

  // The draft stays as it was made from DISCOVERY, and the discovery moves on beneath it. It picks
  // candidate 1, so an offer cut down to index 0 no longer covers it.
  it.each<[...Change, string]>([
    ['sourceSnapshot.parameters.chaos', 1, 'ACTION_SOURCE_CHANGED'],
    ['sourceSnapshot.prompt', '山间', 'ACTION_SOURCE_CHANGED'],
    ['actions.0.candidateIndexes', [0], 'ACTION_UNAVAILABLE'],
  ])('is not made once the discovery has %s as %j', (path, member, reason) => {
    expect(reasonOf(() => catalogFor({ intent, discovery: discoveryWith([path, member]), title: '画师' }))).toBe(reason)
  })

  it.each<Change>([
    ['specs.0.label', '大幅变化'],
    ['title', 'a\tb'],
    ['generationRun.inputProfiles.0.id', 'other'],
  ])('is refused with another %s', (path, member) => {
    expect(reasonOf(() => cleanCatalog(changed(model, path, member)))).toBe('ACTION_CATALOG')
  })

  it('names its fee until the discovery expires', () => {
    // The expiry itself is already too late: 59,999 ms after START passes and 60,000 ms does not.
    expect(pricePolicy(model, START + 59_999)).toMatchObject({ maxQuotePoints: '1.5', expiresAt: at(60) })
    expect(reasonOf(() => pricePolicy(model, START + 60_000))).toBe('ACTION_DISCOVERY')
  })
})

describe('the run of an action', () => {
  const run = runOf(draftOf('vary_subtle'))
  const { prepared } = compileGenerationRunSelection(run)

  it.each<[ImageAction, 'inherit' | 'replace', string, object]>([
    ['vary_subtle', 'inherit', '', { role: 'candidate', candidateIndex: 1 }],
    ['reroll', 'inherit', '', { role: 'batch', candidateIndex: null }],
    ['remix_strong', 'replace', '山间', { role: 'candidate', candidateIndex: 1 }],
  ])('%s with the prompt mode %s sends the prompt %j', (action, promptMode, prompt, source) => {
    // An empty prompt becomes undefined, so runOf falls back to the snapshot's prompt. The node
    // then shows the source's text while the body must carry an empty string, which is how inherit
    // is sent.
    const input = runOf({ ...draftOf(action), promptMode }, prompt || undefined)
    expect(compileGenerationRunSelection(input).prepared.body).toMatchObject({
      profileId: action,
      input: { prompt, references: [], parameters: { aspectRatio: '1:1', imageCount: 1 } },
      actionContext: { action, promptMode, source, discoveryRevision: DISCOVERY.revision },
    })
  })

  // Each change asks for something that the draft does not hold or breaks the tie between node,
  // draft and model. The imageCount of 1 equals the inherited count and is still refused, as its
  // key is not among SETTINGS_KEYS. The transcriptSource case passes select and is caught by
  // compile.
  it.each<Change>([
    ['originalNode.data.lineId', 'line'],
    ['originalNode.data.stylize', 100],
    ['originalNode.data.aspectRatio', '16:9'],
    ['originalNode.data.mjActionJson', encode(draftOf('reroll'))],
    ['request.node.generationSettings.imageCount', 1],
    ['request.referenceAssets', [{ id: 'reference', type: 'image' }]],
    ['request.incomingNodeTitles', ['文本 1']],
    ['request.recoverOnly', true],
    ['binding.modelId', 'other'],
    ['transcriptSource', true],
  ])('is refused with %s', (path, member) => {
    expect(reasonOf(() => compileGenerationRunSelection(changed(run, path, member)))).toBe('ACTION_INPUT_CHANGED')
  })

  // Under these protocols a reroll starts from the grid and not from the batch. The v1 row leaves
  // resolution out of both snapshot and profile, and the comparison of the two then holds as
  // undefined on each side.
  it.each([
    ['mj-actions-v1', 'mj-source-snapshot-v1', {}, undefined],
    ['mj-actions-v2', 'mj-source-snapshot-v2', { resolution: '1K' }, 3_800_000],
  ] as const)('rerolls from the grid under %s', (protocol, snapshotProtocol, resolved, minPixels) => {
    const { actionExpiresAt: _expiry, resolution: _resolution, ...common } = SNAPSHOT
    const grid = { role: 'grid', index: 0, assetId: 'grid', sha256: HEX } as const
    const outputs = [grid, ...SNAPSHOT.outputs]
    const snapshot = {
      ...common,
      ...resolved,
      protocol: snapshotProtocol,
      imageProtocol: 'mj-imagine-v2',
      outputs,
    } as const
    // With actionExpiresAt gone, the bound falls back to resultExpiresAt, so the expiry has to
    // come down from 60 to 30. The asset limit of 5 covers one grid and four candidates.
    const discovery = discoveryWith(
      ['protocol', protocol],
      ['expiresAt', SNAPSHOT.resultExpiresAt],
      ['sourceSnapshot', snapshot],
      ['actions', [descriptorOf('reroll')]],
      ['actions.0.sourceRole', 'grid'],
      ['actions.0.profile.imageActions', { protocol, action: 'reroll', ...resolved }],
      ['actions.0.profile.resultProfile', [imageResult('grid', 1, minPixels), imageResult('candidate', 4, minPixels)]],
      ['actions.0.profile.resultLimits.maxAssets', 5],
    )
    const readback = { ok: true, discovery, origin: { ...ACTION_DRAFT.origin, ...grid } }
    const intent = fromReadback({ ...readback, sourceSnapshotDigest: sourceSnapshotDigest(snapshot) }, 'reroll')
    const { body } = compileGenerationRunSelection(runOf(intent, SNAPSHOT.prompt, discovery)).prepared
    expect(body.actionContext).toMatchObject({ protocol, source: { role: 'grid', candidateIndex: null } })
  })

  it('is refused when an inherited prompt was edited', () => {
    // The new prompt is set everywhere in the node, so its copies agree with each other and only
    // the comparison with the snapshot's prompt can refuse it.
    const edited = runOf(draftOf('remix_strong'), '山间')
    expect(reasonOf(() => compileGenerationRunSelection(edited))).toBe('ACTION_INPUT_CHANGED')
  })

  // The reasons separate two situations. ACTION_CHANGED means the terms moved: a budget of
  // 1.500001 exceeds the limit of 1.5, or a revision differs. ACTION_UNAVAILABLE means there is no
  // such offer: candidate 2 is outside the listed 0 and 1, and vary_strong is not among the three
  // actions.
  it.each<[...Change, string]>([
    ['budget.maxUserChargePoints', '1.500001', 'ACTION_CHANGED'],
    ['capabilityRevision', 'r2', 'ACTION_CHANGED'],
    ['actionContext.discoveryRevision', `mja4-${'0'.repeat(40)}`, 'ACTION_CHANGED'],
    ['actionContext.source.candidateIndex', 2, 'ACTION_UNAVAILABLE'],
    ['actionContext.action', 'vary_strong', 'ACTION_UNAVAILABLE'],
  ])('is not bound to its discovery with %s as %j', (path, member, reason) => {
    expect(reasonOf(() => bindRequest(changed(prepared.body, path, member), DISCOVERY))).toBe(reason)
  })

  it('is stored only with the model that it was bound to', () => {
    // Moving the expiry to 90 gives this model's discovery another revision than the one written
    // into the prepared body, though the draft is the same.
    const later = catalogFor({
      intent: draftOf('vary_subtle'),
      discovery: discoveryWith(['expiresAt', at(90)]),
      title: 'MJ',
    })
    expect(freezeGenerationIntentModel(run.catalogModel, prepared)).toEqual(run.catalogModel)
    expect(reasonOf(() => freezeGenerationIntentModel(later, prepared))).toBe('ACTION_CHANGED')
  })
})

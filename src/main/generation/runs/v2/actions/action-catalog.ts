/*
 * Builds and checks the one-off model that stands in for a catalogue entry when a node runs a
 * follow-up action on a Midjourney result. The draft of the action and the discovery of what the
 * result offers are its source; id, runtime, specs and capability are derived from them.
 * catalogFor assembles such a model, and cleanCatalog derives the same members again and refuses a
 * model that differs. pricePolicy and freezeGenerationIntentModel both go through cleanCatalog
 * before they use a model.
 */
import {
  type AvailableDiscovery,
  type MjActionDescriptor,
  sourceSnapshotDigest,
} from '#shared/models/midjourney/action-discovery.ts'
import * as actionDraft from '#shared/models/midjourney/action-draft.ts'
import { LABELS, type MjActionDraft } from '#shared/models/midjourney/action-draft.ts'
import { isCandidateOnlyActionProtocol, type MjActionContext } from '#shared/models/midjourney/image-actions.ts'
import { clone, exact, fail } from '#shared/models/protocols/run-v2/core.ts'
import { text } from '#shared/kit/records.ts'
import {
  freezeGenerationCatalogModel,
  type FrozenCatalogModel,
} from '#main/generation/records/run-v2/catalog-freeze.ts'
import { type PreparedRequest, sameJson } from '#main/generation/records/run-v2/request.ts'
import { capabilityFor } from './descriptor.ts'
import { bindRequest, cleanDiscovery, isSameSource, offerFor } from './discovery.ts'

// A node with an action draft runs no model of the catalogue: its model is made for that one action on that one result.

export const SCHEMA = 'mj-action-catalog-v1'

/**
 * Equal in every action model; cleanCatalog compares them one by one, so a member added here must
 * also be listed in FIXED_KEYS.
 */
const FIXED_MEMBERS = { schema: SCHEMA, capability: 'image', routingMode: 'auto', lineOptions: [] } as const
const FIXED_KEYS = ['schema', 'capability', 'routingMode', 'lineOptions'] as const
const DERIVED_KEYS = ['id', 'runtime', 'specs', 'generationRun'] as const

/**
 * The two members added for actions are kept whole because the derived members are recomputed from
 * them at each check.
 */
export interface MjActionCatalog extends FrozenCatalogModel {
  readonly schema: typeof SCHEMA
  readonly actionIntent: MjActionDraft
  readonly actionDiscovery: AvailableDiscovery
}

export interface ActionCatalogInput {
  readonly intent: MjActionDraft
  readonly discovery: unknown
  readonly title: string
}

const badCatalog = () => fail('ACTION_CATALOG')

/** A reroll of a result without a grid starts from the whole batch, whichever candidate was shown. */
export function actionSourceOf({ protocol, action, origin }: MjActionDraft): MjActionContext['source'] {
  const { taskId, resultDigest, role, index } = origin
  if (action !== 'reroll') return { taskId, resultDigest, role, candidateIndex: index }
  // In a candidate-only protocol, a reroll drafted from candidate 2 becomes role "batch" with a
  // null index. In other protocols the role stays and just the index is dropped.
  const isBatch = isCandidateOnlyActionProtocol(protocol) && role === 'candidate'
  return { taskId, resultDigest, role: isBatch ? 'batch' : role, candidateIndex: null }
}

/**
 * The draft repeats facts of the snapshot it was made from. The digest and the separate fields
 * must all still agree, so a draft cannot be paired with a discovery of another or changed result.
 */
function isSourceOf(draft: MjActionDraft, discovery: AvailableDiscovery): boolean {
  const snapshot = discovery.sourceSnapshot
  return (
    discovery.protocol === draft.protocol &&
    discovery.appId === draft.origin.appId &&
    isSameSource(discovery.source, draft.origin) &&
    sourceSnapshotDigest(snapshot) === draft.sourceSnapshotDigest &&
    snapshot.imageProtocol === draft.sourceImageProtocol &&
    snapshot.modelId === draft.sourceModelId &&
    snapshot.specId === draft.sourceSpecId &&
    snapshot.referenceCount === draft.sourceReferenceCount &&
    snapshot.resolution === draft.sourceResolution &&
    sameJson(snapshot.parameters, draft.sourceParameters)
  )
}

/**
 * Finds the offer that matches the draft, in three steps: the discovery must be available and
 * describe the draft's source, it must offer the action, and the chosen picture must be among its
 * outputs.
 */
export function selectedDescriptor(value: unknown, draft: MjActionDraft): MjActionDescriptor {
  const discovery = cleanDiscovery(value)
  if (discovery.availability !== 'available' || !isSourceOf(draft, discovery)) return fail('ACTION_SOURCE_CHANGED')
  // The offer is looked up by the source the action starts from, which for a reroll can differ
  // from the picture that was clicked.
  const offer = offerFor(discovery, { ...draft, source: actionSourceOf(draft) })
  const { role, index, assetId, sha256 } = draft.origin
  // Uses the origin as drafted, not the rewritten source, so even a reroll of the whole batch
  // needs its picture to be listed with the same role, index, asset and digest.
  const isListed = discovery.sourceSnapshot.outputs.some((each) => sameJson(each, { role, index, assetId, sha256 }))
  return isListed ? offer : fail('ACTION_UNAVAILABLE')
}

/**
 * Takes the ids from the offer's profile and the app from the draft, so runtime, specs and id
 * agree with each other by construction.
 */
function derivedMembers(intent: MjActionDraft, discovery: unknown) {
  const { profile } = selectedDescriptor(discovery, intent)
  const { modelId, specId } = profile
  return {
    id: modelId,
    runtime: { appId: intent.origin.appId, modelId, defaultSpecId: specId },
    specs: [{ id: specId, label: LABELS[intent.action] }],
    generationRun: capabilityFor(profile),
  }
}

/**
 * Accepts a stored or newly built model. Members that could be derived are not taken at their
 * word: they are computed again from intent and discovery, and one difference refuses the model.
 */
export function cleanCatalog(value: unknown): MjActionCatalog {
  const model = exact(clone(value), [...FIXED_KEYS, ...DERIVED_KEYS, 'title', 'actionIntent', 'actionDiscovery'])
  if (!FIXED_KEYS.every((key) => sameJson(model[key], FIXED_MEMBERS[key]))) badCatalog()
  text(model.title, { maxLength: 160, noControls: true }, badCatalog)
  const derived = derivedMembers(actionDraft.clean(model.actionIntent), model.actionDiscovery)
  exact(model.runtime, ['appId', 'modelId', 'defaultSpecId'])
  return DERIVED_KEYS.every((key) => sameJson(model[key], derived[key])) ? (model as MjActionCatalog) : badCatalog()
}

export function catalogFor({ intent, discovery, title }: ActionCatalogInput): MjActionCatalog {
  const derived = derivedMembers(actionDraft.clean(intent), discovery)
  // Ends in the same check that a stored model passes, so a title over 160 characters is refused
  // at building time and not first at reading.
  return cleanCatalog({ ...FIXED_MEMBERS, ...derived, title, actionIntent: intent, actionDiscovery: discovery })
}

/** The fixed fee of the action, for as long as its discovery holds. */
export function pricePolicy(value: unknown, now: number) {
  const { actionDiscovery, actionIntent } = cleanCatalog(value)
  // The discovery is checked a second time with the clock, which cleanCatalog leaves out. A model
  // can therefore be read back without a time check, while a price needs one.
  const { feeBound } = selectedDescriptor(cleanDiscovery(actionDiscovery, { now }), actionIntent)
  return Object.freeze({
    schema: 'manual-generation-preview-policy-v1',
    revision: feeBound.pricingRevision,
    maxQuotePoints: feeBound.userChargeLimitPoints,
    expiresAt: actionDiscovery.expiresAt,
  } as const)
}

/** The model that is stored with a run's intent, be it of the catalogue or of an action. */
export function freezeGenerationIntentModel(value: unknown, { body }: PreparedRequest): FrozenCatalogModel {
  // The request decides the kind of model: without an action context the value is treated as an
  // ordinary catalogue model.
  if (!body.actionContext) return freezeGenerationCatalogModel(value)
  const model = cleanCatalog(value)
  // Ties the request to the discovery stored in the model before that model is accepted; the
  // return value is not used.
  bindRequest(body, model.actionDiscovery)
  return model
}

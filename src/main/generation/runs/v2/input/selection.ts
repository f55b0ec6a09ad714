/*
 * Compiles a canvas node and its pinned references into one request body, after proving that the
 * request, the saved node, the binding and the catalog model describe the same choice.
 * `selectGenerationRunProfile` finds the single profile that fits, and
 * `compileGenerationRunSelection` builds references, parameters and body on it. Nodes that carry
 * an action leave both paths at once for the action module. A mismatch is never repaired here: it
 * fails with a code. The one deliberate replacement is the "source" ratio under its own policy.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { generationProfileParametersMatch } from '#shared/models/inputs/profile-matching.ts'
import { IMAGE_PROTOCOL, preferredProfiles } from '#shared/models/midjourney/image-controls.ts'
import type { GenerationSettings } from '#shared/generation/requests/types.ts'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { clone, fail, id, oneOf, PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import type { RouteSelection } from '#shared/models/protocols/run-v2/profile.ts'
import type { FundingContext } from '#shared/models/protocols/run-v2/request-body.ts'
import { asRecord, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import { compile as compileAction, select as selectAction } from '../actions/action-selection.ts'
import {
  freezeGenerationCatalogModel,
  type FrozenCatalogModel,
} from '#main/generation/records/run-v2/catalog-freeze.ts'
import { assertProfileDeliverable } from '#main/generation/records/run-v2/delivery-limits.ts'
import { type PreparedRequest, prepareRequest, sameJson } from '#main/generation/records/run-v2/request.ts'
import { compileParameters, supplied } from './compile-parameters.ts'
import { compileReferences, type SourceAspect } from './compile-references.ts'
import { referencesMatch } from './reference-roles.ts'
import type { PinnedReference, RunIdentity, RunRequest } from '#main/generation/records/references/types.ts'
import { proveConsentForSelection } from './voice-consent-proof.ts'
import type { VoiceConsent } from './voice-consent.ts'

// From a node to a request body. Equal inputs give the same bytes: callers compile again before they send.

export interface SelectionInput {
  readonly request: RunRequest
  /** As it stands in the saved canvas. */
  readonly originalNode: { readonly id: string; readonly type: string; readonly data: unknown }
  readonly binding: ModelBinding
  /**
   * Unchecked until it is frozen; the code below reads only the frozen model.
   */
  readonly catalogModel: unknown
}

export interface CompilationInput extends SelectionInput {
  readonly executionIdentity: RunIdentity
  readonly pinnedReferences: readonly PinnedReference[]
  readonly fundingContext: FundingContext
  readonly maxUserChargePoints: string
  /** "original-metadata" takes a saved ratio of "source" from the verified references, whatever the page sent. */
  readonly sourceAspectPolicy?: 'request' | 'original-metadata'
  readonly transcriptSource?: boolean
  readonly voiceConsent?: VoiceConsent
}

export interface ProfileSelection {
  readonly model: FrozenCatalogModel
  readonly profile: RunInputProfile
  readonly specId: string
  readonly selection: RouteSelection
}

export interface Compilation {
  readonly prepared: PreparedRequest
  readonly sourceAspect: SourceAspect | null
}

/**
 * Where a saved node may keep its spec when it has no `specId`. Audio has no such field.
 */
const OLDER_SPEC_FIELDS: Partial<Record<MediaKind, string>> = { image: 'resolution', video: 'qualityId' }
/**
 * Used only when the settings name no task type. The empty list for audio means that an audio node
 * without one matches no profile.
 */
const DEFAULT_OPERATIONS: Record<MediaKind, readonly string[]> = {
  image: ['image.generate', 'image.edit'],
  video: ['video.generate'],
  audio: [],
}

const notSelected = () => fail('SELECTION')

function isAction({ request, originalNode }: SelectionInput): boolean {
  // Any value other than undefined counts, even null, and either place is enough.
  return [originalNode.data, request.node.generationSettings].some((each) => asRecord(each).mjActionJson !== undefined)
}

export function operationMatches({ operation }: RunInputProfile, { taskType }: GenerationSettings, kind: MediaKind) {
  // The prefix is cut only at the start: "content-node.image.edit" is compared as "image.edit".
  return taskType ? taskType.replace(/^content-node\./, '') === operation : DEFAULT_OPERATIONS[kind].includes(operation)
}

/** Answers the settings and the saved data, once binding, model, request and saved node are known to belong together. */
function ownChoices({ request, originalNode, binding }: SelectionInput, model: FrozenCatalogModel) {
  const { node } = request
  const { generationSettings: settings } = node
  const { data } = originalNode
  const { kind, modelItemId } = binding
  // Also narrows both values for the checks below, which read their fields.
  if (!settings || !isRecord(data)) return notSelected()
  // Five groups of facts have to hold together, and a failure in any of them gives the same code.
  // The ids are compared across all four inputs, so a request cannot be paired with another node's
  // saved data or with another model's binding.
  const isOfModel = model.id === binding.modelId && model.runtime.appId === binding.appId && model.capability === kind
  const isOfNode = originalNode.id === node.id && originalNode.type === NODE_TYPES[kind] && data.kind === kind
  const isOfItem = data.modelId === modelItemId && settings.modelItemId === modelItemId && node.modelMode !== 'custom'
  const isFreshRun = node.kind === kind && node.nodeView === 'content' && !request.recoverOnly
  // The request comes from outside the type system, so the two texts used later are checked at run
  // time.
  const hasTexts = typeof node.input === 'string' && typeof (settings.taskType ?? '') === 'string'
  return isOfModel && isOfNode && isOfItem && isFreshRun && hasTexts ? { settings, data } : notSelected()
}

function routeOf(model: FrozenCatalogModel, settings: GenerationSettings, data: UnknownRecord) {
  const { sizePreset, lineId = '' } = settings
  const olderField = OLDER_SPEC_FIELDS[model.capability]
  // `||` lets an empty field fall through to the next source. A node saved with neither field gets
  // the model's default: with the default "standard", a request for "standard" passes and one for
  // "large" does not.
  const savedSpecId = data.specId || (olderField && data[olderField]) || model.runtime.defaultSpecId
  // The saved node and the request must name the same spec and line, or the canvas has moved on
  // since the request was made.
  if (savedSpecId !== sizePreset || (data.lineId ?? '') !== lineId) fail('SELECTION_CHANGED')
  const isAutomatic = model.routingMode === 'auto'
  // An automatic model picks its own route, so a chosen line contradicts it.
  if (isAutomatic && supplied(lineId)) notSelected()
  const selection: RouteSelection = isAutomatic ? { mode: 'auto' } : { mode: 'user_select', lineId }
  // Specs belong to the model under automatic routing and to the chosen line otherwise. An unknown
  // line leaves `route` undefined, which ends in the same refusal as an unknown spec.
  const route = isAutomatic ? model : model.lineOptions.find((line) => line.id === lineId)
  return { selection, specId: route?.specs.find((spec) => spec.id === sizePreset)?.id ?? notSelected() }
}

export function selectGenerationRunProfile(input: SelectionInput): ProfileSelection {
  if (isAction(input)) return selectAction(input)
  // Frozen first, because the ownership checks and the routing both rely on the frozen form.
  const model = freezeGenerationCatalogModel(input.catalogModel)
  id(input.binding.modelItemId, 180)
  const { settings, data } = ownChoices(input, model)
  const { specId, selection } = routeOf(model, settings, data)
  const { aspectRatio, videoInputMode, durationSeconds, videoAudioMode } = settings
  // Three states: no audio mode stays undefined, so a choice that was never made is not passed on
  // as "no audio".
  const audioEnabled = videoAudioMode === undefined ? undefined : videoAudioMode === 'audio'
  // A profile must fit in every respect: spec, route, operation, the roles of the references, and
  // the chosen parameters. The references are judged here by kind and position only, since no file
  // facts are in this input.
  const candidates = model.generationRun.inputProfiles.filter(
    (profile) =>
      profile.specId === specId &&
      sameJson(profile.selection, selection) &&
      operationMatches(profile, settings, model.capability) &&
      referencesMatch(profile, input.request) &&
      generationProfileParametersMatch(profile, { aspectRatio, videoInputMode, durationSeconds, audioEnabled }),
  )
  const [profile, rival] = preferredProfiles(candidates)
  // Exactly one profile may remain. None and several both fail, because taking the first of two
  // would make the outcome depend on catalog order.
  return profile && !rival ? { model, profile, specId, selection } : fail('PROFILE_AMBIGUOUS')
}

/**
 * Copies each level it changes, so the caller's request keeps the ratio it was sent with.
 */
function withSourceRatio(request: RunRequest): RunRequest {
  const generationSettings = { ...request.node.generationSettings, aspectRatio: 'source' }
  return { ...request, node: { ...request.node, generationSettings } }
}

export function compileGenerationRunSelection(input: CompilationInput): Compilation {
  if (isAction(input)) return compileAction(input)
  const { sourceAspectPolicy = 'request', transcriptSource = false, voiceConsent } = input
  const data = asRecord(input.originalNode.data)
  // `oneOf` checks the policy even when the saved ratio makes it irrelevant.
  const followsSource = oneOf(sourceAspectPolicy, ['request', 'original-metadata']) !== 'request'
  // With the saved and the requested ratio both "source", the later comparison agrees, and the
  // real ratio is taken from the references.
  const request = followsSource && data.aspectRatio === 'source' ? withSourceRatio(input.request) : input.request
  // The adjusted request has to override `input.request` here and in `run` below; with the
  // original one, selection and parameters would see different ratios.
  const { model, profile, specId, selection } = selectGenerationRunProfile({ ...input, request })
  const isTranscription = profile.operation === 'audio.transcribe' && request.source === ''
  // A transcript source needs a profile that transcribes. The `typeof` test also refuses a value
  // that is merely truthy.
  if (typeof transcriptSource !== 'boolean' || (transcriptSource && !isTranscription)) fail('INPUT')

  const run = { ...input, request, profile, data }
  // Must come before the parameters, which need `sourceAspect` to turn "source" into a ratio.
  const { references, sourceAspect } = compileReferences(run)
  // Needs the selected profile, so it cannot run earlier; it does run before any body exists.
  if (voiceConsent) proveConsentForSelection(voiceConsent, run)
  const parameters = compileParameters({ ...run, settings: asRecord(request.node.generationSettings), sourceAspect })
  // The node's input is the prompt extended by a description of its references.
  const takesBarePrompt = transcriptSource || voiceConsent || profile.imageControls?.protocol === IMAGE_PROTOCOL
  // Used twice, in the body and as what `prepareRequest` holds the body against, so the two cannot
  // drift apart.
  const naming = { appId: input.binding.appId, modelId: model.id, specId, profileId: profile.id, selection }
  // Nothing here comes from a clock or a random source. The run id is the attempt id, so compiling
  // the same attempt again gives the same id.
  const body = {
    protocol: PROTOCOL,
    ...naming,
    clientRunId: input.executionIdentity.generationAttemptId,
    capabilityRevision: profile.capabilityRevision,
    fundingContext: input.fundingContext,
    input: { prompt: takesBarePrompt ? request.source : request.node.input, references, parameters },
    budget: { currency: 'points', maxUserChargePoints: input.maxUserChargePoints, maxCreateRequests: 1 },
  }
  // The request is prepared first; the delivery check works on the finished result.
  const prepared = assertProfileDeliverable(prepareRequest(body, { ...naming, capability: model.generationRun }))
  return clone({ prepared, sourceAspect })
}

/*
 * Turns an image node that holds a drafted action into a prepared run request. select decodes the
 * draft, finds its descriptor in the cleaned catalogue model and refuses a node that has drifted
 * from either. compile calls select first, builds the body from the descriptor and the draft, and
 * hands it to prepareAction, which binds it to the same discovery. Mismatches found here are
 * reported as ACTION_INPUT_CHANGED.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { MjActionDescriptor } from '#shared/models/midjourney/action-discovery.ts'
import { decode, type MjActionDraft } from '#shared/models/midjourney/action-draft.ts'
import { pickValues } from '#shared/models/midjourney/image-controls.ts'
import { fail, PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import type { RequestBody } from '#shared/models/protocols/run-v2/request-body.ts'
import { asList, asRecord, withoutAbsent } from '#shared/kit/values.ts'
import type { Compilation, CompilationInput, ProfileSelection, SelectionInput } from '../input/selection.ts'
import { assertProfileDeliverable } from '#main/generation/records/run-v2/delivery-limits.ts'
import { sameJson } from '#main/generation/records/run-v2/request.ts'
import { actionSourceOf, cleanCatalog, type MjActionCatalog, selectedDescriptor } from './action-catalog.ts'
import { prepareAction } from './discovery.ts'

// An action run takes the drafted action and nothing else: whatever more a node asks for would silently be lost.

const SETTINGS_KEYS = ['model', 'modelItemId', 'modelTitle', 'sizePreset', 'aspectRatio', 'mjActionJson']

export interface SelectedAction extends ProfileSelection {
  readonly model: MjActionCatalog
  readonly descriptor: MjActionDescriptor
  readonly intent: MjActionDraft
}

const inputChanged = () => fail('ACTION_INPUT_CHANGED')

function isFreshRunOfModel({ request, originalNode, binding }: SelectionInput, model: MjActionCatalog): boolean {
  const { node } = request
  const isOfModel = binding.kind === 'image' && binding.appId === model.runtime.appId && binding.modelId === model.id
  const isFresh = node.kind === 'image' && node.nodeView === 'content' && !request.recoverOnly
  const isOfNode = originalNode.type === NODE_TYPES.image && originalNode.id === node.id
  return isOfModel && isFresh && node.modelMode !== 'custom' && isOfNode
}

function asksForDraftOnly({ request, originalNode, binding }: SelectionInput, intent: MjActionDraft): boolean {
  const data = asRecord(originalNode.data)
  const settings = asRecord(request.node.generationSettings)
  const specId = data.specId || data.resolution
  // A choice is held both in the node's data and in its generationSettings, and both copies must
  // match the binding or the draft: a data.aspectRatio of 16:9 is refused when the draft's source
  // has 1:1, even if the settings still say 1:1.
  const keepsChoices =
    data.kind === 'image' &&
    [data.modelId, settings.modelItemId].every((each) => each === binding.modelItemId) &&
    settings.mjActionJson === data.mjActionJson &&
    [specId, settings.sizePreset].every((each) => each === intent.sourceSpecId) &&
    [data.aspectRatio, settings.aspectRatio].every((each) => each === intent.sourceParameters.aspectRatio) &&
    [request.node.input, request.source].every((each) => each === data.prompt)
  const hasReferences = [request.referenceAssets, request.incomingNodeTitles].some((each) => asList(each).length > 0)
  if (!keepsChoices || data.lineId || data.generationPreset || hasReferences) return false
  const hasControls = Object.keys(pickValues(data)).length > 0
  // The key counts, not its value: an imageCount of 1 is refused although the action inherits that
  // same count, since the body never reads it from the settings.
  return !hasControls && Object.keys(withoutAbsent(settings)).every((key) => SETTINGS_KEYS.includes(key))
}

export function select(input: SelectionInput): SelectedAction {
  const model = cleanCatalog(input.catalogModel)
  const { mjActionJson, prompt } = asRecord(input.originalNode.data)
  const intent = decode(mjActionJson)
  const descriptor = selectedDescriptor(model.actionDiscovery, intent)
  if (!sameJson(intent, model.actionIntent) || !isFreshRunOfModel(input, model)) inputChanged()
  if (!asksForDraftOnly(input, intent)) inputChanged()
  // In this mode compile sends an empty prompt, so an edit to the node's prompt would vanish
  // without a word. With replace the texts may differ, because the node's own prompt is sent.
  if (intent.promptMode === 'inherit' && prompt !== model.actionDiscovery.sourceSnapshot.prompt) inputChanged()
  const { profile } = descriptor
  return { model, profile, descriptor, intent, specId: profile.specId, selection: profile.selection }
}

export function compile(input: CompilationInput): Compilation {
  const { model, profile, descriptor, intent, specId, selection } = select(input)
  // These members come with the compilation input, so select cannot check them. The body has no
  // place for them and sends an empty reference list.
  if (input.pinnedReferences.length > 0 || input.voiceConsent || input.transcriptSource) inputChanged()
  const { protocol, action, promptMode } = intent
  const prompt = promptMode === 'inherit' ? '' : input.request.source
  const discoveryRevision = model.actionDiscovery.revision
  // bindRequest compares the profile, capability revision and parameters with the offer, so they
  // are copied from the descriptor and not from the node.
  const body: RequestBody = {
    protocol: PROTOCOL,
    appId: input.binding.appId,
    clientRunId: input.executionIdentity.generationAttemptId,
    modelId: profile.modelId,
    specId,
    profileId: profile.id,
    capabilityRevision: profile.capabilityRevision,
    selection,
    fundingContext: input.fundingContext,
    input: { prompt, references: [], parameters: descriptor.inheritedParameters },
    budget: { currency: 'points', maxUserChargePoints: input.maxUserChargePoints, maxCreateRequests: 1 },
    actionContext: { protocol, action, source: actionSourceOf(intent), discoveryRevision, promptMode },
  }
  // Binding also caps the budget: with a fee limit of 1.5 points, a maxUserChargePoints of
  // 1.500001 fails here with ACTION_CHANGED.
  return { prepared: assertProfileDeliverable(prepareAction(body, model.actionDiscovery)), sourceAspect: null }
}

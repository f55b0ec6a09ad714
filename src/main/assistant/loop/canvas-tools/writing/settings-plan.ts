/*
 * Plans a settings change for one node: another mode, a Midjourney action or a new media
 * configuration. The cleaned arguments decide which of the three applies, and that choice supplies
 * the schema, the operation and the configuration facts. The plan is then bound to the captured
 * canvas, and the mutation facade works out the change on the saved draft. A request that changes
 * nothing still gives a plan, with an empty change; other rejections are thrown as coded errors.
 */
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import type { MediaCatalogFacts, NodeConfigurationRequest } from '#shared/assistant/catalogue/types.ts'
import { mutationFacade } from '#shared/assistant/facades/mutation.ts'
import type { SavedNodeUpdatePlan } from '#shared/assistant/facades/types.ts'
import { readCurrentMediaConfiguration } from '#shared/assistant/planners/current-configuration.ts'
import {
  cleanArguments,
  CURRENT_SCHEMA,
  description,
  IMAGE_SCHEMA,
  IMAGE_V2_SCHEMA,
  MJ_SCHEMA,
  type NodeSettingsPlan,
  SCHEMA,
} from '#shared/assistant/plans/node-settings-plan.ts'
import { DIGEST_PORTS, planIds } from '#shared/assistant/plans/plan-checks.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import type { MjActionOperation } from '#shared/models/midjourney/assistant-action-settings.ts'
import type { ImageCatalogChoices } from '#main/assistant/records/generation/images/catalog.ts'
import {
  type ImageControlSupport,
  prepareConfiguration,
} from '#main/assistant/records/generation/named-configuration.ts'
import { harnessRegistryPolicy, type RegistryPolicy } from '#main/assistant/records/registry/revisions.ts'
import type { CanvasContext } from '../types.ts'
import { boundCanvas, capturedNode, finishPlan, plannedChange, plannedNode, type PlanningInput } from './planning.ts'

export interface SettingsInput extends PlanningInput {
  readonly nodeId: string
  /** What the page offers now; only for a configuration. */
  readonly context?: Pick<CanvasContext, 'summary' | 'mediaCatalogFacts'>
  /**
   * Filled by the domain for image nodes under some registry revisions; a plan without it stores
   * null.
   */
  readonly imageChoices?: ImageCatalogChoices
  /**
   * Must be present for a call with a Midjourney action, which is refused without it.
   */
  readonly mjOperation?: MjActionOperation
}

/**
 * The fields in which the three sorts of settings change differ. createNodeSettingsPlan adds the
 * rest in the same way for all of them.
 */
type Parts = Pick<
  NodeSettingsPlan,
  | 'schema'
  | 'operation'
  | 'publicSettings'
  | 'configurationFacts'
  | 'configurationSnapshot'
  | 'imageChoices'
  | 'expectedConfiguration'
>

/**
 * For plans that touch no media configuration. The null configurationFacts also keeps catalogue
 * facts out of the canvas that boundCanvas builds.
 */
const NO_CONFIGURATION = {
  configurationFacts: null,
  configurationSnapshot: null,
  imageChoices: null,
  expectedConfiguration: null,
}

/**
 * The reason is appended to a fixed prefix, so 'UNAVAILABLE' gives MAIN_NODE_SETTINGS_UNAVAILABLE,
 * a code that the tool may show.
 */
function fail(reason: 'TARGET_INVALID' | 'UNAVAILABLE' | 'MJ_UNAVAILABLE' | 'CONFIGURATION_UNAVAILABLE'): never {
  throw codedError(`MAIN_NODE_SETTINGS_${reason}`)
}

/**
 * A flag missing from the policy counts as false.
 */
export const imageControlsOf = ({ mjImagine, mjImagineV2 }: RegistryPolicy): ImageControlSupport => ({
  first: mjImagine === true,
  all: mjImagineV2 === true,
})

/**
 * The first matching flag wins, so the order matters: an image under a policy with both mjImagine
 * and generationRunImages gets IMAGE_SCHEMA, and any kind other than image gets SCHEMA whatever
 * the flags say.
 */
function schemaOf(kind: MediaKind, { generationRunImages, mjImagine, mjImagineV2 }: RegistryPolicy) {
  if (kind !== 'image') return SCHEMA
  if (mjImagineV2) return IMAGE_V2_SCHEMA
  return mjImagine ? IMAGE_SCHEMA : generationRunImages ? CURRENT_SCHEMA : SCHEMA
}

function configurationParts(input: SettingsInput, kind: MediaKind): Parts {
  const { source, draft, nodeId, context, imageChoices } = input
  const { configuration = {} } = cleanArguments(source.arguments, true, true, true)
  const policy = harnessRegistryPolicy(source.registryRevision)
  // Looked up in the saved draft, not in the capture, because the current settings are read from
  // its data.
  const node = draft.nodes.find(({ id }) => id === nodeId)
  if (!context || !node) return fail('UNAVAILABLE')
  const configurationFacts = context.mediaCatalogFacts as unknown as MediaCatalogFacts
  const descriptor = readAssistantNodeCapabilityDescriptorV2(context.summary)
  const bundle = mutationFacade.rebuildCanvasV3AssistantConfigurationBundleV2(
    configurationFacts,
    descriptor.mediaConfiguration,
  )
  const { current } = readCurrentMediaConfiguration(kind, node.data, bundle)
  // Without a resolved current configuration there is no base for the requested changes, so
  // planning stops.
  if (current.status !== 'resolved') return fail('CONFIGURATION_UNAVAILABLE')
  // The digest names the catalogue snapshot and is no setting of the node. It is kept away from
  // prepareConfiguration and put back into the operation below.
  const { snapshotDigest, ...own } = current.values
  const { expected, public: publicSettings } = prepareConfiguration({
    args: { kind, ...configuration },
    descriptor,
    current: own,
    ...(imageChoices && { imageChoices }),
    support: imageControlsOf(policy),
  })
  // A ratio that nobody asked for stays the node's own choice.
  const { aspectRatio, ...others } = expected.selection
  // With no aspectRatio in the request, the operation leaves the ratio out, while
  // expectedConfiguration still holds the one that was worked out.
  const chosen = configuration.aspectRatio === undefined ? others : { aspectRatio, ...others }
  return {
    schema: schemaOf(kind, policy),
    operation: {
      type: 'media-update',
      configuration: withoutAbsent({ ...chosen, snapshotDigest }) as NodeConfigurationRequest,
    },
    publicSettings,
    configurationFacts,
    configurationSnapshot: descriptor.mediaConfiguration,
    imageChoices: (imageChoices ?? null) as NodeSettingsPlan['imageChoices'],
    expectedConfiguration: expected,
  }
}

/**
 * A mode is looked at first, then a Midjourney action; what remains is a configuration, which
 * needs a media node.
 */
function partsOf(input: SettingsInput, kind: string): Parts {
  const { mode, midjourneyAction } = cleanArguments(input.source.arguments, true, true, true)
  if (mode) {
    return { schema: SCHEMA, operation: { type: 'switch-mode', mode }, publicSettings: { mode }, ...NO_CONFIGURATION }
  }
  if (midjourneyAction) {
    const { action } = midjourneyAction
    const operation = input.mjOperation ?? fail('MJ_UNAVAILABLE')
    return { schema: MJ_SCHEMA, operation, publicSettings: { kind: 'image', action }, ...NO_CONFIGURATION }
  }
  return isOneOf(kind, MEDIA_KINDS) ? configurationParts(input, kind) : fail('TARGET_INVALID')
}

/** Plans other settings for one node. The content stays, and nothing is generated. */
export function createNodeSettingsPlan(input: SettingsInput): NodeSettingsPlan {
  const { source, capture, nodeId, draft } = input
  const target = capturedNode(capture, nodeId) ?? fail('TARGET_INVALID')
  // Has to come before boundCanvas, which takes the configuration facts found here.
  const parts = partsOf(input, target.descriptor.kind)
  const { binding, canvas } = boundCanvas(input, 'MAIN_NODE_SETTINGS_CAPTURE_CHANGED', parts.configurationFacts)
  const { nodeRef, nodeDigest } = target.descriptor
  const planned = mutationFacade.planCanvasV3AssistantSavedNodeUpdateV2({
    ...canvas,
    nodeRef,
    nodeDigest,
    operation: { ...parts.operation },
  })
  // Asking for settings the node already has is no failure: the plan goes on and is marked as
  // unchanged.
  const unchanged = planned.status === 'rejected' && planned.reason === 'no-change'
  if (planned.status === 'rejected' && !unchanged) {
    // Turns the facade's reason into a code: a reason 'a-b' would become MAIN_NODE_SETTINGS_A_B.
    throw codedError(`MAIN_NODE_SETTINGS_${planned.reason.toUpperCase().replaceAll('-', '_')}`)
  }
  // Stands in for the facade's plan with the same draft before and after, so that plannedChange
  // can handle both cases. An undo digest is needed here too, and the call fails without one.
  const same = { changes: [], actionTypes: [], beforeDraft: draft, afterDraft: draft, requiresConfirmation: false }
  const change = unchanged ? (same as unknown as SavedNodeUpdatePlan) : (planned as SavedNodeUpdatePlan)

  const { sourceDigest } = source
  // Built from the source digest and the node id alone, so planning the same call for the same
  // node again yields the same identity.
  const identity = DIGEST_PORTS.digest('assistant-main-node-settings-identity-v1', { sourceDigest, nodeId })
  return finishPlan<NodeSettingsPlan>({
    ...parts,
    source,
    binding,
    ...plannedNode(source, target),
    ...plannedChange(change),
    ...planIds('main-settings', identity),
    safeProjection: { summary: description(cleanArguments(source.arguments, true, true, true)) },
    unchanged,
  })
}

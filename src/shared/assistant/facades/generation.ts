/*
 * Turns a saved generation node into a request to run it and a summary for the user to confirm,
 * without a price. The run-side entry first ties a node reference and digest to a node of the
 * draft, then hands its id to the owned-node entry, which compiles the request, strips the
 * execution identity and decides whether the commit binding stays. The labels are looked up in the
 * same model options that the compilation uses.
 */
import type { GenerationDraftNode } from '#shared/canvas/types.ts'
import type { ResultPolicy } from '#shared/canvas/types.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import { compileSavedNode } from '#shared/generation/requests/from-saved.ts'
import type { GenerationSettings, NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asList, withoutAbsent } from '#shared/kit/values.ts'
import { rebuildCanvasV3AssistantConfigurationBundleV2 } from '../catalogue/bundle.ts'
import type { MediaCatalogFacts } from '../catalogue/types.ts'
import { nodeFactsDigest, nodeFactsOf } from '../query/build-source.ts'
import { bindingOfNode } from './captured-objects.ts'
import type { GenerationFacade, UnquotedSummary } from './types.ts'

const MAX_LABEL = 160
const MAX_INPUT_SUMMARY = 1_000
const NO_INPUT = '按节点当前设置生成'

type OwnedNode = Parameters<GenerationFacade['compileCanvasV3GenerationRequestFromOwnedNode']>[0]

/**
 * Spreading counts code points, so the limit does not split a surrogate pair; trimming comes
 * before the count.
 */
const cut = (text: string, length: number): string => [...text.trim()].slice(0, length).join('')

/**
 * A leading "content-node." is ignored, so content-node.audio.transcribe and audio.transcribe both
 * match; missing settings do not.
 */
export const isTranscription = ({ taskType = '' }: GenerationSettings = {}): boolean =>
  taskType.replace(/^content-node\./, '') === 'audio.transcribe'

function labelsOf(
  models: readonly PageCatalogModel[],
  { modelItemId, sizePreset = '', audioVoice }: GenerationSettings,
): Pick<UnquotedSummary, 'specLabel' | 'voiceLabel'> {
  // An unknown model leaves no specs, so the label falls back to the raw sizePreset, then to a
  // fixed text, and no voice can be found.
  const model = models.find(({ id }) => id === modelItemId)
  // The model's own specs come first and win over a line's spec with the same id.
  const specs = model ? [...model.specs, ...model.lineOptions.flatMap((line) => line.specs)] : []
  const spec = specs.find(({ id }) => id === sizePreset)
  const voice = spec?.audioControls?.voiceOptions?.find(({ value }) => value === audioVoice)
  return {
    specLabel: cut(spec?.label || sizePreset || '默认规格', MAX_LABEL),
    ...(voice && { voiceLabel: cut(voice.label, MAX_LABEL) }),
  }
}

function summaryOf(
  { data }: GenerationDraftNode,
  { source, node }: NodeExecutionRequest,
  title: string,
  models: readonly PageCatalogModel[],
): UnquotedSummary {
  const settings = node.generationSettings ?? {}
  // The generatedAsset key must exist for either test to count; with it null, one entry in
  // generatedAssets is still enough.
  const hasOutput = 'generatedAsset' in data && (!!data.generatedAsset || asList(data.generatedAssets).length > 0)
  return {
    nodeTitle: title,
    modelTitle: cut(settings.modelTitle ?? '', MAX_LABEL) || '默认模型',
    ...labelsOf(models, settings),
    inputSummary: cut(source, MAX_INPUT_SUMMARY) || NO_INPUT,
    cost: { quoteKind: 'unavailable' },
    ...(hasOutput && { replacesExistingOutput: true }),
  }
}

function policyOf(
  kind: string,
  settings: GenerationSettings | undefined,
  { resultPolicy, textResultPolicy }: OwnedNode,
): ResultPolicy | undefined {
  if (kind === 'image') return undefined
  // A transcription needs both policies: resultPolicy switches it on and textResultPolicy is the
  // value used, so either one alone gives undefined.
  return isTranscription(settings) ? resultPolicy && textResultPolicy : resultPolicy
}

/** What a node asks for, by the models that the assistant was shown and no others. */
export const compileCanvasV3GenerationRequestFromOwnedNode: GenerationFacade['compileCanvasV3GenerationRequestFromOwnedNode'] =
  (owned) => {
    const { draft, descriptor, mediaCatalogFacts, workflowScopeKey, nodeId, voiceConsent, title } = owned
    rebuildCanvasV3AssistantConfigurationBundleV2(mediaCatalogFacts, descriptor.mediaConfiguration!)
    // Kind image reads imageModelOptions, for example.
    const modelsOf = (kind: string) => mediaCatalogFacts[`${kind}ModelOptions` as keyof MediaCatalogFacts]
    const compiled = compileSavedNode({ draft, nodeId, workflowScopeKey, voiceConsent }, modelsOf)
    const { kind, inputSignature, originalNode, request } = compiled
    const { executionIdentity: _identity, generationCommitBinding: binding, ...rest } = request
    const resultPolicy = policyOf(kind, request.node.generationSettings, owned)
    // An image keeps its commit binding without a policy; another kind keeps it only when policyOf
    // gave one.
    const isCommitted = kind === 'image' || resultPolicy !== undefined
    return {
      kind,
      inputSignature,
      request: {
        ...rest,
        ...(isCommitted && { generationCommitBinding: withoutAbsent({ ...binding!, resultPolicy }) }),
      },
      confirmationSummary: summaryOf(originalNode, request, title, modelsOf(kind)),
    }
  }

/** The same for the node that a cloud run means, as long as it is still what the run has read. */
export const compileCanvasV3AssistantGenerationRequestV2: GenerationFacade['compileCanvasV3AssistantGenerationRequestV2'] =
  (captured) => {
    const { descriptor, draft, mediaCatalogFacts, nodeDigest, nodeRef, querySource, workflowScopeKey } = captured
    const nodeId = bindingOfNode(captured)?.id
    const node = nodeId === undefined ? undefined : sceneFromDraft(draft).nodesById.get(nodeId)
    // The capture's own digest has matched by now; this one is computed from the draft's node, so
    // facts edited since the capture end here.
    if (!node || nodeFactsDigest(nodeFactsOf(node)) !== nodeDigest) throw codedError('GENERATION_NODE_UNAVAILABLE')
    const shown = querySource.nodes.find((entry) => entry.descriptor.nodeRef === nodeRef)
    const title = shown?.descriptor.title || '素材'
    // No result policy is passed, so a kind other than image goes out without
    // generationCommitBinding.
    const owned = { draft, descriptor, mediaCatalogFacts, workflowScopeKey, nodeId: node.id, title }
    return { nodeId: node.id, ...compileCanvasV3GenerationRequestFromOwnedNode(owned) }
  }

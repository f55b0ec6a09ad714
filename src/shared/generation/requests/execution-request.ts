/*
 * Assembles the request for running a node and, on the same basis, asks for its price. Incoming
 * references are collected and labelled first; from them come both the list of assets and an
 * explanation that is appended to the prompt. Values that are absent are left out of the request.
 * The quote function wraps the finished request, sends it through a bridge that may lack the
 * method, and checks that the answer belongs to the question.
 */
import type { MediaAsset } from '#shared/canvas/types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { resolveAgentRole, roleModelPresets } from '#shared/models/agent-roles.ts'
import { pickInput } from '../manual/manual-input.ts'
import type { NodeQuoteAnswer } from './answers.ts'
import { createGenerationIdentity } from './generation-identity.ts'
import { collectIncomingReferences, labelReferences } from './incoming-references.ts'
import { buildReferenceExplanation } from './reference-explanation.ts'
import type {
  ExecutionNode,
  GenerationCommitBinding,
  LabelledReference,
  ManualGenerationPreview,
  NodeExecutionRequest,
  NodeQuoteRequest,
  NodeRunInput,
  ReferenceAsset,
  RequestNode,
} from './types.ts'

/** Canvas nodes name no skill, so each runs with the default one of its role. */
const DEFAULT_SKILL_TITLE = '默认能力'

function modelTitleOf({ modelMode, modelId, customModelName }: ExecutionNode): string {
  if (modelMode === 'custom') return customModelName || '自定义模型'
  // An unknown model id gets the title of the first preset. Only the title falls back; the id
  // itself is sent unchanged.
  return (roleModelPresets.find(({ id }) => id === modelId) ?? roleModelPresets[0]!).title
}

/**
 * Copies a fixed choice of fields, so position, status and the like stay behind. The input
 * argument replaces the node's own input.
 */
function requestNodeOf(node: ExecutionNode, input: string): RequestNode {
  const { agentId, customModelName, id, kind, assets, generationSettings, modelId, modelMode } = node
  const { note, nodeView, output, prompt, skillId, title } = node
  const choices = { agentId, customModelName, id, input, kind, assets, generationSettings, modelId, modelMode }
  return withoutAbsent({ ...choices, note, nodeView, output, prompt, skillId, title })
}

/**
 * The main process takes a reference with one source only. A result also remembers the address it came from, which
 * expires, and perhaps a poster: its own file is the source.
 */
export function withOneSource<Asset extends Pick<MediaAsset, 'url' | 'cloudUrl' | 'thumbnailPath'>>(asset: Asset) {
  const { url: _url, cloudUrl: _cloudUrl, thumbnailPath: _poster, ...file } = asset
  return file
}

function referenceAssetsOf(references: readonly LabelledReference[]): ReferenceAsset[] {
  // References with an issue or without an asset are dropped here, after labelling, so the labels
  // of the others do not shift.
  return references.flatMap(({ asset, issue, referenceLabel, referenceName, referenceNote, sourceNodeId }) =>
    asset && !issue
      ? withoutAbsent({ ...withOneSource(asset), referenceLabel, referenceName, referenceNote, sourceNodeId })
      : [],
  )
}

function commitBindingOf({ node, executionIdentity }: NodeRunInput): GenerationCommitBinding | undefined {
  const { generationAttemptId, inputSignature, workflowScopeKey = '', resultPolicy } = executionIdentity
  // A result can be bound only when both the attempt and the input signature are known; an empty
  // string counts as unknown.
  if (!generationAttemptId || !inputSignature) return undefined
  return withoutAbsent({ inputSignature, nodeId: node.id, nodeType: node.kind, workflowScopeKey, resultPolicy })
}

/**
 * The default makes a new request id on each call. To build the same request again under one id,
 * pass that id in.
 */
export function buildNodeExecutionRequest(
  input: NodeRunInput,
  executionRequestId: string = createGenerationIdentity(),
): NodeExecutionRequest {
  const { node, allNodes, allEdges, source, executionIdentity } = input
  const references = labelReferences(collectIncomingReferences(node, allNodes, allEdges))
  const linkedIds = new Set(allEdges.filter(({ to }) => to === node.id).map(({ from }) => from))
  // Takes all references, including those that referenceAssetsOf leaves out.
  const explanation = buildReferenceExplanation(references, source, input.mentionedSources)
  // Empty parts are removed before joining, so a prompt without references gets no trailing blank
  // lines. The extended text goes into the node's input, while source keeps the text as it was
  // given.
  const explainedPrompt = [source, explanation].filter(Boolean).join('\n\n')
  // Empty strings and false are turned into undefined for the optional fields, so that
  // recoverOnly, for example, is present only when true.
  return withoutAbsent<NodeExecutionRequest>({
    agentTitle: resolveAgentRole(node.agentId).title,
    skillTitle: DEFAULT_SKILL_TITLE,
    modelTitle: modelTitleOf(node),
    incomingNodeTitles: allNodes.filter(({ id, title }) => linkedIds.has(id) && title).map(({ title }) => title),
    node: requestNodeOf(node, explainedPrompt),
    referenceAssets: referenceAssetsOf(references),
    source,
    runIndex: input.runIndex,
    recoverOnly: input.recoverOnly || undefined,
    projectFolderPath: input.projectFolderPath || undefined,
    executionIdentity: withoutAbsent({
      executionRequestId,
      generationAttemptId: executionIdentity.generationAttemptId || undefined,
      expectedTaskId: executionIdentity.expectedTaskId || undefined,
    }),
    generationCommitBinding: commitBindingOf(input),
    manualGenerationOffer: input.manualGenerationOffer,
    manualGenerationPreview: input.manualGenerationPreview,
  })
}

export function buildManualGenerationPreview(
  content: unknown,
  inputSignature: string,
  workflowScopeKey: string,
): ManualGenerationPreview {
  // Throws when the content is not a record or a listed field is invalid; fields outside the list
  // are ignored.
  return {
    schema: 'manual-generation-preview-input-v1',
    nodeData: pickInput(content),
    inputSignature,
    workflowScopeKey,
  }
}

export interface QuoteBridge {
  readonly quoteNodeExecution?: (request: NodeQuoteRequest) => Promise<NodeQuoteAnswer>
}

/**
 * A missing bridge method and a mismatched answer come back as failures with ok false, but a
 * rejection of the bridge call passes on to the caller.
 */
export async function requestNodeExecutionQuote(
  bridge: QuoteBridge,
  input: NodeRunInput,
  requestId: string,
  previewOnly = false,
): Promise<NodeQuoteAnswer> {
  if (!bridge.quoteNodeExecution) {
    return { ok: false, error: '当前桌面版本暂未提供额度报价。', errorCode: 'CLIENT_QUOTE_NOT_AVAILABLE', requestId }
  }
  // Runs with the default id, so each quote has an execution request id of its own, separate from
  // requestId.
  const execution = buildNodeExecutionRequest(input)
  const answer = await bridge.quoteNodeExecution({ execution, requestId, ...(previewOnly && { previewOnly }) })
  // An answer with another id is replaced by a failure even if it holds a valid price, which keeps
  // a quote for one request from being shown for another.
  if (answer.requestId === requestId) return answer
  return { ok: false, error: '额度报价已过期。', errorCode: 'CLIENT_QUOTE_MISMATCH', requestId }
}

/*
 * Rebuilds a run request and its input signature from a stored graph and a node id. The lookup
 * insists on exactly one generation node with that id. The node's kind then selects the catalog
 * models and the input builder, and the finished request gets a binding that carries the
 * signature. The manual entry point only adds the source of the models, which it lists from one
 * prepared model setting.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import type { GenerationDraftNode, MediaKind } from '#shared/canvas/types.ts'
import type { ModelConfig } from '#shared/models/cloud/model-pool-types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { listPageCatalogModels, type PageCatalogModel } from '../catalog/page-catalog.ts'
import type { AudioPayloadOptions } from './audio-payload.ts'
import type { CanvasGraph } from './execution-graph.ts'
import { buildNodeExecutionRequest } from './execution-request.ts'
import { buildRunInputSignature } from './input-signature.ts'
import { buildAudioRunInput, buildImageRunInput, buildVideoRunInput } from './run-inputs.ts'
import type { NodeExecutionRequest, NodeRunInput } from './types.ts'

// The main process trusts only the saved canvas: from it, it works out again what the page worked out from the live one.

interface SavedNode {
  readonly draft: CanvasGraph
  readonly nodeId: string
  readonly workflowScopeKey: string
  readonly pricePreview?: boolean
  readonly voiceConsent?: AudioPayloadOptions['voiceConsent']
}

/**
 * Voice consent is left out of the type, so the audio input of a manual run is built with consent
 * undefined.
 */
export interface SavedGenerationRequest extends Omit<SavedNode, 'voiceConsent'> {
  /** The model settings as prepared for the cloud runtime. */
  readonly model: Pick<ModelConfig, 'pool'>
}

export interface GenerationCompilation {
  readonly kind: MediaKind
  readonly nodeId: string
  readonly inputSignature: string
  readonly request: NodeExecutionRequest
  readonly originalNode: GenerationDraftNode
}

/** Fixed, so that the same saved node always compiles to the same bytes. The caller brings the real identity. */
const COMPILED_REQUEST_ID = 'compiled-from-saved'

/**
 * An absent id, an id held by two nodes and a node of another type all end in the same error code.
 * A duplicate is therefore not settled by taking the first match.
 */
function savedGenerationNode({ nodes }: CanvasGraph, nodeId: string): GenerationDraftNode {
  const [node, ...namesakes] = nodes.filter(({ id }) => id === nodeId)
  if (!node || namesakes.length > 0 || !isGenerationNode(node)) throw codedError('GENERATION_NODE_UNAVAILABLE')
  return node
}

/**
 * Needs no models, so a caller can compare signatures without compiling a request.
 */
export function readCanvasV3GenerationInputSignatureFromSaved(draft: CanvasGraph, nodeId: string): string {
  return buildRunInputSignature(savedGenerationNode(draft, nodeId), draft.nodes, draft.edges, draft.groups)
}

function runInputOf(
  node: GenerationDraftNode,
  { draft: graph, pricePreview, voiceConsent }: SavedNode,
  models: readonly PageCatalogModel[],
): NodeRunInput {
  // Each builder expects the models under its own option name, and only the audio builder is given
  // the voice consent.
  switch (node.type) {
    case NODE_TYPES.image:
      return buildImageRunInput({ node, graph, imageModelOptions: models }, pricePreview)
    case NODE_TYPES.video:
      return buildVideoRunInput({ node, graph, videoModelOptions: models }, pricePreview)
    case NODE_TYPES.audio:
      return buildAudioRunInput({ node, graph, audioModelOptions: models, voiceConsent }, pricePreview)
  }
}

export function compileSavedNode(
  saved: SavedNode,
  modelsOf: (kind: MediaKind) => readonly PageCatalogModel[],
): GenerationCompilation {
  const { draft, nodeId, workflowScopeKey } = saved
  const originalNode = savedGenerationNode(draft, nodeId)
  const { kind } = originalNode.data
  const inputSignature = readCanvasV3GenerationInputSignatureFromSaved(draft, nodeId)
  const request = {
    ...buildNodeExecutionRequest(runInputOf(originalNode, saved, modelsOf(kind)), COMPILED_REQUEST_ID),
    generationCommitBinding: { inputSignature, nodeId, nodeType: kind, workflowScopeKey },
  }
  return { kind, nodeId, inputSignature, request, originalNode }
}

export const compileCanvasV3ManualGenerationFromSaved = ({
  model,
  ...saved
}: SavedGenerationRequest): GenerationCompilation =>
  compileSavedNode(saved, (kind) => listPageCatalogModels(model, kind))

/*
 * Turns a generation node's settings and incoming references into one JSON text that can be
 * compared for equality. The node and its graph are first brought into execution form, so that
 * references are found by the shared collector. Fixed lists of keys then pick what is signed.
 * Moving the node leaves the text as it was, while a new order of references changes it.
 */
import { presetAppliedPrompt } from '#shared/canvas/nodes/generation-presets.ts'
import type {
  CanvasDraftEdge,
  CanvasDraftGroup,
  CanvasDraftNode,
  ChoiceField,
  GenerationDraftNode,
  GenerationNodeData,
  MediaAsset,
} from '#shared/canvas/types.ts'
import { fieldList } from '#shared/kit/field-list.ts'
import { pickMembers } from '#shared/kit/values.ts'
import { FIELDS as CONTROL_FIELDS } from '#shared/models/midjourney/image-controls.ts'
import { buildExecutionGraph, graphIntoNode, toExecutionNode } from './execution-graph.ts'
import { collectIncomingReferences } from './incoming-references.ts'
import type { IncomingReference } from './types.ts'

// Signatures are stored in canvases and compared as texts: the order of every list of keys is part of the format.

const ASSET_KEYS = fieldList<
  keyof MediaAsset,
  'asyncTaskId' | 'candidateIndex' | 'cloudUrl' | 'semanticGroupId' | 'semanticRole' | 'thumbnailPath'
>()([
  'durationMs',
  'contentSha256',
  'cloudMediaOriginJson',
  'generationAttemptId',
  'height',
  'id',
  'mimeType',
  'parentTaskId',
  'path',
  'sizeBytes',
  'title',
  'type',
  'url',
  'width',
])
/**
 * The control fields follow in the order of their own module, so reordering them there changes
 * signatures as well.
 */
const IMAGE_KEYS = fieldList<ChoiceField<'image'>>()([
  'aspectRatio',
  'generationPreset',
  'kind',
  'lineId',
  'modelId',
  'prompt',
  'mjActionJson',
  'resolution',
  'specId',
  ...CONTROL_FIELDS,
])
const VIDEO_KEYS = fieldList<ChoiceField<'video'>>()([
  'aspectRatio',
  'audioEnabled',
  'durationId',
  'generateAudio',
  'kind',
  'lineId',
  'modelId',
  'prompt',
  'qualityId',
  'specId',
  'videoInputMode',
  'videoReferenceMode',
])
/** Nothing changes `instrumental` on a node, and stored signatures lack it. */
const AUDIO_KEYS = fieldList<ChoiceField<'audio'>, 'instrumental'>()([
  'audioFormat',
  'audioLanguage',
  'audioPitch',
  'audioSpeed',
  'audioVoice',
  'audioVolume',
  'authorizedVoiceClone',
  'kind',
  'lineId',
  'modelId',
  'prompt',
  'specId',
  'voiceDescription',
])

function signedSettings(data: GenerationNodeData) {
  if (data.kind === 'video') return pickMembers(data, VIDEO_KEYS)
  if (data.kind === 'audio') return pickMembers(data, AUDIO_KEYS)
  // A picture is signed with the prompt its preset yields, so a change in what the preset function
  // returns also changes the signature. With an action present, the prompt is signed as stored.
  const prompt = data.mjActionJson === undefined ? presetAppliedPrompt(data.prompt, data.generationPreset) : data.prompt
  return pickMembers({ ...data, prompt }, IMAGE_KEYS)
}

function signedReference(reference: IncomingReference) {
  // The defaults make an absent member and an empty one sign alike, and they keep the key in the
  // text, since JSON.stringify leaves out undefined members.
  const {
    asset,
    id,
    issue = '',
    kind,
    referenceName = '',
    referenceNote = '',
    sourceNodeId,
    text = '',
    title,
  } = reference
  const assetFacts = asset ? pickMembers(asset, ASSET_KEYS) : null
  // The order of this literal is the order of the keys in the stored text.
  return { asset: assetFacts, id, issue, kind, referenceName, referenceNote, sourceNodeId, text, title }
}

/** The text by which page and main process see that a node still has the same input. */
export function buildRunInputSignature(
  node: GenerationDraftNode,
  nodes: readonly CanvasDraftNode[],
  edges: readonly CanvasDraftEdge[],
  groups: readonly CanvasDraftGroup[] = [],
): string {
  const runNode = toExecutionNode(node)
  const { allNodes, allEdges } = buildExecutionGraph(runNode, graphIntoNode(node.id, { nodes, edges, groups }))
  // The node id is part of the text, so two nodes with equal settings and references still sign
  // differently.
  return JSON.stringify({
    nodeId: node.id,
    references: collectIncomingReferences(runNode, allNodes, allEdges).map(signedReference),
    settings: signedSettings(node.data),
  })
}

/*
 * Builds small canvas nodes, links, graphs and catalogue models for tests. Data and specs pass
 * through the shared normalizers, so a test names only the fields that matter to it. The pieces
 * fit together: nodes go into a graph, whose links are derived from them.
 */
import { LINK_TYPE, NODE_TYPES, V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'
import {
  normalizeAudioNodeData,
  normalizeImageNodeData,
  normalizeVideoNodeData,
} from '#shared/canvas/draft/generation-data.ts'
import type { CanvasDraftEdge, CanvasDraftNode, DraftNodeOf, MediaKind } from '#shared/canvas/types.ts'
import type { CloudCatalogModel } from '#shared/models/cloud/model-catalog.ts'
import { normalizeModelConfig } from '#shared/models/cloud/model-pool.ts'
import { normalizeCloudModelSpecs } from '#shared/models/cloud/model-specs.ts'
import type { PageCatalogModel } from '../catalog/page-catalog.ts'
import type { CanvasGraph } from './execution-graph.ts'

const NORMALIZERS = { image: normalizeImageNodeData, video: normalizeVideoNodeData, audio: normalizeAudioNodeData }

/**
 * The cast is needed because TypeScript cannot tie the normalizer picked by `kind` to the matching
 * node type.
 */
export function generationNode<Kind extends MediaKind>(id: string, kind: Kind, data: object = {}): DraftNodeOf<Kind> {
  return { id, type: NODE_TYPES[kind], position: { x: 0, y: 0 }, data: NORMALIZERS[kind](data) } as DraftNodeOf<Kind>
}

/**
 * The id is made from both ends, so 'a' to 'b' gives 'a-b', and linking the same pair twice gives
 * the same id.
 */
export function link(source: string, target: string): CanvasDraftEdge {
  return {
    id: `${source}-${target}`,
    source,
    sourceHandle: V2_OUTPUT_HANDLE_ID,
    target,
    targetHandle: V2_INPUT_HANDLE_ID,
    type: LINK_TYPE,
  }
}

/**
 * Edges follow the order of `sources`, so a test sets the order of references by the order of this
 * argument.
 */
export function graphInto(node: CanvasDraftNode, sources: readonly CanvasDraftNode[] = []): CanvasGraph {
  return { nodes: [...sources, node], edges: sources.map(({ id }) => link(id, node.id)) }
}

/** A model named "model" in a catalogue that reports what it no longer offers. */
export function catalogModel(specs: readonly object[], fields: Partial<PageCatalogModel> = {}): PageCatalogModel {
  // `fields` is spread last and replaces defaults whole: `specs` given there skip the normalizer.
  // The empty `allowedTaskTypes` default allows all tasks.
  return {
    id: 'model',
    model: 'model',
    title: '模型',
    runtimeModelId: 'model',
    note: '',
    nodeVisible: true,
    isDefault: true,
    defaultSpecId: null,
    defaultLineId: null,
    allowedTaskTypes: [],
    badges: [],
    imageSizePresets: ['auto'],
    lineOptions: [],
    routingMode: 'auto',
    specs: normalizeCloudModelSpecs(specs),
    ...fields,
  }
}

/** The model settings of a user who has every model of a catalogue under its own id. */
export function modelConfigOf(models: readonly CloudCatalogModel[]) {
  // The runtime fields are spread over the model's own inside `cloud`, so they win where both have
  // a name.
  const items = models.map((model) => ({
    ...model,
    model: model.id,
    accessType: 'cloud',
    cloud: { ...model, ...model.runtime },
  }))
  return normalizeModelConfig({ pool: { items } })
}

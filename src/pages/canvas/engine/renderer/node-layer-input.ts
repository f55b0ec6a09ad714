import type { Container } from 'pixi.js'
import { projectNodeOverview } from '#shared/canvas/scene/definitions/builtin-definitions.ts'
import type { RuntimeGroup, RuntimeNode, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { Frame } from '#shared/canvas/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'

export type OverviewProjection = UnknownRecord & { readonly resolutionStatus: 'resolved' | 'unknown' }

interface LayerInput<Kind, Source> {
  readonly kind: Kind
  readonly id: string
  readonly frame: Frame
  /** Worked out when it is first read. */
  readonly projection: OverviewProjection
  readonly selected: boolean
  readonly source: Source
  readonly zIndex: number
  readonly sceneRevision: number
  readonly geometryRevision: number
  readonly contentRevision: number
}

export type NodeInput = LayerInput<'node', RuntimeNode>
export type GroupInput = LayerInput<'group', RuntimeGroup>
export type NodeLayerInput = NodeInput | GroupInput

/** What a node or group looks like. The layer itself puts the containers into the world and takes them out. */
export interface DisplayHooks {
  readonly createDisplayObject: (input: NodeLayerInput) => Container
  readonly updateDisplayObject: (object: Container, input: NodeLayerInput) => unknown
  readonly destroyDisplayObject: (object: Container, item: Pick<NodeLayerInput, 'id' | 'kind'>) => unknown
}

function projectGroup({ title, collapsed, memberIds }: RuntimeGroup): OverviewProjection {
  return { kind: 'group', title, collapsed, memberCount: memberIds.length, resolutionStatus: 'resolved' }
}

function inputOf<Kind, Source extends RuntimeNode | RuntimeGroup>(
  kind: Kind,
  source: Source,
  selected: boolean,
  snapshot: SceneSnapshot,
  project: (source: Source) => OverviewProjection,
): LayerInput<Kind, Source> {
  const { sceneRevision, geometryRevision, contentRevision } = snapshot
  const { id, frame, zIndex } = source
  let projection: OverviewProjection | undefined
  return Object.freeze({
    kind,
    id,
    frame,
    get projection() {
      return (projection ??= project(source))
    },
    selected,
    source,
    zIndex,
    sceneRevision,
    geometryRevision,
    contentRevision,
  })
}

export function nodeInputOf(node: RuntimeNode, snapshot: SceneSnapshot): NodeInput {
  return inputOf('node', node, snapshot.selection.nodeIds.has(node.id), snapshot, projectNodeOverview)
}

export function groupInputOf(group: RuntimeGroup, snapshot: SceneSnapshot): GroupInput {
  return inputOf('group', group, snapshot.selection.groupIds.has(group.id), snapshot, projectGroup)
}

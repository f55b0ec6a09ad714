/*
 * Turns a node or group of a scene snapshot into the uniform, frozen input from which display
 * objects are made and updated. Two factory functions add what the source object does not tell:
 * whether the snapshot has it selected, the snapshot's revisions and the matching projection
 * function. The projection itself is put off until a hook reads it and is then kept for that
 * input. The hook types state what a drawing implementation has to supply.
 */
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
  /**
   * Also serves as the item's identity: the retained layer looks up prepared objects by this very
   * reference.
   */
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
  /**
   * Gets no full input, because the source may have left the scene by the time its object is
   * destroyed.
   */
  readonly destroyDisplayObject: (object: Container, item: Pick<NodeLayerInput, 'id' | 'kind'>) => unknown
}

function projectGroup({ title, collapsed, memberIds }: RuntimeGroup): OverviewProjection {
  return { kind: 'group', title, collapsed, memberCount: memberIds.length, resolutionStatus: 'resolved' }
}

/** A class, so that thousands of inputs share one getter. */
class SourceInput<Kind, Source extends RuntimeNode | RuntimeGroup> implements LayerInput<Kind, Source> {
  readonly kind: Kind
  readonly source: Source
  readonly selected: boolean
  readonly id: string
  readonly frame: Frame
  readonly zIndex: number
  readonly sceneRevision: number
  readonly geometryRevision: number
  /**
   * The three revisions belong to the whole snapshot, not to this item, so they are equal in all
   * inputs made from the same one.
   */
  readonly contentRevision: number
  readonly #project: (source: Source) => OverviewProjection
  #projection: OverviewProjection | undefined

  constructor(
    kind: Kind,
    source: Source,
    selected: boolean,
    { sceneRevision, geometryRevision, contentRevision }: SceneSnapshot,
    project: (source: Source) => OverviewProjection,
  ) {
    this.kind = kind
    this.source = source
    this.selected = selected
    this.id = source.id
    this.frame = source.frame
    this.zIndex = source.zIndex
    this.sceneRevision = sceneRevision
    this.geometryRevision = geometryRevision
    this.contentRevision = contentRevision
    this.#project = project
    // Freezing does not reach private fields, so `#projection` can still be filled in later.
    Object.freeze(this)
  }

  /**
   * The getter sits on the prototype, so spreading an input into a new object loses the
   * projection.
   */
  get projection(): OverviewProjection {
    // Runs the projection on the first read and returns the same object from then on. If the
    // projection throws, nothing is stored and the next read tries again.
    return (this.#projection ??= this.#project(this.source))
  }
}

export function nodeInputOf(node: RuntimeNode, snapshot: SceneSnapshot): NodeInput {
  return new SourceInput('node', node, snapshot.selection.nodeIds.has(node.id), snapshot, projectNodeOverview)
}

export function groupInputOf(group: RuntimeGroup, snapshot: SceneSnapshot): GroupInput {
  return new SourceInput('group', group, snapshot.selection.groupIds.has(group.id), snapshot, projectGroup)
}

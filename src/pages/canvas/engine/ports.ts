// What the painters and the workspace plug into the engine.

import type { PortRole } from '#shared/canvas/scene/definitions/registry.ts'
import type { SceneInteraction, SceneSnapshot, SceneViewport, SelectionTarget } from '#shared/canvas/scene/types.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import type { Slices } from '#shared/kit/slices.ts'
import type { FrameScheduler, MarkDirty } from './frame/frame-scheduler.ts'
import type { SpatialIndex } from './frame/spatial-index.ts'
import type { DisplayHooks } from './renderer/node-layer-input.ts'

export interface PresentedSlice {
  readonly nodeId: string
  readonly groupId: string
  readonly role: 'slice' | 'active'
  readonly visibleFrame: Frame
  readonly contentFrame: Frame
  readonly targetCollapsed: boolean
  readonly transitioning: boolean
}

export interface AccordionSyncResult {
  readonly changedNodeIds: readonly string[]
  readonly changedGroupIds: readonly string[]
  readonly needsAnimation: boolean
}

/** Where things are drawn now, which differs from the scene for collapsed groups and during motions. */
export interface PresentedFrames {
  readonly getPresentedFrame: (nodeId: string) => Frame | null
  /** Null unless the group is shown as a stack, or moves to or from one. */
  readonly getPresentedGroupFrame: (groupId: string) => Frame | null
  readonly getPresentedSlice: (nodeId: string) => PresentedSlice | null
  readonly isNodePresented: (nodeId: string) => boolean
}

/** Everything that paints nodes and groups, as the frame loop and the gestures use it. */
export interface MaterialNodeLayer extends DisplayHooks, PresentedFrames {
  /** First in every frame, so it must cost nothing while no group is collapsed or moving. */
  readonly syncGroupAccordion: (snapshot: SceneSnapshot, now: number) => AccordionSyncResult
  /**
   * Before the frame's hooks run, also before the first display object is made. The list stays the same object until
   * its content changes; only these nodes' containers are in the scene graph.
   */
  readonly syncViewportVisibility: (
    visibleNodeIds: readonly string[],
    viewport: SceneViewport,
    nodeCount: number,
  ) => void
  /** Once input is quiet; answers the nodes to redraw. */
  readonly syncViewportQuality: (
    zoom: number,
    deviceScaleFactor: number,
    visibleNodeIds: readonly string[],
    nodeCount: number,
  ) => readonly string[]
  /** An empty id ends the inspection. Answers the groups whose inspection changed. */
  readonly inspectCollapsedGroup: (groupId: string) => readonly string[]
  readonly presentAudioWaveformOverlays?: () => void
  readonly getPendingTextureCount: () => number
  /** Before the first frame: builds the cards in view, slice by slice, so that their pictures are asked for. */
  readonly buildWaiting?: (slices: Slices) => Promise<void>
  /** Builds these cards between the frames, since a pan is about to reach them. */
  readonly buildAhead?: (nodeIds: readonly string[]) => void
  /** After every display object was destroyed. */
  readonly dispose: () => void
}

/** What the runtime gives to the factory of the material node layer. */
export interface MaterialLayerNeeds {
  readonly getSnapshot: () => SceneSnapshot
  /** The update hook runs for the ids in the next frame: "surface" for a new look, "animation" for a step of a motion. */
  readonly markDirty: MarkDirty
  /** For motions: runs ahead of the next frame, and what it marks is drawn in that frame. */
  readonly scheduleBeforeFrame: FrameScheduler['scheduleBeforeFrame']
  readonly getReducedMotion: () => boolean
  /** Whether what moves endlessly by itself rests; also on a software renderer, where each frame costs whole cores. */
  readonly isEndlessMotionCalm: () => boolean
  /** Canvas2D draws no meshes and runs no shaders. When this turns true, every object is updated once. */
  readonly isCompatibility: () => boolean
}

/** The page elements that lie over nodes. */
export interface NodeElementSync {
  readonly syncInteraction: (kind: SceneInteraction['kind']) => void
  readonly syncWorldTransform: (viewport: SceneViewport) => void
  /** Without ids: all nodes. */
  readonly syncNodeFrames: (snapshot: SceneSnapshot, nodeIds?: readonly string[]) => void
  readonly syncOcclusion: (snapshot: SceneSnapshot) => void
  readonly syncViewportQuality: (viewport: SceneViewport) => void
}

export interface ConnectionCandidate {
  readonly nodeId: string
  readonly portId?: string
  readonly role: PortRole
  readonly status: 'allowed' | 'rejected'
  readonly reason?: string
}

export interface NodeSearch {
  readonly snapshot: SceneSnapshot
  readonly spatialIndex: SpatialIndex
  readonly pointerWorld: Point
  readonly isCandidatePresented: (nodeId: string) => boolean
  readonly resolveFrameOverride: (endpointId: string) => Frame | null
}

export interface ConnectionSearch extends NodeSearch {
  readonly activeNodeId: string
  readonly activeRole: PortRole
  readonly activePortId: string
  readonly previousCandidate: ConnectionCandidate | null
}

export interface ConnectionRelease {
  /** Relative to the canvas root. */
  readonly releaseScreen: Point
  readonly releaseWorld: Point
  readonly sourceNodeId: string
  readonly sourcePortId: string
  readonly sourceRole: PortRole
}

export type PortAnchorOverride = (nodeId: string, portId: string) => Point | null | undefined

/** The workspace's rules for a link that is being dragged out. */
export interface ConnectionTargeting {
  readonly findConnectionTarget: (search: ConnectionSearch) => ConnectionCandidate | null | undefined
  readonly isPointerOverNode: (search: NodeSearch) => boolean
  /** Called after the gesture has ended, so the edit is an ordinary transaction. */
  readonly commitConnection: (sourceId: string, sourcePortId: string, targetId: string, targetPortId: string) => boolean
  /** Before a drag begins at this node; answers the ids to redraw. */
  readonly settleAccordion?: (nodeId: string) => readonly string[]
  readonly getPortAnchorOverride?: PortAnchorOverride
  /** A dragged link was let go with no candidate and over no node. */
  readonly onReleaseOnBlank?: (release: ConnectionRelease) => void
  /** A port was pressed and let go in place. */
  readonly onPortClick?: (press: ConnectionRelease) => void
  readonly onReleaseRejected?: (candidate: ConnectionCandidate) => void
}

export type PointerTarget = { readonly kind: 'blank' } | SelectionTarget

/** A press of the secondary button that may become the context menu. The engine captures and releases its pointer. */
export interface PointerMenuPress {
  readonly begin: (press: {
    readonly pointerId: number
    readonly boundary: { readonly width: number; readonly height: number }
    readonly originLocal: Point
    readonly originWorld: Point
    readonly target: PointerTarget
  }) => boolean
  /** Points are relative to the canvas root. */
  readonly update: (pointerId: number, x: number, y: number) => boolean
  readonly finish: (pointerId: number, x: number, y: number) => unknown
  /** Without a pointer id it also closes an open menu. */
  readonly cancel: (pointerId?: number) => boolean
  readonly getPointerId: () => number | null | undefined
}

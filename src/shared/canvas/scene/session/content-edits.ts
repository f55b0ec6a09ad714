/*
 * Turns patches of node content and frames into commits on the scene store. `patchNode` builds the
 * changed copy of a node, and `commitNodes` compares it with the live one, refits the groups
 * around moved nodes and sends everything as a single edit. Run progress takes a shorter way: it
 * is checked against the node's live run and committed as a transient change. An empty list or
 * false means that nothing was committed. Nodes are read from the store's current snapshot on each
 * call.
 */
import { isFiniteNumber, isOneOf, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { RUN_STAGES } from '../../constants.ts'
import { equalFrames } from '../../layout/frames.ts'
import { refitGroupsForNodeFrames } from '../../layout/groups.ts'
import { visibleNodeFrame } from '../../layout/node-frames.ts'
import { isMediaKind } from '../../nodes/node-types.ts'
import type { ArtifactRun, CanvasDraft, Frame, RunStage } from '../../types.ts'
import { equalValues } from '../freeze.ts'
import type { RuntimeNode } from '../types.ts'
import { commitEdit, upsertsOf, type CommitOptions, type SessionServices } from './committer.ts'

/** Fields of node data; one without a value is removed. */
export type ContentPatch = object
export type FramePatch = Partial<Frame>

export interface EditOptions {
  /** A system change is saved but cannot be undone. */
  readonly persistence?: 'persistent-user' | 'persistent-system'
  readonly immediate?: boolean
  /** Edits that name the same step are undone as one. */
  readonly step?: string
}

export interface RunPresentationPatch {
  readonly runProgress?: number
  readonly runStage?: RunStage
  readonly runMessage?: string
}

export interface ContentEdits {
  /** Answers the changed ids. A node whose content would not change is passed over, frame patch or not. */
  readonly patchNodeContents: (
    patches: ReadonlyMap<string, ContentPatch>,
    options?: EditOptions,
    draftPatch?: Partial<CanvasDraft>,
    immediate?: boolean,
    framePatches?: ReadonlyMap<string, FramePatch>,
  ) => readonly string[]
  readonly patchNodeContent: (nodeId: string, patch: ContentPatch, options?: EditOptions) => boolean
  /** False during a gesture: the caller must try again when it ends, or the result is lost. */
  readonly commitGeneratedArtifact: (
    nodeId: string,
    patch: ContentPatch,
    artifactRuns: readonly ArtifactRun[],
    framePatch?: FramePatch,
  ) => boolean
  readonly commitNodeEdit: (
    nodeId: string,
    patch: ContentPatch,
    framePatch?: FramePatch | null,
    options?: EditOptions,
  ) => boolean
  /** Progress of a live run: neither saved nor undoable. */
  readonly patchNodeRunPresentation: (nodeId: string, patch: RunPresentationPatch) => boolean
}

/**
 * A field without a rule here is refused, which keeps other content out of the transient path.
 * Progress is a fraction from 0 to 1, both ends included.
 */
const RUN_PRESENTATION_RULES = new Map<string, (value: unknown) => boolean>([
  ['runProgress', (value) => isFiniteNumber(value) && value >= 0 && value <= 1],
  ['runStage', (value) => isOneOf(value, RUN_STAGES)],
  ['runMessage', (value) => typeof value === 'string'],
])

function isRunPresentationPatch(patch: RunPresentationPatch): boolean {
  const fields = Object.entries(withoutAbsent(patch ?? {}))
  // One bad field turns the whole patch down: a valid `runStage` with a `runProgress` of 1.2
  // changes nothing. So does a patch with no fields left.
  return fields.length > 0 && fields.every(([field, value]) => RUN_PRESENTATION_RULES.get(field)?.(value))
}

/**
 * Keeps progress that arrives late off a node whose run has ended: the status must still be
 * running, and both the key and the signature must hold text.
 */
const hasLiveRun = ({ kind, runStatus, runExecutionKey, runInputSignature }: UnknownRecord) =>
  isMediaKind(kind) && runStatus === 'running' && !!trimmedText(runExecutionKey) && !!trimmedText(runInputSignature)

/** Content that does not change stays the same object: painters compare it by identity. */
function patchNode(node: RuntimeNode, patch: ContentPatch, framePatch?: FramePatch | null): RuntimeNode {
  // The patch is laid over the old content before absent values are dropped, so a key patched to
  // an absent value disappears instead of keeping its old value.
  const content = withoutAbsent({ ...node.content, ...patch })
  return {
    ...node,
    content: equalValues(content, node.content) ? node.content : content,
    frame: { ...node.frame, ...withoutAbsent(framePatch ?? {}) },
  }
}

/**
 * The visible frame is compared as well, because it can differ while the stored frame stays the
 * same. Such a node also needs its groups refitted.
 */
const changesGeometry = (before: RuntimeNode, after: RuntimeNode) =>
  !equalFrames(before.frame, after.frame) || !equalFrames(visibleNodeFrame(before), visibleNodeFrame(after))

export function createContentEdits(
  services: SessionServices,
  adoptDraftPatch: (patch: Partial<CanvasDraft>) => void,
): ContentEdits {
  const findNode = (id: string) => services.sceneStore.getSnapshot().nodesById.get(id)

  function commitNodes(
    purpose: string,
    nodes: readonly RuntimeNode[],
    options: EditOptions & CommitOptions,
  ): readonly string[] {
    // Identity is enough because `patchNode` hands back the old content object when the values are
    // equal. The nodes must exist in the current scene, which both callers make sure of through
    // `findNode` just before.
    const contentChanged = nodes.some((node) => node.content !== findNode(node.id)!.content)
    const reframed = nodes.filter((node) => changesGeometry(findNode(node.id)!, node))
    const geometryChanged = reframed.length > 0
    // Only nodes with a changed frame are passed on. Without an answer from the refit the whole
    // edit is dropped, so nodes never move without their groups.
    const groupUpserts = refitGroupsForNodeFrames(services.sceneStore.getSnapshot(), upsertsOf(...reframed))
    if (!groupUpserts || (!contentChanged && !geometryChanged)) return []
    // Anything but an explicit system change counts as the user's, including absent options.
    const bySystem = options.persistence === 'persistent-system'
    // Nodes and their refitted groups share one delta, so they are committed, and undone,
    // together.
    const nodeUpserts = upsertsOf(...nodes)
    const receipt = commitEdit(
      services,
      bySystem ? `${purpose}-system` : purpose,
      {
        family: geometryChanged ? 'scene' : 'content',
        persistence: bySystem ? 'persistent-system' : 'persistent-user',
        changedIds: [...nodeUpserts.keys(), ...groupUpserts.keys()],
        geometryChanged,
        contentChanged,
        delta: { nodeUpserts, groupUpserts },
      },
      { ...options, source: bySystem ? 'system' : 'user' },
    )
    return receipt?.changedIds ?? []
  }

  const patchNodeContents: ContentEdits['patchNodeContents'] = (
    patches,
    options,
    draftPatch,
    immediate,
    framePatches,
  ) => {
    // Unknown ids are skipped without stopping the rest, and the remaining nodes go into one
    // commit.
    const nodes = [...patches].flatMap(([id, patch]) => {
      const node = findNode(id)
      const patched = node && patchNode(node, patch, framePatches?.get(id))
      return patched && patched.content !== node.content ? patched : []
    })
    // The draft patch is adopted through `beforeSync`, thus only after a successful commit and
    // before the sync that follows. An edit that is turned away leaves it unadopted.
    return commitNodes('patch-content', nodes, {
      persistence: options?.persistence,
      immediate: immediate || options?.immediate,
      beforeSync: draftPatch && (() => adoptDraftPatch(draftPatch)),
    })
  }

  return Object.freeze<ContentEdits>({
    patchNodeContents,
    // False covers an unknown node, content that stays equal and a commit that was turned away.
    patchNodeContent: (nodeId, patch, options) => patchNodeContents(new Map([[nodeId, patch]]), options).length > 0,
    commitGeneratedArtifact(nodeId, patch, artifactRuns, framePatch) {
      // Checked before the commit, since the list goes into the draft patch as it is.
      if (!Array.isArray(artifactRuns)) return false
      const [patches, framePatches] = [new Map([[nodeId, patch]]), framePatch && new Map([[nodeId, framePatch]])]
      // The `true` stands for `immediate`: it selects the dispatch that refuses during a gesture,
      // which is what lets the caller learn that it has to try again.
      return (
        patchNodeContents(patches, { persistence: 'persistent-system' }, { artifactRuns }, true, framePatches).length >
        0
      )
    },
    commitNodeEdit(nodeId, patch, framePatch, options) {
      const node = findNode(nodeId)
      if (!node || !patch) return false
      // Goes straight to `commitNodes`, past the content check of `patchNodeContents`. An empty
      // patch with a new frame is therefore still committed.
      return (
        commitNodes('node-edit', [patchNode(node, patch, framePatch)], {
          persistence: options?.persistence,
          step: options?.step,
        }).length > 0
      )
    },
    patchNodeRunPresentation(nodeId, patch) {
      const node = findNode(nodeId)
      if (!node || !hasLiveRun(node.content) || !isRunPresentationPatch(patch)) return false
      // No frame patch is given, so the stored frame keeps its values and the groups are left as
      // they are.
      const delta = { nodeUpserts: upsertsOf(patchNode(node, withoutAbsent(patch))) }
      const receipt = commitEdit(
        services,
        'run-presentation',
        {
          family: 'content',
          persistence: 'transient',
          changedIds: [nodeId],
          geometryChanged: false,
          contentChanged: true,
          delta,
        },
        { source: 'system', immediate: true },
      )
      // Tells whether the commit went through, not whether a value differs: progress that repeats
      // the last one is dispatched too.
      return receipt !== null
    },
  })
}

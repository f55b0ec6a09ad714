/*
 * Builds the object through which panels and the canvas read and change the references of a
 * generation node. The three exported factories differ only in the rule set they pass in. Changes
 * to a choice resolve selections to source ids and go through apply, which writes links, nodes and
 * mention together; questions about a possible link use a resolver cached for the current scene.
 * All methods share one disposed flag, and after disposal they refuse or answer with empty
 * results.
 */
import { buildLinkEdge, mediumOfNode } from '#shared/canvas/connections/reference-graph.ts'
import type { ImageReferenceResolver } from '#shared/canvas/connections/reference-resolvers.ts'
import { removeReferenceEdges } from '#shared/canvas/connections/reference-sync.ts'
import { ALLOWED, rejected } from '#shared/canvas/connections/verdict.ts'
import { mimeTypeOfPath } from '#shared/canvas/draft/media-paths.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { importMaterialFiles } from '#pages/canvas/document/material-import.ts'
import { mentionLabelOf } from '../mention-items.ts'
import { selectionKey, type ReferenceSelection } from '../reference-views.ts'
import { applyReferences, findTarget, type ReferenceChange } from './apply-references.ts'
import { AUDIO_REFERENCES, IMAGE_REFERENCES, VIDEO_REFERENCES, type ComposerKind } from './kinds.ts'
import { EMPTY_CONTEXT, intakeOf, listLinkedReferences, readReferenceContext } from './reference-context.ts'
import { placeBesideTarget, resolveReferenceSelections } from './selections.ts'
import type { ComposerOptions, ConnectionRole, Outcome, ReferenceComposer } from './types.ts'

const NO_ROLES: readonly ConnectionRole[] = Object.freeze([])
/**
 * Stands for a target that does not exist yet and appears only in a temporary copy of the draft.
 */
const PROVISIONAL_TARGET_ID = 'provisional-reference-target'

interface ConnectionCatalog {
  readonly signature: readonly unknown[]
  readonly resolver: ImageReferenceResolver
  readonly rolesByNodeId: ReadonlyMap<string, readonly ConnectionRole[]>
}

function rolesOf(rules: ComposerKind, node: CanvasDraftNode): readonly ConnectionRole[] {
  const isSource = isOneOf(mediumOfNode(node), rules.sourceKinds)
  const isTarget = isGenerationNode(node) && node.data.kind === rules.kind
  // A node can hold both roles, as an image node does for the image composer, or neither.
  return Object.freeze((['source', 'target'] as const).filter((role) => (role === 'source' ? isSource : isTarget)))
}

function fitsFilter(file: File, filter: string): boolean {
  // A file may come without a type, so its name is tried next; a type that stays unknown fits no
  // ordinary filter entry.
  const type = file.type || mimeTypeOfPath(file.name) || ''
  return filter.split(',').some((entry) => entry !== '' && (entry === type || entry === `${type.split('/')[0]}/*`))
}

function createReferenceComposer(rules: ComposerKind, options: ComposerOptions): ReferenceComposer {
  let disposed = false
  let catalog: ConnectionCatalog | undefined
  // Read anew at each use, so model lists replaced on the options object take effect.
  const models = () => rules.modelsOf(options)
  // Looked up in the draft each time, because the node may be deleted or changed between two
  // calls, above all during an upload.
  const liveTarget = (id: string) => (disposed ? undefined : findTarget(rules, options.bridge.readDraft(), id))
  const apply = (change: ReferenceChange): Outcome => (disposed ? 'failed' : applyReferences(rules, options, change))

  /** A dragged link asks in every frame. */
  function readCatalog(): ConnectionCatalog {
    const { contentRevision, edgesById, groupsById } = options.bridge.sceneStore.getSnapshot()
    // The parts are compared by identity; if one differs, both the resolver and the roles are
    // rebuilt from the draft.
    const signature = [contentRevision, edgesById, groupsById, models()]
    if (catalog?.signature.every((part, index) => part === signature[index])) return catalog
    const draft = options.bridge.readDraft()
    const rolesByNodeId = new Map(draft.nodes.map((node) => [node.id, rolesOf(rules, node)]))
    return (catalog = { signature, resolver: rules.createResolver(draft, models()), rolesByNodeId })
  }

  function resolve(targetId: string, selections: readonly ReferenceSelection[]) {
    const target = liveTarget(targetId)
    return (
      target &&
      resolveReferenceSelections(options.v2ArtifactItems ?? [], options.bridge.readDraft(), target, selections)
    )
  }

  function removeEdges(edgeIds: readonly string[]): boolean {
    const { bridge, onSceneChange } = options
    // Ids of links into targets of another kind are dropped, so this composer removes only links
    // that it governs.
    const own = bridge.readDraft().edges.filter(({ id, target }) => edgeIds.includes(id) && liveTarget(target))
    return removeReferenceEdges({ edgeIds: own.map(({ id }) => id), bridge, onSceneChange })
  }

  function getIntake(targetId: string) {
    const target = liveTarget(targetId)
    const { capacity = 0, kinds = [] } = target ? rules.intake(target, models()) : {}
    return intakeOf(capacity, kinds)
  }

  function takesFiles(targetId: string, files: readonly File[]): boolean {
    const { uploadAccept, referenceCapacity } = getIntake(targetId)
    // One unsuitable file refuses the whole batch before anything is imported.
    if (files.length === 0 || !files.every((file) => fitsFilter(file, uploadAccept))) return false
    // For video and audio the number is not checked here; their link rules decide after the
    // import.
    if (rules.kind !== 'image') return true
    const linked = listLinkedReferences(options.bridge.readDraft(), targetId).filter(({ kind }) => kind === 'image')
    // With a capacity of 2 and one picture linked, one file passes and two do not.
    return files.length <= referenceCapacity - linked.length
  }

  const composer: ReferenceComposer = {
    addMention(targetId, item, prompt) {
      const mention = { itemId: item.id, label: mentionLabelOf(item), prompt }
      if (!mention.label || !item.id || disposed) return 'rejected'
      const isOwn = () =>
        listLinkedReferences(options.bridge.readDraft(), targetId).some(
          ({ sourceNodeId }) => item.id === `current:${sourceNodeId}`,
        )
      // An item without a selection must be linked already. Its empty sourceIds then leave the
      // links as they are, and only the prompt and the hint are recorded.
      const sources = item.selection ? resolve(targetId, [item.selection]) : isOwn() && { sourceIds: [] }
      // Unchanged also counts as accepted, since the mention may already be recorded just so;
      // addSelections reports true only for a real change.
      return sources && apply({ targetId, ...sources, mention }) !== 'failed' ? 'accepted' : 'rejected'
    },

    addSelections(targetId, selections) {
      const sources = selections.length > 0 ? resolve(targetId, selections) : undefined
      return sources !== undefined && apply({ targetId, ...sources }) === 'changed'
    },

    setSelections(targetId, selections) {
      const { canvasItems, groupItems } = composer.getContext(targetId)
      const nodeIds = canvasItems.map(({ sourceNodeId }) => sourceNodeId)
      const groupIds = groupItems.map(({ id }) => id)
      // The prefixes have to match what selectionKey produces, or every canvas and group selection
      // would be refused.
      const offered = new Set([...nodeIds.map((id) => `canvas:${id}`), ...groupIds.map((id) => `collection:${id}`)])
      // Favorites are let through because they are not among the canvas or group items; resolving
      // them decides.
      const areOffered = selections.every((each) => each.source === 'favorite' || offered.has(selectionKey(each)))
      const sources = areOffered ? resolve(targetId, selections) : undefined
      if (!sources) return 'failed'
      // Only offered and newly chosen sources are managed, so a linked source that the panel could
      // not show is not treated as deselected.
      return apply({ targetId, ...sources, manageableIds: new Set([...nodeIds, ...groupIds, ...sources.sourceIds]) })
    },

    async upload(targetId, files, { isCurrent, reportFailure }) {
      const target = liveTarget(targetId)
      if (!target || !isCurrent() || !takesFiles(targetId, files)) return false
      const importFiles = options.importFiles ?? importMaterialFiles
      // A rejected import becomes null and ends in false, so the caller need not catch it.
      const imported = await importFiles(files, target.position, options.projectFolderPath).catch(() => null)
      if (!imported) return false
      const { importFailures, temporaryObjectUrls } = imported
      // The target may have moved or gone during the import, so its present position is used, with
      // the earlier one as fallback, and obstacles are read afresh.
      const nodes = placeBesideTarget(imported.nodes, liveTarget(targetId) ?? target, options.bridge.readDraft().nodes)
      // Checked again after the wait: a closed panel or a disposed composer gets neither failure
      // messages nor nodes.
      const isWanted = !disposed && isCurrent()
      if (isWanted && importFailures.length > 0)
        reportFailure(importFailures.map(({ fileName, message }) => `“${fileName}”未能导入：${message}`).join('\n'))
      const sourceIds = nodes.map(({ id }) => id)
      if (isWanted && nodes.length > 0 && liveTarget(targetId)) {
        if (apply({ targetId, sourceIds, importedNodes: nodes }) === 'changed') {
          // The object URLs are handed over here, which is why this path returns before the loop
          // that revokes them.
          options.onTemporaryObjectUrls?.(temporaryObjectUrls)
          return true
        }
        // Files that were imported but could not be linked stay on the canvas as plain materials;
        // the answer is still false, as no reference was made.
        if (options.bridge.insertMaterialDraftNodes(nodes)) options.onSceneChange?.(sourceIds)
      }
      for (const url of temporaryObjectUrls) URL.revokeObjectURL(url)
      return false
    },

    remove(targetId, sourceNodeId) {
      const { edges, groups } = options.bridge.readDraft()
      // A member may be linked through its group, and then the group's link is what has to go,
      // taking the other members with it.
      const holders = groups.filter(({ nodeIds }) => nodeIds.includes(sourceNodeId)).map(({ id }) => id)
      const sourceIds = [sourceNodeId, ...holders]
      const links = edges.filter(({ source, target }) => target === targetId && sourceIds.includes(source))
      return removeEdges(links.map(({ id }) => id))
    },
    removeEdges,

    buildConnectionDraft: (draft, sourceNodeId, targetNodeId) =>
      disposed ? null : rules.connect({ draft, sourceNodeId, targetNodeId }, options),

    connect(sourceId, targetId) {
      const connection = composer.buildConnectionDraft(options.bridge.flushDraft(), sourceId, targetId)
      // A refused connection and a refused write both end in false, before any scene change is
      // reported.
      if (!connection || !options.bridge.applyReferenceGraph(connection.nodes, connection.edges)) return false
      options.onSceneChange?.(connection.changedIds)
      return true
    },

    resolveConnection: (source, target) =>
      disposed ? rejected('unsupported-target') : readCatalog().resolver.resolve(buildLinkEdge({ source, target })),

    resolveConnectionByKind(source, kind) {
      if (disposed || kind !== rules.kind) return rejected('unsupported-target')
      const draft = options.bridge.readDraft()
      // Lets a link be judged before its target is created, using the node that this kind would
      // create by default.
      const target = rules.createNode(PROVISIONAL_TARGET_ID, { x: 0, y: 0 }, models())
      const resolver = rules.createResolver({ ...draft, nodes: [...draft.nodes, target] }, models())
      const verdict = resolver.resolve(buildLinkEdge({ source, target: target.id }))
      // A rejection keeps its details, while an allowed verdict is reduced to the shared constant,
      // so nothing tied to the provisional node is passed on.
      return verdict.status === 'allowed' ? ALLOWED : verdict
    },

    getConnectionRoles: (nodeId) => (disposed ? NO_ROLES : (readCatalog().rolesByNodeId.get(nodeId) ?? NO_ROLES)),
    getIntake,

    getContext(targetId, favorites = options.v2ArtifactItems ?? []) {
      // An unknown target or a disposed composer offers nothing, which also makes setSelections
      // fail.
      if (!liveTarget(targetId)) return EMPTY_CONTEXT
      const draft = options.bridge.readDraft()
      const { isUnreadable } = options
      return readReferenceContext({ rules, draft, targetId, intake: getIntake(targetId), favorites, isUnreadable })
    },

    getUploadAccept(targetId, baseFilter) {
      const { uploadAccept, acceptedKinds } = getIntake(targetId)
      // Only the part before the slash counts, so for an image target image/png stays and
      // video/mp4 goes, as does a bare extension such as .png.
      const isAccepted = (entry: string) => isOneOf(entry.trim().split('/')[0], acceptedKinds)
      // The composer's own filter is used only when none is given; a given filter with no accepted
      // entry becomes an empty string.
      return baseFilter?.split(',').filter(isAccepted).join(',') ?? uploadAccept
    },

    dispose() {
      // An upload under way is not aborted, but it finds this flag set after its import and then
      // inserts nothing.
      disposed = true
      catalog = undefined
    },
  }
  return Object.freeze(composer)
}

export const createImageReferenceComposer = (options: ComposerOptions): ReferenceComposer =>
  createReferenceComposer(IMAGE_REFERENCES, options)

export const createVideoReferenceComposer = (options: ComposerOptions): ReferenceComposer =>
  createReferenceComposer(VIDEO_REFERENCES, options)

export const createAudioReferenceComposer = (options: ComposerOptions): ReferenceComposer =>
  createReferenceComposer(AUDIO_REFERENCES, options)

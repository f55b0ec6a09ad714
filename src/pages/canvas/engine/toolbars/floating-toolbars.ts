/*
 * Decides on each call of position which toolbar the current selection deserves, and hands its
 * frame to a positioner. Getters supply the elements, followElements keeps one positioner for as
 * long as they stay the same, and a request function turns the snapshot and the element's data
 * attributes into a request or null. Null hides the toolbar. The data attributes tell what an
 * element was built for, so an element that lags behind the selection is not shown for the wrong
 * thing.
 */
import { unionFrames } from '#shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { selectionSize } from '#shared/canvas/scene/selection.ts'
import type { SceneSelection, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { multiSelectionKey } from '../constants.ts'
import type { PresentedFrames } from '../ports.ts'
import type { ToolbarContent } from './toolbar-placement.ts'
import {
  createMultiSelectionPositioner,
  createToolbarPositioner,
  type MultiSelectionRequest,
  type Positioner,
  type ToolbarRequest,
} from './toolbar-positioner.ts'

type ElementGetter = () => HTMLElement | null

export interface ToolbarElements {
  readonly getNodeToolbarElement?: ElementGetter
  readonly getGroupToolbarElement?: ElementGetter
  readonly getMultiSelectionToolbarElement?: ElementGetter
  readonly getMultiSelectionOutlineElement?: ElementGetter
}

export interface FloatingToolbarsNeeds extends ToolbarElements {
  readonly presented: Pick<PresentedFrames, 'getPresentedFrame' | 'getPresentedGroupFrame'>
}

/** Places the toolbars inside the frame, so that they move with the world. One built for a past selection stays hidden. */
export interface FloatingToolbars {
  readonly position: (snapshot: SceneSnapshot) => void
  readonly dispose: () => void
}

/**
 * A missing or unreadable count becomes NaN, which fails the comparison in hasActions, so such an
 * element stays hidden.
 */
const actionCountOf = (element: HTMLElement) => Number.parseInt(element.dataset.actionCount ?? '', 10)
const hasActions = (element: HTMLElement) => actionCountOf(element) >= 1

export function readNodeToolbarLayout(
  element: HTMLElement,
): ToolbarContent & { readonly productionEditorOpen: boolean } {
  const { typeLabels, visibleLabelCount, mediaActions, productionEditorOpen } = element.dataset
  // A label count that is missing, zero or unreadable is left out. toolbarWidth then counts a
  // label for every action when typeLabels is 'true', and none otherwise.
  return {
    actionCount: actionCountOf(element),
    showTypeLabels: typeLabels === 'true',
    ...(Number(visibleLabelCount) > 0 && { visibleLabelCount: Number(visibleLabelCount) }),
    ...(mediaActions === 'true' && { mediaActions: true }),
    productionEditorOpen: productionEditorOpen === 'true',
  }
}

/** Holds the positioner of elements that their component may replace at any time. */
function followElements<Request>(create: (toolbar: HTMLElement, outline: HTMLElement) => Positioner<Request>) {
  // The positioner remembers the side it chose, so it has to survive from one call of place to the
  // next and is dropped only with its elements.
  let current: { toolbar: HTMLElement; outline: HTMLElement; positioner: Positioner<Request> } | null = null

  function dispose(): void {
    current?.positioner.dispose()
    current = null
  }

  function place(
    toolbar: HTMLElement | null | undefined,
    outline: HTMLElement | null | undefined,
    requestFor: (toolbar: HTMLElement) => Request | null,
  ): void {
    // Disposing hides the old elements before they are let go. A change of either element is
    // enough, because the positioner is bound to both.
    if (current?.toolbar !== toolbar || current?.outline !== outline) dispose()
    if (!toolbar || !outline) return
    // A new positioner hides its elements at once, so a replacement shows nothing before its first
    // render.
    current ??= { toolbar, outline, positioner: create(toolbar, outline) }
    const request = hasActions(toolbar) ? requestFor(toolbar) : null
    if (request) current.positioner.render(request)
    else current.positioner.clear()
  }

  return { place, dispose }
}

function surroundingsOf({ viewport, interaction }: SceneSnapshot) {
  return {
    viewport,
    boundary: { x: 0, y: 0, width: viewport.width, height: viewport.height },
    devicePixelRatio: viewport.deviceScaleFactor,
    interactionActive: interaction.kind !== 'idle',
  }
}

function soleSelectedId(selection: SceneSelection, set: 'nodeIds' | 'groupIds'): string {
  // A mixed or multiple selection gives the default id, and so does a single item of the other
  // kind, because its set is then empty.
  const [id = ''] = selectionSize(selection) === 1 ? selection[set] : []
  return id
}

export function createFloatingToolbars({ presented, ...elements }: FloatingToolbarsNeeds): FloatingToolbars {
  const nodeToolbar = followElements(createToolbarPositioner)
  const groupToolbar = followElements(createToolbarPositioner)
  const multiSelection = followElements(createMultiSelectionPositioner)

  const frameOfNode = (snapshot: SceneSnapshot, id: string) => {
    // The snapshot decides whether the node exists, and a presented frame alone is not enough. The
    // presented frame goes first, so that the toolbar follows what is drawn; the node's own frame
    // is the fallback.
    const node = snapshot.nodesById.get(id)
    return node && (presented.getPresentedFrame(id) ?? visibleNodeFrame(node))
  }

  function nodeRequest(snapshot: SceneSnapshot, element: HTMLElement): ToolbarRequest | null {
    const anchorId = soleSelectedId(snapshot.selection, 'nodeIds')
    const nodeFrame = frameOfNode(snapshot, anchorId)
    return nodeFrame ? { ...surroundingsOf(snapshot), ...readNodeToolbarLayout(element), anchorId, nodeFrame } : null
  }

  function multiSelectionRequest(snapshot: SceneSnapshot, element: HTMLElement): MultiSelectionRequest | null {
    const { nodeIds, groupIds } = snapshot.selection
    if (nodeIds.size < 2 || groupIds.size > 0) return null
    const selectionKey = multiSelectionKey(nodeIds)
    // The component writes the key when it builds the toolbar. Until it has caught up with a new
    // selection, the keys differ and both toolbar and outline stay hidden.
    if (selectionKey !== element.dataset.selectionKey) return null
    // Nodes without a frame are skipped. The union may be null, which the positioner answers by
    // hiding everything.
    const selectionFrame = unionFrames([...nodeIds].flatMap((id) => frameOfNode(snapshot, id) ?? []))
    return { ...surroundingsOf(snapshot), actionCount: actionCountOf(element), selectionFrame, selectionKey }
  }

  function groupRequest(snapshot: SceneSnapshot, element: HTMLElement): ToolbarRequest | null {
    const group = snapshot.groupsById.get(soleSelectedId(snapshot.selection, 'groupIds'))
    const { groupId, selectionKey: anchorId } = element.dataset
    // The element must name the selected group itself. Its selectionKey serves only as the anchor
    // under which the side is remembered.
    if (!group || group.id !== groupId || !anchorId) return null
    const nodeFrame = presented.getPresentedGroupFrame(group.id) ?? group.frame
    return {
      ...surroundingsOf(snapshot),
      actionCount: actionCountOf(element),
      anchorId,
      nodeFrame,
      containVertically: true,
    }
  }

  return Object.freeze<FloatingToolbars>({
    position(snapshot) {
      // The getters run again on each call, since an element may have been replaced in the
      // meantime. Node and group toolbars have no outline, so their element is passed for both
      // parameters; createToolbarPositioner ignores the second.
      const forNode = elements.getNodeToolbarElement?.()
      const forGroup = elements.getGroupToolbarElement?.()
      nodeToolbar.place(forNode, forNode, (element) => nodeRequest(snapshot, element))
      multiSelection.place(
        elements.getMultiSelectionToolbarElement?.(),
        elements.getMultiSelectionOutlineElement?.(),
        (element) => multiSelectionRequest(snapshot, element),
      )
      groupToolbar.place(forGroup, forGroup, (element) => groupRequest(snapshot, element))
    },
    dispose() {
      for (const toolbar of [nodeToolbar, multiSelection, groupToolbar]) toolbar.dispose()
    },
  })
}

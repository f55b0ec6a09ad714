/*
 * Builds and updates one Pixi container per group, holding its outline and its title label.
 * Callers hold only the container, and `byContainer` leads from it back to the parts. Zoom, device
 * scale and the edited group are kept here for all displays, so that ones created or shown later
 * pick them up. A change of zoom is applied at once to containers that have a parent, and to the
 * others when they are added to one.
 */
import { Color, Container, type Graphics } from 'pixi.js'
import { groupSurfaceColor } from '#shared/canvas/group-palette.ts'
import { isUsableFrame } from '#shared/canvas/layout/frames.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { GROUP_RADIUS, groupStackingIndex } from '../../constants.ts'
import type { NodeLayerInput } from '../../renderer/node-layer-input.ts'
import {
  createIdentityLabel,
  hideTitle,
  layoutIdentityLabel,
  sharpenIdentityLabel,
  updateIdentityLabel,
  type IdentityLabel,
} from '../cards/identity-label.ts'
import { createMaterialBorder, drawPlainBorder, updateMaterialBorder } from '../cards/material-border.ts'
import { BORDER_TONES, destroyTree } from '../look.ts'

interface GroupDisplay {
  readonly groupId: string
  readonly container: Container
  readonly outline: Graphics
  readonly identity: IdentityLabel
}

export interface GroupPresentationNeeds {
  /** The frame of a group that is collapsed, or on its way to or from that. */
  readonly getFrameOverride: (groupId: string) => Frame | null
  /**
   * Asked again on each fit, so the answer may change while displays exist.
   */
  readonly isCompatibility: () => boolean
}

/** The outline and title of every group; its plate lies under the links, on a surface of its own. */
export function createBasicGroupPresentation({ getFrameOverride, isCompatibility }: GroupPresentationNeeds) {
  const byContainer = new Map<Container, GroupDisplay>()
  // Empty while no title is being edited.
  let editedGroupId = ''
  let zoom = 1
  let deviceScaleFactor = 1

  function fitToZoom({ outline, identity }: GroupDisplay): void {
    layoutIdentityLabel(identity, { zoom })
    // In this mode the border is drawn anew for each zoom.
    if (isCompatibility()) drawPlainBorder(outline, zoom)
  }

  function createDisplayObject(item: NodeLayerInput): Container {
    if (item.kind !== 'group') throw codedError('CANVAS_V3_GROUP_PRESENTATION_INPUT_REQUIRED')
    const [outline, identity] = [createMaterialBorder(), createIdentityLabel()]
    const container = new Container({ label: `canvas-v3-basic-group:${item.id}`, children: [outline, identity.root] })
    const display = { groupId: item.id, container, outline, identity }
    // The display must be registered before the first update, which finds it by its container and
    // would otherwise do nothing.
    byContainer.set(container, display)
    // Only groups in view follow the zoom; the others catch up when they come back.
    container.on('added', () => fitToZoom(display))
    updateDisplayObject(container, item)
    sharpenIdentityLabel(identity, deviceScaleFactor)
    return container
  }

  /** False for a container that is no group's. */
  function updateDisplayObject(container: Container, item: NodeLayerInput): boolean {
    const display = byContainer.get(container)
    if (!display) return false
    // While a group is collapsed or moving, the presented frame wins over the scene's own.
    const frame = getFrameOverride(item.id) ?? item.frame
    container.visible = item.kind === 'group' && isUsableFrame(frame)
    // A hidden group still counts as updated; its label and border keep their old state until it
    // has a usable frame again.
    if (item.kind !== 'group' || !container.visible) return true
    const { outline, identity } = display
    const { width, height } = frame
    const { selected } = item
    const colors = groupSurfaceColor(item.source.surfaceColorId)
    const title = item.source.title.trim()
    const tone = selected ? BORDER_TONES.selected : { color: new Color(colors.identityStroke).toNumber(), alpha: 0.42 }
    container.position.set(frame.x, frame.y)
    container.zIndex = groupStackingIndex(item.zIndex)
    // The radius never exceeds half of a side: a group 20 high gets at most 10, whatever its
    // width.
    updateMaterialBorder(outline, { width, height, radius: Math.min(GROUP_RADIUS, width / 2, height / 2), ...tone })
    updateIdentityLabel(identity, { kind: 'group', title, nodeWidth: width, selected, zoom })
    identity.root.tint = colors.titleTint
    identity.root.visible = title !== ''
    // An update can arrive while the title is being edited, so the hiding is applied again each
    // time.
    hideTitle(identity, item.id === editedGroupId)
    fitToZoom(display)
    return true
  }

  function destroyDisplayObject(container: Container): boolean {
    // The entry goes first, so a second call for the same container answers false and destroys
    // nothing twice.
    const known = byContainer.delete(container)
    if (known) destroyTree(container)
    return known
  }

  /** Answers the groups whose title was hidden or shown. */
  function setActiveTitleEditorId(groupId: string): string[] {
    editedGroupId = groupId.trim()
    // Only titles whose state disagrees with the new id are touched. Going from group a to group b
    // shows the title of a and hides that of b; an empty id just shows a again.
    const flipped = [...byContainer.values()].filter(
      ({ groupId: id, identity }) => identity.isTitleHidden !== (id === editedGroupId),
    )
    for (const { identity } of flipped) hideTitle(identity, !identity.isTitleHidden)
    return flipped.map((display) => display.groupId)
  }

  function syncViewportLod(nextZoom: number): void {
    // Stored before the loop, as `fitToZoom` reads it, both here and later when a container is
    // added.
    zoom = nextZoom
    for (const display of byContainer.values()) if (display.container.parent) fitToZoom(display)
  }

  /** Answers the groups to redraw. */
  function syncViewportQuality(nextDeviceScaleFactor: number): string[] {
    deviceScaleFactor = nextDeviceScaleFactor
    // The filter does the sharpening itself, and its answer picks the groups to redraw.
    return [...byContainer.values()]
      .filter(({ container, identity }) => container.parent && sharpenIdentityLabel(identity, deviceScaleFactor))
      .map(({ groupId }) => groupId)
  }

  return Object.freeze({
    createDisplayObject,
    updateDisplayObject,
    destroyDisplayObject,
    setActiveTitleEditorId,
    syncViewportLod,
    syncViewportQuality,
  })
}

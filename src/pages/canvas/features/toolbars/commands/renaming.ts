/*
 * Handles renaming of nodes and groups by their title lines, from finding the title under a point
 * to storing the new name. Beginning needs a title and a draft flush that is not blocked; it then
 * closes other editors and records the id in the core's open editors. That record is the only
 * state of a rename in progress. A scene subscription ends the rename once its target no longer
 * has a title to edit.
 */
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { resolveNodeDisplayName } from '#shared/canvas/nodes/display-names.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { identityLayout } from '#pages/canvas/engine/painters/cards/identity-label.ts'
import type { WorkspaceCore } from '#pages/canvas/core/workspace-core.ts'

/** The title line of a node or group. */
export interface TitleLine {
  readonly kind: 'group' | null
  readonly name: string
  /** Of the node or group, whose top left corner the line lies above. */
  readonly frame: Frame
}

export interface Renaming {
  readonly titleOf: (id: string) => TitleLine | null
  readonly begin: (id: string) => boolean
  /** Begins with the node or group whose title lies at a world point. */
  readonly beginAt: (point: Point) => boolean
  /** A node without a name shows its default one again; a group keeps its title. */
  readonly write: (id: string, name: string) => void
  readonly end: () => void
}

export function createRenaming(core: WorkspaceCore, closeEditors: () => void): Renaming {
  const { session, sceneStore, presentedFrames } = core
  const scene = sceneStore.getSnapshot
  const end = () => core.setOpenEditor('rename', '')

  function titleOf(id: string): TitleLine | null {
    const [group, node] = [scene().groupsById.get(id), scene().nodesById.get(id)]
    // A group is looked up before a node and skips the canEditNode test. The presented frame takes
    // precedence over the one stored in the scene, so the title is placed by what is presented.
    if (group) return { kind: 'group', name: group.title, frame: presentedFrames.getGroupFrame(id) ?? group.frame }
    const name = resolveNodeDisplayName(node)?.displayName
    if (!node || !name || !core.canEditNode(id)) return null
    return { kind: null, name, frame: presentedFrames.getNodeFrame(id) ?? visibleNodeFrame(node) }
  }

  function begin(id: string): boolean {
    // Asking for the title first avoids a flush for an id that cannot be renamed. A blocked flush
    // returns before closeEditors, so open editors stay open.
    if (!titleOf(id) || core.draftFlush.tryFlush().status === 'blocked') return false
    closeEditors()
    if (scene().nodesById.has(id)) session.selectNode(id)
    core.setOpenEditor('rename', id)
    return true
  }

  function liesOnTitle({ x, y }: Point, title: TitleLine | null): boolean {
    if (!title) return false
    const { frame, kind, name } = title
    const { offsetY, textLeft, fontSize, presence } = identityLayout(kind, scene().viewport.zoom)
    // The text width is estimated as one font size per character and capped at the frame. With x
    // 100, width 200, textLeft 20 and fontSize 12, five characters end at 180, while twenty would
    // reach 360 and are cut to 300.
    const right = frame.x + Math.min(frame.width, textLeft + fontSize * name.length)
    // The band that can be hit reaches from the frame's top edge up by twice the offset, which
    // must be negative: with frame.y 50 and offsetY -10, y may be 30 to 50.
    return presence > 0 && x >= frame.x && x <= right && y <= frame.y && y >= frame.y + 2 * offsetY
  }

  function beginAt(point: Point): boolean {
    const { groupsById, nodesById } = scene()
    const hidden = new Set([...groupsById.values()].flatMap(({ collapsed, memberIds }) => (collapsed ? memberIds : [])))
    // The last match wins, so a node is preferred to a group and a later entry to an earlier one.
    // Members of collapsed groups are passed over.
    const id = [...groupsById.keys(), ...nodesById.keys()].findLast(
      (each) => !hidden.has(each) && liesOnTitle(point, titleOf(each)),
    )
    return id !== undefined && begin(id)
  }

  function write(id: string, givenName: string): void {
    const name = givenName.trim()
    if (scene().groupsById.has(id)) return void session.renameBasicGroup(id, name)
    const current = resolveNodeDisplayName(scene().nodesById.get(id))
    // Clearing the name is compared as the default name, so nothing is committed when the
    // displayed name would stay the same. A cleared table stores its default name; for other kinds
    // the field is set to undefined.
    if (!current || (name || current.defaultName) === current.displayName) return
    session.commitNodeEdit(id, {
      [current.field]: name || (current.kind === 'table' ? current.defaultName : undefined),
    })
  }

  core.owned.add(
    sceneStore.subscribe(() => {
      const id = core.openEditors.getSnapshot().rename
      if (id && !titleOf(id)) end()
    }),
  )
  return Object.freeze({ titleOf, begin, beginAt, write, end })
}

import type { MarkDirty } from '../frame/frame-scheduler.ts'
import type { MaterialNodeLayer } from '../ports.ts'
import type { RuntimeSession } from './runtime-types.ts'

export interface CollapsedMemberNeeds {
  readonly session: Pick<RuntimeSession, 'activateBasicGroupMember'>
  readonly materialLayer: Pick<MaterialNodeLayer, 'inspectCollapsedGroup'>
  readonly markDirty: MarkDirty
  readonly onHistoryAvailabilityChange?: () => void
}

/** A click or Enter on a member of a collapsed stack brings it to the front; a click on blank canvas folds it back. */
export function createCollapsedMemberActions({ session, materialLayer, markDirty, ...needs }: CollapsedMemberNeeds) {
  function redraw(ids: readonly string[]): void {
    if (ids.length > 0) markDirty('surface', ids)
  }

  return Object.freeze({
    onActivateCollapsedMember(groupId: string, nodeId: string): boolean {
      const editedIds = session.activateBasicGroupMember(groupId, nodeId)
      if (!editedIds) return false
      redraw([...editedIds, ...materialLayer.inspectCollapsedGroup(groupId)])
      if (editedIds.length > 0) needs.onHistoryAvailabilityChange?.()
      return true
    },
    onDismissCollapsedGroupInspection: () => redraw(materialLayer.inspectCollapsedGroup('')),
  })
}

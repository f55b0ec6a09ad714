/*
 * Subscribes to the scene and puts up one toolbar at a time: a selected group's if the group model
 * exists, otherwise the one for several nodes. The models are read afresh on each render, so the
 * scene subscription serves only to trigger that render. A click on an action goes through the
 * request hook, which tracks the busy action and the message, and on to the toolbar's run with the
 * key that was rendered. The group toolbar can also open a colour or arrange menu, whose choice
 * takes the same path.
 */
import { useState } from 'react'
import { createPortal } from 'react-dom'
import { groupSurfaceColor } from '#shared/canvas/group-palette.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { anchorAt } from '../../menus/popup-anchor.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { shallowEqual, useScene } from '#pages/canvas/core/workspace-context.ts'
import { FloatingToolbar, useToolbarsSuppressed } from '../frame/floating-toolbar.tsx'
import { useToolbarRequests, type ToolbarMessage } from '../frame/use-toolbar-requests.ts'
import { GroupArrangeMenu, GroupColorMenu, type GroupMenuProps } from './group-menus.tsx'
import type { GroupActionId, GroupToolbarModel, MultiSelectionToolbarModel } from './selection-actions.ts'

/** Nothing while nothing is selected, so that a pan of the view renders nothing then. */
const whatToolbarsShow = ({ selection, sceneRevision, interaction }: SceneSnapshot) =>
  selection.nodeIds.size + selection.groupIds.size > 0 ? [selection, sceneRevision, interaction.kind] : []

/** The toolbar of a selected group, or that of several selected nodes with their outline. */
export function SelectionToolbars() {
  const { toolbars } = useWorkspace()
  // The returned value is dropped on purpose: the call is here for its re-render. A change of
  // selection, scene revision or interaction kind must run the getModel calls below again.
  useScene(whatToolbarsShow, shallowEqual)
  const suppressed = useToolbarsSuppressed()
  // This return has to stay below the hooks, since React needs the same hooks to run on every
  // render.
  if (suppressed) return null
  const [group, several] = [toolbars.group.getModel(), toolbars.multiSelection.getModel()]
  return group ? <GroupToolbar model={group} /> : several && <MultiSelectionToolbar model={several} />
}

/**
 * The paragraph stays in the page with no text while message is null, so a screen reader already
 * knows the status region when a text arrives. The portal to the body keeps it outside the
 * toolbar's own box.
 */
function SelectionMessage({ message }: { readonly message: ToolbarMessage | null }) {
  return createPortal(
    <p className="canvas-v3-multi-selection-message" role="status" data-tone={message?.tone}>
      {message?.text}
    </p>,
    document.body,
  )
}

/**
 * The popup remembers the actionKey it was opened under, so that a later render can tell that it
 * belongs to an earlier state of the group.
 */
interface GroupPopup {
  readonly actionId: GroupActionId
  readonly actionKey: string
  readonly trigger: HTMLElement
}

function GroupToolbar({ model }: { readonly model: GroupToolbarModel }) {
  const { toolbars, toolbarRefs, focusCanvas, runHistory, getController } = useWorkspace()
  const { actionKey } = model
  const requests = useToolbarRequests(actionKey)
  const [popup, setPopup] = useState<GroupPopup | null>(null)
  // Setting state during render makes React render again before anything is shown, so a menu for a
  // changed group or a running action does not appear even briefly. The test for popup ends the
  // loop, as it is null the second time.
  if (popup && (popup.actionKey !== actionKey || requests.busyId)) setPopup(null)
  // The key of this render goes along with the request. If the group has changed since, the key no
  // longer matches and run answers "canceled".
  const run = (actionId: GroupActionId, value?: string | null) =>
    requests.run(actionId, () => toolbars.group.run(actionKey, actionId, value))

  function menuProps({ trigger, actionId }: GroupPopup): GroupMenuProps {
    const anchor = anchorAt(trigger, () => setPopup(null))
    return {
      anchor,
      // The menu closes and asks for focus back before the action starts. A null value stands for
      // the default colour.
      onChoose(value) {
        anchor.onClose(true)
        run(actionId, value)
      },
      // Focus moves to the canvas first, then the shortcut is carried out there. Whatever is
      // neither space-pan nor history-undo counts as redo.
      onCanvasShortcut(shortcut) {
        focusCanvas()
        if (shortcut === 'space-pan') getController()?.setSpacePanActive(true)
        else runHistory(shortcut === 'history-undo' ? 'undo' : 'redo')
      },
    }
  }

  const { swatch } = groupSurfaceColor(model.surfaceColorId)
  return (
    <FloatingToolbar
      ref={toolbarRefs.group}
      className="canvas-v3-multi-selection-toolbar canvas-v3-group-toolbar"
      label="编组快捷操作"
      keepsKeys
      actions={model.actions}
      anchorKey={actionKey}
      busyId={requests.busyId}
      openPopupId={popup?.actionId}
      marks={{ color: <span className="canvas-v3-group-swatch" style={{ backgroundColor: swatch }} /> }}
      data-group-id={model.groupId}
      data-selection-key={model.selectionKey}
      data-canvas-v3-group-toolbar="true"
      data-canvas-v3-group-compact-interaction="true"
      onAction={({ id, hasPopup }, trigger) => {
        // A second click on the open popup's action closes it, and a click on another popup action
        // swaps the two. An action without a popup closes what is open and then runs with no
        // value.
        setPopup(hasPopup && popup?.actionId !== id ? { actionId: id, actionKey, trigger } : null)
        if (!hasPopup) run(id)
      }}
    >
      {popup?.actionId === 'color' && <GroupColorMenu {...menuProps(popup)} colorId={model.surfaceColorId} />}
      {popup?.actionId === 'arrange' && <GroupArrangeMenu {...menuProps(popup)} />}
      <SelectionMessage message={requests.message} />
    </FloatingToolbar>
  )
}

function MultiSelectionToolbar({ model: { actions, selectionKey } }: { readonly model: MultiSelectionToolbarModel }) {
  const { toolbars, toolbarRefs } = useWorkspace()
  // The subject joins the selection key and the action ids, for example
  // "key,group,batch-duplicate". A change in either one makes it a new subject, for which an
  // answer still on its way no longer counts.
  const requests = useToolbarRequests([selectionKey, ...actions.map(({ id }) => id)].join())
  return (
    <>
      <div
        ref={toolbarRefs.selectionOutline}
        className="canvas-v3-multi-selection-outline"
        data-canvas-v3-multi-selection-outline="true"
        aria-hidden
      />
      <FloatingToolbar
        ref={toolbarRefs.multiSelection}
        className="canvas-v3-multi-selection-toolbar"
        label="多选快捷操作"
        keepsKeys
        actions={actions}
        anchorKey={selectionKey}
        busyId={requests.busyId}
        data-selection-key={selectionKey}
        data-canvas-v3-multi-selection-toolbar="true"
        onAction={({ id }) => requests.run(id, () => toolbars.multiSelection.run(selectionKey, id))}
      >
        <SelectionMessage message={requests.message} />
      </FloatingToolbar>
    </>
  )
}

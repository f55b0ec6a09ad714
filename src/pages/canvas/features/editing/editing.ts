/*
 * Builds the text and table editor hosts on one workspace core and joins them with the mode
 * switcher. Both hosts must exist first, because the switcher closes and opens editors through
 * their functions.
 */
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import { createTableEditorHost } from '../table/table-editor-host.ts'
import { createTextEditorHost } from '../text/text-editor-host.ts'
import { createTextTableModeController, createTextTableModeSwitcher } from './mode-switch.ts'

/** The editors of text and table nodes, and the switch from one to the other. */
export function createEditing(core: WorkspaceCore) {
  const text = createTextEditorHost(core)
  const table = createTableEditorHost(core)
  const { openTextEditor, closeTextEditor } = text
  const { openTableEditor, closeTableEditor, getPortAnchorOverride } = table
  const editors = { openTextEditor, closeTextEditor, openTableEditor }
  const { switchMode } = createTextTableModeSwitcher({
    ...editors,
    closeTableEditor,
    bridge: core.session,
    canEditNode: core.canEditNode,
    controller: createTextTableModeController({ bridge: core.session }),
    draftFlushCoordinator: core.draftFlush,
  })
  // Gives the core the functions for opening editors and the port anchor override through its
  // slots. The table's close function is left out and goes to the switcher alone.
  core.owned.add(core.fillSlots({ ...editors, getPortAnchorOverride }))
  return Object.freeze({ text, table, switchMode })
}

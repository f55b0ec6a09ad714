import type { WorkspaceCore } from '../../core/workspace-core.ts'
import { createWorkspaceClipboard, type WorkspaceClipboard } from './clipboard.ts'
import { createCanvasKeyboardShortcuts, type CanvasKeyboardShortcuts } from './keyboard-shortcuts.ts'

/** What keys, menus and the dock have in common. */
export interface EditCommands {
  readonly clipboard: WorkspaceClipboard
  readonly shortcuts: CanvasKeyboardShortcuts
  readonly runHistory: (step: 'undo' | 'redo') => boolean
}

export function createEditCommands(core: WorkspaceCore): EditCommands {
  const { session, sceneStore, draftFlush, slots, getController, focusCanvas } = core
  const clipboard = createWorkspaceClipboard({
    session,
    flushDraft: draftFlush.flush,
    onPaste() {
      slots.closeTextEditor()
      core.pointerMenuStore.close()
      focusCanvas()
    },
  })
  // What an editor still holds is written first, so that it is the step that is undone.
  const runHistory: EditCommands['runHistory'] = (step) =>
    draftFlush.tryFlush().status === 'flushed' && (getController()?.[step]() ?? false)
  const getSnapshot = sceneStore.getSnapshot
  const shortcuts = createCanvasKeyboardShortcuts({
    getSnapshot,
    getController,
    clipboard,
    slots,
    runHistory,
    focusCanvas,
  })
  return Object.freeze({ clipboard, shortcuts, runHistory })
}

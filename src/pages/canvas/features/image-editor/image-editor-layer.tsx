/*
 * Draws what the host's state asks for: the editor surface, else the tool picker, else nothing. A
 * pick runs through the host, and its success replaces the picker with the editor by changing that
 * state. A failure comes back to the dialog as a sentence, and the dialog stays for another try.
 */
import { WandSparkles } from 'lucide-react'
import { type ComponentType, Suspense, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { ExtensionRow } from '#shared/bridge/extensions.ts'
import { Button } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { Notice } from '#pages/ui/notice.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import type { ImageEditorHost } from './image-editor-host.ts'
import type { EditorSurfaceProps } from './ports.ts'
import { useDialogFocusTrap } from './use-dialog-focus-trap.ts'
import '#pages/ui/dialog.css'

export interface ImageEditorLayerProps {
  readonly host: ImageEditorHost
  /** May be loaded on demand; nothing is shown meanwhile. */
  readonly surface: ComponentType<EditorSurfaceProps>
}

export function ImageEditorLayer({ host, surface: Surface }: ImageEditorLayerProps) {
  const { editor, pickerNodeId } = useStore(host)
  if (editor)
    return (
      <Suspense>
        <Surface {...editor} />
      </Suspense>
    )
  if (!pickerNodeId) return null
  return (
    <ImageExtensionPicker
      tools={host.getTools()}
      onPick={(tool) => host.openImageWithTool(pickerNodeId, tool)}
      onClose={host.closePicker}
    />
  )
}

export interface ImageExtensionPickerProps {
  readonly tools: readonly ExtensionRow[]
  readonly onPick: (tool: ExtensionRow) => Promise<void>
  readonly onClose: () => void
}

export function ImageExtensionPicker({ tools, onPick, onClose }: ImageExtensionPickerProps) {
  const dialog = useRef<HTMLDivElement>(null)
  // Kept as one value so that the busy flag and the message change together; a new pick clears the
  // old failure.
  const [{ busy, error }, setStatus] = useState({ busy: false, error: '' })
  // The focus trap, the backdrop and the close button all go through here, so none of them can
  // dismiss the dialog while a pick is running and its failure may still need showing.
  const close = () => busy || onClose()
  useDialogFocusTrap(dialog, close)

  async function pick(tool: ExtensionRow): Promise<void> {
    setStatus({ busy: true, error: '' })
    // Both outcomes become a text, empty for success. The one update below thus ends busy in
    // either case, and the click handler can drop the promise without an unhandled rejection.
    const failure = await onPick(tool).then(
      () => '',
      (thrown: unknown) => (thrown instanceof Error ? thrown.message : '扩展未能打开。'),
    )
    setStatus({ busy: false, error: failure })
  }

  // The portal places the dialog directly under the body. A press inside the dialog also bubbles
  // to the backdrop, but its target is then a deeper element, so only a press on the backdrop
  // itself closes.
  return createPortal(
    <div
      className="ui-dialog-backdrop"
      {...IGNORE_CANVAS_GESTURE}
      onPointerDown={(event) => event.target === event.currentTarget && close()}
    >
      <div ref={dialog} className="ui-dialog" style={{ width: 360 }} role="dialog" aria-modal aria-label="选择图片扩展">
        <header>
          <h2>选择图片扩展</h2>
          <Button variant="quiet" size="small" disabled={busy} onClick={close}>
            关闭
          </Button>
        </header>
        <div className="ui-dialog-body">
          {error && <Notice tone="failure">{error}</Notice>}
          {tools.map((tool) => (
            <Button key={tool.id} size="large" icon={WandSparkles} disabled={busy} onClick={() => void pick(tool)}>
              {tool.title}
            </Button>
          ))}
        </div>
      </div>
    </div>,
    document.body,
  )
}

/*
 * Lays out the editor's page and connects it to the stores of the editor core. Each part
 * subscribes with `useStore` to what it shows, and its buttons call the core or the helpers that
 * the keyboard uses too. The chosen tool is looked up here from its id and decides what the stage
 * and the side panel get. `useKeys` listens on the window and tells the stage when a drag is to
 * move the view.
 */
import { Maximize, Redo2, Undo2, X, ZoomIn, ZoomOut } from 'lucide-react'
import { Fragment, useEffect, useEffectEvent, useState } from 'react'
import { Button, IconButton } from '../ui/button.tsx'
import { Spinner } from '../ui/progress.tsx'
import { ToastStack } from '../ui/toasts.tsx'
import { useStore } from '../ui/use-store.ts'
import type { EditorCore } from './editor/create-editor.ts'
import type { EditorTool } from './editor/types.ts'
import { fit, handleKey, zoomStep, zoomTo } from './keys.ts'
import { LayerPanel } from './layers/layer-panel.tsx'
import { Stage } from './stage/stage.tsx'
import './editor.css'

export interface EditorPageProps {
  readonly editor: EditorCore
  readonly tools: readonly EditorTool[]
  /**
   * Reached from the button in the top bar and, like copy and paste, handed to `handleKey`.
   */
  readonly save: () => void
  readonly copy: () => void
  readonly paste: () => void
}

export function EditorPage(props: EditorPageProps) {
  const { editor, tools, save } = props
  const toolId = useStore(editor.toolId)
  // An id that no tool has falls back to the first one, so the list must not be empty.
  const tool = tools.find(({ id }) => id === toolId) ?? tools[0]!
  const isPanning = useKeys(props)
  return (
    <div className="editor-page">
      <TopBar editor={editor} save={save} />
      <nav className="editor-tools" aria-label="工具">
        {tools.map((each, index) => (
          <Fragment key={each.id}>
            {index > 0 && tools[index - 1]!.section !== each.section && <hr />}
            <IconButton
              icon={each.icon}
              label={each.key ? `${each.label}（${each.key.toUpperCase()}）` : each.label}
              aria-pressed={each === tool}
              onClick={() => editor.toolId.set(each.id)}
            />
          </Fragment>
        ))}
      </nav>
      <Stage editor={editor} tool={tool} isPanning={isPanning} />
      <aside className="editor-side">
        <section className="editor-tool-panel" aria-label={tool.label}>
          <h2>{tool.label}</h2>
          {tool.Panel && <tool.Panel key={tool.id} editor={editor} />}
        </section>
        <LayerPanel editor={editor} />
      </aside>
      <ToastStack toasts={editor.toasts} />
    </div>
  )
}

/** Answers whether the space bar is held down: the pointer then moves the view. */
function useKeys({ editor, tools, save, copy, paste }: EditorPageProps): boolean {
  const [isPanning, setPanning] = useState(false)
  // An effect event sees the props of the latest render, so the listeners below can be added once
  // and still reach the current tools and callbacks.
  const press = useEffectEvent((event: KeyboardEvent) => {
    // In a field the space bar types and on a button it presses, so there it must not start
    // panning. Such a press goes on to `handleKey`, as other keys do.
    const isFree = !(event.target instanceof Element && event.target.matches('input, textarea, select, button'))
    if (event.key === ' ' && isFree) {
      // Otherwise the browser would scroll the page by the space bar.
      event.preventDefault()
      setPanning(true)
    } else if (handleKey({ editor, tools, save, copy, paste }, event)) event.preventDefault()
  })
  useEffect(() => {
    const down = (event: KeyboardEvent) => press(event)
    // Looks at no target: the focus may have moved to a field since the press, and panning has to
    // end all the same.
    const up = (event: KeyboardEvent) => event.key === ' ' && setPanning(false)
    // A window that has lost the focus gets no keyup, and panning would stay on after the key is
    // released.
    const leave = () => setPanning(false)
    window.addEventListener('keydown', down)
    window.addEventListener('keyup', up)
    window.addEventListener('blur', leave)
    return () => {
      window.removeEventListener('keydown', down)
      window.removeEventListener('keyup', up)
      window.removeEventListener('blur', leave)
    }
  }, [])
  return isPanning
}

function TopBar({ editor, save }: Pick<EditorPageProps, 'editor' | 'save'>) {
  // The label of the step that each button would take, or null, which disables the button.
  const { undo, redo } = useStore(editor.state)
  // Of several works this is the one begun last, so the cancel button stops that one and the next
  // then takes its place.
  const running = useStore(editor.running)
  return (
    <header className="editor-bar">
      <IconButton icon={Undo2} label={undo ? `撤销“${undo}”` : '撤销'} disabled={!undo} onClick={editor.undo} />
      <IconButton icon={Redo2} label={redo ? `重做“${redo}”` : '重做'} disabled={!redo} onClick={editor.redo} />
      <div className="editor-running" role="status">
        {running && (
          <>
            <Spinner />
            <span className="ui-ellipsis">{running.label}</span>
            <IconButton icon={X} label="取消" size="small" onClick={running.cancel} />
          </>
        )}
      </div>
      <Zoom editor={editor} />
      <Button variant="primary" onClick={save}>
        保存到画布
      </Button>
    </header>
  )
}

function Zoom({ editor }: Pick<EditorPageProps, 'editor'>) {
  // Below 10% one decimal is kept, because whole numbers would hide small steps: 0.025 reads 2.5%,
  // while 0.333 reads 33%.
  const { scale } = useStore(editor.view)
  return (
    <div className="editor-zoom">
      <IconButton icon={ZoomOut} label="缩小" size="small" onClick={() => zoomStep(editor, -1)} />
      <button type="button" title="实际大小" onClick={() => zoomTo(editor, 1)}>
        {scale < 0.1 ? (scale * 100).toFixed(1) : Math.round(scale * 100)}%
      </button>
      <IconButton icon={ZoomIn} label="放大" size="small" onClick={() => zoomStep(editor, 1)} />
      <IconButton icon={Maximize} label="适应窗口" size="small" onClick={() => fit(editor)} />
    </div>
  )
}

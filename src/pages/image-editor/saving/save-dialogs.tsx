/*
 * Shows the dialog that fits the saver's current phase and passes the user's answers back to the
 * saver. The phase is the shared state: components subscribe to it and never set it themselves, so
 * a dialog disappears when the saver moves on. The choice of artboards is the one thing kept
 * locally, until it is handed over. A resumed save reuses the same dialogs and adds a way to retry
 * when nothing is under way.
 */
import { useState } from 'react'
import { Button } from '../../ui/button.tsx'
import { Dialog } from '../../ui/dialog.tsx'
import { Notice } from '../../ui/notice.tsx'
import { ProgressBar } from '../../ui/progress.tsx'
import { ToastStack } from '../../ui/toasts.tsx'
import { useStore } from '../../ui/use-store.ts'
import type { EditorCore } from '../editor/create-editor.ts'
import type { Saver } from './saver.ts'

interface DialogsProps {
  readonly editor: EditorCore
  readonly saver: Saver
}

export function SaveDialogs({ editor, saver }: DialogsProps) {
  // Subscribes to the phase, so each change draws the matching dialog anew; while editing, nothing
  // is shown.
  const phase = useStore(saver.phase)
  if (phase.kind === 'choosing') return <ArtboardChoice editor={editor} saver={saver} />
  if (phase.kind === 'preparing' || phase.kind === 'sending') {
    // Once the design is on its way, it can no longer be called back.
    const cancel = phase.kind === 'preparing' && (
      <Button data-autofocus onClick={() => editor.running.getSnapshot()?.cancel()}>
        取消
      </Button>
    )
    return (
      <Dialog title="正在保存到画布" description="保存后编辑器会自动关闭。" width={360} actions={cancel}>
        <ProgressBar label="正在保存" />
      </Dialog>
    )
  }
  if (phase.kind !== 'failed') return null
  // Names what `leave` will do: it returns to the design, or closes the editor when a resumed save
  // may not be edited.
  const leaving = saver.canEdit ? '继续编辑' : '关闭'
  return (
    <Dialog
      title="图片还没有保存"
      description={phase.sentence}
      onClose={saver.leave}
      closeLabel={leaving}
      actions={
        <>
          <Button variant="quiet" onClick={saver.leave}>
            {leaving}
          </Button>
          {saver.canEdit && <Button onClick={() => void saver.exportPictures()}>导出图片</Button>}
          <Button variant="primary" data-autofocus onClick={() => void saver.sendAgain()}>
            再次保存
          </Button>
        </>
      }
    />
  )
}

function ArtboardChoice({ editor, saver }: DialogsProps) {
  const { artboards } = editor.state.getSnapshot().document
  // Holds the ids that are left out, so all artboards are chosen at the start.
  const [left, setLeft] = useState<readonly string[]>([])
  // Filtering keeps the document's order however the boxes were clicked. The saver compares
  // artboard lists item by item, so the same choice after a failed save is recognised and sent
  // under the same request.
  const chosen = artboards.filter(({ id }) => !left.includes(id))
  return (
    <Dialog
      title="保存哪些画板"
      description="每个画板会成为画布上的一张图片。"
      onClose={saver.leave}
      actions={
        <Button variant="primary" disabled={chosen.length === 0} onClick={() => void saver.saveArtboards(chosen)}>
          保存{chosen.length}个画板
        </Button>
      }
    >
      <ul className="editor-choice">
        {artboards.map(({ id, name, width, height }) => (
          <li key={id}>
            <label>
              <input
                type="checkbox"
                checked={!left.includes(id)}
                onChange={() => setLeft(left.includes(id) ? left.filter((each) => each !== id) : [...left, id])}
              />
              <span className="ui-ellipsis">{name}</span>
              <small>
                {width} × {height}
              </small>
            </label>
          </li>
        ))}
      </ul>
    </Dialog>
  )
}

/** A save that was broken off is finished by itself; nothing can be edited meanwhile. */
export function ResumedSave({ editor, saver, close }: DialogsProps & { readonly close: () => void }) {
  // In a resumed save, `editing` means that no attempt is running: it is the saver's starting
  // phase, and also where it returns when preparing ends without a submission. A failed sending is
  // shown by SaveDialogs instead.
  const phase = useStore(saver.phase)
  const retry = (
    <>
      <Button onClick={close}>关闭</Button>
      <Button variant="primary" onClick={() => void saver.resume()}>
        再试一次
      </Button>
    </>
  )
  return (
    <div className="editor-waiting">
      {phase.kind === 'editing' && (
        <Notice tone="failure" actions={retry}>
          上次的保存还没有完成，原图片和已保存的内容没有变化。
        </Notice>
      )}
      <SaveDialogs editor={editor} saver={saver} />
      <ToastStack toasts={editor.toasts} />
    </div>
  )
}

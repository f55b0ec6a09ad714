import { useState } from 'react'
import { Button } from '../../ui/button.tsx'
import { Dialog } from '../../ui/dialog.tsx'
import { ProgressBar } from '../../ui/progress.tsx'
import { useStore } from '../../ui/use-store.ts'
import type { EditorCore } from '../editor/create-editor.ts'
import type { Saver } from './saver.ts'

interface DialogsProps {
  readonly editor: EditorCore
  readonly saver: Saver
}

export function SaveDialogs({ editor, saver }: DialogsProps) {
  const phase = useStore(saver.phase)
  if (phase.kind === 'choosing') return <ArtboardChoice editor={editor} saver={saver} />
  if (phase.kind === 'sending') {
    return (
      <Dialog title="正在保存到画布" description="保存后编辑器会自动关闭。" width={360}>
        <ProgressBar label="正在保存" />
      </Dialog>
    )
  }
  if (phase.kind !== 'failed') return null
  return (
    <Dialog
      title="图片还没有保存"
      description={phase.sentence}
      onClose={saver.continueEditing}
      closeLabel="继续编辑"
      actions={
        <>
          <Button variant="quiet" onClick={saver.continueEditing}>
            继续编辑
          </Button>
          <Button onClick={() => void saver.exportPictures()}>导出图片</Button>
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
  const [left, setLeft] = useState<readonly string[]>([])
  const chosen = artboards.filter(({ id }) => !left.includes(id))
  return (
    <Dialog
      title="保存哪些画板"
      description="每个画板会成为画布上的一张图片。"
      onClose={saver.continueEditing}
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

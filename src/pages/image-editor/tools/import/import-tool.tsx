/*
 * Shows the import panel, which starts a file import or a paste and asks what an import leaves
 * open. importFile resolves to a question or null, and that value alone decides which dialog is
 * shown. Closing a dialog sets it back to null. For a chosen layer that came from a page, the
 * panel also offers to draw it anew.
 */
import { FileInput } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../../ui/button.tsx'
import { Dialog } from '../../../ui/dialog.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { pastePicture } from '../../clipboard.ts'
import type { Editor, EditorTool, ToolProps } from '../../editor/types.ts'
import { chosenLayer } from '../../layers/commands.ts'
import { sharperBy } from '../sharpness.ts'
import { importFile, importFlat, importLayers, type ImportQuestion } from './import-file.ts'
import { PageDialog } from './page-dialog.tsx'
import { redrawPage } from './pages.ts'

export const createImportTool = (): EditorTool => ({
  id: 'import',
  label: '导入',
  icon: FileInput,
  section: 'insert',
  Panel: ImportPanel,
})

function ImportPanel({ editor }: ToolProps) {
  // Holds at most one question. A new import replaces it with its own result, and null means no
  // dialog.
  const [question, setQuestion] = useState<ImportQuestion | null>(null)
  const isBusy = useStore(editor.running) !== null
  return (
    <>
      <div className="editor-row">
        <Button
          size="small"
          icon={FileInput}
          disabled={isBusy}
          onClick={() => void importFile(editor).then(setQuestion)}
        >
          选择文件
        </Button>
        <Button size="small" disabled={isBusy} onClick={() => void pastePicture(editor)}>
          粘贴图片
        </Button>
      </div>
      <p className="editor-hint">图片（PNG、JPEG、WebP、TIFF）、分层文件（PSD、PSB）和页面（PDF、AI）会成为新图层。</p>
      <KeptPage editor={editor} />
      {question?.kind === 'pages' && (
        <PageDialog editor={editor} file={question.file} close={() => setQuestion(null)} />
      )}
      {question?.kind === 'simplified' && (
        <SimplifiedDialog editor={editor} question={question} close={() => setQuestion(null)} />
      )}
    </>
  )
}

/** A page that was scaled can be drawn anew from its file. */
function KeptPage({ editor }: ToolProps) {
  // Follows the editor's state, so the button comes and goes with the chosen layer. It is disabled
  // when sharperBy gives null, the same test on which redrawPage returns without doing anything.
  const layer = chosenLayer(useStore(editor.state))
  if (layer?.kind !== 'pixels' || layer.drawnFrom?.kind !== 'page') return null
  return (
    <div className="editor-row">
      <Button size="small" disabled={sharperBy(layer) === null} onClick={() => void redrawPage(editor, layer)}>
        按现在的大小重新绘制
      </Button>
    </div>
  )
}

interface SimplifiedProps {
  readonly editor: Editor
  /**
   * Narrowed to the one kind that carries a name and the file's layers, so both can be read
   * without a further check.
   */
  readonly question: Extract<ImportQuestion, { readonly kind: 'simplified' }>
  readonly close: () => void
}

const MOST_NAMES = 12

function SimplifiedDialog({ editor, question: { name, psd }, close }: SimplifiedProps) {
  // Makes a click handler for either import, as both take the same arguments. The dialog closes
  // first and the import runs on without it; name and psd are held by the closure, so clearing the
  // question doesn't lose them.
  const act = (add: typeof importFlat) => () => {
    close()
    void add(editor, name, psd)
  }
  // With 15 simplified layers the list shows 12 and a line for the other 3. With 12 or fewer this
  // is zero or negative, and that line is left out.
  const hidden = psd.simplified.length - MOST_NAMES
  return (
    <Dialog
      title="有些图层看起来会不同"
      description="这些图层的效果、调整或混合模式不能保留。也可以导入整张图片，它和原来完全一样，但不分图层。"
      onClose={close}
      closeLabel="取消"
      actions={
        <>
          <Button onClick={act(importFlat)}>导入整张图片</Button>
          <Button variant="primary" data-autofocus onClick={act(importLayers)}>
            导入图层
          </Button>
        </>
      }
    >
      <ul className="editor-names">
        {psd.simplified.slice(0, MOST_NAMES).map((layer, index) => (
          <li key={index} className="ui-ellipsis">
            {layer}
          </li>
        ))}
        {hidden > 0 && <li>还有{hidden}个图层</li>}
      </ul>
    </Dialog>
  )
}

/*
 * Builds the export tool: a panel where the user picks a format and its settings, then exports the
 * artboard or copies it or the chosen layer. The settings live in one store per created tool. The
 * panel reads that store together with the editor's state, writes each change back to it, and
 * passes the current values to exportArtboard. While the editor has work running, all three
 * buttons are disabled.
 */
import { FileOutput } from 'lucide-react'
import { DPI } from '#shared/extensions/editor/clean-format.ts'
import { EXPORT_FORMATS, type ImageExport } from '#shared/extensions/editor/formats.ts'
import { createStore, type Store } from '#shared/kit/store.ts'
import { Button } from '../../../ui/button.tsx'
import { Select } from '../../../ui/field.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { copyPicture } from '../../clipboard.ts'
import { ColorField } from '../../controls/color-field.tsx'
import { NumberField } from '../../controls/number-field.tsx'
import { Slider } from '../../controls/slider.tsx'
import type { EditorTool, ToolProps } from '../../editor/types.ts'
import { ArtboardChoice } from '../artboard-choice.tsx'
import { copyArtboard, exportArtboard, type ExportSettings } from './export-artboard.ts'

/**
 * Keyed by every export format, so a format added to ImageExport fails type checking here until it
 * has a label.
 */
const FORMAT_NAMES: Readonly<Record<ImageExport['format'], string>> = {
  png: 'PNG 图片',
  jpeg: 'JPEG 图片',
  webp: 'WebP 图片',
  tiff: 'TIFF 图片',
  psd: 'PSD 分层文件',
}
const FORMATS = EXPORT_FORMATS.map((value) => ({ value, label: FORMAT_NAMES[value] }))

export function createExportTool(): EditorTool {
  // Held outside the panel component, so the choices outlast the panel being closed and opened
  // again.
  const settings = createStore<ExportSettings>({ format: 'png', dpi: 300, quality: 90, ground: '#ffffff' })
  return {
    id: 'export',
    label: '导出',
    icon: FileOutput,
    section: 'output',
    Panel: ({ editor }) => <ExportPanel editor={editor} settings={settings} />,
  }
}

function ExportPanel({ editor, settings }: ToolProps & { readonly settings: Store<ExportSettings> }) {
  const { document, artboardId, layerId } = useStore(editor.state)
  const isBusy = useStore(editor.running) !== null
  const chosen = useStore(settings)
  // Fields that don't matter for the chosen format are hidden, yet their values stay in the store
  // and still go along with the export. The hint below turns pixels into a printed width: 2480
  // pixels at 300 per inch are 2480 / 300 × 2.54 = 21.0 centimetres.
  const { format, dpi, quality, ground } = chosen
  // Merges into the store's latest value and not into the rendered one, so two changes before the
  // next render don't undo each other.
  const set = (change: Partial<ExportSettings>) => settings.set({ ...settings.getSnapshot(), ...change })
  // Relies on artboardId naming an artboard of the document; otherwise reading its width below
  // would throw.
  const artboard = document.artboards.find(({ id }) => id === artboardId)!
  return (
    <>
      <ArtboardChoice editor={editor} />
      <Select label="格式" value={format} options={FORMATS} onChange={(next) => set({ format: next })} />
      {(format === 'jpeg' || format === 'webp') && (
        <Slider label="质量" value={quality} min={10} max={100} onChange={(next) => set({ quality: next })} />
      )}
      {format === 'jpeg' && (
        <div className="editor-row">
          <ColorField label="透明处的颜色" value={ground} onChange={(next) => set({ ground: next })} />
        </div>
      )}
      {(format === 'tiff' || format === 'psd') && (
        <div className="editor-row">
          <NumberField label="分辨率" value={dpi} {...DPI} onChange={(next) => set({ dpi: next })} />
        </div>
      )}
      <p className="editor-hint">
        {artboard.width} × {artboard.height} 像素
        {(format === 'tiff' || format === 'psd') &&
          `，每英寸${dpi}像素时印出来宽${((artboard.width / dpi) * 2.54).toFixed(1)}厘米`}
      </p>
      <div className="editor-row">
        <Button
          size="small"
          icon={FileOutput}
          disabled={isBusy}
          onClick={() => void exportArtboard(editor, artboard, chosen)}
        >
          导出
        </Button>
        <Button size="small" disabled={isBusy} onClick={() => void copyArtboard(editor, artboard)}>
          复制画板
        </Button>
        <Button size="small" disabled={isBusy || !layerId} onClick={() => void copyPicture(editor)}>
          复制图层
        </Button>
      </div>
    </>
  )
}

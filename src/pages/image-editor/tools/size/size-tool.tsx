/*
 * Offers a panel that sets a new size for the whole picture or for the chosen layer. The component
 * keeps only the target, the proportion switch and the typed numbers; the rest is worked out from
 * the scene at each render. Applying passes a size to `resampleLayer`, or two factors to
 * `resamplePicture`.
 */
import { Scaling } from 'lucide-react'
import { useState } from 'react'
import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import { Button } from '../../../ui/button.tsx'
import { Segmented, Switch } from '../../../ui/field.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { NumberField } from '../../controls/number-field.tsx'
import type { Size } from '../../document/types.ts'
import type { EditorTool, ToolProps } from '../../editor/types.ts'
import { chosenLayer } from '../../layers/commands.ts'
import { resampleLayer, resamplePicture } from './resampling.ts'

type Target = 'picture' | 'layer'

const TARGETS = [
  { value: 'picture', label: '整张图片' },
  { value: 'layer', label: '当前图层' },
] as const

export const createSizeTool = (): EditorTool => ({
  id: 'size',
  label: '图像大小',
  icon: Scaling,
  section: 'move',
  Panel: SizePanel,
})

function SizePanel({ editor }: ToolProps) {
  const scene = useStore(editor.state)
  const [target, setTarget] = useState<Target>('picture')
  const [keepsShape, setKeepsShape] = useState(true)
  const [typed, setTyped] = useState<(Size & { readonly from: Size }) | null>(null)
  const layer = chosenLayer(scene)
  const artboard = scene.document.artboards.find(({ id }) => id === scene.artboardId)!
  // Without a pixel layer the fields fall back on the artboard, and the button stays disabled for
  // the layer target. This object also marks which picture a typed size belongs to.
  const from: Size = target === 'picture' || layer?.kind !== 'pixels' ? artboard : layer.raster
  // What was typed for another picture is forgotten.
  const { width, height } = typed?.from === from ? typed : from

  // Each field changes one side, and the other follows from the original proportions, so rounding
  // doesn't add up while typing. From 400 by 300, a width of 200 gives a height of 150.
  const set = (change: Partial<Size>) => {
    const ratio = from.height / from.width
    const next = { width, height, ...change }
    if (keepsShape && change.width) next.height = Math.max(1, Math.round(change.width * ratio))
    if (keepsShape && change.height) next.width = Math.max(1, Math.round(change.height / ratio))
    setTyped({ ...next, from })
  }
  // Only the current artboard is measured for the picture; `resamplePicture` checks all of them.
  const isTooLarge = width * height > MAX_PIXELS || Math.max(width, height) > MAX_SIDE
  const isSame = width === from.width && height === from.height

  return (
    <>
      <Segmented label="调整对象" value={target} options={TARGETS} onChange={setTarget} />
      <div className="editor-row">
        <NumberField label="宽" value={width} min={1} max={MAX_SIDE} onChange={(next) => set({ width: next })} />
        <NumberField label="高" value={height} min={1} max={MAX_SIDE} onChange={(next) => set({ height: next })} />
      </div>
      <Switch label="保持比例" value={keepsShape} onChange={setKeepsShape} showLabel />
      {isTooLarge && <p className="editor-hint">图片最多约2500万像素，边长最多{MAX_SIDE}。</p>}
      <Button
        size="small"
        disabled={isTooLarge || isSame || (target === 'layer' && layer?.kind !== 'pixels')}
        onClick={() => {
          // The button is enabled for this target only with a pixel layer, so `layer` exists here.
          // The picture needs factors instead, because other artboards and layers have sizes of
          // their own.
          if (target === 'layer') void resampleLayer(editor, layer!.id, { width, height })
          else void resamplePicture(editor, width / from.width, height / from.height)
        }}
      >
        应用
      </Button>
    </>
  )
}

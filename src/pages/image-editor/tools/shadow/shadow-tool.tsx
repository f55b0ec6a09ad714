/*
 * Adds a shadow to a pixel layer and lets the user change, move or remove it, from the panel or by
 * dragging on the picture. While a slider, the colour field or the pointer is moving, a changed
 * document is only previewed; the final value is written with a named layer change. Both ways
 * build the layer through the same helper, which also drops the shadow already drawn.
 */
import { Eclipse, Trash2 } from 'lucide-react'
import { SHADOW_LIMITS } from '#shared/extensions/editor/parameters/shadow.ts'
import type { ShadowParameters } from '#shared/extensions/editor/parameters/types.ts'
import { clamp } from '#shared/kit/values.ts'
import { Button, IconButton } from '../../../ui/button.tsx'
import { Segmented } from '../../../ui/field.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { ColorField } from '../../controls/color-field.tsx'
import { Slider } from '../../controls/slider.tsx'
import { boundsOfLayer, isLocked, updateLayer } from '../../document/layers.ts'
import type { Layer, PixelLayer } from '../../document/types.ts'
import type { Editor, EditorTool, ToolPointer, ToolProps } from '../../editor/types.ts'
import { chosenLayer } from '../../layers/commands.ts'

const MODES = [
  { value: 'drop', label: '投影' },
  { value: 'floor', label: '落地阴影' },
] as const

/**
 * The longer side of the layer's bounds. The layer must have bounds; the callers here pass pixel
 * layers only.
 */
const sideOf = (layer: Layer): number => {
  const { width, height } = boundsOfLayer(layer)!
  return Math.max(width, height)
}

/** What a shadow begins with, to be seen on a layer of this size. */
function newShadow(layer: PixelLayer, mode: ShadowParameters['mode']): ShadowParameters {
  const side = sideOf(layer)
  // Distance and blur follow the layer's size within limits. A side of 1000 gives an offset of 20
  // and a blur of 25, a side of 100 gets the least, 4 and 4, and one of 4000 the most, 48 and 64.
  // A floor shadow starts without an offset.
  const offset = mode === 'drop' ? Math.round(clamp(side / 50, 4, 48)) : 0
  const blur = Math.round(clamp(side / 40, 4, 64))
  return { mode, offsetX: offset, offsetY: offset, blur, opacity: 0.5, color: '#000000', stretch: 0.3 }
}

/**
 * Returns a function from layer to layer, as both the preview and the committed change need one.
 * Null parameters remove the shadow. Otherwise drawn is set to null, because a raster made from
 * the former parameters would no longer fit. Layers of other kinds come back unchanged.
 */
const withShadow = (parameters: ShadowParameters | null) => (layer: Layer) =>
  layer.kind === 'pixels' ? { ...layer, shadow: parameters && { parameters, drawn: null } } : layer

const show = (editor: Editor, layer: Layer, parameters: ShadowParameters): void =>
  editor.preview(updateLayer(editor.state.getSnapshot().document, layer.id, withShadow(parameters)))

/** The shadow follows the pointer, wherever it is taken hold of. */
function press(editor: Editor, start: ToolPointer) {
  const scene = editor.state.getSnapshot()
  const layer = chosenLayer(scene)
  // Without a shadow to move, or on a locked layer, no drag begins.
  if (layer?.kind !== 'pixels' || !layer.shadow || isLocked(scene.document, layer.id)) return null
  const before = layer.shadow.parameters
  let next = before
  return {
    move(to: ToolPointer) {
      // Distances are measured from the press and added to the offsets from before it, so rounding
      // does not add up over many moves. With an offset of 20, a pointer going from 100 to 113.4
      // gives 33, and going back to 100 gives 20 again.
      const [x, y] = [Math.round(to.x - start.x), Math.round(to.y - start.y)]
      next = { ...before, offsetX: before.offsetX + x, offsetY: before.offsetY + y }
      show(editor, layer, next)
    },
    // A move always makes a new object, so next is still the same object as before only when there
    // was no move, and a mere click then leaves no change behind.
    end: () => next !== before && editor.changeLayer('移动阴影', layer.id, withShadow(next)),
    cancel: () => editor.preview(null),
  }
}

export const createShadowTool = (): EditorTool => ({
  id: 'shadow',
  label: '阴影',
  icon: Eclipse,
  section: 'adjust',
  cursor: 'move',
  press,
  Panel: ShadowPanel,
})

function ShadowPanel({ editor }: ToolProps) {
  const scene = useStore(editor.state)
  const layer = chosenLayer(scene)
  if (layer?.kind !== 'pixels') return <p className="editor-hint">请先选择一个像素图层或文字图层。</p>
  const locked = isLocked(scene.document, layer.id)
  if (!layer.shadow) {
    return (
      <>
        <div className="editor-row">
          {MODES.map(({ value, label }) => (
            <Button
              key={value}
              size="small"
              disabled={locked}
              onClick={() => editor.changeLayer(`添加${label}`, layer.id, withShadow(newShadow(layer, value)))}
            >
              添加{label}
            </Button>
          ))}
        </div>
        <p className="editor-hint">阴影跟随图层的形状，不透明的整张图片只在边缘外露出阴影。</p>
      </>
    )
  }
  return <ShadowFields editor={editor} layer={layer} parameters={layer.shadow.parameters} disabled={locked} />
}

interface FieldsProps extends ToolProps {
  readonly layer: PixelLayer
  readonly parameters: ShadowParameters
  readonly disabled: boolean
}

type NumberName = keyof typeof SHADOW_LIMITS

function ShadowFields({ editor, layer, parameters, disabled }: FieldsProps) {
  // Each change is laid over the full parameters, so a control names just the value it sets.
  const change = (next: Partial<ShadowParameters>) =>
    editor.changeLayer('阴影', layer.id, withShadow({ ...parameters, ...next }))
  const preview = (next: Partial<ShadowParameters>) => show(editor, layer, { ...parameters, ...next })

  const slider = (name: NumberName, label: string, [min, max]: readonly [number, number], unit: string, bend = 1) => {
    // Percentages are stored as fractions and shown as whole numbers: an opacity of 0.5 appears as
    // 50 with its limits scaled alike, and is divided by 100 again on the way back. Pixels pass
    // through unscaled.
    const scale = unit === '%' ? 100 : 1
    return (
      <Slider
        label={label}
        value={Math.round(parameters[name] * scale)}
        min={min * scale}
        max={max * scale}
        unit={unit}
        bend={bend}
        disabled={disabled}
        onInput={(value) => preview({ [name]: value / scale })}
        onChange={(value) => change({ [name]: value / scale })}
      />
    )
  }
  // Dragging on the picture can take an offset beyond the size of the layer, so the range widens
  // to hold it: a side of 60 with an offset of 250 gives a slider from -250 to 250. The range
  // never gets narrower than 100 either way.
  const reach = Math.max(100, sideOf(layer), Math.abs(parameters.offsetX), Math.abs(parameters.offsetY))
  // The height slider appears for floor shadows alone, but its value is kept when the type
  // changes. The colour field gets the number sign and six digits, without anything that follows
  // them.
  return (
    <>
      <div className="editor-row">
        <Segmented
          label="阴影类型"
          value={parameters.mode}
          options={MODES}
          disabled={disabled}
          onChange={(mode) => change({ mode })}
        />
        <IconButton
          icon={Trash2}
          label="删除阴影"
          size="small"
          disabled={disabled}
          onClick={() => editor.changeLayer('删除阴影', layer.id, withShadow(null))}
        />
      </div>
      {slider('offsetX', '水平位移', [-reach, reach], 'px')}
      {slider('offsetY', '垂直位移', [-reach, reach], 'px')}
      {parameters.mode === 'floor' && slider('stretch', '高度', SHADOW_LIMITS.stretch, '%', 2.5)}
      {slider('blur', '模糊', SHADOW_LIMITS.blur, 'px', 2)}
      {slider('opacity', '不透明度', SHADOW_LIMITS.opacity, '%')}
      <ColorField
        label="阴影颜色"
        value={parameters.color.slice(0, 7).toLowerCase()}
        disabled={disabled}
        onInput={(color) => preview({ color })}
        onChange={(color) => change({ color })}
      />
      <p className="editor-hint">也可以在画面上直接拖动阴影。</p>
    </>
  )
}

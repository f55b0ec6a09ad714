/*
 * Shows the controls of one brush and writes each change straight into the settings store it is
 * given. Size and angle are stored as shown, the four percentages as fractions. The tip is either
 * one of the fixed shapes or a picture, which is asked of the host, scaled down and reduced to one
 * alpha value per pixel before it enters the settings.
 */
import { ImagePlus } from 'lucide-react'
import type { BrushSettings, BrushTip } from '#shared/extensions/editor/parameters/types.ts'
import type { Store } from '#shared/kit/store.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { IconButton } from '../../../ui/button.tsx'
import { Segmented } from '../../../ui/field.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { Slider } from '../../controls/slider.tsx'
import type { Editor, ToolProps } from '../../editor/types.ts'
import { encodeAlpha } from '../../painting/tips.ts'

/**
 * The kind 'image' is not among these, as it needs a picture first and is set through chooseTip.
 */
const TIPS = [
  { value: 'round', label: '圆' },
  { value: 'square', label: '方' },
  { value: 'diamond', label: '菱' },
  { value: 'star', label: '星' },
] as const

const MAX_TIP = 256

export function BrushFields({ editor, settings }: ToolProps & { readonly settings: Store<BrushSettings> }) {
  const brush = useStore(settings)
  // Starts from the store's present value, not from the rendered one, so two changes before the
  // next render do not undo each other.
  const set = (change: Partial<BrushSettings>) => settings.set({ ...settings.getSnapshot(), ...change })
  // The slider moves in whole percent while the store holds fractions: 0.12 is shown as 12, and
  // 150 is stored as 1.5.
  const percent = (key: 'hardness' | 'opacity' | 'flow' | 'spacing', label: string, min: number, max = 100) => (
    <Slider
      label={label}
      value={Math.round(brush[key] * 100)}
      min={min}
      max={max}
      unit="%"
      onInput={(value) => set({ [key]: value / 100 })}
      onChange={(value) => set({ [key]: value / 100 })}
    />
  )
  return (
    <>
      <Slider
        label="大小"
        value={brush.size}
        min={1}
        max={1024}
        unit="px"
        onInput={(size) => set({ size })}
        onChange={(size) => set({ size })}
      />
      {percent('hardness', '硬度', 0)}
      {percent('opacity', '不透明度', 0)}
      {percent('flow', '流量', 1)}
      {percent('spacing', '间距', 1, 150)}
      <Slider
        label="角度"
        value={brush.angle}
        min={-180}
        max={180}
        unit="°"
        onInput={(angle) => set({ angle })}
        onChange={(angle) => set({ angle })}
      />
      <div className="editor-row">
        <Segmented
          label="笔尖"
          value={brush.tip.kind as (typeof TIPS)[number]['value']}
          options={TIPS}
          onChange={(kind) => set({ tip: { kind } })}
        />
        <IconButton
          icon={ImagePlus}
          label="用图片做笔尖"
          size="small"
          aria-pressed={brush.tip.kind === 'image'}
          onClick={() => void chooseTip(editor, (tip) => set({ tip }))}
        />
      </div>
    </>
  )
}

/** Dark parts of the picture paint, light ones do not; a transparent picture paints with what it shows. */
async function chooseTip({ host, run }: Editor, onTip: (tip: BrushTip) => void): Promise<void> {
  await run('正在读取笔尖图片', async () => {
    const file = await host.selectFile('image')
    // Closing the file dialog is no failure and leaves the tip as it was.
    if (file.canceled) return
    if (!isOneOf(file.kind, ['png', 'jpeg', 'webp'])) throw new Error('请选择PNG、JPEG或WebP图片。')
    const tip = await tipOf(new Blob([file.bytes], { type: `image/${file.kind}` }))
    if (!tip) throw new Error('这张图片是空白的，不能做笔尖。')
    onTip(tip)
  })
}

async function tipOf(file: Blob): Promise<BrushTip | null> {
  const bitmap = await createImageBitmap(file)
  // Never enlarges. A picture of 1024 by 512 gets the scale 0.25 and becomes 256 by 128; one of
  // 2000 by 2 would round to a height of 0, which the lower limit of 1 prevents.
  const scale = Math.min(1, MAX_TIP / Math.max(bitmap.width, bitmap.height))
  const [width, height] = [
    Math.max(1, Math.round(bitmap.width * scale)),
    Math.max(1, Math.round(bitmap.height * scale)),
  ]
  const context = new OffscreenCanvas(width, height).getContext('2d')!
  context.imageSmoothingQuality = 'high'
  context.drawImage(bitmap, 0, 0, width, height)
  bitmap.close()
  const { data } = context.getImageData(0, 0, width, height)
  const alpha = new Uint8Array(width * height)
  // Decided for the picture as a whole: a single pixel that is not fully opaque makes alpha count
  // everywhere and brightness nowhere.
  const isOpaque = alpha.every((_, index) => data[index * 4 + 3] === 255)
  for (let index = 0; index < alpha.length; index++) {
    const at = index * 4
    // The weights add up to 1, so light stays within 0 to 255. In an opaque picture black gives
    // 255 and white gives 0.
    const light = data[at]! * 0.2126 + data[at + 1]! * 0.7152 + data[at + 2]! * 0.0722
    alpha[index] = isOpaque ? 255 - light : data[at + 3]!
  }
  // Null when no pixel would paint, as with a plain white or a fully transparent picture.
  return alpha.some((value) => value > 0) ? { kind: 'image', width, height, alpha: encodeAlpha(alpha) } : null
}

/*
 * Draws the controls of an adjustment from its parameters: sliders from the list in KINDS, and the
 * other controls according to which keys the parameters have. Each control makes a full copy of
 * the parameters with one value replaced. Sliders and colours preview that copy while they move
 * and commit it at the end, whereas choices, the switch and the seed button commit at once.
 */
import { PAPER_STYLES, SCREEN_SHAPES } from '#shared/extensions/editor/parameters/effects.ts'
import type { ToneKind, ToneParameters } from '#shared/extensions/editor/parameters/types.ts'
import { Button } from '../../../ui/button.tsx'
import { Segmented, Switch } from '../../../ui/field.tsx'
import { Slider } from '../../controls/slider.tsx'
import type { FieldsProps } from './fields.ts'
import { KINDS, newSeed, type NumberControl } from './kinds.ts'
import { TintField } from './tint-field.tsx'

/**
 * The options follow the shared lists of shapes and styles, and only the labels are set here,
 * looked up by value.
 */
const CHOICES = {
  shape: {
    label: '网点形状',
    options: SCREEN_SHAPES.map((value) => ({ value, label: { round: '圆点', line: '线条', square: '方块' }[value] })),
  },
  style: {
    label: '纹理',
    options: PAPER_STYLES.map((value) => ({ value, label: { paper: '纸张', toner: '墨粉', fibers: '纤维' }[value] })),
  },
} as const

type Values = Readonly<Record<string, unknown>>

/**
 * Rounds to four decimals to drop the noise of binary fractions: 0.07 * 100 is 7.000000000000001
 * and becomes 7.
 */
const digits = (value: number): number => Number(value.toFixed(4))

/** Sliders for the numbers of an adjustment, and a control for each of its colours and choices. */
export function PlainFields({ kind, parameters, show, change }: FieldsProps<ToneKind> & { readonly kind: ToneKind }) {
  const values: Values = { ...parameters }
  // The cast hides the name and the value from the compiler, so a caller must pass a key the kind
  // has and a value of its type.
  const withValue = (name: string, value: unknown) => ({ ...values, [name]: value }) as ToneParameters[ToneKind]
  // Scales on the way out and back on the way in: with scale 100, a stored 0.3 is shown as 30, and
  // 45 on the slider is stored as 0.45.
  const number = ({ name, label, min, max, step, unit, scale, bend }: NumberControl) => (
    <Slider
      key={name}
      label={label}
      value={digits((values[name] as number) * scale)}
      min={min}
      max={max}
      step={step}
      unit={unit}
      bend={bend}
      onInput={(value) => show(withValue(name, digits(value / scale)))}
      onChange={(value) => change(withValue(name, digits(value / scale)))}
    />
  )
  // Yields false, which React draws as nothing, when the kind has no such parameter.
  const choice = (name: keyof typeof CHOICES) =>
    name in values && (
      <Segmented
        label={CHOICES[name].label}
        value={values[name] as string}
        options={CHOICES[name].options}
        onChange={(value) => change(withValue(name, value))}
      />
    )
  const tint = (name: 'ink' | 'paper', label: string) =>
    name in values && (
      <TintField
        label={label}
        value={values[name] as string}
        onInput={(color) => show(withValue(name, color))}
        onChange={(color) => change(withValue(name, color))}
      />
    )

  return (
    <>
      {choice('shape')}
      {choice('style')}
      {KINDS[kind].numbers.map(number)}
      {tint('ink', '油墨')}
      {tint('paper', '纸张')}
      {'keepAlpha' in values && (
        <Switch
          label="保留透明度"
          value={values['keepAlpha'] as boolean}
          onChange={(value) => change(withValue('keepAlpha', value))}
          showLabel
        />
      )}
      {kind === 'toneGradient' && (
        <p className="editor-hint">网点取代图层的内容。要铺在图片上，请先新建图层并填充颜色。</p>
      )}
      {'seed' in values && (
        <Button size="small" onClick={() => change(withValue('seed', newSeed()))}>
          换一种分布
        </Button>
      )}
    </>
  )
}

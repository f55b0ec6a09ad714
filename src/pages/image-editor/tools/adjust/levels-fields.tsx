/*
 * Edits the levels of one channel at a time, through three markers over a histogram and through
 * sliders for the same values and the output range. Both ways build a whole new LevelsChannel and
 * hand it to one setter, which previews it while a control moves and commits it at the end. Black
 * stays at least one below white throughout, and the gamma arithmetic relies on that gap.
 */
import { TONE_LIMITS } from '#shared/extensions/editor/parameters/tone.ts'
import type { ChannelName, LevelsChannel } from '#shared/extensions/editor/parameters/types.ts'
import { useState } from 'react'
import { clamp } from '#shared/kit/values.ts'
import { Button } from '../../../ui/button.tsx'
import { Slider } from '../../controls/slider.tsx'
import { ChannelChoice } from './channel-choice.tsx'
import { type FieldsProps, isSame } from './fields.ts'
import { HistogramView } from './histogram-view.tsx'
import { ALL_LEVELS } from './kinds.ts'
import { MarkerTrack } from './marker-track.tsx'

const [LEAST_GAMMA, MOST_GAMMA] = TONE_LIMITS.levels.gamma

/** The middle marker stands where the picture becomes half as bright as its brightest. */
const middleOf = ({ black, white, gamma }: LevelsChannel): number => (black + (white - black) * 0.5 ** gamma) / 255

/**
 * Turns a marker position from 0 to 1 into levels. Index 0 is black, 2 is white, and the remaining
 * one is the middle marker, in the order in which the track lists them.
 */
function withMarker(levels: LevelsChannel, index: number, to: number): LevelsChannel {
  const value = Math.round(to * 255)
  const { black, white } = levels
  if (index === 0) return { ...levels, black: clamp(value, 0, white - 1) }
  if (index === 2) return { ...levels, white: clamp(value, black + 1, 255) }
  // The inverse of middleOf: with black 0 and white 255, a marker at 0.25 gives log 0.25 / log 0.5
  // = 2, and gamma 2 puts it back at 0.25. The part is kept off 0 and 1, whose logarithms would
  // give an infinite or a zero gamma.
  const part = clamp((to * 255 - black) / (white - black), 0.001, 0.999)
  const gamma = clamp(Math.log(part) / Math.log(0.5), LEAST_GAMMA, MOST_GAMMA)
  return { ...levels, gamma: Math.round(gamma * 100) / 100 }
}

export function LevelsFields({ parameters, shown, histogram, show, change }: FieldsProps<'levels'>) {
  const [channel, setChannel] = useState<ChannelName>('rgb')
  // Edits start from the settled values, while the markers are drawn from the shown ones and so
  // follow a running preview.
  const [settled, levels] = [parameters[channel], shown[channel]]

  const set = (next: LevelsChannel, isDone: boolean) => (isDone ? change : show)({ ...parameters, [channel]: next })
  const slider = (name: keyof LevelsChannel, label: string, min: number, max: number, step = 1, bend = 1) => (
    <Slider
      label={label}
      value={settled[name]}
      min={min}
      max={max}
      step={step}
      bend={bend}
      onInput={(value) => set({ ...settled, [name]: value }, false)}
      onChange={(value) => set({ ...settled, [name]: value }, true)}
    />
  )
  return (
    <>
      <ChannelChoice value={channel} onChange={setChannel} />
      <MarkerTrack
        label="输入色阶"
        markers={[
          { label: '黑场', at: levels.black / 255, color: '#000000' },
          { label: '中间调', at: middleOf(levels), color: '#808080' },
          { label: '白场', at: levels.white / 255, color: '#ffffff' },
        ]}
        onMove={(index, to, isDone) => set(withMarker(settled, index, to), isDone)}
      >
        <HistogramView histogram={histogram} channel={channel} />
      </MarkerTrack>
      {slider('black', '黑场', 0, settled.white - 1)}
      {slider('gamma', '中间调', LEAST_GAMMA, MOST_GAMMA, 0.01, 2.4)}
      {slider('white', '白场', settled.black + 1, 255)}
      {slider('outputBlack', '输出黑', 0, 255)}
      {slider('outputWhite', '输出白', 0, 255)}
      <Button size="small" disabled={isSame(settled, ALL_LEVELS)} onClick={() => set(ALL_LEVELS, true)}>
        复原此通道
      </Button>
    </>
  )
}

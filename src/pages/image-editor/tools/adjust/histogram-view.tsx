/*
 * Draws the histogram of one channel as a filled shape stretched to its box, or an empty picture
 * while there is none.
 */
import type { ChannelName } from '#shared/extensions/editor/parameters/types.ts'
import type { Histogram } from './histogram.ts'

interface HistogramViewProps {
  readonly histogram: Histogram | null
  readonly channel: ChannelName
}

/** Fills the box that it lies in. */
export function HistogramView({ histogram, channel }: HistogramViewProps) {
  // One unit across for each value, with the height turned over: a share of 0.25 at value 10 gives
  // L10 75.0.
  const line = histogram?.[channel].map((share, value) => `L${value} ${(100 - share * 100).toFixed(1)}`).join('')
  return (
    <svg className="editor-histogram" viewBox="0 0 255 100" preserveAspectRatio="none" data-channel={channel}>
      {line && <path d={`M0 100${line}L255 100Z`} />}
    </svg>
  )
}

/*
 * Picks how finely run status labels, identity labels and text blocks are rasterised for a zoom
 * and device scale, and answers the ids of the nodes that this changed. The nodes given the high
 * status resolution are remembered between calls, so that those no longer picked go back to the
 * minimum.
 */
import { viewportRasterFactor } from '../constants.ts'
import { sharpenIdentityLabel } from './cards/identity-label.ts'
import type { NodeDisplayState } from './cards/node-display-state.ts'
import { setRasterFactor } from './fonts.ts'
import { setRunChromeResolution } from './run/run-chrome.ts'

const STATUS_FACTOR = { minimum: 2, maximum: 10 }

/** Keeps titles, text blocks and the first few run status labels as sharp as the zoom needs. */
export function createStatusLabelQuality({ maxHighQualityStatusLabels = 8 } = {}) {
  let highQuality: NodeDisplayState[] = []

  /** Answers the nodes to redraw. */
  function syncViewportQuality(visible: readonly NodeDisplayState[], zoom: number, deviceScaleFactor: number) {
    const factor = viewportRasterFactor({ zoom, deviceScaleFactor }, STATUS_FACTOR)
    const taken = visible.filter((state) => state.productionRunChrome).slice(0, maxHighQualityStatusLabels)
    const dropped = highQuality.filter((state) => !taken.includes(state))
    const setStatus = (to: number) => (state: NodeDisplayState) =>
      state.productionRunChrome !== null && setRunChromeResolution(state.productionRunChrome, to)
    highQuality = taken
    // The filters do the work: their callbacks set a resolution and keep a node only if that
    // changed something. A node can appear twice.
    return [
      ...taken.filter(setStatus(factor)),
      ...dropped.filter(setStatus(STATUS_FACTOR.minimum)),
      ...visible.filter(({ identity }) => sharpenIdentityLabel(identity, deviceScaleFactor)),
      ...visible.filter(({ textBlock }) => textBlock && setRasterFactor(textBlock.label, Math.min(6, factor))),
    ].map(({ nodeId }) => nodeId)
  }

  return Object.freeze({ syncViewportQuality })
}

/*
 * Checks that the point offered for taking hold of a node keeps clear of its play mark, on a large
 * card and on a small one. The fake canvas resolves every press to the node `a`, so the outcome
 * hangs on the chosen place alone.
 */
import { expect, it, vi } from 'vitest'
import { screenToWorld } from '#shared/canvas/scene/viewport.ts'
import { createStore } from '#shared/kit/store.ts'
import { testViewport } from '#pages/canvas/testing.ts'
import { playBadgeRadius } from '#pages/canvas/engine/painters/cards/glyphs.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { findNodePoints } from './stage.ts'

it.each([
  { width: 320, height: 180 },
  { width: 100, height: 40 },
])('takes hold of a video of %j beside the mark that would play it', (size) => {
  const root = document.createElement('div')
  vi.spyOn(document, 'elementFromPoint').mockReturnValue(root)
  const frame = { x: 100, y: 50, ...size }
  const viewport = testViewport()
  const canvas = {
    root,
    workspace: {
      sceneStore: createStore({ viewport }),
      camera: { measureFreeRegion: () => ({ visibleRect: frame }) },
      engine: createStore({ getVisibleNodeIds: () => ['a'] }),
      presentedFrames: { getNodeFrame: () => frame },
      getController: () => ({ resolvePointerTargetAtWorld: () => ({ kind: 'node', id: 'a' }) }),
    },
  } as unknown as MeasuredCanvas
  const { x, y } = screenToWorld(findNodePoints(canvas, 1)[0]!, viewport)
  // The point lies a quarter down the card: 45 from the middle at a height of 180, 10 at a height
  // of 40.
  const distance = Math.hypot(x - frame.x - size.width / 2, y - frame.y - size.height / 2)
  expect(distance).toBeGreaterThan(playBadgeRadius(size))
  expect(y).toBeGreaterThan(frame.y)
})

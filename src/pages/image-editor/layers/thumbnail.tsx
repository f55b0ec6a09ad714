/*
 * Draws a small canvas picture of a layer's or a mask's raster in the browser's idle time. The
 * component schedules the drawing again whenever the raster object or its inversion changes, and
 * `draw` picks a reduced level before scaling the result to fit a square.
 */
import { useEffect, useRef } from 'react'
import { reducing } from '../drawing/reduced.ts'
import { finish } from '../document/raster.ts'
import type { Raster } from '../document/types.ts'

const SIDE = 36

/** A small picture of a raster, drawn when there is time. */
export function Thumbnail({ raster, inverted = false }: { readonly raster: Raster; readonly inverted?: boolean }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    // Waits for an idle moment, but for about half a second at most. A newer raster cancels a
    // drawing still waiting, so quick changes do not pile up. Changes are noticed by identity: a
    // raster altered in place would keep its old picture.
    const handle = requestIdleCallback(() => draw(canvas.current!, raster, inverted), { timeout: 500 })
    return () => cancelIdleCallback(handle)
  }, [raster, inverted])
  return <canvas ref={canvas} className="editor-thumbnail" data-mask={raster.channels === 1 || undefined} aria-hidden />
}

function draw(canvas: HTMLCanvasElement, raster: Raster, inverted: boolean): void {
  const side = Math.round(SIDE * devicePixelRatio)
  const longest = Math.max(raster.width, raster.height)
  // The logarithm counts halvings. With a longest edge of 2000 and a side of 72, 2000 / 72 is
  // 27.8, its log2 about 4.8, so level 4. Rounding down leaves the last reduction to `drawImage`;
  // a raster smaller than the side would go negative and gets 0.
  const level = Math.max(0, Math.min(raster.levels, Math.floor(Math.log2(longest / side))))
  const { width, height, data } = finish(reducing(raster, level))
  const small = new OffscreenCanvas(width, height)
  small.getContext('2d')!.putImageData(new ImageData(new Uint8ClampedArray(data.buffer as ArrayBuffer), width), 0, 0)
  canvas.width = canvas.height = side
  const context = canvas.getContext('2d')!
  const scale = Math.min(side / width, side / height)
  // A very long, narrow raster would shrink to less than a pixel across, so at least one is kept.
  const [w, h] = [Math.max(1, width * scale), Math.max(1, height * scale)]
  context.imageSmoothingQuality = 'high'
  if (raster.channels === 1) {
    // A mask's picture is black where it hides.
    context.drawImage(small, (side - w) / 2, (side - h) / 2, w, h)
    // The fill takes its strength from the alpha already drawn: alpha 64 gives white at a quarter,
    // or at three quarters when inverted. Black is then laid behind it, within the same rectangle,
    // so the margins stay clear.
    context.globalCompositeOperation = inverted ? 'source-out' : 'source-in'
    context.fillStyle = '#fff'
    context.fillRect((side - w) / 2, (side - h) / 2, w, h)
    context.globalCompositeOperation = 'destination-over'
    context.fillStyle = '#000'
    context.fillRect((side - w) / 2, (side - h) / 2, w, h)
  } else context.drawImage(small, (side - w) / 2, (side - h) / 2, w, h)
}

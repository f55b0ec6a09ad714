/*
 * Keeps the link surface up to date from two sides: `renderFrame` builds and paints a frame when
 * the scene asks for one, and `animate` advances the last build and repaints it between such
 * frames. Both go through `paint` and then `scheduleLoop`, which starts, keeps or cancels the loop
 * according to the last painted frame. The builder decides what is to be drawn, the painter
 * strokes it, and the fader supplies the opacity of the moving lights.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import type { FrameInput } from '../renderer/frame-results.ts'
import {
  createEdgeFrameBuilder,
  isEmphasized,
  type EdgeFrame,
  type EdgeFrameBuilder,
  type EdgeFrameBuilderNeeds,
} from './edge-frame-builder.ts'
import { createEdgePainter } from './edge-painter.ts'
import { DEFAULT_FLOW_APPEARANCE, type FlowAppearance } from './edge-palette.ts'
import { createMotionFader, pacePaint, PAINT_INTERVAL_MS } from './motion-timing.ts'

export interface EdgeLayerNeeds extends Pick<
  EdgeFrameBuilderNeeds,
  'getHoveredEdgeId' | 'getFrameOverride' | 'getPortAnchorOverride'
> {
  readonly canvas: HTMLCanvasElement
  readonly isEndlessMotionCalm: () => boolean
  readonly isUserInteracting?: () => boolean
  readonly getAppearance?: () => FlowAppearance | undefined
  readonly performanceInstrumentation?: Pick<MeasuringHooks, 'onLinkDraw'>
}

/** All links on one Canvas2D surface, with a loop of its own that runs only while lights move along a link. */
export interface EdgeLayer extends Pick<EdgeFrameBuilder, 'prepare' | 'hitTest' | 'findIntersecting'> {
  readonly renderFrame: (input: FrameInput) => EdgeFrame
  readonly dispose: () => void
}

export function createEdgeLayer(needs: EdgeLayerNeeds): EdgeLayer {
  const { canvas } = needs
  const context = canvas.getContext('2d', { alpha: true })
  if (!context) throw codedError('CANVAS_V3_EDGE_CONTEXT_UNAVAILABLE')
  const paintFrame = createEdgePainter(canvas, context)
  const fader = createMotionFader()
  // Asked anew on each call, so a hidden page or a changed motion setting ends the loop the next
  // time it is scheduled.
  const isFlowMotionEnabled = () => !needs.isEndlessMotionCalm() && !document.hidden
  const isFlowMotionPaused = () => fader.getOpacity() === 0
  const builder = createEdgeFrameBuilder({ ...needs, isFlowMotionEnabled, isFlowMotionPaused })
  const appearance = () => needs.getAppearance?.() ?? DEFAULT_FLOW_APPEARANCE
  let lastFrame: EdgeFrame | null = null
  // The one pending animation frame, or null. `scheduleLoop` never adds a second while this is
  // set.
  let request: number | null = null
  let nextSlot = 0
  let disposed = false

  const fade = (time: number) => fader.update(time, needs.isUserInteracting?.() ?? false, appearance().interaction)

  /** The loop also runs while motion is faded out, since nothing else would bring it back. */
  function wantsLoop(): boolean {
    if (!lastFrame || !isFlowMotionEnabled()) return false
    if (isFlowMotionPaused()) return lastFrame.still.some(isEmphasized) || lastFrame.moving.some(isEmphasized)
    // A flow without any visible range gives the loop nothing to move.
    return lastFrame.flows.some((flow) => flow.v3FlowVisibleRanges.length > 0)
  }

  function scheduleLoop(): void {
    if (wantsLoop()) {
      request ??= requestAnimationFrame(animate)
      return
    }
    if (request !== null) cancelAnimationFrame(request)
    request = null
    nextSlot = 0
  }

  function paint(frame: EdgeFrame): void {
    lastFrame = frame
    if (paintFrame(frame, fader.getOpacity(), appearance())) needs.performanceInstrumentation?.onLinkDraw?.()
  }

  function animate(time: number): void {
    // This handle is used up. Left in place, it would make `??=` in `scheduleLoop` skip the next
    // request, and the loop would stop after one turn.
    request = null
    const pace = pacePaint(time, nextSlot)
    nextSlot = pace.nextSlot
    if (pace.paint) {
      // The fade comes before `advance`, since the builder can ask `isFlowMotionPaused`, which
      // reads the opacity set here.
      const faded = fade(time)
      const frame = builder.advance(time)
      if (frame && (faded || !isFlowMotionPaused())) paint(frame)
    }
    scheduleLoop()
  }

  function renderFrame(input: FrameInput): EdgeFrame {
    if (disposed) throw codedError('CANVAS_V3_EDGE_LAYER_DISPOSED')
    const { dirtyKinds, timestamp } = input.frameReceipt
    // The very first frame doesn't count as user activity, whatever its dirty kinds say.
    if (lastFrame && (dirtyKinds.includes('viewport') || dirtyKinds.includes('drag'))) fader.activity(timestamp)
    fade(timestamp)
    const frame = builder.build(input)
    paint(frame)
    // The scene's frame has just painted, so the loop's next paint is due one interval later.
    nextSlot = timestamp + PAINT_INTERVAL_MS
    scheduleLoop()
    return frame
  }

  return Object.freeze<EdgeLayer>({
    renderFrame,
    prepare: builder.prepare,
    hitTest: builder.hitTest,
    findIntersecting: builder.findIntersecting,
    dispose() {
      disposed = true
      // Without a last frame `wantsLoop` is false, so the call below cancels a pending request.
      lastFrame = null
      scheduleLoop()
      builder.dispose()
      // It goes with the canvas; clearing it would take longer than all else here.
      canvas.width = 0
    },
  })
}

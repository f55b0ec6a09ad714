/*
 * Draws a bar on image nodes that have at least two candidates, with a radio dot for each
 * candidate and buttons that split them off. The layer picks the node ids, a wrapper for each id
 * checks that the node may be edited and supplies the callbacks, and the inner components decide
 * whether there is a bar and draw it. Position and size go straight from the registry and
 * `followZoom` into element styles, so following the camera sets no React state.
 */
import { Image, Images } from 'lucide-react'
import { type KeyboardEvent, type SyntheticEvent, useLayoutEffect, useRef, useState } from 'react'
import { projectImagePresentation } from '#shared/canvas/presentation/generation-presentations.ts'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import type { Size } from '#shared/canvas/types.ts'
import { asRecord, unique } from '#shared/kit/values.ts'
import { IconButton } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { keepInside } from '#pages/ui/events.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import { useScene, useCore } from '../workspace-context.ts'
import { useAttendedNodeIds } from './attended-nodes.ts'
import type { NodeElementRegistry } from './node-element-registry.ts'
import { WorldLayer } from './world-layer.tsx'
import './image-candidate-controls.css'

export interface ImageCandidateControlsProps {
  readonly node: RuntimeNode
  readonly domRegistry: Pick<NodeElementRegistry, 'registerNodeElement' | 'subscribeViewport'>
  readonly onSelect: (nodeId: string, candidateId: string) => unknown
  /**
   * False means that the split did not happen; the bar then asks the user to choose again.
   */
  readonly onSplit: (nodeId: string, all: boolean) => boolean
  readonly onInteract: () => void
}

/** Screen pixels. */
const BAR = { dotWidth: 18, fixedWidth: 77, inset: 10, smallestNodeHeight: 96 }

/**
 * Works in screen pixels. Three candidates give 77 + 3 × 18 = 131 wide, so the node must show at
 * least 151 wide and 96 high.
 */
function measureBar(node: Size, candidateCount: number) {
  const width = BAR.fixedWidth + candidateCount * BAR.dotWidth
  return {
    width,
    inset: BAR.inset,
    visible: node.width >= width + 2 * BAR.inset && node.height >= BAR.smallestNodeHeight,
  }
}

/** The bar keeps its size on screen at every zoom, and goes when the node is too small for it. */
function followZoom(
  frame: HTMLElement,
  bar: HTMLElement,
  count: number,
  registry: ImageCandidateControlsProps['domRegistry'],
) {
  // Zero means that no zoom has arrived yet. A real scale is at least 0.01, so the two cannot be
  // confused.
  let scale = 0
  function layOut(): void {
    if (!scale) return
    // Reads the inline size that the registry wrote on the frame, which avoids a layout read but
    // requires the frame to be registered with size syncing on. A width of 400px at scale 0.5
    // counts as 200 on screen.
    const size = { width: parseFloat(frame.style.width) * scale, height: parseFloat(frame.style.height) * scale }
    const { visible, width, inset } = measureBar(size, count)
    bar.hidden = !visible
    bar.style.width = `${width}px`
    // Undoes the camera's scale: at zoom 0.5 the factor is 2 and the inset 20px, which shows as
    // 10.
    bar.style.setProperty('--candidate-control-scale', String(1 / scale))
    bar.style.setProperty('--candidate-control-inset', `${inset / scale}px`)
  }
  const observer = new ResizeObserver(layOut)
  observer.observe(frame)
  const leaveViewport = registry.subscribeViewport(({ zoom }) => {
    // The registry also reports pans, which leave the bar's size alone. The comparison uses the
    // clamped value, so changes below 0.01 are skipped too.
    if (scale === Math.max(0.01, zoom)) return
    scale = Math.max(0.01, zoom)
    layOut()
  })
  return releaseAll(leaveViewport, () => observer.disconnect())
}

export function ImageCandidateControls(props: ImageCandidateControlsProps) {
  const { node } = props
  const candidateIds = projectImagePresentation(node)?.imageCandidates.map(({ id }) => id) ?? []
  // A single candidate leaves nothing to switch to or split, and a running node gets no bar even
  // if it has older candidates.
  if (candidateIds.length < 2 || node.content.runStatus === 'running') return null
  return <CandidateBar {...props} candidateIds={candidateIds} />
}

function CandidateBar(props: ImageCandidateControlsProps & { readonly candidateIds: readonly string[] }) {
  const { node, domRegistry, candidateIds, onSelect, onSplit, onInteract } = props
  const frame = useRef<HTMLDivElement>(null)
  const bar = useRef<HTMLDivElement>(null)
  const [stale, setStale] = useState(false)
  const count = candidateIds.length
  // Is -1 when the shown asset is not among the candidates. Then no dot is checked, the first dot
  // takes the tab stop, and splitting off the current image is disabled.
  const current = candidateIds.findIndex((id) => id === asRecord(node.content.generatedAsset).id)

  // Registration must come first, because it writes the width and height that `followZoom` reads.
  // The count is a dependency since the bar's width follows from it.
  useLayoutEffect(
    () =>
      releaseAll(
        domRegistry.registerNodeElement(node.id, frame.current!),
        followZoom(frame.current!, bar.current!, count, domRegistry),
      ),
    [domRegistry, node.id, count],
  )

  function onDotKey(event: KeyboardEvent<HTMLElement>) {
    const from = Math.max(0, current)
    // Steps wrap round: with three candidates, left from 0 gives (0 + 3 - 1) % 3 = 2, and right
    // from 2 gives 0.
    const targets: Record<string, number> = {
      ArrowRight: (from + 1) % count,
      ArrowLeft: (from + count - 1) % count,
      Home: 0,
      End: count - 1,
    }
    const index = targets[event.key]
    // Other keys keep their default action, so Tab still leaves the group.
    if (index === undefined) return
    event.preventDefault()
    onSelect(node.id, candidateIds[index]!)
    // The handler sits on the radiogroup, so its buttons are just the dots, in candidate order.
    // Focus is moved by hand because the dots other than the current one have a `tabIndex` of -1.
    event.currentTarget.querySelectorAll('button')[index]?.focus({ preventScroll: true })
  }

  // Runs for keys as well as presses, after `onDotKey` when the key came from a dot, since the
  // event bubbles outwards.
  const interact = (event: SyntheticEvent) => {
    keepInside(event)
    onInteract()
  }
  // A later split that succeeds clears the message again.
  const split = (all: boolean) => setStale(!onSplit(node.id, all))

  return (
    <div ref={frame} className="canvas-v3-image-candidate-frame" {...IGNORE_CANVAS_GESTURE}>
      <div
        ref={bar}
        role="group"
        aria-label="候选切换与拆分"
        onPointerDown={interact}
        onKeyDown={interact}
        onClick={keepInside}
        onDoubleClick={keepInside}
      >
        <div role="radiogroup" aria-label="图片候选" onKeyDown={onDotKey}>
          {candidateIds.map((id, index) => (
            <button
              key={id}
              type="button"
              role="radio"
              aria-label={`切换到候选 ${index + 1}`}
              title={`候选 ${index + 1} / ${count}`}
              aria-checked={index === current}
              tabIndex={index === Math.max(0, current) ? 0 : -1}
              onClick={() => onSelect(node.id, id)}
            />
          ))}
        </div>
        <hr />
        <IconButton
          icon={Image}
          size="small"
          label="拆分单图"
          title="拆分当前图为独立节点"
          disabled={current < 0}
          onClick={() => split(false)}
        />
        <IconButton
          icon={Images}
          size="small"
          label="拆分全部"
          title="拆分全部为独立节点"
          onClick={() => split(true)}
        />
        {stale && <p role="status">图片已变化，请重新选择。</p>}
      </div>
    </div>
  )
}

function ControlsOfNode({ nodeId }: { readonly nodeId: string }) {
  const { sceneStore, nodeElements, slots, session, getController, canEditNode } = useCore()
  // The content stays the same object while the node is dragged.
  const content = useScene(({ nodesById }) => nodesById.get(nodeId)?.content)
  // Read without subscribing, so the frame in it can be out of date during a drag. The bar does
  // not use that frame: its position comes from the registry.
  const node = sceneStore.getSnapshot().nodesById.get(nodeId)
  if (!content || !node || !canEditNode(nodeId)) return null

  // Using the bar also selects its node, as the press does not go on to the canvas.
  function onInteract() {
    getController()?.markUserInteractionStarted()
    session.selectNode(nodeId)
  }

  const { selectImageCandidate: onSelect, splitImageCandidates: onSplit } = slots
  return (
    <ImageCandidateControls
      node={node}
      domRegistry={nodeElements}
      onSelect={onSelect}
      onSplit={onSplit}
      onInteract={onInteract}
    />
  )
}

export function ImageCandidateLayer() {
  // Over a bar the engine sees no hovered node, so the bar keeps its node itself.
  const [pointedId, setPointedId] = useState('')
  // The pointed node is often an attended one as well; without `unique` two children would share a
  // key.
  return (
    <WorldLayer>
      {unique([...useAttendedNodeIds(), pointedId]).map((nodeId) => (
        <div key={nodeId} onPointerEnter={() => setPointedId(nodeId)} onPointerLeave={() => setPointedId('')}>
          <ControlsOfNode nodeId={nodeId} />
        </div>
      ))}
    </WorldLayer>
  )
}

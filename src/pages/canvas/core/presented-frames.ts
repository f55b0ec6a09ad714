/*
 * Gives readers one lasting source of frames while the layer that draws them may appear, vanish or
 * be replaced. The getters ask for the current layer on each call, and a subscription moves from
 * layer to layer as `changes` reports.
 */
import type { Frame } from '#shared/canvas/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import type { PresentedFrames } from '../engine/ports.ts'

type Subscribe = (listener: () => void) => Release

export interface FramePresenter extends Pick<PresentedFrames, 'getPresentedFrame' | 'getPresentedGroupFrame'> {
  readonly getPresentedFrameRevision: () => number
  readonly subscribePresentedFrames: Subscribe
}

/** Where the engine draws nodes and groups now; null before it has mounted. */
export interface PresentedFrameSource {
  readonly getNodeFrame: (nodeId: string) => Frame | null
  readonly getGroupFrame: (groupId: string) => Frame | null
  readonly getRevision: () => number
  /** Listeners hear of every change of the scene and of the presented frames. */
  readonly subscribe: Subscribe
}

export function createPresentedFrameSource(
  changes: { readonly subscribe: Subscribe },
  getLayer: () => FramePresenter | null,
): PresentedFrameSource {
  return Object.freeze<PresentedFrameSource>({
    getNodeFrame: (nodeId) => getLayer()?.getPresentedFrame(nodeId) ?? null,
    getGroupFrame: (groupId) => getLayer()?.getPresentedGroupFrame(groupId) ?? null,
    // With no layer the revision is 0.
    getRevision: () => getLayer()?.getPresentedFrameRevision() ?? 0,
    subscribe(listener) {
      let layer = getLayer()
      let leaveLayer = layer?.subscribePresentedFrames(listener)
      const leaveChanges = changes.subscribe(() => {
        // This check runs only when `changes` fires, so `changes` must also report a new layer;
        // otherwise the listener stays on the old one. The old layer is left before the new one is
        // joined.
        if (layer !== getLayer()) {
          leaveLayer?.()
          layer = getLayer()
          leaveLayer = layer?.subscribePresentedFrames(listener)
        }
        listener()
      })
      return () => {
        // Leaves `changes` first, so that no later notice can join a layer again.
        leaveChanges()
        leaveLayer?.()
      }
    },
  })
}

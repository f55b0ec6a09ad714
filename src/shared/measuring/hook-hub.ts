/*
 * Builds two full records of measuring hooks: one passes each call on to a changing set of
 * listeners, the other counts calls by name. Both take their members from the same table of names,
 * so either has a function for every hook. In the hub, a call goes through a forwarding function
 * to the set that `listen` fills and its release empties.
 */
import type { Release } from '#shared/kit/disposal.ts'
import type { MeasuringHooks } from './hooks.ts'

/**
 * The type makes a missing or an extra name a compile error, so a new hook in the interface has to
 * be entered here too.
 */
const NAMES: Readonly<Record<keyof MeasuringHooks, true>> = {
  onPresentedFrame: true,
  onPresentedNodePosition: true,
  onSurfaceReady: true,
  onRepeatedSpaceWork: true,
  onPointerEvent: true,
  onProjection: true,
  onFrameTurn: true,
  onHitTest: true,
  onNodeDisplay: true,
  onLinkDraw: true,
  onMinimapUpdate: true,
  onViewportVisualWork: true,
  onMediaVisualStatus: true,
  onFocusCue: true,
  onHistoryChange: true,
  onDraftSync: true,
}

type Hook = (...told: readonly unknown[]) => void

/** One record of hooks for the canvas, to which any number of listeners can be added while it is shown. */
export function createHookHub() {
  const listeners = Object.fromEntries(Object.keys(NAMES).map((name) => [name, new Set<Hook>()]))
  // The set is read at each call, so listeners added later are reached through the same frozen
  // function.
  const tell = (all: ReadonlySet<Hook>): Hook => {
    return (...told) => {
      for (const listener of all) listener(...told)
    }
  }
  const hooks = Object.fromEntries(Object.entries(listeners).map(([name, all]) => [name, tell(all)]))

  return Object.freeze({
    hooks: Object.freeze(hooks) as Required<MeasuringHooks>,
    listen(added: MeasuringHooks): Release {
      const entries = Object.entries(added) as [string, Hook][]
      for (const [name, listener] of entries) listeners[name]!.add(listener)
      return () => {
        for (const [name, listener] of entries) listeners[name]!.delete(listener)
      }
    },
  })
}

/** Counts every call of every hook. */
export function countHooks() {
  const counts: Record<string, number> = {}
  const count = (name: string) => [name, () => void (counts[name] = (counts[name] ?? 0) + 1)] as const
  const hooks: object = Object.fromEntries(Object.keys(NAMES).map(count))
  return { counts: counts as Partial<Record<keyof MeasuringHooks, number>>, hooks: hooks as Required<MeasuringHooks> }
}

import { channel } from 'node:diagnostics_channel'

// By name and not by import: the runner and the journeys load modules of their own.
const steps = channel('journey:step')

// A test may have others in their place when it ends.
const { clearTimeout, setTimeout } = globalThis

/** Says that the running journey gets on. */
export const noteProgress = (): void => steps.publish(undefined)

/** Rejects once `limitMs` have gone by without progress. */
export function watchProgress(limitMs: number): { readonly stalled: Promise<never>; readonly stop: () => void } {
  let fail!: (error: Error) => void
  const stalled = new Promise<never>((_resolve, reject) => (fail = reject))
  const timer = setTimeout(
    () => fail(new Error(`No step of this test has come to an end for ${limitMs / 1000} seconds.`)),
    limitMs,
  )
  const renew = () => void timer.refresh()
  steps.subscribe(renew)
  function stop(): void {
    clearTimeout(timer)
    steps.unsubscribe(renew)
  }
  return { stalled, stop }
}

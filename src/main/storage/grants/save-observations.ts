/*
 * Tells listeners of a canvas's saves without making the sender wait. Sending freezes one
 * observation, notes who is listening at that moment and puts the delivery in a shared queue. A
 * delivery pauses briefly, then calls its listeners one by one. Flushing queues an empty job
 * behind the deliveries already waiting, so its promise marks the point where they are done.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Release } from '#shared/kit/disposal.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import type { StorageGrantContext } from './types.ts'

export type SaveOutcome =
  | { readonly status: 'pending' }
  | { readonly status: 'recovery-required'; readonly code: 'SAVE_OPERATION_UNCONFIRMED' }
  | { readonly verified: true }

export type SaveObservation = SaveOutcome &
  Pick<StorageGrantContext, 'ownerId' | 'rootPath' | 'canvasId' | 'workflowFileName'> & {
    readonly authorityEpoch: number
  }

export type SaveObservationListener = (observation: SaveObservation) => unknown

export const UNCONFIRMED: SaveOutcome = Object.freeze({
  status: 'recovery-required',
  code: 'SAVE_OPERATION_UNCONFIRMED',
})

/** Listeners may write to disk, so they hear of a save in later turns, one after another and in order. */
export function createSaveObservations() {
  const listeners = new Set<SaveObservationListener>()
  const inTurn = createQueue()

  async function deliver(audience: readonly SaveObservationListener[], observation: SaveObservation): Promise<void> {
    await sleep(1)
    // Calling the listener through a promise turns even a synchronous throw into a rejection,
    // which allSettled absorbs. A failing listener therefore can't keep the next one from hearing.
    for (const listener of audience) await Promise.allSettled([Promise.resolve(observation).then(listener)])
  }

  function send(context: StorageGrantContext | null, outcome: SaveOutcome): void {
    if (!context || listeners.size === 0) return
    const { ownerId, rootPath, canvasId, epoch: authorityEpoch, workflowFileName } = context
    const observation = Object.freeze({ ownerId, rootPath, canvasId, authorityEpoch, workflowFileName, ...outcome })
    // Copied at sending time: a listener released afterwards still gets this observation, and one
    // added afterwards doesn't.
    const audience = [...listeners]
    void inTurn(() => deliver(audience, observation))
  }

  function listen(listener: SaveObservationListener): Release {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }

  return Object.freeze({ send, listen, flush: () => inTurn(() => {}) })
}

/*
 * Lets several calls share canvases or keep each other out, and makes the blocked ones wait. An
 * acquire asks for its canvases one after another; each has a place with holders and a queue, and
 * every leave looks at that queue again. The time limit and the signal end the waiting, and a
 * failed acquire gives back what it already held.
 */
import { codedError } from '#shared/kit/errors.ts'
import { defer, startTimeLimit, untilAborted } from '#shared/kit/waiting.ts'
import type { CanvasLease, CanvasLeaseTable, LeaseKind } from './broker.ts'

/**
 * Each row lists the holders that keep a newcomer out. A write waits for another write but not for
 * a read.
 */
const HOLDS_OFF: Readonly<Record<LeaseKind, readonly LeaseKind[]>> = {
  read: ['handoff'],
  write: ['write', 'handoff'],
  handoff: ['read', 'write', 'handoff'],
}

interface Holder {
  readonly kind: LeaseKind
  /** Leases of one call have one owner, and never wait for each other. */
  readonly owner: symbol
}

interface Place {
  readonly holders: Set<Holder>
  /** In the order of asking, so that a handoff is not put off for ever. */
  readonly waiting: Set<Holder & { readonly enter: () => void }>
}

export function createCanvasLeaseTable(): CanvasLeaseTable {
  const places = new Map<string, Place>()
  const owners = new WeakMap<CanvasLease, symbol>()

  const mayEnter = ({ holders }: Place, { kind, owner }: Holder): boolean =>
    [...holders].every((holder) => holder.owner === owner || !HOLDS_OFF[kind].includes(holder.kind))

  // Stops at the first blocked waiter whose owner holds nothing here: with a read held and a
  // handoff waiting, a new read queues behind the handoff.
  function admit(place: Place): void {
    for (const waiter of place.waiting) {
      const isNested = [...place.holders].some(({ owner }) => owner === waiter.owner)
      if (mayEnter(place, waiter)) {
        place.waiting.delete(waiter)
        place.holders.add(waiter)
        waiter.enter()
      } else if (!isNested) return
    }
  }

  async function enter(canvas: string, { kind, owner }: Holder, signal: AbortSignal): Promise<() => void> {
    const place = places.get(canvas) ?? { holders: new Set(), waiting: new Set() }
    places.set(canvas, place)
    const entered = defer()
    const holder = { kind, owner, enter: entered.resolve }
    const leave = () => {
      place.holders.delete(holder)
      place.waiting.delete(holder)
      admit(place)
      if (place.holders.size === 0 && place.waiting.size === 0) places.delete(canvas)
    }
    const isNested = [...place.holders].some((held) => held.owner === owner)
    // Skips the queue, because waiting behind a handoff that itself waits for this owner would
    // never end.
    if (isNested && mayEnter(place, holder)) place.holders.add(holder)
    else {
      place.waiting.add(holder)
      admit(place)
      await untilAborted(signal, entered.promise, () => signal.reason).catch((error: unknown) => {
        leave()
        throw error
      })
    }
    return leave
  }

  return Object.freeze<CanvasLeaseTable>({
    async acquire(canvasDigests, kind, { signal, within, timeLimitMs } = {}) {
      const owner = (within && owners.get(within)) ?? Symbol('lease')
      const limit = startTimeLimit(timeLimitMs, signal)
      const left: (() => void)[] = []
      const release = () => {
        // splice empties the list, so a second release does nothing; a repeated leave could delete
        // a newer place of the same canvas.
        for (const leave of left.splice(0)) leave()
      }
      try {
        // One sorted order for all calls keeps two of them from each holding the canvas the other
        // waits for.
        for (const canvas of [...new Set(canvasDigests)].toSorted()) {
          left.push(await enter(canvas, { kind, owner }, limit.signal))
        }
      } catch {
        release()
        throw codedError(limit.isTimeUp() ? 'CANVAS_COMMAND_LEASE_TIMEOUT' : 'CANVAS_COMMAND_LEASE_STOPPED')
      } finally {
        limit.lift()
      }
      const lease = Object.freeze<CanvasLease>({ release })
      owners.set(lease, owner)
      return lease
    },
  })
}

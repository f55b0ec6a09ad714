/*
 * Keeps a page's switch between two canvases open until it is confirmed or taken back. `begin`
 * notes both contexts under a fresh switch id but leaves the table alone, so `next` must stand in
 * `contexts` before `commit` or `rollback` can pass the check in `get`. A commit ends the previous
 * grant; a rollback ends the new one and brings the previous back if its files still match. Both
 * drop the note first, so a switch id settles a switch once.
 */
import { randomUUID } from 'node:crypto'
import { orNull } from '#shared/kit/records.ts'
import { unique } from '#shared/kit/values.ts'
import { snapshotsMatch } from '../identity/snapshot.ts'
import { endGrant, extendLife, type GrantTable, hasExpired, type LiveContext } from './grant-table.ts'

/** A page between two canvases: `next` is its context already, `previous` waits for a rollback. */
export interface StorageSwitchTransition {
  readonly next: LiveContext
  readonly ownerId: number
  readonly previous: LiveContext | null
  readonly switchId: string
}

export interface SwitchCommit {
  readonly committed: true
  readonly epoch: number
  readonly grantId: string
}

export interface SwitchRollback {
  readonly grantId: string
  readonly epoch: number
  readonly restored: boolean
}

export type CanvasStorageTransitions = ReturnType<typeof createCanvasStorageTransitions>

const NOT_RESTORED: SwitchRollback = Object.freeze({ grantId: '', epoch: 0, restored: false })

export function createCanvasStorageTransitions(table: GrantTable) {
  const transitions = new Map<number, StorageSwitchTransition>()

  function get(ownerId: number, switchId: unknown): StorageSwitchTransition {
    const transition = transitions.get(ownerId)
    // The last test catches a page whose context was replaced after `begin`: the id may still be
    // right, but settling it would act on a context the page no longer has.
    if (!transition || transition.switchId !== switchId || table.contexts.get(ownerId) !== transition.next) {
      throw new Error('画布切换确认已经失效。')
    }
    return transition
  }

  function assertIdle(ownerId: number): void {
    if (transitions.has(ownerId)) throw new Error('上一项画布切换尚未完成渲染确认。')
  }

  function begin(ownerId: number, previous: LiveContext | null, next: LiveContext): string {
    assertIdle(ownerId)
    const switchId = randomUUID()
    transitions.set(ownerId, Object.freeze({ next, ownerId, previous, switchId }))
    return switchId
  }

  function commit(ownerId: number, switchId: unknown): SwitchCommit {
    const { next, previous } = get(ownerId, switchId)
    transitions.delete(ownerId)
    if (previous) endGrant(table, previous, 'switch-committed')
    return Object.freeze({ committed: true, epoch: next.epoch, grantId: next.grantId })
  }

  function rollback(ownerId: number, switchId: unknown): SwitchRollback {
    const { next, previous } = get(ownerId, switchId)
    transitions.delete(ownerId)
    // The page loses its context before the previous one is examined, so every `NOT_RESTORED` exit
    // leaves it without one.
    table.contexts.delete(ownerId)
    endGrant(table, next, 'switch-rolled-back')
    if (!previous) return NOT_RESTORED
    if (hasExpired(table, previous)) {
      endGrant(table, previous)
      return NOT_RESTORED
    }
    // The files may have changed while `next` was current, so the old context is held against a
    // present snapshot; a failed look gives null, which matches nothing.
    const found = orNull(() => table.snapshotOf(previous))
    if (!snapshotsMatch(found, previous)) {
      endGrant(table, previous, 'rollback-identity-changed')
      return NOT_RESTORED
    }
    // The same object goes back, so a marker it took over through `grants` during the switch is
    // kept.
    table.contexts.set(ownerId, extendLife(table, previous))
    return Object.freeze({ grantId: previous.grantId, epoch: previous.epoch, restored: true })
  }

  /** A revocation kills both sides of a pending switch. */
  function takeRevokedContexts(ownerId: number, current: LiveContext | undefined): LiveContext[] {
    const transition = transitions.get(ownerId)
    transitions.delete(ownerId)
    // `current` can be the same object as `next`, hence `unique`. Ending these grants is left to
    // the caller.
    return unique([current, transition?.previous, transition?.next]).filter((context) => !!context)
  }

  return Object.freeze({ assertIdle, begin, commit, get, rollback, takeRevokedContexts, transitions })
}

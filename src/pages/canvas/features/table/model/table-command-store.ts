/*
 * Keeps one current command owner, publishes what can be shown of it, and lets a command through
 * only if it was built from a snapshot that still holds. Registering makes an owner current and
 * hands back handles bound to that registration. A refresh reads the owner again and publishes
 * when something differs; a dispatch checks the request, runs it on the owner and then refreshes.
 * All of them share the variable current, and comparing it by identity is how late calls from a
 * replaced owner are recognised.
 */
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { CANCELED } from '#pages/canvas/core/action-result.ts'
import type { EditResult } from '../../editing/edit-result.ts'
import { sameTableCommandState, type TableCommandState, type TableEditorCommand } from './table-commands.ts'

/** Who runs the toolbar's commands: the open editor, or else the selected table itself. */
export interface TableCommandOwner {
  readonly mode: 'editor' | 'passive'
  readonly nodeId: string
  readonly getRevision: () => number
  readonly getState: () => TableCommandState
  readonly run: (command: TableEditorCommand) => Promise<EditResult>
}

export interface TableCommandSnapshot extends Pick<TableCommandOwner, 'mode' | 'nodeId'> {
  readonly generation: number
  readonly revision: number
  readonly state: TableCommandState
}

export interface TableCommandRequest extends Pick<TableCommandSnapshot, 'generation' | 'nodeId' | 'revision'> {
  readonly command: TableEditorCommand
}

export interface TableCommandRegistration {
  readonly generation: number
  readonly publish: () => void
  readonly unregister: () => void
}

export interface TableEditorCommandStore extends ReadableStore<TableCommandSnapshot | null> {
  readonly register: (owner: TableCommandOwner) => TableCommandRegistration
  /** Canceled unless the request names the owner and the revision of now. A success carries the next revision. */
  readonly dispatch: (request: TableCommandRequest) => Promise<EditResult>
  readonly refresh: () => TableCommandSnapshot | null
}

interface Registered {
  readonly owner: TableCommandOwner
  readonly generation: number
  inFlight: boolean
}

export function createTableEditorCommandStore(): TableEditorCommandStore {
  const published = createStore<TableCommandSnapshot | null>(null)
  let current: Registered | null = null
  let generations = 0

  function refresh(): TableCommandSnapshot | null {
    if (!current) return null
    const { generation, owner } = current
    const [revision, state, last] = [owner.getRevision(), owner.getState(), published.getSnapshot()]
    // A new generation alone is enough to publish, so a new owner shows even when its revision and
    // state equal the old ones. If nothing differs, the earlier snapshot object stays in place.
    if (last?.generation !== generation || last.revision !== revision || !sameTableCommandState(last.state, state))
      published.set(Object.freeze({ generation, mode: owner.mode, nodeId: owner.nodeId, revision, state }))
    return published.getSnapshot()
  }

  function register(owner: TableCommandOwner): TableCommandRegistration {
    // Counts from 1 to the largest safe integer and then starts at 1 again, so the number stays
    // exact.
    generations = (generations % Number.MAX_SAFE_INTEGER) + 1
    const registered = (current = { owner, generation: generations, inFlight: false })
    refresh()
    return Object.freeze({
      generation: registered.generation,
      publish() {
        if (current === registered) refresh()
      },
      unregister() {
        // A replaced owner that unregisters late must not clear its successor's snapshot.
        if (current !== registered) return
        current = null
        published.set(null)
      },
    })
  }

  async function dispatch({ generation, nodeId, revision, command }: TableCommandRequest): Promise<EditResult> {
    const registered = current
    if (registered?.generation !== generation || registered.inFlight) return CANCELED
    const { owner } = registered
    if (owner.nodeId !== nodeId || owner.getRevision() !== revision) return CANCELED
    // Set before the first await, so a second dispatch in the same turn already finds it.
    registered.inFlight = true
    try {
      const result = await owner.run(command)
      // The command has run by now, but its result no longer belongs to the current owner.
      if (current !== registered) return CANCELED
      const snapshot = refresh()
      return result.status === 'success' ? { ...result, revision: snapshot?.revision } : result
    } finally {
      // Also reached when run rejects; otherwise this owner would refuse every later command.
      registered.inFlight = false
    }
  }

  return Object.freeze({
    register,
    dispatch,
    refresh,
    getSnapshot: published.getSnapshot,
    subscribe: published.subscribe,
  })
}

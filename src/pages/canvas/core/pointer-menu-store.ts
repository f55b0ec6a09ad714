/*
 * Keeps one snapshot that is either closed, a context menu or a quick-create menu, so opening one
 * menu replaces the other. Each accepted call builds a fresh snapshot from the current revision
 * and passes it to `show`, which freezes and publishes it. A refused call answers false and leaves
 * snapshot and revision as they were.
 */
import type { Point, Size } from '#shared/canvas/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import type { ConnectionRelease, PointerTarget } from '../engine/ports.ts'

/** A dragged link that asks for a new node: the port of the existing node that it began at. */
export type PendingConnection = Pick<ConnectionRelease, 'sourceNodeId' | 'sourcePortId' | 'sourceRole'>

export interface MenuOrigin {
  readonly boundary: Size
  readonly originLocal: Point
  readonly originWorld: Point
}

export interface ContextMenuRequest extends MenuOrigin {
  readonly target: PointerTarget
}

export interface QuickCreateRequest extends MenuOrigin {
  readonly entry: 'connection-release' | 'dock' | 'double-click'
  readonly pendingConnection?: PendingConnection | null
  readonly disabledKinds?: Iterable<string>
}

export type PointerMenuSnapshot = { readonly revision: number } & (
  | { readonly mode: 'closed' }
  | ({ readonly mode: 'context' } & ContextMenuRequest)
  | ({ readonly mode: 'quick-create'; readonly disabledKinds: ReadonlySet<string> } & QuickCreateRequest)
)

/** Which of the two pointer menus is open. The revision grows with every change, so a late answer can be told. */
export interface PointerMenuStore extends ReadableStore<PointerMenuSnapshot> {
  readonly openContext: (request: ContextMenuRequest) => boolean
  readonly openQuickCreate: (request: QuickCreateRequest) => boolean
  readonly close: () => boolean
}

/**
 * Picks the fields by name, so a point that the caller later mutates cannot move the open menu,
 * and extra fields of the request stay out of the snapshot.
 */
const copyOrigin = ({ boundary, originLocal, originWorld }: MenuOrigin): MenuOrigin => ({
  boundary: { width: boundary.width, height: boundary.height },
  originLocal: { x: originLocal.x, y: originLocal.y },
  originWorld: { x: originWorld.x, y: originWorld.y },
})

export function createPointerMenuStore(): PointerMenuStore {
  const { getSnapshot, subscribe, set } = createStore<PointerMenuSnapshot>({ mode: 'closed', revision: 0 })
  // Starting from 0, an opening gives 1 and the closing after it 2.
  const nextRevision = () => getSnapshot().revision + 1

  function show(snapshot: PointerMenuSnapshot): true {
    set(Object.freeze(snapshot))
    return true
  }

  return Object.freeze<PointerMenuStore>({
    getSnapshot,
    subscribe,
    openContext: (request) =>
      show({ mode: 'context', revision: nextRevision(), ...copyOrigin(request), target: { ...request.target } }),
    openQuickCreate(request) {
      const { entry, pendingConnection = null } = request
      // A pending link must come with 'connection-release' and with no other entry: 'dock' with a
      // link is refused, and so is 'connection-release' without one.
      if ((entry === 'connection-release') !== (pendingConnection !== null)) return false
      // An omitted list becomes an empty set, so readers can call `has` without a check.
      const choice = { entry, pendingConnection, disabledKinds: new Set(request.disabledKinds) }
      return show({ mode: 'quick-create', revision: nextRevision(), ...copyOrigin(request), ...choice })
    },
    // Closing a closed menu notifies nobody and uses up no revision.
    close: () => getSnapshot().mode !== 'closed' && show({ mode: 'closed', revision: nextRevision() }),
  })
}

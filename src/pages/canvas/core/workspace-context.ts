import { createContext, use, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { ReadableStore } from '#shared/kit/store.ts'
import type { NodeElementOptions } from './overlay/node-element-registry.ts'
import type { WorkspaceCore } from './workspace-core.ts'

export const WorkspaceContext = createContext<WorkspaceCore | null>(null)

export function useCore(): WorkspaceCore {
  const workspace = use(WorkspaceContext)
  if (!workspace) throw new Error('WORKSPACE_MISSING')
  return workspace
}

type Equality<Value> = (a: Value, b: Value) => boolean

/** For lists and records whose members are kept from one selection to the next. */
export function shallowEqual(a: object | null | undefined, b: object | null | undefined): boolean {
  if (!a || !b) return a === b
  const keys = Object.keys(a)
  return (
    keys.length === Object.keys(b).length && keys.every((key) => Object.is(Reflect.get(a, key), Reflect.get(b, key)))
  )
}

/** Renders again only when the selected value differs. A selector that builds a list or record needs `isEqual`. */
export function useSelected<Snapshot, Value>(
  store: ReadableStore<Snapshot>,
  select: (snapshot: Snapshot) => Value,
  isEqual: Equality<Value> = Object.is,
): Value {
  const last = useRef<{ readonly value: Value } | null>(null)
  return useSyncExternalStore(store.subscribe, () => {
    const value = select(store.getSnapshot())
    if (!last.current || !isEqual(last.current.value, value)) last.current = { value }
    return last.current.value
  })
}

/** The selector runs on every frame of a gesture: look things up by id, never walk the canvas. */
export function useScene<Value>(select: (scene: SceneSnapshot) => Value, isEqual?: Equality<Value>): Value {
  return useSelected(useCore().sceneStore, select, isEqual)
}

/** A ref that keeps its element over a node. The element lies inside a `WorldLayer` and is positioned absolutely. */
export function useNodeElement<Element extends HTMLElement = HTMLDivElement>(
  nodeId: string,
  { syncSize, occlusion }: NodeElementOptions = {},
) {
  const { nodeElements } = useCore()
  const ref = useRef<Element>(null)
  useLayoutEffect(
    () => (ref.current ? nodeElements.registerNodeElement(nodeId, ref.current, { syncSize, occlusion }) : undefined),
    [nodeElements, nodeId, syncSize, occlusion],
  )
  return ref
}

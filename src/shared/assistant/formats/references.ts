import type { SceneItemKind } from '#shared/canvas/scene/types.ts'

/** How a tool of the loop names a canvas object to the model: the kind, a hyphen and 64 hex digits, for one run. */
export type VisibleGraphRef<Kind extends SceneItemKind = SceneItemKind> = `${Kind}-${string}`

/** How one capture names an object: the kind, a hyphen and 48 hex digits. */
export type QueryRef = string

import type { ActionResult } from '../../core/action-result.ts'

/** A success may carry the scene's revision after the edit, against which a toolbar sends its next request. */
export type EditResult = ActionResult & { readonly revision?: number }

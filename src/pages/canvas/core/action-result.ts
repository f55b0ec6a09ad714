import { userSentence } from '#pages/ui/user-sentence.ts'

/** What every command of the workspace answers. "canceled" is the quiet answer to a stale request or nothing to do. */
export type ActionResult =
  | { readonly status: 'success' | 'canceled'; readonly message?: string }
  | { readonly status: 'error'; readonly message: string }

export const ACTION_FAILED = '操作失败，请重试'

export const SUCCESS: ActionResult = Object.freeze({ status: 'success' })
export const CANCELED: ActionResult = Object.freeze({ status: 'canceled' })

export const canceledWith = (message: string): ActionResult => Object.freeze({ status: 'canceled', message })
export const successIf = (done: boolean): ActionResult => (done ? SUCCESS : CANCELED)

/** Takes a sentence, a failure answer or a thrown error; a code, a path or English gives way to the fallback. */
export const actionError = (failure: unknown, fallback = ACTION_FAILED): ActionResult =>
  Object.freeze({ status: 'error', message: userSentence(failure, fallback) })

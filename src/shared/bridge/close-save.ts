import { message, pushedEvent } from './channel.ts'

export type CloseAction = 'hide' | 'exit'
export const CLOSE_DECISIONS = ['stay', 'continue', 'unavailable'] as const
export type CloseDecision = (typeof CLOSE_DECISIONS)[number]

export interface CloseSaveRequest {
  readonly requestId: string
  readonly timeoutMs: number
  /** Present when the user is closing or hiding the window; absent for a plain save (restart, update, storage move). */
  readonly action?: CloseAction
}

export interface CloseSaveCompletion {
  readonly requestId: string
  readonly ok: boolean
}

/** Sent when the progress view is visible, and again for the decision view: without it a native dialog asks instead. */
export interface CloseSaveDisplayed {
  readonly requestId: string
  /** Counts the page's showings of its progress view, from 1. */
  readonly presentationId: number
}

export interface CloseDecisionRequest {
  readonly requestId: string
  readonly action: CloseAction
  readonly reason: 'save-failed' | 'renderer-unavailable'
}

export interface CloseDecisionAnswer extends CloseSaveDisplayed {
  readonly decision: CloseDecision
}

/** The page works on after "stay", and also after a "hide" that went ahead. */
export interface CloseSaveSettled {
  readonly requestId: string
  readonly action: CloseAction
  readonly outcome: 'stay' | 'continue'
}

export const CLOSE_SAVE_CHANNELS = Object.freeze({
  onCloseSaveRequest: pushedEvent<CloseSaveRequest>('desktop:close-save-request'),
  completeCloseSave: message<[completion: CloseSaveCompletion]>('desktop:close-save-complete'),
  reportAppCloseSaveDisplayed: message<[report: CloseSaveDisplayed]>('desktop:close-save-displayed'),
  onCloseSaveDecision: pushedEvent<CloseDecisionRequest>('desktop:close-save-decision-request'),
  completeAppCloseSaveDecision: message<[answer: CloseDecisionAnswer]>('desktop:close-save-decision'),
  onCloseSaveSettled: pushedEvent<CloseSaveSettled>('desktop:close-save-settled'),
})

/*
 * Answers each request to save before the window goes, and holds the view that the page shows
 * meanwhile. A request starts the save and, if it has an action, a delayed view; a decision
 * request replaces that view at once. What the user sees and decides is reported with the ids of
 * the current view, until a settled message clears it.
 */
import type { CloseAction, CloseDecision, CloseDecisionRequest } from '#shared/bridge/close-save.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'

export interface CloseSaveView {
  readonly requestId: string
  readonly presentationId: number
  readonly action: CloseAction
  /** Present while the user has to decide. */
  readonly reason?: CloseDecisionRequest['reason']
}

export interface CloseSave extends ReadableStore<CloseSaveView | null> {
  readonly reportDisplayed: () => void
  readonly decide: (decision: CloseDecision) => void
}

export type CloseSaveBridge = Pick<
  DesktopBridge,
  | 'onCloseSaveRequest'
  | 'completeCloseSave'
  | 'reportAppCloseSaveDisplayed'
  | 'onCloseSaveDecision'
  | 'completeAppCloseSaveDecision'
  | 'onCloseSaveSettled'
>

export interface CloseSaveNeeds {
  readonly save: () => Promise<boolean>
  /** With changes that only the user can save. Hiding the window keeps them, closing it does not. */
  readonly isEditingPicture: () => boolean
}

/** A save faster than this shows nothing. */
const DISPLAY_DELAY_MS = 300

/** The page's side of saving before the window closes or hides. */
export function createCloseSave(bridge: CloseSaveBridge, { save, isEditingPicture }: CloseSaveNeeds): CloseSave {
  const { getSnapshot, subscribe, set } = createStore<CloseSaveView | null>(null)
  let presentations = 0
  let displayTimer: ReturnType<typeof setTimeout> | undefined

  // Stopping the timer keeps a late plain view from overwriting a decision that came within the
  // delay, which would lose its reason.
  function show(view: Omit<CloseSaveView, 'presentationId'>): void {
    clearTimeout(displayTimer)
    const current = getSnapshot()
    // One request keeps its number while its view stays up: "a" gets 1 and keeps it when a
    // decision is needed, then "b" gets 2.
    set({ ...view, presentationId: current?.requestId === view.requestId ? current.presentationId : ++presentations })
  }

  bridge.onCloseSaveRequest(({ requestId, action }) => {
    if (action) displayTimer = setTimeout(() => show({ requestId, action }), DISPLAY_DELAY_MS)
    const complete = (ok: boolean) => bridge.completeCloseSave({ requestId, ok })
    // The picture check runs after the save, so it sees editing begun meanwhile. A rejected save
    // answers false.
    save().then(
      (saved) => complete(saved && (action === 'hide' || !isEditingPicture())),
      () => complete(false),
    )
  })
  bridge.onCloseSaveDecision(show)
  bridge.onCloseSaveSettled(({ action, outcome }) => {
    clearTimeout(displayTimer)
    // Otherwise the view stays up while the window closes.
    if (outcome === 'stay' || action === 'hide') set(null)
  })

  return Object.freeze<CloseSave>({
    getSnapshot,
    subscribe,
    reportDisplayed() {
      const view = getSnapshot()
      if (view) bridge.reportAppCloseSaveDisplayed({ requestId: view.requestId, presentationId: view.presentationId })
    },
    decide(decision) {
      const view = getSnapshot()
      if (view)
        bridge.completeAppCloseSaveDecision({
          requestId: view.requestId,
          presentationId: view.presentationId,
          decision,
        })
    },
  })
}

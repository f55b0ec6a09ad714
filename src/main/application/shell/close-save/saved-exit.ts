/*
 * Remembers for each window the confirmed save on which the process may end, and forgets it when
 * the window is shown or restored. A proof starts in one weak map, moves to a second when the exit
 * is finalized, and leaves that one when the exit is cancelled. Both steps compare the result by
 * identity.
 */
import type { HostWindow } from '#desktop/host.ts'
import { CLOSE_SAVE_CHANNELS } from '#shared/bridge/close-save.ts'
import type { Release } from '#shared/kit/disposal.ts'
import type { PageExchange } from './page-exchange.ts'
import type { CloseSaveResult } from './save-request.ts'

interface SavedExitProof {
  readonly result: CloseSaveResult
  readonly exchange: PageExchange
  readonly releases: readonly Release[]
}

export interface SavedExits {
  /** Whether the process may end now, on the strength of this confirmed save. Tells the page so. */
  readonly finalizeRendererSavedExit: (window: HostWindow, result: CloseSaveResult) => boolean
  /** Takes a finalized exit back. */
  readonly cancelRendererSavedExit: (window: HostWindow, result: CloseSaveResult) => boolean
  readonly invalidateRendererSavedExit: (window: HostWindow) => void
}

/** A confirmed save proves that nothing is unsaved only until the user can get at the window again. */
export function createSavedExits() {
  const savedExitProofs = new WeakMap<HostWindow, SavedExitProof>()
  const exitingProofs = new WeakMap<HostWindow, SavedExitProof>()

  function invalidateRendererSavedExit(window: HostWindow): void {
    for (const release of savedExitProofs.get(window)?.releases ?? []) release()
    savedExitProofs.delete(window)
  }

  // An earlier proof has to be invalidated first, as joinOrStart does before it starts a save.
  // Overwriting it here would lose its releases, and its listeners would then drop the newer
  // proof.
  function keepProof(window: HostWindow, exchange: PageExchange, result: CloseSaveResult): void {
    const drop = (): void => invalidateRendererSavedExit(window)
    savedExitProofs.set(window, { result, exchange, releases: [window.on('shown', drop), window.on('restored', drop)] })
  }

  function cancelRendererSavedExit(window: HostWindow, result: CloseSaveResult): boolean {
    const proof = exitingProofs.get(window)
    // Without a proof the left side is undefined and matches no result, so cancelling twice
    // answers false.
    if (proof?.result !== result) return false
    exitingProofs.delete(window)
    return proof.exchange.tell(CLOSE_SAVE_CHANNELS.onCloseSaveSettled, { action: 'exit', outcome: 'stay' })
  }

  function finalizeRendererSavedExit(window: HostWindow, result: CloseSaveResult): boolean {
    const proof = savedExitProofs.get(window)
    if (proof?.result !== result || !proof.exchange.isCurrent()) return false
    // Spends the proof, so a second call with the same result answers false, and stops the
    // listeners before the exit begins.
    invalidateRendererSavedExit(window)
    exitingProofs.set(window, proof)
    const told = proof.exchange.tell(CLOSE_SAVE_CHANNELS.onCloseSaveSettled, { action: 'exit', outcome: 'continue' })
    if (!told) cancelRendererSavedExit(window, result)
    return told
  }

  return Object.freeze({ keepProof, finalizeRendererSavedExit, cancelRendererSavedExit, invalidateRendererSavedExit })
}

/*
 * Sends play, seek and rate commands to one session, at once when its element has metadata.
 * Otherwise it asks for the element to be made resident, keeps the command and runs it on a later
 * store change. A failure, or a call to drop it, gives up both the waiting command and the claim
 * on residency.
 */
import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import { HAVE_METADATA } from '../sessions/media-entry.ts'
import type { MediaSessionStore } from '../sessions/media-session-store.ts'

export type PlayerCommand =
  | { readonly kind: 'play' }
  | { readonly kind: 'seek'; readonly seconds: number }
  | { readonly kind: 'rate'; readonly rate: number }

export interface PlayerCommands {
  readonly send: (command: PlayerCommand) => void
  readonly dropPending: () => void
}

export const nextPlaybackRate = (rate: number): number => (rate === 1 ? 1.5 : rate === 1.5 ? 2 : 1)

/** The commands to one sound or video and its source. Without an element, the last one waits while an element is asked for. */
export function createPlayerCommands(
  store: MediaSessionStore,
  { sessionKey, nodeId }: Pick<MediaPresentation, 'sessionKey' | 'nodeId'>,
  requestResidency: (nodeId: string) => Release | null,
): PlayerCommands {
  let pending: { command: PlayerCommand; readonly release: Release } | null = null
  const isLoaded = () => (store.getMediaElement(sessionKey)?.readyState ?? 0) >= HAVE_METADATA

  function run(command: PlayerCommand): void {
    if (command.kind === 'play') store.togglePlayback(sessionKey)
    else if (command.kind === 'seek') store.seek(sessionKey, command.seconds)
    else store.setPlaybackRate(sessionKey, command.rate)
  }

  function dropPending(): void {
    const dropped = pending
    pending = null
    dropped?.release()
  }

  function onPlaybackChange(): void {
    if (store.getPublicState(sessionKey)?.failed) return dropPending()
    if (!pending || !isLoaded()) return
    const { command, release } = pending
    // Cleared before the command runs: if that notifies the store's subscribers at once, this
    // listener must not find the command again and run it twice.
    pending = null
    run(command)
    release()
  }

  function send(command: PlayerCommand): void {
    if (isLoaded()) return run(command)
    // Play is a toggle, so a second press while waiting cancels the first.
    if (pending?.command.kind === 'play' && command.kind === 'play') return dropPending()
    // A newer command replaces the waiting one but keeps its subscription and residency claim. If
    // residency is refused below, the command is dropped.
    if (pending) return void (pending.command = command)
    const withdraw = requestResidency(nodeId)
    if (withdraw) pending = { command, release: releaseAll(store.subscribe(onPlaybackChange), withdraw) }
  }

  return Object.freeze({ send, dropPending })
}

import { isAbsolute } from 'node:path'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import type { CanvasStorageAuthority } from '../../grants/grants/authority.ts'
import type { VerifiedStorageRecord } from '../../grants/types.ts'
import { samePath } from '#main/platform/files/paths.ts'

export type GrantTables = Pick<CanvasStorageAuthority, 'contexts' | 'pending' | 'transitions'>

/** No page shows the canvas or is about to: judged from the main process's own tables, never from a page's claim. */
export function isManagedCanvasInactive(
  { contexts, pending, transitions }: GrantTables,
  canvas: Pick<ManagedCanvasRecord, 'canvasId' | 'rootPath'>,
  now = Date.now(),
): boolean {
  const refersToIt = (place: VerifiedStorageRecord | null | undefined) =>
    !!place &&
    (!isAbsolute(place.rootPath) ||
      samePath(place.rootPath, canvas.rootPath) ||
      (place.storageKind === 'personal' && place.canvasId === canvas.canvasId))
  // An expired context counts too: its page may hold an unsaved draft.
  const isShown = [...contexts.values()].some(refersToIt)
  const isOffered = [...pending.values()].some(
    ({ expiresAt, snapshot }) => !Number.isFinite(expiresAt) || (expiresAt >= now && refersToIt(snapshot)),
  )
  const isSwitching = [...transitions.values()].some(({ next, previous }) => refersToIt(next) || refersToIt(previous))
  return !isShown && !isOffered && !isSwitching
}

/*
 * Keeps one lease for each page, saying which canvas the page shows in which frame and under which
 * binding. attach records it, and a destroyed, crashed or navigated page loses it, which onRevoked
 * hears of. A recorded lease is not enough by itself: isCurrent and find also ask the page and the
 * router whether it still holds.
 */
import type { HostFrame } from '#desktop/host.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { scopeDigest, type CanvasScope } from '#shared/kit/runtime-scopes.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { refuseCapture } from './capture-rules.ts'

// Which page shows which canvas. A document that has left can no longer answer for what it showed.

type Page = PageEvent['sender']

export interface PageLease {
  readonly page: Page
  readonly frame: HostFrame
  readonly canvas: CanvasScope
  readonly canvasDigest: string
  readonly bindingRevision: number
}

export type PageLeases = ReturnType<typeof createPageLeases>

export function createPageLeases(
  router: Pick<OwnedRuntimeRouter, 'hasSenderBinding'>,
  onRevoked: (lease: PageLease) => void,
) {
  const leases = new Map<number, { readonly lease: PageLease; readonly unwatch: readonly Release[] }>()

  // The destroyed check comes first, so mainFrame() is not called on a page that is gone.
  const isBound = ({ bindingRevision, canvas, frame, page }: PageLease): boolean =>
    !page.isDestroyed() && page.mainFrame() === frame && router.hasSenderBinding(page, canvas, bindingRevision)

  function revoke(pageId: number): void {
    const known = leases.get(pageId)
    if (!known) return
    // The lease goes before the watchers are released and onRevoked runs, so a callback that asks
    // isCurrent hears no, and a nested revoke returns at once.
    leases.delete(pageId)
    for (const release of known.unwatch) release()
    onRevoked(known.lease)
  }

  return Object.freeze({
    attach({ frame, sender: page }: PageEvent, canvas: CanvasScope, bindingRevision: number): void {
      const lease = Object.freeze({ page, frame, canvas, canvasDigest: scopeDigest(canvas), bindingRevision })
      // A refusal here leaves an earlier lease of the page untouched.
      if (!isBound(lease)) return refuseCapture('UNAVAILABLE')
      const known = leases.get(page.id)?.lease
      const isSame =
        known?.page === page &&
        known.frame === frame &&
        known.canvasDigest === lease.canvasDigest &&
        known.bindingRevision === bindingRevision
      // The old object has to stay, because isCurrent compares by identity and a new one would
      // invalidate captures that hold it.
      if (isSame) return
      // Without this, set would overwrite the entry and its watchers could no longer be released.
      revoke(page.id)
      const lose = () => revoke(page.id)
      const unwatch = [
        page.on('destroyed', lose),
        page.on('crashed', lose),
        page.on('navigation', ({ isMainFrame }) => {
          if (isMainFrame) lose()
        }),
      ]
      leases.set(page.id, { lease, unwatch })
    },
    revoke,
    revokeAll(): void {
      for (const pageId of leases.keys()) revoke(pageId)
    },
    isCurrent: (lease: PageLease): boolean => leases.get(lease.page.id)?.lease === lease && isBound(lease),
    /** Undefined unless exactly one page shows the canvas. */
    find(canvas: CanvasScope): PageLease | undefined {
      const digest = scopeDigest(canvas)
      const shown = [...leases.values()].filter(({ lease }) => lease.canvasDigest === digest && isBound(lease))
      return shown.length === 1 ? shown[0]!.lease : undefined
    },
  })
}

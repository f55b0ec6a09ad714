/*
 * Keeps track of which page holds which canvas claims and gives them back to the owner when the
 * page is lost. A caller gets an id for the sender, calls begin before the claim starts, and
 * commits once it has the action. Commit either registers the claim or releases it at once. All
 * methods share one map, with one entry and one page watch for each claimant.
 */
import type { HostFrame, HostPage } from '#desktop/host.ts'
import type { Release } from '#shared/kit/disposal.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { onPageLost } from '#main/platform/requests/page-loss.ts'
import type { ProviderCanvasOwner } from '../actions/provider-canvas.ts'

// A page that carries out a canvas tool of a cloud run holds its claim. When the page can no longer report, the claim is
// freed and nothing is reported in its place: the page that shows the canvas next looks at what was really done.

type ClaimantPage = Pick<HostPage, 'id' | 'on' | 'isDestroyed' | 'mainFrame'>

export interface ClaimantNeeds {
  readonly owner: Pick<ProviderCanvasOwner, 'releaseProviderCanvasToolClaim'>
  readonly fail: (reason: 'SENDER_INVALID', text: string) => never
  readonly onReleased: (scopes: readonly RunScope[]) => unknown
}

/**
 * Page and frame are fixed by the first claim; later claims of the same claimant only add to
 * actionRefs.
 */
interface Registration {
  readonly sender: ClaimantPage
  readonly frame: HostFrame | null
  readonly actionRefs: Map<string, RunScope>
  readonly unwatch: Release
}

/**
 * A null frame on either side cannot be compared and is let through; otherwise the frame must
 * still be the page's main frame.
 */
function isLive(sender: ClaimantPage, frame: HostFrame | null): boolean {
  const main = sender.mainFrame()
  return !sender.isDestroyed() && !frame?.isDetached() && (!frame || !main || frame === main)
}

export function createProviderCanvasClaimantRegistryV1({ owner, fail, onReleased }: ClaimantNeeds) {
  const registrations = new Map<string, Registration>()
  const reason = 'renderer-destroyed'

  // Without an actionRef the whole entry goes. With one, the entry and its watch stay until the
  // last claim is gone: of a and b, forgetting a leaves b watched.
  function forget(claimantId: string, actionRef?: string): void {
    const registration = registrations.get(claimantId)
    if (actionRef !== undefined) registration?.actionRefs.delete(actionRef)
    if (!registration || (actionRef !== undefined && registration.actionRefs.size > 0)) return
    registrations.delete(claimantId)
    registration.unwatch()
  }

  function releaseClaimant(claimantId: string): void {
    // Copied before forget, which removes the entry that holds the scopes.
    const scopes = [...(registrations.get(claimantId)?.actionRefs.values() ?? [])]
    forget(claimantId)
    // Nobody waits for this release, so a failure is swallowed and onReleased is not called. The
    // entry is gone either way.
    owner
      .releaseProviderCanvasToolClaim({ claimantId, reason })
      .then(() => onReleased(scopes))
      .catch(() => {})
  }

  // Unlike releaseClaimant, lets a failure reach the caller. As forget follows the await, a failed
  // release leaves the registration in place.
  async function releaseExact(claimantId: string, scope: RunScope, actionRef: string) {
    const answer = await owner.releaseProviderCanvasToolClaim({ claimantId, reason, scope, actionRef })
    forget(claimantId, actionRef)
    await onReleased([scope])
    return Object.freeze(answer)
  }

  function register(
    sender: ClaimantPage,
    frame: HostFrame | null,
    claimantId: string,
    actionRef: string,
    scope: RunScope,
  ): boolean {
    if (!isLive(sender, frame)) return false
    const known = registrations.get(claimantId)
    // A claimant id stays tied to its first page and frame, so a claim from a different frame
    // under the same id is refused.
    if (known && (known.sender !== sender || known.frame !== frame)) return false
    if (known) known.actionRefs.set(actionRef, scope)
    else {
      // Set up for the first claim only; this one watch releases all claims that are added later.
      const unwatch = onPageLost(sender, () => releaseClaimant(claimantId))
      registrations.set(claimantId, { sender, frame, actionRefs: new Map([[actionRef, scope]]), unwatch })
    }
    return true
  }

  return Object.freeze({
    claimantIdForEvent({ sender }: { readonly sender: Pick<HostPage, 'id'> }): string {
      // Sender id 7 gives 'renderer:7:0:0', while 0 or 1.5 ends in fail, which does not return.
      const isPage = Number.isSafeInteger(sender.id) && sender.id >= 1
      return isPage ? `renderer:${sender.id}:0:0` : fail('SENDER_INVALID', 'provider Canvas sender is invalid')
    },
    register,
    forget,
    releaseExact,
    /** Covers a claim between its start and its registration, when nothing else would notice that its page is lost. */
    begin(sender: ClaimantPage, frame: HostFrame | null, claimantId: string) {
      // Once the page is lost this stays false, even if the page object looks live again after a
      // reload.
      let isValid = isLive(sender, frame)
      const cancel = onPageLost(sender, () => (isValid = false))
      return Object.freeze({
        cancel,
        async commit(actionRef: string, scope: RunScope): Promise<boolean> {
          const isRegistered = isValid && register(sender, frame, claimantId, actionRef, scope)
          // Dropped only after register has its own watch, so the page is watched without a gap.
          cancel()
          // The owner already holds this claim but the registry does not, so it has to be released
          // by name here.
          if (!isRegistered) await releaseExact(claimantId, scope, actionRef)
          return isRegistered
        },
      })
    },
    releaseAll(): void {
      // Each call deletes the current key before it returns, which a map iterator tolerates. The
      // releases themselves are not awaited.
      for (const claimantId of registrations.keys()) releaseClaimant(claimantId)
    },
  })
}

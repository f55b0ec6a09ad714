import type { HostPage } from '#desktop/host.ts'
import type { Release } from '#shared/kit/disposal.ts'

/** Calls when the page's document is gone: closed, crashed or replaced by another one. */
export function onPageLost(page: Pick<HostPage, 'on'>, lose: () => void): Release {
  const releases = [
    page.on('destroyed', lose),
    page.on('crashed', lose),
    page.on('navigation', ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame && !isSameDocument) lose()
    }),
  ]
  return () => {
    for (const release of releases) release()
  }
}

import { toPrivateAddress, toVirtualAddress } from '#shared/bridge/private-schemes.ts'
import { within } from '#shared/kit/waiting.ts'
import { reportFailure } from '../emitter.ts'
import type { Navigation, SchemeHandler, SchemeResponse } from '../host.ts'
import type { Session } from './connection.ts'
import type { PausedRequest } from './protocol.ts'

/** Under the bundle's origin, which every page's content policy admits. */
export const SYNC_ADDRESS = toVirtualAddress('tessary-bundle://app/.sync/')

/** What a page answers about the requests of its frames. */
export interface RequestOwner {
  readonly ownsFrame: (frameId: string) => boolean
  /** Resolves once the page has reported every frame that it has now. */
  readonly catchUp: () => Promise<unknown>
  readonly admit: (navigation: Navigation) => Promise<boolean>
  readonly mayLoad: (url: string) => boolean
  readonly nextSyncPiece: (callId: string) => Promise<string | undefined>
}

export interface InterceptionNeeds {
  readonly browser: Session
  /** By the id of the page's target, which is also that of its main frame. */
  readonly owners: ReadonlyMap<string, RequestOwner>
  readonly schemeHandler: (scheme: string) => SchemeHandler | undefined
}

/** What the name of a machine can begin with in an address. */
const NAME_STARTS = [..."abcdefghijklmnopqrstuvwxyz0123456789_-%[.~!$&'()+,;={}", '\\*']

// Pictures and videos from local files are never held up: that would make them several times slower. A file on another
// machine has that machine's name where a local one has nothing, and a pattern cannot say "anything but a slash".
const PATTERNS = [
  { urlPattern: '*', resourceType: 'Document' },
  ...['http://*', 'https://*'].map((urlPattern) => ({ urlPattern })),
  ...NAME_STARTS.map((first) => ({ urlPattern: `file://${first}*` })),
]
const FROM_NETWORK = /^(?:https?:|file:\/\/[^/])/i
const SYNC_HEADERS = {
  'Access-Control-Allow-Origin': '*',
  'Cache-Control': 'no-store',
  'Content-Type': 'text/plain; charset=utf-8',
}
const CATCH_UP_LIMIT_MS = 2000

type Verdict = SchemeResponse | 'continue' | 'refuse'

function toBase64(body: Uint8Array | string = ''): string {
  const bytes = typeof body === 'string' ? Buffer.from(body) : Buffer.from(body.buffer, body.byteOffset, body.length)
  return bytes.toString('base64')
}

/** One handler for the whole browser: it guards navigations and the network, serves the private schemes and synchronous answers. */
export async function interceptRequests({ browser, owners, schemeHandler }: InterceptionNeeds): Promise<void> {
  const knownOwner = (frameId: string) =>
    owners.get(frameId) ?? Array.from(owners.values()).find((owner) => owner.ownsFrame(frameId))

  async function findOwner(frameId: string): Promise<RequestOwner | undefined> {
    if (!knownOwner(frameId)) {
      await within(CATCH_UP_LIMIT_MS, Promise.allSettled(Array.from(owners.values(), (owner) => owner.catchUp())))
    }
    return knownOwner(frameId)
  }

  async function judge({ request, frameId, resourceType }: PausedRequest): Promise<Verdict> {
    if (request.url.startsWith(SYNC_ADDRESS)) {
      const body = await owners.get(frameId)?.nextSyncPiece(request.url.slice(SYNC_ADDRESS.length))
      return body === undefined ? 'refuse' : { status: 200, headers: SYNC_HEADERS, body }
    }
    const url = toPrivateAddress(request.url)
    if (resourceType === 'Document') {
      const owner = await findOwner(frameId)
      if (!(await owner?.admit({ url, isMainFrame: owners.has(frameId) }))) return 'refuse'
    }
    if (url === request.url) {
      const isJudged = resourceType === 'Document' || !FROM_NETWORK.test(url)
      return isJudged || (await findOwner(frameId))?.mayLoad(url) ? 'continue' : 'refuse'
    }
    return schemeHandler(url.slice(0, url.indexOf(':')))?.({ url, method: request.method }) ?? 'refuse'
  }

  function answer(requestId: string, verdict: Verdict): void {
    if (verdict === 'continue') return browser.tell('Fetch.continueRequest', { requestId })
    // An aborted navigation leaves the current document in place.
    if (verdict === 'refuse') return browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    browser.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: verdict.status,
      responseHeaders: Object.entries(verdict.headers).map(([name, value]) => ({ name, value })),
      body: toBase64(verdict.body),
    })
  }

  browser.on('Fetch.requestPaused', (paused) => {
    judge(paused).then(
      (verdict) => answer(paused.requestId, verdict),
      (error: unknown) => {
        reportFailure(error)
        answer(paused.requestId, 'refuse')
      },
    )
  })
  await browser.send('Fetch.enable', { patterns: PATTERNS })
}

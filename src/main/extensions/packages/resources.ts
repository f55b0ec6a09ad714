import type { SchemeHandler } from '#desktop/host.ts'
import { toVirtualAddress } from '#shared/bridge/private-schemes.ts'
import { orNull } from '#shared/kit/records.ts'
import type { ExtensionFile, VerifiedExtensionPackage } from './package.ts'

export type ExtensionResources = ReturnType<typeof createExtensionResources>

interface ResourceSession {
  readonly pkg: VerifiedExtensionPackage
  /** Whether the session still lives. */
  readonly current: () => boolean
}

const SCHEME = 'tessary-extension:'

export const CONTENT_POLICY =
  "default-src 'none'; script-src tessary-extension:; script-src-attr 'none'; style-src tessary-extension: 'unsafe-inline'; img-src tessary-extension: blob: data:; font-src tessary-extension: data: blob:; connect-src 'none'; frame-src 'none'; object-src 'none'; base-uri 'none'; form-action 'none'; worker-src 'none'"

/** Frames load from the twins of private addresses, so the policy names those. */
const SENT_POLICY = CONTENT_POLICY.replaceAll(SCHEME, 'https://*.tessary-extension.invalid')

const FIXED_HEADERS = Object.freeze({
  'Cache-Control': 'no-store',
  'X-Content-Type-Options': 'nosniff',
  'Access-Control-Allow-Origin': '*',
  'Content-Security-Policy': SENT_POLICY,
})

/** The token is the host: lower case, one label. */
export const resourceUrl = (token: string, name: string): string =>
  `${SCHEME}//${token}/${name.split('/').map(encodeURIComponent).join('/')}`

/** As the page must write it. */
export const entryUrlOf = (token: string, { manifest }: VerifiedExtensionPackage): string =>
  toVirtualAddress(resourceUrl(token, manifest.entry))

/** Serves the files of packages whose sessions live, each only under its own token. */
export function createExtensionResources() {
  const sessions = new Map<string, ResourceSession>()

  function resolve(address: string): { readonly pkg: VerifiedExtensionPackage; readonly path: string } | null {
    const url = orNull(() => new URL(address))
    const session = url?.protocol === SCHEME ? sessions.get(url.hostname) : undefined
    if (!url || !session?.current()) return null
    const path = orNull(() => url.pathname.slice(1).split('/').map(decodeURIComponent).join('/'))
    // Only the one plain spelling of an address counts: no user, port, query, fragment or needless escape.
    const isPlain = path !== null && session.pkg.files.has(path) && resourceUrl(url.hostname, path) === address
    return isPlain ? { pkg: session.pkg, path } : null
  }

  const handle: SchemeHandler = ({ url, method }) => {
    const found = method === 'GET' || method === 'HEAD' ? resolve(url) : null
    if (!found) return { status: 404, headers: FIXED_HEADERS, body: 'Unavailable' }
    const { bytes, mime } = found.pkg.files.get(found.path) as ExtensionFile
    return {
      status: 200,
      headers: { ...FIXED_HEADERS, 'Content-Type': mime },
      body: method === 'HEAD' ? '' : bytes,
    }
  }

  return Object.freeze({
    handle,
    /** Answers what removes the token again. */
    registerSession(token: string, pkg: VerifiedExtensionPackage, current: () => boolean): () => void {
      const session = { pkg, current }
      sessions.set(token, session)
      return () => {
        if (sessions.get(token) === session) sessions.delete(token)
      }
    },
    isExtensionDocumentUrl(url: string): boolean {
      const found = resolve(url)
      return found !== null && found.path === found.pkg.manifest.entry
    },
  })
}

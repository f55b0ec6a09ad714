// What the build and the main process agree on about the scripts, styles and pictures of the built pages.

import { mimeTypesOf } from '#shared/media/media-types.ts'

/**
 * Has no closing slash: `resourceUrl` adds one, and `resourcePath` skips `ORIGIN.length + 1`
 * characters to get past it.
 */
export const ORIGIN = 'tessary-bundle://app'
export const MANIFEST_NAME = 'renderer-resources.json'
export const MAX_BYTES = 32 * 1024 * 1024

/**
 * Also the list of what may be served, since an extension without an entry makes the path invalid.
 * Keys must be lower case, because `resourceType` lowers the extension before the lookup.
 */
export const TYPES: ReadonlyMap<string, string> = new Map([
  ['js', 'text/javascript'],
  ['mjs', 'text/javascript'],
  ['css', 'text/css'],
  ...mimeTypesOf(['svg', 'png', 'jpg', 'jpeg', 'webp', 'gif', 'ico']),
  ['woff', 'font/woff'],
  ['woff2', 'font/woff2'],
  ['ttf', 'font/ttf'],
  ['otf', 'font/otf'],
])

export interface ResourceEntry {
  readonly path: string
  readonly mime: string
  readonly bytes: number
  readonly sha256: string
}

/** The type of a valid resource path, else null. */
export function resourceType(path: unknown): string | null {
  if (typeof path !== 'string' || path.length > 512 || !/^(?:canvas-executor\/)?assets\//.test(path)) return null
  if (/[\\:#?\u0000-\u001f\u007f]/.test(path)) return null
  // Refusing a final dot or space also refuses the segments "." and "..", so a path cannot climb
  // out of its folder.
  if (path.split('/').some((segment) => segment === '' || /[. ]$/.test(segment))) return null
  return TYPES.get(path.slice(path.lastIndexOf('.') + 1).toLowerCase()) ?? null
}

export function resourceUrl(path: string): string {
  if (resourceType(path) === null) throw new Error('RENDERER_RESOURCE_PATH_INVALID')
  // Encoded segment by segment, as encoding the whole path would turn its slashes into %2F.
  return `${ORIGIN}/${path.split('/').map(encodeURIComponent).join('/')}`
}

/** A resource has exactly one address: any other spelling of it gives null. */
export function resourcePath(address: string): string | null {
  try {
    const path = decodeURIComponent(address.slice(ORIGIN.length + 1))
    // Building the address again catches a foreign origin and needless escapes: `%61ssets/a.js`
    // decodes to `assets/a.js`, whose address differs, so the answer is null. Invalid paths and
    // broken escapes throw and end as null too.
    return resourceUrl(path) === address ? path : null
  } catch {
    return null
  }
}

const MEDIA = `'self' file: data: blob: tessary-asset: ${ORIGIN} http: https:`

export function rendererCsp(background: boolean): string {
  return [
    "default-src 'none'",
    `script-src ${ORIGIN}`,
    "script-src-attr 'none'",
    `style-src 'self' 'unsafe-inline' ${ORIGIN}`,
    `img-src ${MEDIA}`,
    `media-src ${MEDIA}`,
    `font-src 'self' data: ${ORIGIN}`,
    `connect-src ${MEDIA}`,
    background ? "frame-src 'none'" : 'frame-src tessary-square://model tessary-square://skill tessary-extension:',
    "worker-src 'none'",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')
}

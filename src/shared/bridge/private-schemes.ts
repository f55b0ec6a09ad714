// Pages cannot load from a scheme of our own, so each private address has a twin under a host name that can never
// resolve: `tessary-bundle://app/a.js` is `https://app.tessary-bundle.invalid/a.js`. Documents, policies and frames
// use the twin; manifests and the main process keep the private address.

export const PRIVATE_SCHEMES = ['tessary-bundle', 'tessary-square', 'tessary-extension'] as const
export type PrivateScheme = (typeof PRIVATE_SCHEMES)[number]

const SCHEME = `(${PRIVATE_SCHEMES.join('|')})`
const PRIVATE_ORIGIN = new RegExp(`^${SCHEME}://([^/?#:@]+)`)
const VIRTUAL_ORIGIN = new RegExp(`^https://([^/?#:@]+)\\.${SCHEME}\\.invalid(?=$|[/?#:])`)

/** The address as a page must write it. Any address that is not private stays as it is. */
export const toVirtualAddress = (address: string): string => address.replace(PRIVATE_ORIGIN, 'https://$2.$1.invalid')

/** The reverse. A bare origin comes back from a page with a closing slash: `tessary-square://model/`. */
export const toPrivateAddress = (address: string): string => address.replace(VIRTUAL_ORIGIN, '$2://$1')

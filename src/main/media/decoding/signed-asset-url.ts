/*
 * Decides whether an asset's address may be fetched and returns it unchanged, or throws. It
 * rebuilds the address from the configured origin and the parsed path and query, then checks the
 * folder, file name and token.
 */
import { codedError } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { bareOrigin, ID_PATTERN } from '#main/platform/http/guarded-request.ts'

const MAX_ADDRESS_LENGTH = 8192
const FILE_NAME = /^[A-Za-z0-9][A-Za-z0-9._-]{0,159}$/
const TOKEN = /^[^\s\u0000-\u001f\u007f]+$/

const refused = () => codedError('IMAGE_RUN_ASSET_URL')

/** An asset is fetched only from its own folder on the API's origin, by an address that parsing leaves as it is. */
export function signedAssetUrl(
  address: unknown,
  assetId: string,
  apiOrigin: string,
  { allowLoopback = false }: { readonly allowLoopback?: boolean } = {},
): string {
  if (typeof address !== 'string' || address.length > MAX_ADDRESS_LENGTH || address.includes('\\')) throw refused()
  const url = URL.parse(address)
  const origin = bareOrigin(apiOrigin, allowLoopback)
  // The comparison also rules out a fragment, credentials and `..` segments, since the rebuilt
  // text would differ from the one given.
  if (!url || origin === null || address !== `${origin}${url.pathname}${url.search}`) throw refused()
  if (!matches(assetId, ID_PATTERN)) throw codedError('IMAGE_RUN_CONTRACT')
  const folder = `/runtime/assets/${assetId}/`
  if (!url.pathname.startsWith(folder) || !FILE_NAME.test(url.pathname.slice(folder.length))) throw refused()
  // `get` decodes the value first, so a token with `%20` or `+` contains a space and is refused.
  if (url.searchParams.size !== 1 || !matches(url.searchParams.get('token'), TOKEN)) throw refused()
  return address
}

import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { ReadOwner } from '../read-owner.ts'

export interface ModelAccount {
  readonly baseUrl: string
  readonly appId: string
  readonly accountId: string
}

export interface ModelConnection extends ModelAccount {
  readonly accessToken: string
}

/** How a client reaches the service for one account, and for no other. */
export interface AccountAccess {
  /** Asked before every request. */
  readonly readConnection: () => ModelConnection | Promise<ModelConnection>
  readonly expectedAccountDigest: string
  readonly allowLoopback?: boolean
  /** The cloud's read owner. Without it, a read that meets an expired token is not renewed and sent again. */
  readonly readHttpQuery?: ReadOwner['readHttpQuery']
}

export const sendOnce: ReadOwner['readHttpQuery'] = (reader, _path, _method, read) => read(reader)

export const isFilledText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Stored in durable records and compared across restarts. A renewed token keeps it. */
export function modelAccountDigest({ baseUrl, appId, accountId }: ModelAccount): string {
  if (![baseUrl, appId, accountId].every(isFilledText)) throw codedError('MODEL_TURN_HTTP_ACCOUNT')
  const origin = URL.parse(baseUrl)?.origin
  if (origin === undefined) throw codedError('MODEL_TURN_HTTP_ORIGIN')
  return digest('tessary.model-account.v1', { accountId, appId, baseUrl: origin })
}

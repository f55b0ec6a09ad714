/*
 * Builds the responses shared by the handlers of the built pages, so that successes and failures
 * carry the same common headers.
 */
import type { SchemeRequest, SchemeResponse } from '#desktop/host.ts'

const COMMON_HEADERS = {
  'Access-Control-Allow-Origin': '*',
  'Cache-Control': 'no-store',
  'X-Content-Type-Options': 'nosniff',
}

export const isRead = ({ method }: SchemeRequest): boolean => method === 'GET' || method === 'HEAD'

export function served({ method }: SchemeRequest, type: string, bytes: Uint8Array): SchemeResponse {
  const headers = { ...COMMON_HEADERS, 'Content-Type': type, 'Content-Length': String(bytes.length) }
  // HEAD keeps the `Content-Length` that GET would have, although it sends no body.
  return method === 'HEAD' ? { status: 200, headers } : { status: 200, headers, body: bytes }
}

export function unavailable(status: 404 | 503): SchemeResponse {
  return { status, headers: { ...COMMON_HEADERS, 'Content-Type': 'text/plain; charset=utf-8' }, body: 'Unavailable' }
}

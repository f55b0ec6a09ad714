import { codedError } from '#shared/kit/errors.ts'
import { type Fail, hex64, matching, safeInteger } from '#shared/kit/records.ts'

// What both versions of an offer have in common.

export const MODES = Object.freeze(['automatic', 'generation-confirm'] as const)
export type ExecutionMode = (typeof MODES)[number]

export type Digest = (domain: string, value: unknown) => string

export const fail: Fail = () => {
  throw codedError('ASSISTANT_EXECUTION_MODE_INVALID')
}

export const readOfferId = (value: unknown) => matching(value, /^execution-modes-[0-9a-f]{48}$/, fail)
export const readRequests = (value: unknown) => safeInteger(value, { min: 1, max: 32 }, fail)

/** The same limits for another account give another id. */
export function offerIdOf(body: { readonly schema: string }, accountDigest: string, digest: Digest): string {
  const account = { accountDigest: hex64(accountDigest, fail) }
  return `execution-modes-${digest(body.schema, { ...body, ...account }).slice(0, 48)}`
}

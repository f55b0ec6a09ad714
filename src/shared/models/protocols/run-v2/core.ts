/*
 * Binds the shared value rules to this protocol: failures get its prefix, so fail('IDENTITY')
 * throws GENERATION_RUN_V2_IDENTITY, and digests get its own label and list of domains.
 */
import { codedError } from '#shared/kit/errors.ts'
import { createValueRules } from '../value-rules.ts'

export { canonical } from '#shared/kit/plain-json.ts'
export { STATES, terminal, type RunState } from '../value-rules.ts'

export const PROTOCOL = 'generation-run-v2'

export function fail(reason = 'CONTRACT'): never {
  throw codedError(`GENERATION_RUN_V2_${reason}`)
}

export const { clone, parse, exact, id, sha, integer, oneOf, points, utc, digest } = createValueRules({
  fail,
  digestLabel: 'tessary-generation-run-v2',
  digestDomains: ['request', 'quote', 'input', 'result', 'profile'],
})

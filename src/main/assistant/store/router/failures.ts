/*
 * Throws router faults as errors whose code carries a common prefix, such as
 * ASSISTANT_OWNED_ROUTER_OWNER_BUSY; returning never lets callers use it within expressions.
 */
import { codedError } from '#shared/kit/errors.ts'

export type RouterFault =
  | 'SENDER_INVALID'
  | 'SCOPE_REQUIRED'
  | 'BINDING_REQUIRED'
  | 'CROSS_OWNER_REQUIRED'
  | 'METHOD_INVALID'
  | 'BINDING_STALE'
  | 'BINDING_REVOKED'
  | 'OWNER_BUSY'
  | 'V2_IDENTITY_CONFLICT'

export type RouterFail = (fault: RouterFault, text: string) => never

export const failRouter: RouterFail = (fault, text) => {
  throw codedError(`ASSISTANT_OWNED_ROUTER_${fault}`, text)
}

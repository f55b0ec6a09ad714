/*
 * Throws the owner's failures as coded errors, with the fault ending the code.
 */
import { codedError } from '#shared/kit/errors.ts'

type OwnerFault = 'INVALID' | 'UNAVAILABLE' | 'IDENTITY_CONFLICT' | 'LEGACY_RUN_FROZEN' | 'STOPPED'

export function failOwner(fault: OwnerFault, reason: string): never {
  throw codedError(`ASSISTANT_PROVIDER_CANVAS_BASIC_MAIN_V2_${fault}`, reason)
}

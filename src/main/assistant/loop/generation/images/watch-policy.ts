/*
 * Derives a picture run's watch policy from its cleaned capability limits, passing both times
 * through the contract of the capability's own protocol first.
 */
import { createImageContract } from '#shared/models/protocols/image-run/contract.ts'
import type { ImageRunCapability } from '#shared/models/protocols/image-run/request.ts'
import { watchPolicy } from '../older-runs/watch-policy.ts'

export function imageWatchPolicy(given: ImageRunCapability, createdAt: string, now: number) {
  const contract = createImageContract(given.protocol)
  const { limits } = contract.cleanCapability(given)
  return watchPolicy(limits, contract.utc(createdAt), contract.integer(now))
}

/*
 * Decides whether a grant and a plan describe one and the same action. A grant's intentDigest is
 * held against the plan's planDigest, not against the digest inside its intent, and a single
 * differing member is enough for false.
 */
import { pickMembers } from '#shared/kit/values.ts'
import type { CanvasPlan } from '../plans/canvas-plan.ts'
import { CALL_KEYS } from '../plans/plan-fields.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { ActionGrant } from './action-grant.ts'

const COMMON_KEYS = [
  ...CALL_KEYS,
  'toolName',
  'capabilityId',
  'permission',
  'assistantModeId',
  'startDescriptorDigest',
] as const

/** Whether the grant was given for exactly this plan. */
export function grantFitsPlan(grant: ActionGrant, plan: CanvasPlan): boolean {
  // A plan keeps these two inside its intent, a grant at its top level, so the comparison over
  // COMMON_KEYS can't cover them.
  const { actionId, executionKey } = plan.primitiveIntent
  return (
    grant.intentDigest === plan.planDigest &&
    sameCanonical(grant.binding, plan.catalogBinding) &&
    sameCanonical(pickMembers(grant, COMMON_KEYS), pickMembers(plan, COMMON_KEYS)) &&
    grant.actionId === actionId &&
    grant.executionKey === executionKey
  )
}

import { pickMembers } from '#shared/kit/values.ts'
import type { CanvasPlan } from '../plans/canvas-plan.ts'
import type { ActionGrant } from './action-grant.ts'
import type { OwnerClaim } from './tool-report.ts'

/** What every page is told that has claimed an action, whatever there is to do. */
export const claimedActionOf = (grant: ActionGrant, { claimId }: OwnerClaim, plan: CanvasPlan) => ({
  ...pickMembers(grant, ['scope', 'requestId', 'providerRunId', 'modelCallRef', 'toolCallId', 'requestSequence']),
  actionRef: grant.actionId,
  executionKey: grant.executionKey,
  actionGrantDigest: grant.actionGrantDigest,
  claimId,
  planDigest: plan.planDigest,
  primitiveIntentDigest: plan.primitiveIntent.intentDigest,
})

/*
 * Stores the page's account of a claimed action, and answers a repeated report from what is
 * stored. Owner, grant, plan and claim are read in the same journal turn as the append, so the
 * report is cleaned against the very claim it follows. A new report is written and read back
 * before the caller hears of success, while a known one is compared and nothing is written.
 */
import { isOneOf } from '#shared/kit/values.ts'
import { reportKindOf } from '../../evidence/report-kinds.ts'
import { matchPersistedCanvasReportV2 } from '../../evidence/stored-reports.ts'
import { cleanAssistantProviderCanvasToolReportV2 } from '../../evidence/tool-report.ts'
import { exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import type { ProcessStorePorts } from '../../types.ts'
import { type OwnerReader, responseOf } from './bound-owner.ts'
import { IDENTITY_FIELDS, type OwnerSchema } from './owner-schema.ts'
import { executionOf, REPORTED_KIND, type ToolOwnerResponseV2 } from './owner-types.ts'

/** What the page did of a claimed action. It is stored once. */
export function createAssistantProviderProcessToolReportV2(
  { appendCurrent, withCurrent }: Pick<ProcessStorePorts, 'withCurrent' | 'appendCurrent'>,
  schema: OwnerSchema,
  { readBoundOwner }: OwnerReader,
) {
  const { kinds } = schema
  return {
    /** Also after a stop or a deadline: it says what was already done. */
    async reportToolOwnerV2(input: unknown): Promise<ToolOwnerResponseV2> {
      const keys = [...IDENTITY_FIELDS, 'report', 'now'] as const
      const { now: given, report: value, ...fields } = exact(input, keys, [], 'report canvas tool owner')
      const identity = schema.cleanIdentity(fields)
      const now = safeTime(given)
      return withCurrent(identity.scope, identity.requestId, async (routed) => {
        const { preparation, tool } = await readBoundOwner(routed, identity)
        const { claim, generationStage, report: stored } = executionOf(tool)!
        // An owner already reported is let through so that a repeat reaches the comparison below.
        // Without a claim there is nothing to check the report against.
        if (!isOneOf(tool.owner.state, ['claimed', 'reported']) || !claim) {
          return fail('TRANSITION_INVALID', 'canvas tool report has no claim before it')
        }
        const { canonicalPlan: plan, grant } = preparation
        const report = cleanAssistantProviderCanvasToolReportV2(value, { grant, plan, claim }, kinds)
        reportKindOf(kinds, plan)?.assertStage?.(preparation, generationStage, report.report)
        if (stored) {
          // The cleaned report is compared with the stored one, and a match is answered as a
          // replay with no second record.
          const isSame = matchPersistedCanvasReportV2({ current: report, stored }) !== null
          return isSame ? responseOf(tool, 'replay') : fail('IDENTITY_CONFLICT', 'canvas tool report is immutable')
        }
        // A clock that was set back loses no work that is done.
        const earliest = (generationStage?.recordedAt as number | undefined) ?? claim.claimedAt
        // With a claim at 5000, no generation stage and now at 4000, the record is dated 5000; a
        // stage recorded at 6000 would make it 6000.
        await appendCurrent(routed, REPORTED_KIND, { identity, report }, Math.max(now, earliest))
        const { tool: written } = await readBoundOwner(routed, identity)
        return written.owner.state === 'reported' && sameCanonical(executionOf(written)?.report ?? null, report)
          ? responseOf(written, 'transitioned')
          : fail('TAIL_INVALID', 'canvas tool report failed readback')
      })
    },
  }
}

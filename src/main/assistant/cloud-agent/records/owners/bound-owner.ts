/*
 * Reads a canvas tool owner out of the private run state and shapes it into the answer that the
 * owner steps return. Each read takes the state, then has the schema check the preparation against
 * that state, the start descriptor and, where the plan needs them, the journal records. Nothing is
 * kept between reads, so the proof holds for the turn in which it was made.
 */
import { withoutAbsent } from '#shared/kit/values.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import { fail, sameCanonical } from '../../schema/fields.ts'
import type {
  ProcessStorePorts,
  ProviderProcessRunState,
  ProviderProcessToolRecord,
  RoutedRun,
  ToolOwnerIdentity,
} from '../../types.ts'
import type { OwnerSchema } from './owner-schema.ts'
import {
  executionOf,
  OWNER_SCHEMA,
  type OwnerPreparationV2,
  type OwnerStatus,
  type ToolOwnerResponseV2,
} from './owner-types.ts'

export interface BoundOwner {
  readonly current: ProviderProcessRunState
  readonly tool: ProviderProcessToolRecord
  readonly preparation: OwnerPreparationV2
}

export type OwnerReads = Pick<
  ProcessStorePorts,
  'readRoutedPrivateCurrent' | 'readRoutedDescriptorCurrent' | 'readRoutedRecordsCurrent'
>

export function responseOf(
  tool: ProviderProcessToolRecord,
  disposition?: ToolOwnerResponseV2['disposition'],
): ToolOwnerResponseV2 {
  // The caller must have established that the tool has an owner; without one this destructuring
  // throws a plain TypeError.
  const { acknowledgement, claim, preparation, receipt, report } = executionOf(tool)!
  const status = tool.owner.state as OwnerStatus
  const answer = { status, disposition, ...preparation, claim, report, receipt, acknowledgement }
  // Absent members are dropped, not returned as undefined: an owner that is merely prepared gives
  // an answer without `claim`, `report` or `receipt`.
  return Object.freeze(withoutAbsent(answer)) as ToolOwnerResponseV2
}

/** Reads owners in the run's turn, and proves at every read that they still belong to their run. */
export function createOwnerReader(ports: OwnerReads, schema: OwnerSchema) {
  const { readRoutedDescriptorCurrent, readRoutedPrivateCurrent, readRoutedRecordsCurrent } = ports

  async function assertFrozen(
    routed: RoutedRun,
    current: ProviderProcessRunState | null,
    preparation: OwnerPreparationV2,
  ): Promise<ProviderProcessToolRecord> {
    const descriptor = await readRoutedDescriptorCurrent(routed)
    const needsRecords = schema.needsRecords(preparation.canonicalPlan)
    // The journal is read just for plans that rest on it. For the others the callback below yields
    // an empty list.
    const records: readonly JournalRecord[] = needsRecords ? await readRoutedRecordsCurrent(routed) : []
    return schema.assertFrozenFacts(preparation, current, descriptor, routed.scope, () => records)
  }

  return {
    /** The call of a preparation that may or may not be written yet. */
    async inspect(routed: RoutedRun, preparation: OwnerPreparationV2) {
      const current = await readRoutedPrivateCurrent(routed)
      const tool = await assertFrozen(routed, current, preparation)
      // The assertion that `current` is present rests on `assertFrozenFacts`, which is handed a
      // state that may be null and has to refuse it.
      return { current: current!, tool }
    },

    async readBoundOwner(routed: RoutedRun, identity: ToolOwnerIdentity): Promise<BoundOwner> {
      const current = await readRoutedPrivateCurrent(routed)
      const tool = schema.requireRunTool(current, routed.scope, identity)
      const stored = executionOf(tool)?.preparation
      if (tool.owner.schema !== OWNER_SCHEMA || !stored) {
        return fail('IDENTITY_CONFLICT', 'provider tool call has no canvas owner')
      }
      const preparation = schema.cleanPreparation(stored)
      // The identity is derived again from the stored grant, so a caller that names the right call
      // but another grant or execution is refused.
      if (!sameCanonical(identity, schema.identityFromGrant(preparation.grant))) {
        fail('IDENTITY_CONFLICT', 'provider canvas tool owner identity changed')
      }
      await assertFrozen(routed, current, preparation)
      return { current: current!, tool, preparation }
    },
  }
}

export type OwnerReader = ReturnType<typeof createOwnerReader>

/*
 * Prepares a canvas action and then claims it, each step as one guarded append that is read back
 * afterwards. Preparing takes two turns on the run with the authority's check between them, so the
 * second turn repeats the lookup of the first. Claiming needs a prepared owner on an executing
 * call and takes a single turn. Steps that have already been done are answered from the stored
 * owner with the disposition `replay`.
 */
import { isOneOf, pickMembers } from '#shared/kit/values.ts'
import type { ActionGrant } from '../../evidence/action-grant.ts'
import { exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import type { ProcessStorePorts, RoutedRun } from '../../types.ts'
import { hookOf } from '../plain-ports.ts'
import { type OwnerReader, responseOf } from './bound-owner.ts'
import { IDENTITY_FIELDS, type OwnerSchema } from './owner-schema.ts'
import {
  CLAIMED_KIND,
  executionOf,
  type OwnerPreparationV2,
  OWNER_SCHEMA,
  PREPARED_KIND,
  type ToolOwnerResponseV2,
} from './owner-types.ts'

/** Gives the grant again from what is stored now, or throws. */
interface AuthorityOwner {
  /**
   * The answer is compared with the whole grant, so a mere true or an empty answer counts as a
   * refusal.
   */
  readonly assertCurrent: (grant: ActionGrant) => Promise<unknown>
}

type Ports = Pick<ProcessStorePorts, 'withCurrent' | 'appendGuardedCurrent' | 'clock'>

/** The first steps of a canvas action: it is prepared, and then claimed by the one page that may carry it out. */
export function createOwnerClaims(ports: Ports, schema: OwnerSchema, { inspect, readBoundOwner }: OwnerReader) {
  const { appendGuardedCurrent, clock = Date.now, withCurrent } = ports

  /** What was read before the write has cost time, and that counts. */
  const admissionTime = (now: number): number => Math.max(now, safeTime(clock()))

  // Three cases: a call without an owner gives no replay, one with the very same preparation gives
  // its stored answer, and one prepared in any other way throws.
  async function findPrepared(routed: RoutedRun, preparation: OwnerPreparationV2) {
    const { current, tool } = await inspect(routed, preparation)
    if (tool.owner.state === 'none') return { current, tool, replay: null }
    const stored = executionOf(tool)?.preparation
    if (tool.owner.schema !== OWNER_SCHEMA || !sameCanonical(stored ?? null, preparation)) {
      fail('IDENTITY_CONFLICT', 'provider tool call was prepared otherwise')
    }
    return { current, tool, replay: responseOf(tool, 'replay') }
  }

  return {
    async prepareToolOwnerV2(input: unknown, hooks?: object): Promise<ToolOwnerResponseV2> {
      const given = exact(input, ['grant', 'canonicalPlan', 'now'], [], 'prepare canvas tool owner')
      const preparation = schema.cleanPreparation(pickMembers(given, ['grant', 'canonicalPlan']))
      const now = safeTime(given.now)
      const { grant } = preparation
      const inTurn = <Result>(work: (routed: RoutedRun) => Promise<Result>) =>
        withCurrent(grant.scope, grant.requestId, work)
      // A repeat ends here, before the authority is asked.
      const { replay } = await inTurn((routed) => findPrepared(routed, preparation))
      if (replay) return replay
      // The authority reads the run in turns of its own.
      const authority = hookOf<AuthorityOwner>(hooks, 'authorityOwner', ['assertCurrent'])
      if (!sameCanonical((await authority.assertCurrent(grant)) ?? null, grant)) {
        fail('IDENTITY_CONFLICT', 'canvas action authority changed')
      }
      return inTurn(async (routed) => {
        // The call may have been prepared by someone else while the authority was asked, so the
        // first lookup no longer counts.
        const found = await findPrepared(routed, preparation)
        if (found.replay) return found.replay
        // Preparing is allowed before the call executes as well as during it, whereas claiming
        // below asks for `executing`.
        if (!isOneOf(found.tool.executionState, ['requested', 'executing'])) {
          fail('TRANSITION_INVALID', 'provider tool call is settled')
        }
        await appendGuardedCurrent(routed, PREPARED_KIND, { preparation }, () => {
          // The time is picked inside the guard and checked there, so the moment that passes the
          // check is the moment that is recorded.
          const time = admissionTime(now)
          schema.assertWritable(found.current, grant, time)
          return time
        })
        const { tool } = await inspect(routed, preparation)
        const isWritten =
          tool.owner.state === 'prepared' && sameCanonical(executionOf(tool)?.preparation ?? null, preparation)
        return isWritten
          ? responseOf(tool, 'transitioned')
          : fail('TAIL_INVALID', 'prepared canvas tool owner failed readback')
      })
    },

    async claimToolOwnerV2(input: unknown): Promise<ToolOwnerResponseV2> {
      const { now: given, ...fields } = exact(input, [...IDENTITY_FIELDS, 'now'], [], 'claim canvas tool owner')
      const identity = schema.cleanIdentity(fields)
      const now = safeTime(given)
      return withCurrent(identity.scope, identity.requestId, async (routed) => {
        const { current, preparation, tool } = await readBoundOwner(routed, identity)
        const { preparedAt, state } = tool.owner
        // An owner that is already claimed or reported is returned as it stands. The caller learns
        // from the disposition whether this call made the claim: `transitioned` if so, `replay` if
        // not.
        if (state === 'claimed' || state === 'reported') return responseOf(tool, 'replay')
        if (state !== 'prepared' || tool.executionState !== 'executing') {
          fail('TRANSITION_INVALID', 'canvas tool owner cannot be claimed')
        }
        const { grant } = preparation
        let claimedAt = now
        // The id is taken at `now`, though the record may get a later time. The fold derives it
        // again from the record's time, so the id must not depend on time: taken at 100 and
        // recorded at 130, it has to be the same.
        const { claimId } = schema.claimFor(grant, now)
        await appendGuardedCurrent(routed, CLAIMED_KIND, { identity, claimId }, () => {
          // Kept outside the guard, because the readback has to build the expected claim with the
          // recorded time and not with the caller's.
          claimedAt = admissionTime(now)
          schema.assertWritable(current, grant, claimedAt, preparedAt as number)
          return claimedAt
        })
        const { tool: written } = await readBoundOwner(routed, identity)
        const claim = schema.claimFor(grant, claimedAt)
        // State and claim must both match, which also catches a claim that was stored with another
        // time.
        const isWritten = written.owner.state === 'claimed' && sameCanonical(executionOf(written)?.claim ?? null, claim)
        return isWritten
          ? responseOf(written, 'transitioned')
          : fail('TAIL_INVALID', 'claimed canvas tool owner failed readback')
      })
    },

    async readToolOwnerV2(value: unknown): Promise<ToolOwnerResponseV2> {
      const identity = schema.cleanIdentity(value)
      return withCurrent(identity.scope, identity.requestId, async (routed) =>
        responseOf((await readBoundOwner(routed, identity)).tool),
      )
    },
  }
}

/*
 * Turns a prepared call into an opened read and answers questions about reads already opened. An
 * earlier opening is returned as a replay; otherwise the preparation is validated outside the
 * run's turn, and the opening is appended under the lease and read back. The call is inspected
 * again once the lease is held, as another caller may have opened it in the meantime.
 */
import { pickMembers } from '#shared/kit/values.ts'
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2,
} from '../../../records/tools/accepted-identity.ts'
import { exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import type { ProcessStorePorts } from '../../types.ts'
import { dataPort } from '../plain-ports.ts'
import { createOpened, IDENTITY_FIELDS, OPENED_KIND } from './openings.ts'
import { cleanPreparation, type ReadPreparation } from './preparation.ts'
import type { OpenedRead } from './read-records.ts'
import { assertActive, portsOf, type ReadRuntimeStore, type ReadTurns, refuseStep } from './read-turns.ts'

/**
 * Needed for a first opening alone, since a replay is answered before these are read.
 */
interface Hooks {
  /** Works a preparation out again from what the service sent. */
  readonly queryOwner: { readonly validate: (preparation: ReadPreparation) => Promise<ReadPreparation> }
  readonly runtimeStore: ReadRuntimeStore
}

/**
 * Shared by opening and reading, so both describe a read with the same members; opening adds the
 * disposition.
 */
const answerOf = (opened: OpenedRead) => ({
  status: 'opened' as const,
  ...pickMembers(opened, ['captureId', 'openedDigest', 'openedAt', 'preparation']),
})

/** Begins reads of the canvas. */
export function createOpeningStore({ appendCurrent, withCurrent }: ProcessStorePorts, turns: ReadTurns) {
  const { inLease, inspect, timeAfter } = turns
  const answer = (opened: OpenedRead, disposition: 'replay' | 'transitioned') =>
    Object.freeze({ ...answerOf(opened), disposition })

  return Object.freeze({
    async openToolQueryV2(input: unknown, hooks?: object) {
      const given = exact(input, [...IDENTITY_FIELDS, 'preparation', 'now'], [], 'open provider query')
      const identity = cleanAssistantProviderAcceptedToolIdentityV2(pickMembers(given, IDENTITY_FIELDS))
      const preparation = cleanPreparation(given.preparation)
      const now = safeTime(given.now)
      const conflict = (reason: string) => fail('IDENTITY_CONFLICT', reason)
      // The identity comes in twice, by itself and inside the preparation, and the two have to
      // agree before anything is looked up under it.
      if (!sameCanonical(preparation.identity, identity)) conflict('provider query preparation is of another call')
      const { scope, requestId } = identity
      const known = await withCurrent(scope, requestId, (routed) => inspect(routed, identity, preparation))
      if (known.opened) return answer(known.opened, 'replay')

      const { queryOwner, runtimeStore } = portsOf<Hooks>(hooks, { queryOwner: ['validate'] })
      // An owner with a member other than prepare or validate is refused, so an object that can do
      // more is not accepted in its place.
      const isOwner = Object.keys(dataPort(queryOwner, 'query owner')).every((key) =>
        /^(?:prepare|validate)$/.test(key),
      )
      if (!isOwner) fail('INVALID', 'query owner has other members')
      // Its reads take the run's turn themselves.
      if (!sameCanonical(await queryOwner.validate(preparation), preparation)) {
        conflict('provider query preparation differs from its accepted call')
      }
      return inLease(runtimeStore, identity, async (routed) => {
        // If validation took a while and someone else opened the read, their record is returned
        // with its capture id; a second one would carry another id.
        const read = await inspect(routed, identity, preparation)
        if (read.opened) return answer(read.opened, 'replay')
        assertActive(read, 'none')
        const openedAt = timeAfter(now)
        // Unlike a failure, whose time is raised, an opening with a time before the run is
        // refused. foldOpened would not accept it either.
        if (openedAt < read.current.identity.createdAt) refuseStep('provider query would open before its run')
        const opened = createOpened(preparation, openedAt)
        // The opening time is given as the record's time as well, which foldOpened requires.
        await appendCurrent(routed, OPENED_KIND, { opened }, openedAt)
        // The answer rests on the stored opening, which must equal the one just made.
        const written = (await inspect(routed, identity, preparation)).opened
        return written && sameCanonical(written, opened)
          ? answer(written, 'transitioned')
          : fail('TAIL_INVALID', 'opened provider query failed readback')
      })
    },

    async readToolQueryOpenedV2(input: unknown) {
      const identity: AcceptedToolIdentity = cleanAssistantProviderAcceptedToolIdentityV2(input)
      return withCurrent(identity.scope, identity.requestId, async (routed) => {
        const { opened } = await inspect(routed, identity)
        return opened ? Object.freeze(answerOf(opened)) : fail('IDENTITY_CONFLICT', 'provider query was never opened')
      })
    },
  })
}

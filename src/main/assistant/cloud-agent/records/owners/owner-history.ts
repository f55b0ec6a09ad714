/*
 * Looks up one canvas action across all generations of a run and returns its owner together with
 * the generation it was found in. The reference names the action but not the model call, so each
 * generation's state is searched and a match is then proved through the owner reader. The search
 * goes on after a hit, because a second match makes the answer ambiguous.
 */
import { exactRecord, type Fail } from '#shared/kit/records.ts'
import { runScope } from '#shared/kit/runtime-scopes.ts'
import { DIGEST, fail, LOCAL_ID, safeId } from '../../schema/fields.ts'
import type { CanvasActionReference, ProcessStorePorts } from '../../types.ts'
import { type OwnerReader, responseOf } from './bound-owner.ts'
import type { OwnerSchema } from './owner-schema.ts'
import { executionOf, type FoundToolOwnerV2, OWNER_SCHEMA } from './owner-types.ts'

const MAX_GENERATIONS = 2000
/**
 * All four must agree for a match. The scope is not among them, as it already selects the history
 * that is searched.
 */
const ACTION_KEYS = ['actionRef', 'executionKey', 'intentDigest', 'actionGrantDigest'] as const

export function cleanCanvasActionReference(
  value: unknown,
  refuse: Fail = () => fail('INVALID', 'canvas action reference is invalid'),
): CanvasActionReference {
  const given = exactRecord(value, ['scope', ...ACTION_KEYS], refuse)
  return Object.freeze({
    scope: runScope(given.scope),
    actionRef: safeId(given.actionRef, LOCAL_ID, 'action reference'),
    executionKey: safeId(given.executionKey, LOCAL_ID, 'execution key'),
    intentDigest: safeId(given.intentDigest, DIGEST, 'intent digest'),
    actionGrantDigest: safeId(given.actionGrantDigest, DIGEST, 'action grant digest'),
  })
}

type Ports = Pick<ProcessStorePorts, 'withHistory' | 'readRoutedPrivateCurrent' | 'readRoutedDescriptorCurrent'>

/** Finds an action in whichever model call of its run it was planned. */
export function createAssistantProviderProcessToolHistoryV2(
  ports: Ports,
  schema: OwnerSchema,
  { readBoundOwner }: OwnerReader,
) {
  const { readRoutedDescriptorCurrent, readRoutedPrivateCurrent, withHistory } = ports
  const corrupt = (reason: string): never => fail('TAIL_INVALID', reason)
  return {
    async findToolOwnerV2(value: unknown): Promise<FoundToolOwnerV2> {
      const reference = cleanCanvasActionReference(value)
      return withHistory(reference.scope, async (routes) => {
        // A run of 2000 generations is still searched, and one of 2001 is refused before any state
        // is read.
        if (routes.length > MAX_GENERATIONS) corrupt('run has too many generations')
        // An action that is not found is an ordinary answer, whereas a generation without state or
        // start throws.
        let found: FoundToolOwnerV2 = { status: 'missing' }
        for (const [index, routed] of routes.entries()) {
          const state = (await readRoutedPrivateCurrent(routed)) ?? corrupt('generation has no state')
          const matching = state.tools.filter(
            ({ owner }) => owner.schema === OWNER_SCHEMA && ACTION_KEYS.every((key) => owner[key] === reference[key]),
          )
          for (const tool of matching) {
            // Applies to two matches in one generation as well as in different ones.
            if (found.status === 'found') fail('IDENTITY_CONFLICT', 'canvas action is ambiguous')
            const { grant } = executionOf(tool)?.preparation ?? corrupt('canvas action has no grant')
            const identity = schema.identityFromGrant(grant)
            // The filter compared just the four keys; this read proves the full identity and the
            // frozen facts too.
            const owner = responseOf((await readBoundOwner(routed, identity)).tool)
            const startDescriptor = (await readRoutedDescriptorCurrent(routed)) ?? corrupt('generation has no start')
            const { generation } = routed
            // The last route counts as the current generation: of three routes, a match at index 2
            // is current and one at index 0 or 1 is not.
            const current = index === routes.length - 1
            found = { status: 'found', current, generation, identity, owner, startDescriptor }
          }
        }
        return Object.freeze(found)
      })
    },
  }
}

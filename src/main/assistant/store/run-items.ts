/*
 * Records how the items of a run start, grow and end. Each operation cleans its input, loads the
 * state of the run, refuses what that state does not allow, and appends a mutation that carries
 * its event; the answer is the item as it stands in the resulting state. `fields.expected` is
 * handed on to the append as it came. Repeating a start, or a piece that has a name, can be
 * answered from the state without writing again.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { optional } from '#shared/kit/records.ts'
import { runScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, codePointLength } from '#shared/kit/values.ts'
import {
  cleanCompletion,
  cleanDelta,
  cleanItemStart,
  MAX_CONTENT_CODE_POINTS,
  newItem,
} from '../records/runs/clean-item.ts'
import { rulesFor, runStoreError } from '../records/runs/fields.ts'
import { makeRuntimeEvent } from '../records/runs/run-event.ts'
import type { DerivedRunState, RunItem } from '../records/runs/types.ts'
import { cleanProviderProjection } from './provider-projection.ts'
import type { RunStates } from './run-states.ts'
import type { InputReader } from './store-inputs.ts'
import type { CoreRunStore } from './types.ts'

type ItemOperations = Pick<CoreRunStore, 'startItem' | 'appendItemDelta' | 'completeItem'>

const { text, integer, fail } = rulesFor('ITEM_ORDER_INVALID')
/**
 * A wish to stop closes the run just as its end does, so nothing is added between the two.
 */
const isClosed = ({ record }: DerivedRunState) => record.terminal !== undefined || record.stopIntent !== undefined
/**
 * Only for items known to exist: after an append, or once `isStored` has found a piece of it.
 */
const stored = (state: DerivedRunState, itemId: string): RunItem => state.items.get(itemId)!.item

interface StoredPiece {
  readonly delta: string
  /** Of a piece that has a name. */
  readonly eventId?: string | undefined
  readonly evidenceDigest?: string | undefined
}

/** A piece with a name is written once. */
function isStored(
  { events, items }: DerivedRunState,
  itemId: string,
  { eventId, evidenceDigest }: StoredPiece,
): boolean {
  // A piece without a name is never taken for a repeat; sent twice, it fails at the index check
  // instead.
  const known = eventId === undefined ? undefined : events.get(eventId)
  if (!known) return false
  // The same name with another kind, item or evidence is a conflict and not a repeat, so it fails
  // and is not skipped.
  const isSame = known.kind === 'item-delta' && known.itemId === itemId && known.evidenceDigest === evidenceDigest
  return isSame && items.has(itemId) ? true : fail('provider projection identity conflicts')
}

/** The texts of a run as they grow: its thoughts, plans, tool calls, results and answers. */
export function createItemOperations(states: RunStates, { readWrite }: InputReader): ItemOperations {
  /** The item that still grows under the run's current goal. */
  function openItem(state: DerivedRunState, itemId: string, goalRevision: number, notOpen: string): RunItem {
    const derived = state.items.get(itemId)
    if (derived?.item.state !== 'started') return fail(notOpen)
    // Both comparisons count. If the goal moved from revision 1 to 2, an item started under 1
    // takes nothing more: calls with 1 fail against the run, calls with 2 against the item.
    const isCurrent = goalRevision === state.record.goal.revision && goalRevision === derived.goalRevision
    return isCurrent ? derived.item : fail('item goal revision is stale')
  }

  return {
    async startItem(input) {
      const fields = readWrite(input, ['goalRevision', 'item'], 'ITEM_ORDER_INVALID', 'startItem input')
      const start = cleanItemStart(fields.item)
      const goalRevision = integer(fields.goalRevision, 'item goal revision', 1)
      const { itemId, scope, startedAt } = start
      const state = await states.load(scope)
      // A run that has no binding yet is treated like one that does not exist.
      if (!state?.bindingDigest) return fail('bound run does not exist')
      if (isClosed(state)) return fail('stopped or terminal run cannot start an item')
      if (goalRevision !== state.record.goal.revision) return fail('item goal revision is stale')
      const item = newItem(start)
      // Compared with a fresh item, so a repeated start passes only while the stored item is still
      // as it began. After its first piece the same call is a conflict.
      const known = state.items.get(itemId)?.item
      if (known) {
        return canonicalJson(known) === canonicalJson(item) ? known : fail('item id conflicts')
      }
      const event = makeRuntimeEvent(scope, `item-started-${itemId}`, 'item-started', startedAt, {
        goalRevision,
        itemId,
      })
      const next = await states.appendMutation(state, fields.expected, 'item-started', { item, event }, startedAt)
      return stored(next.state, itemId)
    },

    async appendItemDelta(input) {
      const keys = ['scope', 'goalRevision', 'itemId', 'deltaIndex', 'delta', 'now'] as const
      const label = 'appendItemDelta input'
      const fields = readWrite(input, keys, 'ITEM_ORDER_INVALID', label, ['providerProjection', 'followedBy'])
      const scope = runScope(fields.scope)
      // The input itself is the first piece and `followedBy` adds more. They share the scope,
      // item, goal revision and time of the call.
      const given = [fields, ...asList(fields.followedBy).map(asRecord)].map(({ delta, providerProjection }) => ({
        delta,
        projection: optional(providerProjection, cleanProviderProjection),
      }))
      const goalRevision = integer(fields.goalRevision, 'item goal revision', 1)
      const itemId = text(fields.itemId, 128, 'item id')
      const deltaIndex = integer(fields.deltaIndex, 'item delta index', 1)
      const pieces = given.map(({ delta: value, projection }): StoredPiece => {
        const delta = cleanDelta(value)
        // The evidence is taken over the cleaned text, which is also the text that gets stored.
        return { delta, eventId: projection?.eventId, evidenceDigest: projection?.evidenceOf(delta) }
      })
      const now = integer(fields.now, 'delta time')
      const state = await states.load(scope)
      if (!state) throw runStoreError('SCOPE_INVALID', 'run scope does not exist')
      // A call repeated after part of it was stored writes just the rest. This comes before the
      // check for a closed run, so a full repeat still gets its answer after a stop.
      const missing = pieces.filter((piece) => !isStored(state, itemId, piece))
      if (missing.length === 0) return stored(state, itemId)
      if (isClosed(state)) return fail('stopped or terminal run cannot accept deltas')
      const item = openItem(state, itemId, goalRevision, 'item is not active')
      // The index belongs to the first piece that is still missing. With 3 pieces accepted it must
      // be 4, and two missing pieces become 4 and 5.
      if (deltaIndex !== item.acceptedDeltaCount + 1) return fail('item delta index is not contiguous')
      const content = item.content + missing.map((piece) => piece.delta).join('')
      // `length` counts UTF-16 units, of which there are never fewer than code points. The costly
      // count is therefore needed only above the limit, where a character such as an emoji takes 2
      // units but counts once.
      if (content.length > MAX_CONTENT_CODE_POINTS && codePointLength(content) > MAX_CONTENT_CODE_POINTS) {
        return fail('item content budget exceeded')
      }
      const entries = missing.map(({ delta, evidenceDigest, eventId }, offset) => {
        const index = deltaIndex + offset
        const extra = { goalRevision, itemId, ...(evidenceDigest && { evidenceDigest }) }
        // A piece without a name gets its event id from the item and its index, which no other
        // piece of that item has.
        const event = makeRuntimeEvent(scope, eventId ?? `item-delta-${itemId}-${index}`, 'item-delta', now, extra)
        const payload = { itemId, deltaIndex: index, delta, now, event }
        return { kind: 'item-delta', payload, occurredAt: now }
      })
      // The cast holds because the call has already returned when nothing was missing.
      const [{ kind, payload }] = entries as [(typeof entries)[0]]
      // Several pieces go into one append with a single `expected`. That call returns the state
      // directly, while the one for a single mutation wraps it.
      const next =
        entries.length === 1
          ? (await states.appendMutation(state, fields.expected, kind, payload, now)).state
          : await states.appendMutations(state, fields.expected, entries)
      return stored(next, itemId)
    },

    async completeItem(input) {
      const keys = ['scope', 'goalRevision', 'itemId', 'finalDigest', 'completion'] as const
      const fields = readWrite(input, keys, 'ITEM_ORDER_INVALID', 'completeItem input')
      const scope = runScope(fields.scope)
      const goalRevision = integer(fields.goalRevision, 'item goal revision', 1)
      const completion = cleanCompletion(fields.completion)
      const itemId = text(fields.itemId, 128, 'item id')
      const state = await states.load(scope)
      if (!state) throw runStoreError('SCOPE_INVALID', 'run scope does not exist')
      if (isClosed(state)) return fail('item cannot be completed')
      // An item that is no longer `started` is refused here, so completing is not answered from
      // the state the way a repeated start is.
      const item = openItem(state, itemId, goalRevision, 'item cannot be completed')
      // The caller has to name the digest of the stored text. Whoever missed a piece, or counted
      // one that was not stored, cannot close the item.
      if (fields.finalDigest !== item.contentDigest) return fail('final item digest does not match persisted content')
      const { completedAt } = completion
      const extra = { goalRevision, itemId }
      const event = makeRuntimeEvent(scope, `item-completed-${itemId}`, 'item-completed', completedAt, extra)
      const payload = { itemId, finalDigest: item.contentDigest, completion, event }
      const next = await states.appendMutation(state, fields.expected, 'item-completed', payload, completedAt)
      return stored(next.state, itemId)
    },
  }
}

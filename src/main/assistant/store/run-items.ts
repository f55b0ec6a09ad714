import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { optional } from '#shared/kit/records.ts'
import { runScope } from '#shared/kit/runtime-scopes.ts'
import { codePointLength } from '#shared/kit/values.ts'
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
const isClosed = ({ record }: DerivedRunState) => record.terminal !== undefined || record.stopIntent !== undefined
const stored = (state: DerivedRunState, itemId: string): RunItem => state.items.get(itemId)!.item

/** The texts of a run as they grow: its thoughts, plans, tool calls, results and answers. */
export function createItemOperations(states: RunStates, { readWrite }: InputReader): ItemOperations {
  /** The item that still grows under the run's current goal. */
  function openItem(state: DerivedRunState, itemId: string, goalRevision: number, notOpen: string): RunItem {
    const derived = state.items.get(itemId)
    if (derived?.item.state !== 'started') return fail(notOpen)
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
      if (!state?.bindingDigest) return fail('bound run does not exist')
      if (isClosed(state)) return fail('stopped or terminal run cannot start an item')
      if (goalRevision !== state.record.goal.revision) return fail('item goal revision is stale')
      const item = newItem(start)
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
      const fields = readWrite(input, keys, 'ITEM_ORDER_INVALID', label, ['providerProjection'])
      const scope = runScope(fields.scope)
      const projection = optional(fields.providerProjection, cleanProviderProjection)
      const goalRevision = integer(fields.goalRevision, 'item goal revision', 1)
      const itemId = text(fields.itemId, 128, 'item id')
      const deltaIndex = integer(fields.deltaIndex, 'item delta index', 1)
      const delta = cleanDelta(fields.delta)
      const now = integer(fields.now, 'delta time')
      const evidence = projection?.evidenceOf(delta)
      const eventId = projection?.eventId ?? `item-delta-${itemId}-${deltaIndex}`
      const state = await states.load(scope)
      if (!state) throw runStoreError('SCOPE_INVALID', 'run scope does not exist')
      const projected = projection && state.events.get(eventId)
      if (projected) {
        const isSame = projected.kind === 'item-delta' && projected.itemId === itemId
        if (!isSame || projected.evidenceDigest !== evidence || !state.items.has(itemId)) {
          return fail('provider projection identity conflicts')
        }
        return stored(state, itemId)
      }
      if (isClosed(state)) return fail('stopped or terminal run cannot accept deltas')
      const item = openItem(state, itemId, goalRevision, 'item is not active')
      if (deltaIndex !== item.acceptedDeltaCount + 1) return fail('item delta index is not contiguous')
      const length = item.content.length + delta.length
      if (length > MAX_CONTENT_CODE_POINTS && codePointLength(item.content + delta) > MAX_CONTENT_CODE_POINTS) {
        return fail('item content budget exceeded')
      }
      const extra = { goalRevision, itemId, ...(evidence && { evidenceDigest: evidence }) }
      const event = makeRuntimeEvent(scope, eventId, 'item-delta', now, extra)
      const payload = { itemId, deltaIndex, delta, now, event }
      const next = await states.appendMutation(state, fields.expected, 'item-delta', payload, now)
      return stored(next.state, itemId)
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
      const item = openItem(state, itemId, goalRevision, 'item cannot be completed')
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

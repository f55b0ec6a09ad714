/*
 * Tests that a plan keeps its price and that the price is derived rightly from the catalogue. The
 * first test opens a recorded run, fetches its stored plan with the evidence behind it, and builds
 * the plan again. The table of cases feeds costOfGeneration a hand-made catalogue entry and
 * compares the quote.
 */
import { expect, it } from 'vitest'
import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import type { NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import { pickMembers } from '#shared/kit/values.ts'
import {
  assertGenerationActionSourceV2,
  createGenerationActionPlanV2,
  type GenerationActionPlan,
} from '../plans/generation-action-plan.ts'
import { costOfGeneration } from '../plans/generation-cost.ts'
import { canvasOwnerFamily, type ToolOwnerStoreV2 } from '../records/owners/owner-family.ts'
import { queryFamily } from '../records/queries/query-family.ts'
import { type MutationSourceStore, sourceFamily } from '../records/sources/source-store.ts'
import { stageFamily } from '../records/stages/stage-store.ts'
import { openRecorded, recordedScope } from '../store/testing.ts'

/**
 * These fields are copied from the stored plan, so that the rebuilt one belongs to the same call.
 */
const CALL = ['scope', 'requestId', 'providerRunId', 'modelCallRef', 'toolCallId', 'requestSequence'] as const

/** A plan without a price, and what it was made from. */
async function readRecorded() {
  const families = [queryFamily, sourceFamily, canvasOwnerFamily, stageFamily]
  const store = openRecorded('generations', { families }) as ReturnType<typeof openRecorded> &
    ToolOwnerStoreV2 &
    MutationSourceStore
  const request = { scope: recordedScope('generations'), requestId: 'request-1' }
  const [start, run] = [await store.readStartDescriptor(request), await store.read(request)]
  if (start.status !== 'ok' || run.status !== 'ok') throw new Error('The run cannot be read.')
  // Takes the last tool call, so the recording must hold at least one and end with the generation.
  const { owner, toolCallId } = run.state.tools.at(-1)!
  const { actionGrantDigest, actionRef: actionId, executionKey, intentDigest } = owner
  const { modelCallRef } = run.state.identity
  const identity = { ...request, providerRunId: run.state.providerRunId, modelCallRef, toolCallId }
  // The owner is looked up by the call's identity together with the grant's facts, the source by
  // the identity alone.
  const action = { ...identity, actionId, executionKey, intentDigest, actionGrantDigest }
  const plan = (await store.readToolOwnerV2(action)).canonicalPlan as GenerationActionPlan
  const source = await store.readMutationSourceV2({ identity })
  return { plan, source, startDescriptor: start.descriptor }
}

it('a stored plan keeps the price that its user was told, whatever the models cost since', async () => {
  const { plan, ...evidence } = await readRecorded()
  const argumentsText = JSON.stringify(plan.arguments)
  const input = { ...pickMembers(plan, CALL), ...evidence, argumentsText }
  // Without a cost the result must equal the stored plan, so a change in plan building that alters
  // old plans fails here.
  expect(createGenerationActionPlanV2(input)).toEqual(plan)
  const told = createGenerationActionPlanV2({ ...input, cost: { quoteKind: 'exact', costPoints: 2 } })
  // The digest covers the price: a plan at 2 points is a different plan from one without a price.
  expect(told.planDigest).not.toBe(plan.planDigest)
  // The evidence names no price, and the source check must still accept the priced plan.
  expect(() => assertGenerationActionSourceV2(told, evidence)).not.toThrow()
})

/**
 * The base case is a fixed price of 2 points; each row after the first changes one thing about the
 * offer.
 */
const SPEC = { id: 'hd', label: '高清', billingMode: 'fixed', salePoints: 2, description: '' }

it.each<[string, object, object]>([
  ['its price in the catalogue', {}, { quoteKind: 'exact', costPoints: 2 }],
  ['none when the catalogue names none', { specs: [{ ...SPEC, salePoints: 0 }] }, { quoteKind: 'unavailable' }],
  ['none when it depends on the answer', { specs: [{ ...SPEC, billingMode: 'token' }] }, { quoteKind: 'unavailable' }],
  ['none when nobody can be asked before the run', { quoteEndpoint: undefined }, { quoteKind: 'unavailable' }],
])('a run has %s', (_what, changes, expected) => {
  const model = { id: 'painter', model: 'painter', runtimeModelId: 'painter', quoteEndpoint: '/runtime/quote' }
  // The changes are spread last, so a row's specs replace the whole list, and an undefined
  // quoteEndpoint overrides the one set in model.
  const offer = { routingMode: 'auto', allowedTaskTypes: [], specs: [SPEC], lineOptions: [], ...changes }
  const facts = { imageModelOptions: [{ ...model, ...offer }] } as unknown as MediaCatalogFacts
  const node = { kind: 'image', nodeView: 'content', generationSettings: { modelItemId: 'painter' } }
  const request = { node } as unknown as Pick<NodeExecutionRequest, 'node'>
  expect(costOfGeneration(facts, 'image', request)).toEqual(expected)
})

/*
 * Follows a priced turn through the user's approval, with the real port state over a run in
 * memory. `aPricedTurn` creates the task, saves a request and writes an admission with a price;
 * the tests then call `gate` and `decide` as a caller would. They cover turns that need no
 * approval, an approval given twice, one that comes too late, and a rejection.
 */
import { expect, it, test } from 'vitest'
import { createPortRun } from './testing.ts'
import { createModelTurnApprovalOwner } from './turn-approval-owner.ts'

const CODE = 'HARNESS_MODEL_APPROVAL_UNCONFIRMED'
const TURN = 'turn-1'

/** A run whose user wants to see each charge, with a turn that the service has priced. */
async function aPricedTurn({ charge = '0.5', registryRevision = 'main-canvas-tools-v50' } = {}) {
  const port = createPortRun({ registryRevision })
  await port.createTask()
  const request = port.turnRequest(TURN)
  await port.state.saveRequest(request)
  // Can be called again with another price, which replaces the turn's admission as a new
  // measurement would.
  const admit = (price = charge) =>
    port.state.write({ type: 'turn-admission', localTurnId: TURN, admission: port.wire.admissionOf(request, price) })
  await admit()
  const owner = createModelTurnApprovalOwner(port.state, { assertAccount: async () => {} }, () => {})
  // Looked up on each call, so after a new offer it gives the new one. A test that wants to
  // compare must keep the first.
  const offer = () => port.run.state.modelSession!.turns[TURN]!.approval!.offer
  const decide = (decision: 'approve' | 'reject', confirmationId = offer().confirmationId) =>
    owner.decide({ confirmationId, decision, source: 'user' })
  return { ...port, owner, admit, offer, decide, gate: () => owner.gate(TURN) }
}

it.each([
  ['costs nothing', { charge: '0' }],
  ['belongs to a mode that does not ask', { registryRevision: 'main-canvas-tools-v60' }],
])('lets a turn pass that %s', async (_, options) => {
  const { gate, published } = await aPricedTurn(options)
  expect(await gate()).toBe(false)
  expect(published).toEqual([])
})

test('a price is approved once, and only as it was shown', async () => {
  const { gate, decide, state, published } = await aPricedTurn()
  // The second call finds an offer for the same admission and makes no other, hence the single
  // event below.
  expect([await gate(), await gate()]).toEqual([true, true])
  expect(published).toMatchObject([{ kind: 'confirmation-required', actionIntent: { maxChargePoints: '0.5' } }])
  // The records themselves refuse the start, even for a caller that skips the gate.
  await expect(state.write({ type: 'turn-dispatched', localTurnId: TURN })).rejects.toThrow(CODE)

  expect(await decide('approve')).toEqual({ handled: true, stopTask: false })
  // Repeating an answer is harmless, changing it is not. An unknown id is merely not handled, so
  // someone else may claim it.
  expect(await decide('approve')).toEqual({ handled: true, stopTask: false })
  await expect(decide('reject')).rejects.toThrow(CODE)
  expect(await decide('approve', 'model-turn-unknown')).toEqual({ handled: false })
  expect(await gate()).toBe(false)
  await state.write({ type: 'turn-dispatched', localTurnId: TURN })
  expect(published.map(({ kind }) => kind)).toEqual(['confirmation-required', 'confirmation-approved'])
})

test('an approval that comes a moment late asks anew, at a new price', async () => {
  const { gate, decide, offer, time, admit } = await aPricedTurn()
  await gate()
  const first = offer()
  // The offer has ended at the very moment of `expiresAt`, not one tick later.
  time.now = first.expiresAt
  expect(await decide('approve')).toEqual({ handled: true, refresh: true })
  await admit('0.6')
  expect(await gate()).toBe(true)
  expect(offer()).toMatchObject({ maxChargePoints: '0.6', createdAt: time.now })
  expect(offer().confirmationId).not.toBe(first.confirmationId)
})

test('a rejection counts however late, and its turn never starts', async () => {
  const { gate, decide, offer, time } = await aPricedTurn()
  await gate()
  // The same lateness that refreshes an approval does not stop a rejection.
  time.now = offer().expiresAt + 1
  expect(await decide('reject')).toEqual({ handled: true, stopTask: true })
  await expect(gate()).rejects.toThrow(CODE)
})

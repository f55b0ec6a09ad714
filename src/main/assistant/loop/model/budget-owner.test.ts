/*
 * Runs the budget owner against the in-memory run of createPortRun, whose clock, stored records
 * and published notices the tests read and change directly. Together the tests follow an offer
 * from its making to its authorization, and check that a foreign account, another registry
 * revision or a stopped run gets nothing from it.
 */
import { expect, it, test } from 'vitest'
import { createPortRun } from './testing.ts'

const CODE = 'HARNESS_MODEL_BUDGET_UNCONFIRMED'

/** A task with a price of its own, which the user confirms. */
const aCappedRun = () =>
  createPortRun({
    taskProtocol: 'model-task-v2',
    registryRevision: 'main-canvas-tools-v2',
    owner: { executionMode: undefined },
  })

test('a task mode approves its budget at once, and the offer stands for every later attempt', async () => {
  const { budgetOwner, published, run, time, wire } = createPortRun()
  expect(await budgetOwner().offer()).toEqual({ confirmation: null, decision: 'approve' })
  // Ten minutes, twice the five in which a user may decide; an offer that is already approved does
  // not lapse.
  time.now += 600_000
  expect(await budgetOwner().offer()).toMatchObject({ decision: 'approve' })
  expect(published).toEqual([])
  expect(run.records).toHaveLength(1)

  const { confirmationId } = run.state.modelSession!.budgetOffer!
  expect(await budgetOwner().readAuthorization()).toEqual({
    authorizationRef: confirmationId,
    budget: wire.create.budget,
  })
  // The source is 'user' on purpose, so that the refusal comes from the decision already recorded
  // and not from the check of the source.
  const decision = { confirmationId, decision: 'reject', source: 'user' } as const
  await expect(budgetOwner().decide(decision)).rejects.toThrow(CODE)
})

test('without a mode the user decides, within five minutes', async () => {
  const { budgetOwner, published, time } = aCappedRun()
  const { confirmation, decision } = await budgetOwner().offer()
  // The second call asks to publish again, yet the list below still holds one notice.
  expect(await budgetOwner().offer()).toEqual({ confirmation, decision: null })
  expect(decision).toBeNull()
  expect(published).toMatchObject([{ kind: 'confirmation-required', actionIntent: { maxChargePoints: '10' } }])
  await expect(budgetOwner().readAuthorization()).rejects.toThrow(CODE)

  const approval = { confirmationId: confirmation!.confirmationId, decision: 'approve', source: 'user' } as const
  await expect(budgetOwner().decide({ ...approval, source: 'task-mode' })).rejects.toThrow(CODE)
  // The end is exclusive: at 300,000 ms the decision is late, and one millisecond earlier it still
  // counts.
  time.now += 300_000
  await expect(budgetOwner().decide(approval)).rejects.toThrow(CODE)
  time.now -= 1
  expect(await budgetOwner().decide(approval)).toMatchObject({ decision: 'approve', decidedAt: time.now })
  expect(published.map(({ kind }) => kind)).toEqual(['confirmation-required', 'confirmation-approved'])
  expect(await budgetOwner().readAuthorization()).toMatchObject({ authorizationRef: approval.confirmationId })
})

it('makes no wallet task without limits, and lets nobody else use an offer', async () => {
  const unlimited = createPortRun({
    registryRevision: 'main-canvas-tools-v2',
    owner: { executionMode: undefined },
  })
  await expect(unlimited.budgetOwner().offer()).rejects.toThrow(CODE)

  const { budgetOwner, selection, run } = createPortRun()
  await budgetOwner().offer()
  const other = { ...selection, accountDigest: 'b'.repeat(64) }
  await expect(budgetOwner({ selection: other }).readAuthorization()).rejects.toThrow(CODE)
  // The stored offer is found first, so no new one is made for the other revision; the comparison
  // refuses it.
  await expect(budgetOwner({ registryRevision: 'main-canvas-tools-v50' }).offer()).rejects.toThrow(CODE)
  run.change({ stopIntent: {} as never })
  await expect(budgetOwner().readAuthorization()).rejects.toThrow('HARNESS_MODEL_PORT_INACTIVE')
})

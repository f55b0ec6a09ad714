/*
 * Opens a recorded store and checks that its start descriptor and its folded state still come out
 * as expected.
 */
import { expect, it } from 'vitest'
import { hash, IDENTITY, openRecorded, REQUEST, START } from './testing.ts'

it('still reads the journals of a run of the first catalogue', async () => {
  const store = openRecorded('first-catalogue')
  expect(await store.readStartDescriptor(REQUEST)).toEqual({ status: 'ok', descriptor: START })
  // Fields of the state that are not listed here are ignored, but the tools array must hold
  // exactly these two entries in this order.
  expect(await store.read(REQUEST)).toMatchObject({
    status: 'ok',
    state: {
      identity: IDENTITY,
      inputAdmission: { requestBodyDigest: hash('body'), snapshot: { fits: true } },
      startAttempts: 1,
      resumeAttempts: 1,
      afterSequence: 3,
      projectedSequence: 1,
      detached: { reasonCode: 'LOST', phase: 'waiting-recovery' },
      terminal: { type: 'cancel', reasonCode: 'USER' },
      cancelIntent: { state: 'confirmed' },
      finalization: { phase: 'finalized' },
      tools: [
        { executionState: 'failed', submissionState: 'submitted', owner: { sideEffectBoundaryCrossed: true } },
        { executionState: 'executing', submissionState: 'not-ready', owner: { sideEffectBoundaryCrossed: false } },
      ],
    },
  })
})

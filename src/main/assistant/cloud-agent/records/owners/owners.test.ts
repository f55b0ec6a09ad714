/*
 * Reads a recorded journal through the owner family and checks what a reader is shown against what
 * the owner's own methods give. The state read first lacks the private plan; the second tool's
 * public fields are then enough, with the run's scope, to find its owner and work out the model's
 * answer.
 */
import { expect, it } from 'vitest'
import { asRecord } from '#shared/kit/values.ts'
import { RUN } from '../../../records/runs/testing.ts'
import { openRecorded, REQUEST } from '../../store/testing.ts'
import { canvasOwnerFamily, type ToolOwnerStoreV2 } from './owner-family.ts'

it("still reads a page's claim, and a node that an earlier version has made", async () => {
  const store = openRecorded('owners', { families: [canvasOwnerFamily] })
  const answer = await store.read(REQUEST)
  const tools = answer.status === 'ok' ? answer.state.tools : []
  const schema = 'assistant-provider-canvas-tool-owner-v2'
  expect(tools).toMatchObject([
    { executionState: 'executing', submissionState: 'not-ready', owner: { schema, state: 'claimed' } },
    { executionState: 'succeeded', submissionState: 'submitted', owner: { schema, state: 'reported' } },
  ])
  // This owner is claimed and has no report yet, so there is nothing to take a result from.
  expect(tools[0]!.owner).not.toHaveProperty('result')
  expect(JSON.stringify(tools)).not.toContain('canonicalPlan')

  const { actionGrantDigest, actionRef, executionKey, intentDigest } = asRecord(tools[1]!.owner)
  const { findToolOwnerV2, readToolResultV2 } = store as unknown as ToolOwnerStoreV2
  const action = { scope: RUN, actionRef, executionKey, intentDigest, actionGrantDigest }
  const found = await findToolOwnerV2(action)
  expect(found).toMatchObject({ current: true, generation: 1, owner: { acknowledgement: {}, receipt: {} } })
  const { resultText } = await readToolResultV2(found.status === 'found' && found.identity)
  expect(JSON.parse(resultText)).toMatchObject({ ok: true, status: 'verified', affectedNodeCount: 1 })
  // One differing key is answered as missing, although the other fields fit.
  expect(await findToolOwnerV2({ ...action, executionKey: 'other' })).toEqual({ status: 'missing' })
})

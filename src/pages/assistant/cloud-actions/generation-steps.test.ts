/*
 * Takes a paid generation through its phases between a page and a simulated main process, with
 * losses, refusals and reloads on the way. openGeneration builds one image node, the plan and
 * deliveries for it, and a step function that decides from the saved file which phase comes next.
 * The tests read the reported phases, the node's saved data and the number of payments. Their
 * common rule is that a payment needs a node that is held in the file.
 */
import { expect, it } from 'vitest'
import { outcomeFacade } from '#shared/assistant/facades/outcome.ts'
import type { GenerationActionPlan } from '#shared/assistant/facades/types.ts'
import { materializedOutcomeDigest } from '#shared/assistant/generation/delivery.ts'
import type { AssistantRunResult } from '#shared/assistant/generation/types.ts'
import { testAsset } from '#shared/canvas/testing.ts'
import type { CanvasDraft, GenerationNodeData } from '#shared/canvas/types.ts'
import { readCanvasV3GenerationInputSignatureFromSaved } from '#shared/generation/requests/from-saved.ts'
import { generationNode } from '#shared/generation/requests/testing.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { COPY } from '#shared/models/failure-copy.ts'
import { openMain } from './testing.ts'

/**
 * One text of 64 hex digits serves as plan digest, intent digest and content hash alike.
 */
const HEX = 'a'.repeat(64)
const schema = 'assistant-provider-canvas-generation-claimed-v2'
const workflowScopeKey = '/projects/film::canvas-1'
const identity = { executionRequestId: 'request', generationAttemptId: 'attempt' }

/**
 * Wraps a delivery with the digest that the page computes again; if the two differed, the page
 * would not take up the delivery.
 */
const payloadOf = (delivery: object) => ({
  schema,
  delivery,
  deliveryDigest: digest('assistant-provider-canvas-generation-delivery-v2', delivery),
})

/** The main process looks only into the saved file, and pays once the node is held there. */
function openGeneration() {
  const main = openMain({ nodes: [generationNode('n', 'image', { modelId: 'model', specId: 'spec', prompt: '山' })] })
  // Opening a canvas completes its nodes.
  const page = main.openPage()
  // Copied after the opening has completed the node and before anything holds it. The copy is
  // detached from the session, so later changes to the draft do not reach the expectation built
  // from it.
  const originalDraft = JSON.parse(JSON.stringify(page.session.readDraft())) as CanvasDraft
  // The same signature goes into the commit binding and the action plan, so both speak of one
  // state of the node's inputs.
  const inputSignature = readCanvasV3GenerationInputSignatureFromSaved(originalDraft, 'n')
  const request = {
    generationCommitBinding: { inputSignature, nodeId: 'n', nodeType: 'image', workflowScopeKey },
  } as const
  const generationPlan = { planDigest: HEX, nodeId: 'n', kind: 'image', executionIdentity: identity, request } as const
  const actionPlan: GenerationActionPlan = { primitiveIntent: { inputSignature, workflowScopeKey, generationPlan } }
  const head = {
    reservation: outcomeFacade.canvasV3GenerationReservationFromPlanV2(actionPlan, 7),
    generationPlanDigest: HEX,
  }
  const result: AssistantRunResult = {
    ok: true,
    taskId: 'task',
    executionIdentity: identity,
    assets: [testAsset('made', 'image', { contentSha256: HEX })],
    output: '',
    completedAt: 9,
    generationCommitToken: 'token',
  }
  const outcomeDigest = materializedOutcomeDigest(HEX, 'task', result)
  const outcome = { originalDraft, actionPlan, result, taskId: 'task', outcomeDigest }
  // What the saved file must show after the install, worked out from the untouched draft and the
  // result.
  const expected = outcomeFacade.buildCanvasV3AssistantGenerationSavedExpectationV2(outcome)
  const install = { phase: 'install', ...head, taskId: 'task', result, outcomeDigest, expected }
  const release = { phase: 'release', ...head, terminal: 'rejected-before-submit' }
  const isHeld = (draft: CanvasDraft) =>
    outcomeFacade.verifyCanvasV3AssistantGenerationReservedSavedV2({ draft, actionPlan })
  // Shared with the tests: they set refuses after opening, and step reads it at each report.
  const state = { payments: 0, refuses: false }
  main.offer({
    payload: payloadOf({ phase: 'reserve', ...head }),
    primitiveIntentDigest: HEX,
    // Answers a report with the next payload, with undefined when nothing is left to do, or with a
    // refusal.
    step({ phase, status }, draft) {
      if (state.refuses) return 'refused'
      if (phase === 'reserve') {
        // The file outweighs the reported status: without a held node there is no payment, and the
        // next phase is a release.
        if (!isHeld(draft)) return payloadOf(release)
        expect(status).toBe('reserved')
        // Counted just after the file has shown the hold, so a second payment for the same node
        // would show up as 2.
        state.payments += 1
        return payloadOf(install)
      }
      if (phase === 'release') return undefined
      const isInstalled = outcomeFacade.verifyCanvasV3AssistantGenerationSavedOutcomeV2({ draft, expected })
      return isInstalled ? undefined : 'refused'
    },
  })
  const data = () => main.file().nodes[0]!.data as GenerationNodeData
  const phases = () => main.reports.map(({ phase, status }) => [phase, status])
  return { main, page, state, data, head, phases }
}

it('holds the node, waits for the generation, and puts the result into the file before it lets its source go', async () => {
  const { data, page, phases, state } = openGeneration()
  // Runs at the moment the page settles the result. By then the saved node must have lost its
  // owner, or the result's source would be given up before the file has it.
  page.settleResult.mockImplementation(async () => expect(data().runOwner).toBeUndefined())
  await page.look()
  expect(phases()).toEqual([
    ['reserve', 'reserved'],
    ['install', 'installed'],
  ])
  expect(data()).toMatchObject({ generatedAssets: [{ id: 'made' }] })
  expect(page.settleResult).toHaveBeenCalledExactlyOnceWith('token')
  expect(state.payments).toBe(1)
})

it('goes on after a reload with what the node holds, and holds none anew', async () => {
  const held = openGeneration()
  // The leading undefined takes up one place in the queue without a mishap, and the four entries
  // after it are losses.
  held.main.mishaps.push(undefined as never, ...Array.from({ length: 4 }, () => 'lost-command' as const))
  await held.page.look()
  expect(held.phases()).toEqual([])
  await held.main.openPage().look()
  // The new page finds the node already held in the file and reports it as reserved, without a
  // fresh delivery.
  expect(held.phases()[0]).toEqual(['reserve', 'reserved'])
  expect(held.data()).toMatchObject({ generatedAssets: [{ id: 'made' }] })

  const lost = openGeneration()
  lost.main.mishaps.push('lost-answer')
  await lost.page.look()
  // A reserve that is no longer in dispatch just saves. The draft holds no node here, so the page
  // answers rejected and is then told to release.
  expect(lost.phases()).toEqual([
    ['reserve', 'rejected'],
    ['release', 'released'],
  ])
  expect(lost.state.payments).toBe(0)
})

it('frees the node when nothing can be paid any more', async () => {
  const { data, main, page, state } = openGeneration()
  state.refuses = true
  await page.look()
  // A refusal alone does not free the node, as its run could still go on.
  expect(data().runOwner).toBe('assistant')
  main.end()
  // With the run ended at the reserve phase, nothing has been submitted, so the page releases the
  // node by itself.
  await page.look({}, main.recovery(page.scope))
  expect(data().runOwner).toBeUndefined()
})

it('gives the node back to its user when nobody can find out whether it was paid for', async () => {
  const { data, head, main, page, state } = openGeneration()
  state.refuses = true
  await page.look()
  // A reconcile without a task id: the request may have left, but there is no task to ask about.
  main.become(payloadOf({ phase: 'reconcile', ...head }))
  await main.openPage().look()
  // While the run lasts the node stays held, since an answer could still come.
  expect(data()).toMatchObject({ runOwner: 'assistant', runStatus: 'running' })
  main.end()
  const next = main.openPage()
  await next.look({}, main.recovery(next.scope))
  // The release now ends as failed-terminal with the unknown-outcome message. The node shows the
  // error and has no owner, so its user can run it again.
  expect(data()).toMatchObject({ runStatus: 'error', runOutcomeCode: 'submission-uncertain' })
  expect(data().runMessage).toBe(COPY.GENERATION_OUTCOME_UNKNOWN.message)
  expect(data().runOwner).toBeUndefined()
  expect(state.payments).toBe(0)
})

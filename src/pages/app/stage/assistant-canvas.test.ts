/*
 * Plays the main process against one assistant canvas, built on a test session and a stubbed
 * bridge. Requests go in through the captured `send`, and the canvas's replies collect in
 * `answers`. A context query runs first, then a request for another project together with a valid
 * generation commit, and at the end the canvas stops listening.
 */
import { expect, it, vi } from 'vitest'
import type { MainCanvasRequest, MainCanvasResponse } from '#shared/assistant/formats/main-canvas.ts'
import { outcomeFacade } from '#shared/assistant/facades/outcome.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { expectedScope } from '#shared/assistant/scopes/canvas-scope.ts'
import { testSession } from '#shared/canvas/testing.ts'
import type { GenerationNodeData } from '#shared/canvas/types.ts'
import { readCanvasV3GenerationInputSignatureFromSaved } from '#shared/generation/requests/from-saved.ts'
import { generationNode } from '#shared/generation/requests/testing.ts'
import { createAssistantCanvas } from './assistant-canvas.ts'

const HEX = 'a'.repeat(64)
const scopeKey = '/projects/film::canvas-1'

it('answers the main process about the canvas that is shown, and saves before it says so', async () => {
  const { session } = testSession({
    nodes: [generationNode('n', 'image', { modelId: 'm', specId: 's', prompt: '山' })],
  })
  // Reads the draft anew at each call, so the save stub and the last assertion each see the node
  // as it is at that moment.
  const runStatus = () => (session.readDraft().nodes[0]!.data as GenerationNodeData).runStatus
  let send!: (request: MainCanvasRequest) => void
  const answers: MainCanvasResponse[] = []
  // Succeeds only when the node already reads as running. A save made before the reservation
  // reached the draft would answer false.
  const save = vi.fn(async () => runStatus() === 'running')
  const isShown = vi.fn(() => true)
  const assistant = createAssistantCanvas({
    bridge: {
      // `send` has no value until `listen()` registers its listener, so nothing can be sent before
      // that call.
      onAssistantMainCanvasRequest: (listener) => {
        send = listener
        return () => {}
      },
      // `push` returns the new length, which is at least 1, so the bridge reports every answer as
      // delivered.
      answerAssistantMainCanvasRequest: async (answer) => ({ ok: answers.push(answer) > 0 }),
      claimAssistantMainCanvasRequest: async () => ({ ok: true }),
      onAssistantCanvasQueryCaptureV2: () => () => {},
      answerAssistantCanvasQueryCaptureV2: async () => ({ ok: true }),
    },
    canvas: {
      session,
      scopeKey,
      mountKey: 'mount',
      identity: {
        storageKind: 'project',
        canvasId: 'canvas-1',
        rootPath: '/projects/film',
        workflowId: 'canvas-1',
        workflowFileName: 'a.kelpflow.json',
      },
      autosave: { save } as never,
      registerDraftFlush: () => () => {},
    },
    getProjectKey: () => 'film-key',
    getModels: () => ({ imageModelOptions: [], videoModelOptions: [], audioModelOptions: [] }),
    isShown,
  })
  const stop = assistant.listen()

  const inputSignature = readCanvasV3GenerationInputSignatureFromSaved(session.readDraft(), 'n')
  const executionIdentity = { executionRequestId: 'request', generationAttemptId: 'attempt' }
  const generationPlan = { planDigest: HEX, nodeId: 'n', kind: 'image', executionIdentity, request: {} } as const
  const plan = { primitiveIntent: { inputSignature, workflowScopeKey: scopeKey, generationPlan } }
  const reservation = outcomeFacade.canvasV3GenerationReservationFromPlanV2(plan, 7)
  const place = { storageKind: 'project', canvasId: 'canvas-1', workflowScopeKey: scopeKey } as const
  const scope = { ...expectedScope({ ...place, projectIdentityKey: 'film-key' }), threadId: 't', runId: 'r' }
  // `scopeKey` contains the folder path and went into `expectedScope`, but the path must not be
  // readable in the scope that comes out.
  expect(JSON.stringify(scope)).not.toContain('/projects')
  const request: MainCanvasRequest = {
    requestId: '1',
    operation: 'generation-commit',
    scope,
    sourceDigest: HEX,
    payload: { phase: 'reserve', reservation, generationPlanDigest: HEX },
  }

  send({ ...request, requestId: 'c', operation: 'context', payload: null })
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  // `pop` also empties the list, so the wait for two answers below counts just the next two
  // requests.
  const { payload } = answers.pop() as { readonly payload: { readonly summary: unknown } }
  expect(cleanAssistantSafeCanvasSummaryV1(payload.summary)).toMatchObject({ canvasOverview: { nodeCount: 1 } })

  // Differs from the valid request only in its id and project, so the refusal must come from the
  // scope check.
  send({ ...request, requestId: '0', scope: { ...scope, projectId: 'another' } })
  send(request)
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  expect(answers).toMatchObject([
    { ok: false, reasonCode: 'RENDERER_SCOPE_CHANGED' },
    { ok: true, payload: { saved: true } },
  ])
  // One save for three requests: neither the context query nor the refused request wrote anything.
  expect([runStatus(), save.mock.calls.length]).toEqual(['running', 1])

  stop()
  expect(assistant.gateway.getCurrentContextBinding()).toBeNull()
})

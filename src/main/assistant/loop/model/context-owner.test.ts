/*
 * Drives sealContextRequest over a small in-memory state whose session changes by the real
 * applyContextPreparation, so that a wrong order of events fails here as it would in a session.
 * createRun records the phase after each event, and the tests compare that list with the expected
 * course. The stopAt option places a fault at one of two points: between planning and saving, or
 * just after the request was saved.
 */
import { expect, it } from 'vitest'
import { v2Digests } from '#shared/assistant/model/digests.ts'
import { CAPABILITIES, HEX, sampleInput } from '#shared/assistant/model/testing.ts'
import type { TurnInput } from '#shared/assistant/model/wire-records.ts'
import { codedError } from '#shared/kit/errors.ts'
import { runScope } from '#shared/kit/runtime-scopes.ts'
import { applyContextPreparation, isContextPreparationEvent } from '../../records/model/context-preparation.ts'
import type { HarnessModelSession, HarnessModelTurnRequest, ModelTurnRecord } from '../../records/model/types.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { type ContextState, sealContextRequest } from './context-owner.ts'

const capability = CAPABILITIES['model-task-v5']
/**
 * Each count gives a user message and an answer: turns(10, 100_000) has 20 messages and about a
 * million letters, nearly all in the answers.
 */
const turns = (count: number, length: number): TurnInput => ({
  ...sampleInput(),
  input: {
    tools: [],
    messages: Array.from({ length: count }, () => [
      { role: 'user' as const, content: [{ type: 'text' as const, text: 'Go on' }] },
      { role: 'assistant' as const, content: 'a'.repeat(length), reasoning: null, toolCalls: [] },
    ]).flat(),
  },
})

/** One run whose kernel has just started turn-1, with the real rule of the session. */
function createRun(options: { stopAt?: 'plan' | 'saved' } = {}) {
  const scope = runScope({
    workspaceId: 'w',
    projectId: 'p',
    canvasId: 'c',
    workflowScopeKey: 'k',
    threadId: 't',
    runId: 'r',
  })
  // Holds just the fields that this path reads; the cast hides that the rest is absent.
  let session = {
    version: 0,
    authorization: { capability },
    taskStatus: { fundingRevision: 7 },
    turns: {},
  } as unknown as HarnessModelSession
  let saved: ModelTurnRecord | null = null
  let isStopped = false
  const phases: string[] = []
  const harness = { version: 1, events: [{ taskId: 'r', type: 'turn-started', payload: { id: 'turn-1', index: 1 } }] }

  const state: ContextState = {
    scope,
    session: async () => session,
    run: async () => (isStopped ? { stopIntent: {} } : {}) as AssistantRun,
    // With stopAt 'plan' the first call passes and marks the run as stopped, so the second call,
    // made after the plan, refuses.
    async active() {
      if (isStopped) throw codedError('HARNESS_MODEL_PORT_INACTIVE')
      isStopped = options.stopAt === 'plan'
      return {} as AssistantRun
    },
    async write(event) {
      // Any other kind of event is a mistake in this path and must not pass unseen.
      if (!isContextPreparationEvent(event)) throw new Error(event.type)
      const modelTurns = { version: 1, turns: saved ? [saved] : [] }
      session = applyContextPreparation(session, event, { modelTurns, harness: harness as never }, () => undefined, 5)
      phases.push(session.contextPreparations!['turn-1']!.phase)
    },
    turn: async () => saved,
    // The record is set before the throw: the caller sees a failure although the request is there,
    // as when the reply to a write is lost.
    async saveRequest(request) {
      saved = { request, requestJson: '' }
      if (options.stopAt === 'saved') throw codedError('RUN_STORE_CURSOR_CONFLICT')
      return saved
    },
  }
  const seal = (source: TurnInput) =>
    sealContextRequest({
      state,
      source,
      capability,
      previous: null,
      localTurnId: 'turn-1',
      notify: () => undefined,
      makeRequest: (input) =>
        ({
          localTurnId: 'turn-1',
          runDigest: HEX,
          input,
          requestDigest: v2Digests.requestDigest(input),
        }) as HarnessModelTurnRequest,
    })
  return { seal, phases, preparation: () => session.contextPreparations?.['turn-1'] }
}

/**
 * Long enough to need shortening, yet split so that a plan can still be made, unlike the single
 * answer of 900,000 letters below.
 */
const LONG = turns(10, 100_000)

it('seals a short conversation without a word', async () => {
  const run = createRun()
  const { request } = await run.seal(turns(2, 10))
  expect(request.input.contextProjection).toMatchObject({ expectedFundingRevision: 7, segments: [{ kind: 'keep' }] })
  // No phases means that no preparation event was written, so the user is shown nothing.
  expect(run.phases).toEqual([])
})

it('shows that it shortens a long one, and never does so twice for a turn', async () => {
  const run = createRun()
  const { request } = await run.seal(LONG)
  expect(run.phases).toEqual(['preparing', 'completed'])
  expect(run.preparation()).toMatchObject({ id: request.input.contextProjection!.id, sourceMessageCount: 20 })
  // The preparation is already 'completed', so the second attempt is refused before it plans or
  // writes anything.
  await expect(run.seal(LONG)).rejects.toThrow('HARNESS_CONTEXT_PREPARATION_CONFLICT')
})

// In each case the seal rejects; what differs is the phase in which the preparation ends. With
// 'plan' the run has a stop intent and no saved request, hence 'cancelled'. With 'saved' the
// stored request is found, hence 'completed' in spite of the error.
it.each([
  ['says that a conversation cannot fit', {}, turns(1, 900_000), ['preparing', 'failed'], 'protected-limit'],
  [
    'ends with a stop before the request is saved',
    { stopAt: 'plan' as const },
    LONG,
    ['preparing', 'cancelled'],
    undefined,
  ],
  [
    'lets a saved request win over a failure',
    { stopAt: 'saved' as const },
    LONG,
    ['preparing', 'completed'],
    undefined,
  ],
])('%s', async (_, options, source, phases, reason) => {
  const run = createRun(options)
  await expect(run.seal(source)).rejects.toThrow(/^[A-Z_]+$/)
  expect(run.phases).toEqual(phases)
  expect(run.preparation()?.reason).toBe(reason)
})

/*
 * Runs the submission of a tool result against a test run store and a scripted transport.
 * `openReadyCall` brings one call as far as its receipt, and each case then chooses how the
 * transport answers. What is checked is the submission state left in the store, the texts posted,
 * the order of the flags raised and lowered, and the error that reaches the caller. A last test
 * lets two submissions of the same call compete.
 */
import { expect, it } from 'vitest'
import { createQueue } from '#shared/kit/waiting.ts'
import { ProcessStreamClientError } from '../client/client-error.ts'
import type { StreamOutcome } from '../client/client-core.ts'
import { CALL, hash, openRunStore, REQUEST, startRun, type TestStore } from '../store/testing.ts'
import { submitAssistantProviderToolResultV1 } from './tool-submission.ts'

const STREAMING = { status: 'streaming', lastSequence: 2, replayBytes: 0, replayEventCount: 2 } as const
const LIMIT = 'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED'

/**
 * The steps must come in this order, from request through execution to receipt, each with a later
 * time. The receipt is what leaves the result ready to post.
 */
async function openReadyCall() {
  const store = openRunStore()
  await startRun(store)
  await store.recordToolRequest({ ...CALL, requestSequence: 1, nameDigest: hash('look'), now: 1_003 })
  await store.beginToolExecution({ ...CALL, now: 1_004 })
  const receipt = { status: 'succeeded', receiptId: 'r', resultItemId: 'i', resultDigest: hash('text') }
  await store.recordToolReceipt({ ...CALL, ...receipt, now: 1_005 })
  const inTurn = createQueue()
  const flags: boolean[] = []
  const posted: string[] = []
  // The run is given as an empty object, which has neither `terminal` nor `stopIntent`, so the
  // submission goes on to the post.
  const submit = (answer: () => Promise<StreamOutcome>) =>
    submitAssistantProviderToolResultV1({
      ...REQUEST,
      toolCallId: CALL.toolCallId,
      toolCatalogVersion: undefined,
      runtimeStore: {
        runStore: { getRun: async () => ({}) as never },
        // One queue for each opened call takes the place of the lease, so all submissions made
        // through the same `submit` share it.
        withProviderToolSubmissionLease: (_input, operation) => inTurn(operation),
      },
      processRunStore: store,
      transport: {
        submitToolResult: ({ resultText }) => {
          posted.push(resultText)
          return answer()
        },
      },
      now: () => 2_000,
      readResultText: async () => 'a door',
      onState: () => {},
      onSubmissionRequired: (isRequired) => void flags.push(isRequired),
    })
  return { store, submit, flags, posted }
}

const failing = (code: string) => () => Promise.reject(new ProcessStreamClientError(code))

type Case = readonly [
  what: string,
  answer: (store: TestStore) => Promise<StreamOutcome>,
  submissionState: string,
  flags: readonly boolean[],
  refusal: string | null,
]

// The first `true` in each list is raised before the post and the second flag, where there is one,
// once the answer is settled. A rejected result goes back to `ready`, while an uncertain one stays
// in `submitting` and so cannot be posted again.
it.each<Case>([
  ['is taken', async () => STREAMING, 'submitted', [true, false], null],
  [
    'is refused',
    failing('PROVIDER_STREAM_TOOL_RESULT_REJECTED'),
    'ready',
    [true, true],
    'PROVIDER_STREAM_TOOL_RESULT_REJECTED',
  ],
  [
    'may have arrived',
    failing('PROVIDER_STREAM_TOOL_RESULT_UNCERTAIN'),
    'submitting',
    [true, true],
    'PROVIDER_STREAM_TOOL_RESULT_UNCERTAIN',
  ],
  ['is too long', async () => ({ ...STREAMING, status: 'failed', reason: LIMIT }), 'submitting', [true, false], null],
  [
    'is confirmed by the stream although its post failed',
    async (store) => {
      // Written while the post is still under way, so settling finds the result already submitted
      // and drops the error of the post.
      await store.recordToolSubmitted({ ...CALL, now: 2_001 })
      return failing('PROVIDER_STREAM_TOOL_RESULT_UNCERTAIN')()
    },
    'submitted',
    [true, false],
    null,
  ],
  [
    'is overtaken by a stop',
    async (store) => {
      // The stop closes the run before the answer is settled: no further flag is sent, the tool
      // stays as it was, and the error does not reach the caller.
      await store.recordCancelRequested({ ...REQUEST, now: 2_001 })
      return failing('PROVIDER_STREAM_TOOL_RESULT_UNCERTAIN')()
    },
    'submitting',
    [true],
    null,
  ],
])('a result that %s is posted once', async (_what, answer, submissionState, expected, refusal) => {
  const { store, submit, flags, posted } = await openReadyCall()
  const ended = submit(() => answer(store))
  if (refusal) await expect(ended).rejects.toThrow(refusal)
  else await ended
  expect(await store.read(REQUEST)).toMatchObject({ state: { tools: [{ submissionState }] } })
  expect([posted, flags]).toEqual([['a door'], expected])
})

it('is posted by one of two that want to', async () => {
  const { submit, posted } = await openReadyCall()
  const answers = await Promise.allSettled([submit(async () => STREAMING), submit(async () => STREAMING)])
  // The loser may end either way. It is rejected if it finds the tool in `submitting`, and returns
  // quietly if it finds it `submitted`, so only one success is asked for.
  expect(answers.map(({ status }) => status)).toContain('fulfilled')
  expect(posted).toHaveLength(1)
})

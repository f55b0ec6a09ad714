/*
 * Exercises the accepted source reader on a run opened by openToolRun, usually with one call made
 * through run.call. It covers a successful read, calls that may not be prepared, and options that
 * must fail when the reader is built. The last test checks the identity cleaner by itself.
 */
import { expect, it } from 'vitest'
import { RUN } from '../../records/runs/testing.ts'
import { cleanAssistantProviderAcceptedToolIdentityV2 as clean } from '../../records/tools/accepted-identity.ts'
import { type AcceptedSourceOptions, createAssistantProviderAcceptedSourceReaderV2 } from './accepted-source.ts'
import { retainedFamily } from './retained/store.ts'
import { openToolRun, TOOL_START, type ToolRun } from './testing.ts'

/**
 * The three members have to agree with the registered capability, so changing the permission alone
 * is enough to make construction fail below.
 */
const EXPECTED = {
  toolName: 'tessary_present_prompt',
  permission: 'thread-prompt-presentation-v1',
  catalogVersion: 'assistant-tool-capability-catalog-v2',
} as const
const CARD = { kind: 'prompt', content: '一片海' }

const readerOf = ({ runtimeStore }: ToolRun, options: Partial<AcceptedSourceOptions> = {}) =>
  createAssistantProviderAcceptedSourceReaderV2({ runtimeStore, expected: EXPECTED, ...options })

it('a call is read as the service sent it, and the same each time', async () => {
  const run = await openToolRun([retainedFamily])
  const identity = await run.call(EXPECTED.toolName, CARD)
  const source = await readerOf(run).read(identity)
  // The ready event has sequence 2, the lowest the reader takes, because it also needs the event
  // before it.
  expect(source).toMatchObject({
    requestSequence: 1,
    readySequence: 2,
    argumentsText: JSON.stringify(CARD),
    start: TOOL_START,
  })
  // A second reader over the same run gives the same source, so the result does not hang on
  // anything the first one kept.
  expect(await readerOf(run).read(identity)).toEqual(source)
})

// Each row holds the expected fault, a change made to the run after the call, and identity members
// to replace. The foreign runId fails as UNAVAILABLE and not as a conflict because the run is
// looked up before its calls.
it.each<[string, (run: ToolRun) => unknown, object?]>([
  ['IDENTITY_CONFLICT', () => {}, { modelCallRef: 'call-b' }],
  ['IDENTITY_CONFLICT', () => {}, { toolCallId: 'call-2' }],
  ['UNAVAILABLE', () => {}, { scope: { ...RUN, runId: 'run-2' } }],
  [
    'UNAVAILABLE',
    ({ runtimeStore: { runStore } }) =>
      runStore.requestStop({ scope: RUN, stop: { stopId: 's', goalRevision: 1, reason: 'steer', requestedAt: 2000 } }),
  ],
  [
    'UNAVAILABLE',
    async ({ clock, runtimeStore, store }) => {
      // A change is given only the run, so the identity is spelled out. It has to name the call
      // that the test then reads.
      const identity = { scope: RUN, requestId: 'request-1', providerRunId: 'cloud-1', modelCallRef: 'call-a' }
      const input = { ...identity, toolCallId: 'call-1', now: clock() }
      await store.recordToolRetainedOutcomeV2!(input, { runtimeStore })
    },
  ],
])('%s: a call that may not be prepared, case %#', async (fault, change, members = {}) => {
  const run = await openToolRun([retainedFamily])
  const identity = await run.call(EXPECTED.toolName, CARD)
  await change(run)
  // The "own" prefix shows that the fault went through the caller's function and not through the
  // default one.
  const failure = (reason: string): never => {
    throw new Error(`own ${reason}`)
  }
  await expect(readerOf(run, { failure }).read({ ...identity, ...members })).rejects.toThrow(`own ${fault}`)
})

it('a reader is built only for a tool of the second catalogue, over plain stores', async () => {
  const run = await openToolRun([])
  // Returns a function, so that construction happens inside toThrow. An option given here replaces
  // the default of readerOf.
  const build = (options: object) => () => readerOf(run, options)
  expect(build({ expected: { ...EXPECTED, permission: 'canvas-create-node-v2' } })).toThrow('not a registered contract')
  expect(build({ expected: { ...EXPECTED, more: 1 } })).toThrow('ASSISTANT_RUNTIME_SCOPE_INVALID')
  expect(build({ runtimeStore: { ...run.runtimeStore, providerEvents: {} } })).toThrow('missing operation')
  // A proxy without traps answers like the store itself, yet it is refused for not being a plain
  // object.
  expect(build({ runtimeStore: new Proxy(run.runtimeStore, {}) })).toThrow('not a plain object')
})

it('the identity of a call is exact', () => {
  const identity = { scope: RUN, requestId: 'r', providerRunId: 'p', modelCallRef: 'm', toolCallId: 'c'.repeat(128) }
  expect(clean(identity)).toEqual(identity)
  const invalid = 'ASSISTANT_PROVIDER_ACCEPTED_SOURCE_V2_INVALID: '
  expect(() => clean({ ...identity, name: 'x' })).toThrow(invalid)
  expect(() => clean({ ...identity, scope: [RUN] })).toThrow(invalid)
  // The long toolCallId has 129 characters, one more than the 128 accepted above. Bad ids fail
  // with another code than a bad shape does.
  const ids = { toolCallId: 'c'.repeat(129), providerRunId: 'p'.repeat(81), requestId: 'a/b', modelCallRef: ' m' }
  for (const [name, id] of Object.entries(ids)) {
    expect(() => clean({ ...identity, [name]: id })).toThrow('ASSISTANT_PROVIDER_PROCESS_RUN_STORE_INVALID')
  }
})

/*
 * Gives the tests a run in a temporary store, a way to cut a process off between writes, and short
 * makers for provider events. `openRun` creates the thread before it binds the run, then prepares
 * `call-a`, so a consumer can start at once. The makers yield pairs of type and payload, which
 * `durable` turns into journal entries. Its digests depend on the position alone, so two journals
 * share them place by place.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import type { ProviderStreamPayloads, ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CREATION, RUN, THREAD } from '../../records/runs/testing.ts'
import type { CallerEventKind, RunItem, RuntimeEvent } from '../../records/runs/types.ts'
import type { DurableEvent } from '../../store/provider-events.ts'
import { createAssistantRuntimeStoreV1 } from '../../store/runtime-store.ts'
import type { CoreRunStore } from '../../store/types.ts'

// A run whose first model call is prepared, in a store of its own.

export interface TestRun {
  readonly runStore: CoreRunStore
  readonly append: (kind: CallerEventKind, members?: Partial<RuntimeEvent>) => Promise<void>
  readonly prepare: (modelCallRef: string) => Promise<void>
  readonly readItems: () => Promise<readonly RunItem[]>
}

export async function openRun(): Promise<TestRun> {
  const runtimeStore = createAssistantRuntimeStoreV1({ ownedRoot: temporaryFolder() })
  await runtimeStore.threadStore.createThread({ scope: THREAD, now: 1 })
  await runtimeStore.createAndBindRun({ run: CREATION })
  const { runStore } = runtimeStore

  async function append(kind: CallerEventKind, members: Partial<RuntimeEvent> = {}): Promise<void> {
    const run = (await runStore.getRun({ scope: RUN }))!
    // `members` may replace the id, revision and time above them, but not `kind`, which comes
    // last.
    const event = {
      eventId: `${kind}-${members.modelCallRef}`,
      scope: RUN,
      goalRevision: 1,
      at: 1002,
      ...members,
      kind,
    }
    await runStore.appendEvent({ expected: run.cursor, event })
  }
  const prepare = (modelCallRef: string) => append('model-request-prepared', { modelCallRef, modelPurpose: 'task' })
  const readItems = async () => (await runStore.readItems({ scope: RUN, limit: 2_000 })).items
  await prepare('call-a')
  return { runStore, append, prepare, readItems }
}

/**
 * The four writes draw on one shared budget; methods not named here, such as the reads, pass
 * through untouched.
 */
const WRITES = ['startItem', 'appendItemDelta', 'completeItem', 'appendEvent'] as const

/** The process ends before its next write once it has made so many. */
export function diesAfter(writes: number, runStore: CoreRunStore): CoreRunStore {
  let left = writes
  const write = (name: (typeof WRITES)[number]) => async (input: never) => {
    // Checked before counting down: with a budget of 2 two writes pass, and the third and all
    // later ones throw. `Infinity` less one stays `Infinity`, so that budget does not run out.
    if (left === 0) throw new Error('the process has ended')
    left -= 1
    // Looked up on the given store at each call, so a mocked method is reached too. The cast picks
    // one signature because the four inputs differ.
    return (runStore[name as 'startItem'] as (input: never) => Promise<unknown>)(input)
  }
  return { ...runStore, ...Object.fromEntries(WRITES.map((name) => [name, write(name)])) }
}

/**
 * Ties each event type to its own payload, so a pair that mixes two types does not compile.
 */
type Said = { [Type in keyof ProviderStreamPayloads]: readonly [Type, ProviderStreamPayloads[Type]] }
export type SaidEvent = Said[keyof Said]

/** As the journal of the run's stream gives them back. */
export const durable = (...events: readonly SaidEvent[]): readonly DurableEvent[] =>
  events.map(([type, payload], index) => ({
    event: {
      version: 'provider-stream-v1',
      runId: 'cloud-1',
      sequence: index + 1,
      type,
      payload,
    } as ProviderStreamV1Event,
    eventDigest: digest('test', index + 1),
  }))

export const think = (text: string): SaidEvent => ['reasoning_delta', { mode: 'summary', text }]
export const say = (text: string): SaidEvent => ['answer_delta', { text }]
export const callTool = (toolCallId: string): SaidEvent => [
  'tool',
  { phase: 'call_start', round: 1, toolCallId, name: 'tessary_canvas_read_context' },
]
export const END: SaidEvent = ['terminal', { finishReason: 'stop', inputTokens: 7 }]

/*
 * Sets up a run in temporary folders and plays the model's part in it. `openToolRun` creates a
 * thread with one message, a run, a prepared model request and the start of the provider process,
 * in an order where later writes use the cursors that earlier ones answered. The functions it
 * returns send stream events, bring a call to the point where its work has begun, and read the
 * call back. They share one sequence counter and one clock.
 */
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { buildNodeCapabilityDescriptor } from '#shared/assistant/capabilities/renderer-descriptor.ts'
import { testCapabilitySummary } from '#shared/assistant/capabilities/testing.ts'
import type { ProviderToolPayload } from '#shared/assistant/provider/stream-types.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CREATION, RUN } from '../../records/runs/testing.ts'
import { createAssistantProviderStreamJournal } from '../../records/streams/stream-journal.ts'
import { messageOf } from '../../records/threads/testing.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { createAssistantOwnedProviderEventStoreV1 } from '../../store/provider-events.ts'
import { createAssistantRuntimeStoreV1 } from '../../store/runtime-store.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { ExecutionOwners, FolderRuntimeStore } from '../../store/types.ts'
import { listAssistantToolCapabilitiesV2 } from '../catalogue/catalogues.ts'
import { hash, openRunStore, REQUEST, START_V2, startRun, type TestStore } from '../store/testing.ts'
import type { ProviderProcessToolRecord, ProviderStartDescriptor, RecordFamily } from '../types.ts'
import { toolNameDigest } from './tool-families.ts'

// A run of the second catalogue over real stores, whose model calls tools.

const facts = { imageModelOptions: [catalogModel([{ id: 'hd', label: '高清' }], { id: 'painter' })] }
const descriptor = buildNodeCapabilityDescriptor(
  { nodes: [], edges: [] },
  { ...facts, videoModelOptions: [], audioModelOptions: [] },
)
const tools = listAssistantToolCapabilitiesV2()

/**
 * Names and permissions are taken from the same list in the same order, so entry 3 of one belongs
 * to entry 3 of the other. Filtering or sorting one alone would break the pairs.
 */
export const TOOL_START: ProviderStartDescriptor = {
  ...START_V2,
  toolNames: tools.map(({ toolName }) => toolName),
  actionPermissions: tools.map(({ permission }) => permission),
  safeCanvasSummary: cleanAssistantSafeCanvasSummaryV1(testCapabilitySummary(descriptor)) as unknown as UnknownRecord,
  toolGrantDigest: hash('grant'),
}

/**
 * Families add operations that the store's own type does not know. `never` as the answer lets a
 * test assign it to whatever type it expects.
 */
export type FamilyOperations = Readonly<Record<string, (input: unknown, hooks?: object) => Promise<never>>>

type Store = TestStore & FamilyOperations

export interface ToolRun {
  readonly root: string
  readonly store: Store
  /**
   * For code that takes a single object: it holds the same process store and event store that
   * stand beside it here.
   */
  readonly runtimeStore: FolderRuntimeStore & {
    readonly providerProcessRuns: Store
    readonly providerEvents: ToolRun['providerEvents']
  }
  readonly providerEvents: ReturnType<typeof createAssistantOwnedProviderEventStoreV1>
  readonly clock: () => number
  /** Answers the event's place in the stream. */
  readonly send: (payload: ProviderToolPayload) => Promise<number>
  /** A call whose work has begun. */
  readonly call: (name: string, given: object, toolCallId?: string) => Promise<AcceptedToolIdentity>
  readonly readTool: (toolCallId?: string) => Promise<ProviderProcessToolRecord & { readonly phase: string }>
}

/**
 * Adds one before answering, so the first readings are 2001 and 2002. Each step is dated later
 * than the one before it and later than the prepared request at 1001, without a real clock.
 */
function createTicking(): () => number {
  let time = 2000
  return () => (time += 1)
}

export type RunStores = Pick<ToolRun, 'store' | 'providerEvents'> & { readonly folder: FolderRuntimeStore }

/**
 * With `stores` given, `executionOwners` has no effect, and neither have the families passed to
 * `openToolRun`: both are used only to open stores.
 */
export interface ToolRunOptions {
  readonly scope?: RunScope
  readonly clock?: () => number
  readonly executionOwners?: ExecutionOwners
  /** Those of a shown canvas, in place of a folder of the run's own. */
  readonly stores?: RunStores
}

/**
 * The process store and the runtime store share `root`, while the stream journal gets a folder of
 * its own. The event store is built on that journal and on the very process store returned here.
 * Execution owners that are not given are left out altogether, not passed as undefined.
 */
function openStores(
  root: string,
  families: readonly RecordFamily[],
  clock: () => number,
  executionOwners: ExecutionOwners | undefined,
): RunStores {
  const store = openRunStore(root, { families, clock }) as Store
  const providerJournal = createAssistantProviderStreamJournal({ rootDirectory: temporaryFolder() })
  return {
    store,
    folder: createAssistantRuntimeStoreV1({ ownedRoot: root, ...(executionOwners && { executionOwners }) }),
    providerEvents: createAssistantOwnedProviderEventStoreV1({ providerJournal, processRunStore: store }),
  }
}

/** `scope` and `clock` for a run whose canvas a page shows. */
export async function openToolRun(
  families: readonly RecordFamily[],
  start = TOOL_START,
  { scope = RUN, clock = createTicking(), executionOwners, stores }: ToolRunOptions = {},
): Promise<ToolRun> {
  const root = temporaryFolder()
  const request = { ...REQUEST, scope }
  const threadScope = threadScopeOf(scope)
  const { folder, providerEvents, store } = stores ?? openStores(root, families, clock, executionOwners)
  const { runStore, threadStore } = folder
  // The message below is appended at the cursor answered here, so the thread has to come first.
  const thread = await threadStore.createThread({ scope: threadScope, now: 1 })
  await threadStore.appendMessage({
    expected: thread.cursor,
    message: messageOf('m1', '给海报换个颜色', { scope: threadScope }),
  })
  const { run } = await folder.createAndBindRun({ run: { ...CREATION, scope } })
  // The prepared request names the model call "call-a", the same reference that `call` puts into
  // the identities it answers. It is written at the cursor of the new run, before the process
  // starts.
  const prepared = { eventId: 'e1', scope, goalRevision: 1, kind: 'model-request-prepared', at: 1001 } as const
  const event = { ...prepared, modelCallRef: 'call-a', modelPurpose: 'task' }
  await runStore.appendEvent({ expected: run.cursor, event })
  await startRun(store, start, scope)
  // The spread comes first, so the two stores named here win over fields of the same name in the
  // folder.
  const runtimeStore = { ...folder, providerProcessRuns: store, providerEvents }
  const CLOUD = { ...request, providerRunId: 'cloud-1' }
  let sequence = 0

  // Raises the counter before the event is accepted. A refused event keeps its number: if the
  // first one fails, the next is sent as 2.
  async function send(payload: ProviderToolPayload): Promise<number> {
    sequence += 1
    const sent = { version: 'provider-stream-v1', runId: 'cloud-1', sequence, type: 'tool', payload }
    await providerEvents.accept({ ...CLOUD, event: sent, now: clock() })
    return sequence
  }

  // Sends the start and the ready event, then records the request and begins the work. The request
  // carries the sequence of `call_start`: for the first call of a run that is 1, although
  // `call_ready` has already taken 2. The round is 1 for each call, so a second call needs a
  // `toolCallId` of its own.
  async function call(name: string, given: object, toolCallId = 'call-1'): Promise<AcceptedToolIdentity> {
    const round = { round: 1, toolCallId }
    const requestSequence = await send({ phase: 'call_start', ...round, name })
    await send({ phase: 'call_ready', ...round, name, arguments: JSON.stringify(given) })
    // Hides the model facts declared at the top of the module for the rest of this function.
    const facts = { ...CLOUD, toolCallId }
    await store.recordToolRequest({ ...facts, requestSequence, nameDigest: toolNameDigest(name), now: clock() })
    await store.beginToolExecution({ ...facts, now: clock() })
    return { ...CLOUD, modelCallRef: 'call-a', toolCallId }
  }

  // Puts the phase of the run beside the fields of the call. For an id that no call has, the
  // spread adds nothing and the phase stands alone.
  async function readTool(toolCallId = 'call-1') {
    const answer = await store.read(request)
    if (answer.status !== 'ok') throw new Error(answer.status)
    return { phase: answer.state.phase, ...answer.state.tools.find((tool) => tool.toolCallId === toolCallId)! }
  }

  return { root, store, runtimeStore, providerEvents, clock, send, call, readTool }
}

/*
 * Brings one run, in stores on disk, to the point where its model can be asked, and then starts
 * processes that carry it on. openCloudTask writes the thread, the run and two events before it
 * returns; each startProcess opens stores of its own on the same folder, so a later start goes on
 * from what an earlier one has written. watchSteps can be put around those stores to report writes
 * and to cut a process off at a chosen one. readState and items show afterwards what is left.
 */
import { join } from 'node:path'
import { createAssistantProviderLocalCapabilityGrantV1 } from '#main/assistant/cloud-agent/catalogue/tool-grants.ts'
import { createAssistantModelTaskStreamConsumerV1 } from '#main/assistant/cloud-agent/items/stream-consumer.ts'
import type { RunInput } from '#main/assistant/cloud-agent/runtime/run-request.ts'
import { createAssistantProviderProcessStreamRuntimeV1 } from '#main/assistant/cloud-agent/runtime/stream-runtime.ts'
import type { ExecutionBridge } from '#main/assistant/cloud-agent/runtime/tool-calls.ts'
import { retainedFamily } from '#main/assistant/cloud-agent/records/retained/store.ts'
import { createAssistantProviderProcessRunStoreV1 } from '#main/assistant/cloud-agent/store/run-store.ts'
import { createAssistantProviderToolRecoveryTrackerV1 } from '#main/assistant/cloud-agent/task/tool-evidence.ts'
import { createAssistantProviderProcessCancelSignalV1 } from '#main/assistant/cloud-agent/task/tool-ownership.ts'
import { CREATION, RUN, THREAD } from '#main/assistant/records/runs/testing.ts'
import type { CallerEventKind, RuntimeEvent } from '#main/assistant/records/runs/types.ts'
import { createAssistantProviderStreamJournal } from '#main/assistant/records/streams/stream-journal.ts'
import { createAssistantOwnedProviderEventStoreV1 } from '#main/assistant/store/provider-events.ts'
import { createAssistantRuntimeStoreV1 } from '#main/assistant/store/runtime-store.ts'
import { createProviderNodeFetchV1 } from '#main/platform/http/node-fetch.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import { normalizeAssistantContextFields } from '#shared/models/cloud/assistant-context.ts'

export const MODEL = 'tessary-text-writer'
export const CALL_REF = 'model-call-1'
/**
 * The request and the stream consumer both take this id, so they mean the same item by the final
 * answer.
 */
const FINAL_ITEM = 'final-answer-1'

/** What the context was measured to hold, as the task writes it before it asks the model. */
const ASSEMBLY: Partial<RuntimeEvent> = {
  modelCallRef: CALL_REF,
  modelPurpose: 'task',
  contextCheckpointId: 'checkpoint',
  evidenceDigest: 'a'.repeat(64),
  contextUsage: {
    schema: 'assistant-context-usage-v1',
    snapshotId: 'context',
    modelId: MODEL,
    capacityStatus: 'unknown',
    safetyBudgetTokens: 6_000,
    usedTokens: 10,
    measurement: 'conservative-estimate',
    categories: { system: 4, tools: 3, conversation: 2, project: 1 },
    reserves: { continuation: 100 },
    compaction: { mode: 'none', status: 'not-needed', omissionCount: 0 },
  },
}

/**
 * Merges the context fields of the catalogue entry whose id is MODEL into the cloud configuration
 * of a run. The catalogue has to list that id, since the search result is passed on without a
 * check.
 */
export async function modelOf({ accessToken, appId, baseUrl }: ReturnType<CloudTaskOptions['account']>) {
  const address = new URL(`/client/model-catalog?appId=${appId}`, baseUrl)
  const answer = await fetch(address, { headers: { authorization: `Bearer ${accessToken}` } })
  const models = asList(asRecord(await answer.json()).models).map(asRecord)
  return {
    appId,
    modelId: MODEL,
    ...normalizeAssistantContextFields(
      MODEL,
      models.find(({ id }) => id === MODEL)!,
    ),
  }
}

/** The stores of one canvas, as every start of the application finds them. */
export function openCloudStores(rootDirectory: string) {
  // All three stores lie under one root, so a second call with the same root works on the same
  // data.
  const runtimeStore = createAssistantRuntimeStoreV1({ ownedRoot: join(rootDirectory, 'runtime') })
  const processRunStore = createAssistantProviderProcessRunStoreV1({ rootDirectory, families: [retainedFamily] })
  const providerJournal = createAssistantProviderStreamJournal({ rootDirectory: join(rootDirectory, 'streams') })
  return { runtimeStore, processRunStore, providerJournal }
}

/** What the owners of tools get. */
export type ToolStores = CloudStores['runtimeStore'] & {
  readonly providerProcessRuns: CloudStores['processRunStore']
  readonly providerEvents: ReturnType<typeof createAssistantOwnedProviderEventStoreV1>
}

export type CloudStores = ReturnType<typeof openCloudStores>

/** Names each step that is written, once it is. `isOver` ends the process: from then on it gets no answer. */
export function watchSteps(stores: CloudStores, onStep: (step: string) => void, life = { isOver: false }): CloudStores {
  // Stays pending for good: the caller stops at its await as if its process had died, with neither
  // a result nor an error to handle.
  const never = () => new Promise<never>(() => {})
  // Builds a new object from the store's own enumerable members and calls its methods without a
  // receiver. This suits stores that are plain objects of closures; methods that live on a
  // prototype or use `this` would not work through it.
  const wrap = <Store extends object>(store: Store, pattern: RegExp): Store =>
    Object.fromEntries(
      Object.entries(store).map(([name, member]) => {
        if (typeof member !== 'function') return [name, member]
        const method = member as (...args: readonly unknown[]) => unknown
        // Runs when the value is there, so a call that throws or rejects is not named as a step.
        const told = <Value>(value: Value): Value => {
          if (pattern.test(name)) onStep(name)
          return value
        }
        return [
          name,
          (...args: readonly unknown[]) => {
            // A call made after the end does not reach the store, so an ended process writes
            // nothing more through it.
            if (life.isOver) return never()
            const answer = method(...args)
            if (!(answer instanceof Promise)) return told(answer)
            // The end is looked at twice: first for a process that ended while the call was under
            // way, whose step is then not named, and again after onStep, which may itself set
            // isOver. If onStep does so at appendEvent, the event is stored but its writer waits
            // for ever, as after a crash between a write and its answer.
            return answer.then((value: unknown) => (life.isOver || (told(value), life.isOver) ? never() : value))
          },
        ]
      }),
    ) as Store
  const { processRunStore, providerJournal, runtimeStore } = stores
  // The patterns choose just what is reported: getRun and readItems pass in silence, yet they too
  // stop answering once isOver is set. Of runtimeStore only runStore is wrapped; threadStore and
  // the other members go on answering.
  return {
    processRunStore: wrap(processRunStore, /^(?:prepare|record|bind|accept|begin)/),
    providerJournal: wrap(providerJournal, /^append/),
    runtimeStore: { ...runtimeStore, runStore: wrap(runtimeStore.runStore, /^(?:append|start|complete)/) },
  }
}

/**
 * No canvas summary is given, so the grant holds the title and prompt tools and none that works on
 * a canvas. The declarations are renamed to the member name that a request uses.
 */
const firstGrant = () => {
  const { declarations: toolDeclarations, ...grant } = createAssistantProviderLocalCapabilityGrantV1({
    titleEligible: true,
    presentationEnabled: true,
  })
  return { ...grant, toolDeclarations, safeCanvasSummary: {}, actionContract: '' }
}

export interface CloudTaskOptions {
  /**
   * One folder serves one task, because the thread, run and event ids written into it are
   * constants.
   */
  readonly rootDirectory: string
  /** As it is signed in now. */
  readonly account: () => { readonly baseUrl: string; readonly accessToken: string; readonly appId: string }
  /** What the run's model may use; tools of the first catalogue unless given. */
  readonly grant?: object
}

/** A task that is ready to ask its model. */
export async function openCloudTask({ rootDirectory, account, grant = firstGrant() }: CloudTaskOptions) {
  // The context fields are read once and shared by all later starts, whereas account is asked
  // again at each start, so a new token or address takes effect there.
  const cloud = await modelOf(account())
  const { runtimeStore } = openCloudStores(rootDirectory)
  await runtimeStore.threadStore.createThread({ scope: THREAD, now: 1 })
  // Has to come before the first append, which reads this run back to learn its cursor.
  await runtimeStore.createAndBindRun({ run: CREATION })
  const { runStore } = runtimeStore
  async function append(kind: CallerEventKind, members: Partial<RuntimeEvent>): Promise<void> {
    // Read anew for each event, so that the expected cursor takes in the event appended before it.
    const run = (await runStore.getRun({ scope: RUN }))!
    // Members may replace the defaults before them, but kind comes last and holds. The id follows
    // from the kind, as in `model-request-prepared-1`, so a second event of one kind would repeat
    // it unless members bring another eventId.
    const event = { eventId: `${kind}-1`, scope: RUN, goalRevision: 1, at: 1_002, ...members, kind }
    await runStore.appendEvent({ expected: run.cursor, event })
  }
  await append('model-request-prepared', { modelCallRef: CALL_REF, modelPurpose: 'task' })
  await append('context-assembly-finalized', ASSEMBLY)

  // The grant is spread first, so a given grant cannot replace the ids that tie the request to the
  // run and its events.
  const request = {
    ...grant,
    streamScope: RUN,
    requestId: 'request-1',
    modelPurpose: 'task',
    modelCallRef: CALL_REF,
    finalItemId: FINAL_ITEM,
  }

  /** The application after a start, working on what the last one has left. */
  function startProcess(
    bridge: ExecutionBridge | ((stores: ToolStores) => ExecutionBridge),
    wrap: (stores: CloudStores) => CloudStores = (stores) => stores,
  ) {
    // Wrapped before anything is built on them, so the event store, the runtime, the consumer and
    // a bridge made by a function all use the watched stores.
    const stores = wrap(openCloudStores(rootDirectory))
    const { processRunStore, providerJournal } = stores
    const providerEvents = createAssistantOwnedProviderEventStoreV1({ providerJournal, processRunStore })
    const { runtimeStore } = stores
    const toolStores = { ...runtimeStore, providerProcessRuns: processRunStore, providerEvents }
    // A function gets the stores of this very start; a ready bridge is used as it is and keeps its
    // own state from one start to the next.
    const executionBridge = typeof bridge === 'function' ? bridge(toolStores) : bridge
    const runtime = createAssistantProviderProcessStreamRuntimeV1({
      ...stores,
      createRecoveryTracker: createAssistantProviderToolRecoveryTrackerV1,
      createCancelSignal: createAssistantProviderProcessCancelSignalV1,
      clock: Date.now,
      fetchImpl: createProviderNodeFetchV1(),
      providerEvents,
      executionBridge,
    })
    // One counter serves all kinds and begins anew with each process: calls for the kinds `a` and
    // `b` give `a-1` and `b-2`, and after a restart the first id ends in 1 again.
    const ids = { next: 0 }
    const consumer = createAssistantModelTaskStreamConsumerV1({
      scope: RUN,
      runtimeStore: stores.runtimeStore,
      clock: Date.now,
      createId: (kind) => `${kind}-${(ids.next += 1)}`,
      modelCallRef: CALL_REF,
      finalItemId: FINAL_ITEM,
      appendRunEvent: async () => {},
      notifyProgress: () => {},
      onInvalid(message) {
        throw new Error(message)
      },
      recoverProviderProjection: true,
    })
    // Ties the runtime to the consumer of the same start, which takes the envelopes, drains them
    // and advances the continuation. The account is asked here, not at run, so a later change of
    // it needs a new start or a change passed to run.
    const input: RunInput = {
      request,
      runtimeRequest: { ...request, source: '画布上有什么？' },
      config: { cloud },
      cloudSettings: account(),
      onEnvelope: consumer.consume,
      drainEnvelopes: consumer.drain,
      advanceProviderContinuation: consumer.advanceProviderContinuation,
    }
    return {
      ...runtime,
      runtime,
      consumer,
      input,
      // Changes replace whole members of input. A new request, for example, leaves runtimeRequest
      // as it was, because that is a separate copy.
      run: (changes: Partial<RunInput> = {}) => runtime.run({ ...input, ...changes }),
    }
  }

  // Opens stores of its own, so it still answers when a watched process is over. Each status other
  // than ok becomes null.
  const readState = async () => {
    const answer = await openCloudStores(rootDirectory).processRunStore.read({ scope: RUN })
    return answer.status === 'ok' ? answer.state : null
  }
  // Reads at most 2,000 items, through the unwrapped store that the task was prepared with.
  const items = async () => (await runStore.readItems({ scope: RUN, limit: 2_000 })).items
  return { rootDirectory, startProcess, readState, items }
}

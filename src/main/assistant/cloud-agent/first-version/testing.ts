/*
 * Opens a run, in low-risk-auto mode unless told otherwise, and offers the steps a test takes it
 * through. The stores are made once; launch builds the bridge and both owners over them, and
 * calling it again plays a restart on the same records. Creating a node goes as far as the
 * prepared reference and hands back the pending result, so that a test can act in between. A
 * matching page report is derived from the execution, and workOff lets a launch go on with the
 * recorded calls.
 */
import { NODE_CAPABILITY_READ_PROTOCOL } from '#shared/assistant/capabilities/capability-view.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { CREATION_CONTEXT_SCHEMA, type CreationContext } from '#shared/assistant/formats/creation-context.ts'
import type { AssistantRuntimeMode } from '#shared/assistant/runtime/risk-policy.ts'
import type { ProviderCanvasToolReference } from '#shared/assistant/undo/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { asRecord, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import { defer } from '#shared/kit/waiting.ts'
import { ACTION_CONTRACT } from '../../records/clarifications/prompt.ts'
import { executionDigestOf } from '../../records/runs/clean-execution.ts'
import { RUN } from '../../records/runs/testing.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import { SUMMARY } from '../actions/testing.ts'
import { createAssistantProviderLocalCapabilityGrantV1 } from '../catalogue/tool-grants.ts'
import { openToolRun } from '../records/testing.ts'
import type { ToolResultInput } from '../client/run-controls.ts'
import { eventFromDurableEntryV1 } from '../items/runtime-checks.ts'
import { createToolCalls, type ExecutionBridge } from '../runtime/tool-calls.ts'
import { createCallLog, toolRequestOf } from '../runtime/tool-requests.ts'
import { createAssistantProviderProcessToolSupportV1 } from '../runtime/tool-support.ts'
import { REQUEST, START } from '../store/testing.ts'
import { createAssistantProviderCanvasMainOwnerV1 } from './canvas-owner.ts'
import { createAssistantProviderToolRendererBridgeV1 } from './page-bridge.ts'
import { createAssistantProviderToolOwnerV1 } from './tool-owner.ts'

// A run of the first catalogue over real stores, beside pages that only report.

/** Of an idle canvas without nodes, whose page has described nothing but the models on offer. */
const FIRST_SUMMARY = cleanAssistantSafeCanvasSummaryV1({
  nodeCapabilityReadProtocol: NODE_CAPABILITY_READ_PROTOCOL,
  ...Object.fromEntries(Object.entries(SUMMARY).filter(([key]) => !key.startsWith('nodeCapabilityDescriptor'))),
  canvasOverview: { nodeCount: 0, edgeCount: 0, nodes: [], typeCounts: [], truncated: false },
})

/**
 * The same facts go into the grant and into the start, so the tools offered and the run rest on
 * one summary and one mode.
 */
function startIn(assistantModeId: AssistantRuntimeMode) {
  const facts = { safeCanvasSummary: FIRST_SUMMARY as unknown as UnknownRecord, assistantModeId }
  const grant = createAssistantProviderLocalCapabilityGrantV1({
    ...facts,
    titleEligible: true,
    presentationEnabled: true,
  })
  // These two go into the start under other names; the rest of the grant is spread in after START
  // and replaces members of the same name.
  const { declarations, grantDigest, ...tools } = grant
  const toolDeclarations = declarations as unknown as readonly UnknownRecord[]
  return {
    ...START,
    ...facts,
    ...tools,
    toolDeclarations,
    toolGrantDigest: grantDigest!,
    actionContract: ACTION_CONTRACT,
  }
}

/** As a page reports a text node that it has made and saved. */
export function reportOf(execution: unknown) {
  const { actionId, binding: given, canvasTransactionId, intent, undoTransactionId } = asRecord(execution)
  // The old digest belongs to the binding before the change, so it is left out here and a new one
  // is computed over the advanced context at the end.
  const { contextDigest: _digest, ...binding } = given as CreationContext
  // Key and digest are repeated unchanged from the intent, which ties the report to this
  // execution.
  const { executionKey, intentDigest, nodeIdentity, toolName: tool } = asRecord(intent)
  // The content, geometry and scene revisions each rise by one. With a scene revision of 4 the
  // report names 5, the receipt is receipt-5, and the undo data spans 4 to 5.
  const nextRevision = binding.sceneRevision + 1
  const context = {
    ...binding,
    contentRevision: binding.contentRevision + 1,
    geometryRevision: binding.geometryRevision + 1,
    sceneRevision: nextRevision,
    placementDigest: digest('test', binding),
  }
  const receiptId = `receipt-${nextRevision}`
  return {
    protocol: 'assistant-provider-canvas-tool-report-v1',
    tool,
    status: 'verified',
    executionKey,
    intentDigest,
    mutationCount: 1,
    summary: '做好了。',
    receiptId,
    readbackDigest: 'b'.repeat(64),
    canvasTransactionId,
    undoTransactionId,
    undoRecovery: {
      schema: 'assistant-create-node-recovery-v1',
      actionType: 'v2_create_node',
      actionId,
      receiptId,
      baseRevision: binding.sceneRevision,
      nextRevision,
      postStateDigest: 'c'.repeat(64),
      targetNodeId: nodeIdentity,
      targetNodeType: 'tessary-v2-basic-text',
    },
    continuationContext: { ...context, contextDigest: digest(CREATION_CONTEXT_SCHEMA, context) },
  }
}

export async function openFirstRun(mode: AssistantRuntimeMode = 'low-risk-auto') {
  const start = startIn(mode)
  // Lies outside launch, so a reference noted under one launch can still be verified after the
  // next. An unknown one gives null.
  const verified = new Map<string, ExecutionReference>()
  const run = await openToolRun([], start, {
    clock: Date.now,
    executionOwners: { verify: (reference) => verified.get(executionDigestOf(reference)) ?? null },
  })
  const { runtimeStore, store } = run
  const { runStore } = runtimeStore
  // Counts across launches, which keeps the event ids made here distinct within the run.
  let events = 0
  /** What a start of the application sets up. */
  function launch(changes: Partial<typeof runtimeStore> = {}) {
    const stores = { ...runtimeStore, ...changes }
    const bridge = createAssistantProviderToolRendererBridgeV1({ processRunStore: store })
    const tools = createAssistantProviderToolOwnerV1({ runtimeStore: stores, rendererCanvasToolBridge: bridge })
    const owner = createAssistantProviderCanvasMainOwnerV1({
      runtimeStore: stores,
      providerCanvasToolBridge: bridge,
      providerToolOwner: tools,
      verifiedReferences: { note: (reference) => void verified.set(executionDigestOf(reference), reference) },
      async appendEvent(scope, kind, facts = {}) {
        // The cursor is read afresh for each append, so that expected names the run as it stands
        // after earlier events. The facts are spread last and may replace members set here.
        const { cursor: expected, goal } = (await runStore.getRun({ scope }))!
        const event = { eventId: `event-${(events += 1)}`, scope, goalRevision: goal.revision, kind, at: Date.now() }
        await runStore.appendEvent({ expected, event: { ...event, ...facts } })
      },
    })
    return { bridge, tools, owner }
  }

  async function readStart() {
    const answer = await store.readStartDescriptor({ scope: RUN })
    // The status becomes the error's message, so a failing test shows why there was no descriptor.
    if (answer.status !== 'ok') throw new Error(answer.status)
    return answer.descriptor
  }

  /** A call of the model whose work has begun. */
  async function request(tool: string, given: object, toolCallId = 'call-1'): Promise<UnknownRecord> {
    const name = `tessary_${tool}`
    // The arguments are used twice, as an object for the run's call and as JSON text in the
    // request, under the same call id. With the prefix, canvas_create_node has become
    // tessary_canvas_create_node.
    const call = await run.call(name, given, toolCallId)
    const startDescriptor = await readStart()
    const argumentsText = JSON.stringify(given)
    return toolRequestOf({ ...call, startDescriptor }, { toolCallId, name, argumentsText, requestSequence: 1 })
  }

  /** A new text node, up to the moment when a page may claim it. */
  async function create({ owner }: ReturnType<typeof launch>, toolCallId = 'call-1', signal?: AbortSignal) {
    const prepared = defer<ProviderCanvasToolReference>()
    const given = { kind: 'text', content: '一片海' }
    const hooks = { onPrepared: prepared.resolve, ...(signal && { signal }) }
    // Not awaited here: the caller gets the promise itself and decides when to wait for its end.
    const result = owner.execute(await request('canvas_create_node', given, toolCallId), hooks)
    // If the execution fails before anything is prepared, the await below throws instead of
    // hanging. Later the reject no longer affects prepared, but the handler still keeps a failure
    // from counting as unhandled.
    result.catch(prepared.reject)
    const reference = await prepared.promise
    // The run's scope and three members of the reference, the shape in which the report deadline
    // takes an identity.
    const action = { scope: RUN, ...pickMembers(reference, ['actionRef', 'executionKey', 'intentDigest']) }
    return { result, reference, action }
  }
  /** As a start of the application goes on with the calls of the run. Answers what it posts. */
  async function workOff({ owner }: ReturnType<typeof launch>): Promise<readonly ToolResultInput[]> {
    const identity = { ...REQUEST, providerRunId: 'cloud-1' }
    const startDescriptor = await readStart()
    const log = createCallLog()
    // The new log is filled from the stored events before the calls start, so the work rests on
    // what was recorded and not on the memory of an earlier launch.
    for (const entry of (await run.providerEvents.read(identity)).events) log.note(eventFromDurableEntryV1(entry))
    const posted: ToolResultInput[] = []
    const ended = defer()
    const note = () => {}
    const calls = createToolCalls({
      log,
      owner: () => ({ ...identity, modelCallRef: 'call-a', startDescriptor }),
      bridge: owner as unknown as ExecutionBridge,
      processRunStore: store,
      providerEvents: run.providerEvents,
      runtimeStore,
      support: createAssistantProviderProcessToolSupportV1({ runtimeStore, clock: Date.now }),
      clock: Date.now,
      connected: async () => {},
      // Nothing is sent: a submitted result is kept in the array, and the first one ends the wait
      // below.
      transport: () => ({
        async submitToolResult(result) {
          posted.push(result)
          ended.resolve()
          return { status: 'streaming', lastSequence: 2, replayBytes: 0, replayEventCount: 2 }
        },
      }),
      tracker: {
        anyRequired: () => false,
        requireExecution: note,
        setExecutionRequired: note,
        setSubmissionRequired: note,
        uncertainResult: () => ({ handled: true, result: {} }),
      },
      onState: note,
      onProgress: note,
      // A failure is thrown out of workOff in place of an endless wait. The constant calls is read
      // when the failure occurs, after it has been set.
      onFailure: () => ended.reject(calls.failure()),
    })
    calls.start()
    // Waits for the first post or a failure; with neither, workOff does not return. What is posted
    // while the calls are stopping still lands in the returned array.
    await ended.promise
    await calls.stop()
    return posted
  }
  // Records the stop through the run store; it does not itself abort a signal that was handed to
  // create.
  const stop = () => {
    const stopped = { stopId: 'stop', goalRevision: 1, reason: 'user-stop', requestedAt: Date.now() } as const
    return runStore.requestStop({ scope: RUN, stop: stopped })
  }
  // The helpers come after the spread and so win over members of the run with the same name.
  return { ...run, launch, request, create, workOff, stop }
}

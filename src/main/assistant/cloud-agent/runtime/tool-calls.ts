import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { type Deferred, defer, untilAborted, within } from '#shared/kit/waiting.ts'
import type { ProcessStreamClient } from '../client/stream-client.ts'
import { nowFromRuntimeClockV1, providerProcessRuntimeFailV1 } from '../items/runtime-checks.ts'
import { isOpen } from '../schema/run-records.ts'
import { toolNameDigest } from '../records/tool-families.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import type { ProviderProcessRunState, ProviderProcessToolRecord } from '../types.ts'
import { type ProcessRunStorePort, type ProviderEventsPort, readRunState, type RuntimeStorePort } from './ports.ts'
import { type CallLog, type CallOwner, type RequestedCall, toolRequestOf, type Verdict } from './tool-requests.ts'
import { submitAssistantProviderToolResultV1 } from './tool-submission.ts'
import type { ToolSupport } from './tool-support.ts'
import { createProviderToolAcknowledgementRecorder, createProviderToolResultRecorder } from './tool-versions.ts'

// The calls of one run, one at a time in the order in which the model made them: each is executed by its owner, its
// result written down and posted, and the next one waits until the service has taken it.

/** The service took a result if it says so in the stream; until then nobody knows. */
const VERDICT_MS = 8_000
/** Longer than a client tries to take its stream up again. */
const CONNECTED_MS = 15_000
/**
 * After each post that was refused, until the next one: a gateway may be without its service for a minute. A stream that
 * breaks off has been taken up again before any of them is over.
 */
const REFUSED_MS = [VERDICT_MS, VERDICT_MS, 16_000, 30_000] as const

export interface ExecutionHooks {
  /** Fires when nobody waits for the result any more. */
  readonly signal: AbortSignal
  /** There is something for the user to see or to decide. */
  readonly onPrepared: () => void
}

/** Leads each call to its owner. */
export interface ExecutionBridge {
  readonly execute: (request: UnknownRecord, hooks: ExecutionHooks) => Promise<unknown>
  /** Of a call whose execution was cut off. */
  readonly canResumeExecuting: (request: UnknownRecord) => Promise<boolean> | boolean
}

/** Says what a failure leaves uncertain. */
export interface ToolRecoveryTracker {
  readonly anyRequired: () => boolean
  readonly requireExecution: (stage: 'execute' | 'persist-result') => void
  readonly setExecutionRequired: (isRequired: boolean) => void
  readonly setSubmissionRequired: (isRequired: boolean) => void
  readonly uncertainResult: () => { readonly handled: true; readonly result: UnknownRecord }
}

export interface ToolCallsOptions {
  readonly log: CallLog
  readonly owner: () => CallOwner
  readonly bridge: ExecutionBridge
  readonly processRunStore: ProcessRunStorePort
  readonly providerEvents: Pick<ProviderEventsPort, 'read'>
  readonly runtimeStore: RuntimeStorePort
  readonly support: ToolSupport
  readonly clock: () => number
  readonly transport: () => Pick<ProcessStreamClient, 'submitToolResult'>
  /** A result that is posted into the void may have arrived for all that anybody knows, so it waits for the service. */
  readonly connected: () => Promise<void>
  readonly tracker: ToolRecoveryTracker
  readonly onState: (state: ProviderProcessRunState) => void
  readonly onProgress: () => void
  /** A call has failed, and with it the run. */
  readonly onFailure: () => void
}

export function createToolCalls(options: ToolCallsOptions) {
  const { bridge, clock, log, onProgress, onState, processRunStore, runtimeStore, support, tracker } = options
  const now = () => nowFromRuntimeClockV1(clock)
  const recordResult = createProviderToolResultRecorder(options)
  const acknowledgements = createProviderToolAcknowledgementRecorder(options)
  const stopping = new AbortController()
  const verdicts = new Map<string, Deferred<void>>()
  const done = new Set<string>()
  let working: Promise<void> | undefined
  const busy: { executing?: Promise<void> | undefined; posting?: Promise<void> | undefined } = {}
  let failure: unknown

  function verdictOn(toolCallId: string): Deferred<void> {
    const known = verdicts.get(toolCallId) ?? defer()
    verdicts.set(toolCallId, known)
    return known
  }
  const isTold = (toolCallId: string, limitMs: number): Promise<boolean> =>
    within(
      limitMs,
      verdictOn(toolCallId).promise.then(() => true),
    ).then((isTaken) => isTaken === true)

  function identityOf(toolCallId: string) {
    const { providerRunId, requestId, scope } = options.owner()
    return { scope, requestId, providerRunId, toolCallId }
  }

  async function readState(): Promise<ProviderProcessRunState> {
    const { requestId, scope } = options.owner()
    const lost = 'provider tool call lost its durable run'
    const state =
      (await readRunState(processRunStore, { scope, requestId })) ??
      providerProcessRuntimeFailV1('STATE_PERSIST_FAILED', lost)
    onState(state)
    return state
  }

  const toolOf = ({ tools }: ProviderProcessRunState, toolCallId: string): ProviderProcessToolRecord | undefined =>
    tools.find((each) => each.toolCallId === toolCallId)

  /** Undefined once the run has ended or is to be stopped. */
  async function enter({ name, requestSequence, toolCallId }: RequestedCall) {
    const state = await readState()
    if (!isOpen(state)) return undefined
    const known = toolOf(state, toolCallId)
    if (known) return known
    const entry = { ...identityOf(toolCallId), requestSequence, nameDigest: toolNameDigest(name), now: now() }
    const next = await processRunStore.recordToolRequest(entry)
    onState(next)
    return toolOf(next, toolCallId)
  }

  async function execute(call: RequestedCall): Promise<void> {
    const identity = identityOf(call.toolCallId)
    const request = toolRequestOf(options.owner(), call)
    await support.writeRequestItem(identity, call.name)
    const { state, status, tool } = await processRunStore.beginToolExecution({ ...identity, now: now() })
    onState(state)
    tracker.setExecutionRequired(true)
    // What a page has reported is only read back.
    const isKnown = status !== 'uncertain' || tool.owner.state === 'reported'
    if (!isKnown && !(await bridge.canResumeExecuting(request))) {
      tracker.requireExecution('execute')
      providerProcessRuntimeFailV1('TOOL_STATE_INVALID', 'tool execution was cut off')
    }
    let result: unknown
    try {
      result = await bridge.execute(request, { signal: stopping.signal, onPrepared: onProgress })
    } catch (error) {
      tracker.requireExecution('execute')
      throw error
    }
    try {
      const next = await recordResult({ ...identity, result })
      if (next) onState(next)
      await support.writeRequestItem(identity, call.name, true)
    } catch (error) {
      tracker.requireExecution('persist-result')
      throw error
    }
    tracker.setExecutionRequired(false)
    onProgress()
  }

  const submit = (toolCallId: string): Promise<void> => {
    const { requestId, scope, startDescriptor } = options.owner()
    return submitAssistantProviderToolResultV1({
      scope,
      requestId,
      toolCallId,
      toolCatalogVersion: startDescriptor.toolCatalogVersion,
      runtimeStore,
      processRunStore,
      transport: options.transport(),
      now,
      readResultText: support.readToolResultText,
      onState,
      onSubmissionRequired: tracker.setSubmissionRequired,
    })
  }

  /**
   * A refused result is posted again, unless the stream says that the service has it: a gateway can refuse what was taken.
   * Any other failure is settled by the stream or not at all.
   */
  async function deliver(toolCallId: string, pauses: readonly number[] = REFUSED_MS): Promise<void> {
    try {
      await submit(toolCallId)
    } catch (error) {
      const isRefused = errorCode(error) === 'PROVIDER_STREAM_TOOL_RESULT_REJECTED'
      const [pauseMs = VERDICT_MS, ...later] = isRefused ? pauses : []
      if (await untilAborted(stopping.signal, isTold(toolCallId, pauseMs), () => error)) return
      if (later.length === 0) throw error
      await deliver(toolCallId, later)
    }
  }

  /** Meanwhile the loss of the stream ends nothing. */
  const busyWith = (step: 'executing' | 'posting', work: Promise<void>): Promise<void> =>
    (busy[step] = work.finally(() => (busy[step] = undefined)))

  async function settle(call: RequestedCall): Promise<void> {
    const { toolCallId } = call
    const tool = await enter(call)
    if (!tool || tool.submissionState === 'submitted') return
    if (tool.submissionState === 'submitting') {
      if (await isTold(toolCallId, VERDICT_MS)) return
      providerProcessRuntimeFailV1('TOOL_STATE_INVALID', 'tool result may have been delivered')
    }
    if (tool.submissionState === 'not-ready') await busyWith('executing', execute(call))
    // Not for ever: there are gateways that show a stream with its first event, which waits for this result.
    await untilAborted(stopping.signal, within(CONNECTED_MS, options.connected()), () => stopping.signal.reason)
    await busyWith('posting', deliver(toolCallId))
    const isAcknowledged = options.owner().startDescriptor.toolCatalogVersion === CATALOG_V2
    if (isAcknowledged) await verdictOn(toolCallId).promise
  }

  const next = () => log.calls().find(({ toolCallId }) => !done.has(toolCallId))

  async function work(): Promise<void> {
    for (let call = next(); call && !stopping.signal.aborted; call = next()) {
      await untilAborted(stopping.signal, settle(call), () => stopping.signal.reason)
      done.add(call.toolCallId)
    }
  }

  function start(): void {
    if (working || failure !== undefined || stopping.signal.aborted || !next()) return
    working = work()
      .catch((error: unknown) => {
        if (stopping.signal.aborted) return
        failure = error ?? new Error('tool call failed')
        options.onFailure()
      })
      .finally(() => {
        working = undefined
        start()
      })
  }

  /** Of the first catalogue, whose results are otherwise settled by the answer to their post. */
  async function settleFirstVersion(state: ProviderProcessRunState, toolCallId: string): Promise<void> {
    const { submissionState } = toolOf(state, toolCallId) ?? {}
    if (!isOpen(state) || !isOneOf(submissionState, ['ready', 'submitting'])) return
    onState(await processRunStore.recordToolSubmitted({ ...identityOf(toolCallId), now: now() }))
  }

  async function record(event: Verdict): Promise<void> {
    const { modelCallRef, requestId, scope, startDescriptor } = options.owner()
    const { toolCallId } = event.payload
    const before = await readState()
    if (toolOf(before, toolCallId)?.submissionState === 'submitted') return
    if (startDescriptor.toolCatalogVersion === CATALOG_V2) {
      const state = await acknowledgements.record({ scope, requestId, modelCallRef, event })
      if (state) onState(state)
    } else await settleFirstVersion(before, toolCallId)
    const { tools } = await readState()
    if (!tools.some(({ submissionState }) => submissionState === 'submitting')) tracker.setSubmissionRequired(false)
  }

  async function acknowledge(event: Verdict): Promise<void> {
    await record(event)
    verdictOn(event.payload.toolCallId).resolve()
  }

  return Object.freeze({
    start,
    acknowledge,
    failure: () => failure,
    /**
     * What a lost stream waits for before it is taken up again. Undefined unless a call is being executed or its result
     * posted. Never fails.
     */
    answering: (): Promise<unknown> | undefined =>
      // What came of a post can only be heard there.
      busy.posting ? Promise.resolve() : busy.executing?.catch(() => {}),
    /** Whatever is still being executed is asked to end, and given some time for it. */
    async stop(): Promise<void> {
      stopping.abort()
      const work = busy.posting ?? busy.executing
      await within(VERDICT_MS, work?.catch(() => {}) ?? Promise.resolve())
    },
  })
}

export type ToolCalls = ReturnType<typeof createToolCalls>

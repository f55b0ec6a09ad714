/*
 * Takes a run from its request to a final answer while the service does the work. The request is
 * prepared in the run store, the run is registered as active, and follow first catches up from the
 * journal, then connects, again if the stream is lost while a tool call is being answered.
 * Incoming events are stored before tool calls act on them. The stores hold the state that
 * outlives a stream; the closures of createRun share the present client, the flags for leaving and
 * the promise of a connection.
 */
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import {
  isTerminalProviderProcessTransportErrorV1,
  providerProcessPublicErrorV1,
} from '#shared/assistant/provider/stream-failures.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { defer, within } from '#shared/kit/waiting.ts'
import type { ProviderFetch } from '#main/platform/http/node-fetch.ts'
import type { StreamOutcome } from '../client/client-core.ts'
import { createAssistantProviderProcessStreamClientV1, type ProcessStreamClient } from '../client/stream-client.ts'
import { createAssistantProviderProcessInputAdmissionEventV1 } from '../items/admission-event.ts'
import { projectAssistantProviderProcessCompletionV1 } from '../items/process-completion.ts'
import { eventFromDurableEntryV1, nowFromRuntimeClockV1 } from '../items/runtime-checks.ts'
import { createAssistantProviderProcessRuntimeSupportV1 } from '../items/runtime-support.ts'
import { catalogVersionOf } from '../schema/catalog-binding.ts'
import { REASON_CODE } from '../schema/fields.ts'
import type { InputAdmissionSnapshot } from '../schema/identity.ts'
import { isOpen } from '../schema/run-records.ts'
import type { ProviderProcessRunState } from '../types.ts'
import { type ProcessRunStorePort, type ProviderEventsPort, readRunState, type RuntimeStorePort } from './ports.ts'
import { createRunEvents, type RunEvents } from './run-events.ts'
import { readRunRequest, type RunInput, type RunRequest } from './run-request.ts'
import { createAssistantProviderProcessRuntimeInputV1, type ProcessRuntimeInput } from './runtime-input.ts'
import { type ActiveRuns, createAssistantProviderProcessStreamCancelV1 } from './stream-cancel.ts'
import { createToolCalls, type ExecutionBridge, type ToolCalls, type ToolRecoveryTracker } from './tool-calls.ts'
import { createCallLog, isVerdict } from './tool-requests.ts'
import { createAssistantProviderProcessToolSupportV1 } from './tool-support.ts'
import { cleanRuntimeToolGrant } from './tool-versions.ts'

/**
 * The whole object is spread into the cancel, event and tool helpers, so a renamed port has to be
 * renamed there too.
 */
export interface StreamRuntimeOptions {
  readonly clock: () => number
  readonly fetchImpl: ProviderFetch
  readonly runtimeStore: RuntimeStorePort
  readonly processRunStore: ProcessRunStorePort
  readonly providerEvents: ProviderEventsPort
  readonly executionBridge: ExecutionBridge
  readonly createRecoveryTracker: (input: {
    readonly getState: () => ProviderProcessRunState
    readonly toolNames: readonly string[]
  }) => ToolRecoveryTracker
  /** Writes down that the run is to stop, and then stops it. */
  readonly createCancelSignal: (input: {
    readonly processRunStore: ProcessRunStorePort
    readonly scope: RunScope
    readonly requestId: string
    readonly now: () => number
    readonly transport: Pick<ProcessStreamClient, 'cancel'>
  }) => () => void
}

export interface RunAnswer {
  /** False for what is no task of a run on the service: nothing was done. */
  readonly handled: boolean
  readonly result: UnknownRecord
}

const NOT_TAKEN: RunAnswer = deepFreeze({ handled: false, result: {} })
const CANCELLED = 'CLIENT_CANCELLED'
/** Says nothing about the run, which goes on at the service. */
const PASSING = ['PROVIDER_STREAM_INTERRUPTED', 'PROVIDER_STREAM_SERVICE_UNAVAILABLE']

/** A stop of a run that has failed already is not waited for any longer. */
const STOP_MS = 5_000

/**
 * An error whose code does not match the pattern counts as an interrupted stream. That code is
 * also in PASSING, so such an error can lead to another connection while a call is being answered.
 */
const codeOf = (error: unknown): string => {
  const code = errorCode(error)
  return matches(code, REASON_CODE) ? code : 'PROVIDER_STREAM_INTERRUPTED'
}

/**
 * What is in more is spread last and would win over ok, code and error.
 */
const failed = (code: string, more: object = {}): RunAnswer =>
  deepFreeze({
    handled: true,
    result: { ok: false, code, error: providerProcessPublicErrorV1(code), ...more },
  })

const cancelled = (code: string = CANCELLED): RunAnswer => failed(code, { cancelled: true })

/** Drives runs that the service carries out: it follows their streams, has their tools executed and posts the results. */
export function createAssistantProviderProcessStreamRuntimeV1(options: StreamRuntimeOptions) {
  const { clock, fetchImpl, processRunStore, runtimeStore } = options
  // Shared with the cancel functions below: drive adds and removes entries, cancel looks them up.
  const active: ActiveRuns = new Map()
  const cancel = createAssistantProviderProcessStreamCancelV1({ ...options, active })
  const support = createAssistantProviderProcessRuntimeSupportV1(options)
  const toolSupport = createAssistantProviderProcessToolSupportV1(options)
  const admissionEvents = createAssistantProviderProcessInputAdmissionEventV1({ runtimeStore })
  const now = () => nowFromRuntimeClockV1(clock)

  /** The same request comes to the same run, however often it is prepared. */
  async function prepare(given: RunRequest): Promise<{ input: ProcessRuntimeInput; state: ProviderProcessRunState }> {
    const { capability, request, requestId, scope } = given
    const grant = cleanRuntimeToolGrant(request, capability.toolEvents)
    const previous = await readRunState(processRunStore, { scope })
    // The same request takes over its first creation time, so its identity does not change:
    // prepared at 2000 and again at 5000, it keeps 2000. A different request in the same scope
    // gets the present time.
    const isAgain = previous?.identity.requestId === requestId
    const input = createAssistantProviderProcessRuntimeInputV1({
      ...given,
      ...grant,
      clientRunId: support.createStableClientRunId(scope, requestId),
      owningCreatedAt: isAgain ? previous.identity.createdAt : now(),
    })
    const { modelCallRef, processIdentity: identity, startDescriptor } = input
    const generationProof = await support.generationProofFor(scope, previous, modelCallRef)
    const prepared = await processRunStore.prepare({
      identity,
      startDescriptor,
      ...(generationProof && { generationProof }),
    })
    return { input, state: prepared.state }
  }

  async function drive(given: RunRequest, runInput: RunInput): Promise<RunAnswer> {
    const { signal } = runInput
    const { requestId, scope } = given
    const { input, state: prepared } = await prepare(given)
    // The transport exists before any client does, so the run can be registered, and stopped,
    // before it connects.
    const run = createRun({ given, input, prepared, runInput })
    const { leave, transport } = run
    const key = scopeDigest(scope)
    active.set(key, { scope, transport })
    // A run that was stopped before is only read to its end; whoever waits for that may leave.
    const stop = isOpen(prepared)
      ? options.createCancelSignal({ processRunStore, scope, requestId, now, transport })
      : leave
    // The listener comes first and the flag is read after it, because a signal that was aborted
    // earlier does not fire again. Without that check such a run would go on as if nobody had
    // stopped it.
    signal?.addEventListener('abort', stop, { once: true })
    try {
      if (signal?.aborted) stop()
      return await run.follow()
    } finally {
      signal?.removeEventListener('abort', stop)
      // A later run of the same scope may have replaced the entry, and its transport must stay
      // reachable, so each run removes just its own.
      if (active.get(key)?.transport === transport) active.delete(key)
    }
  }

  function createRun(own: {
    readonly given: RunRequest
    readonly input: ProcessRuntimeInput
    readonly prepared: ProviderProcessRunState
    readonly runInput: RunInput
  }) {
    const { given, input, prepared, runInput } = own
    const { appId, capability, modelId, requestId, scope } = given
    const { drainEnvelopes, onEnvelope, onProgress } = runInput
    const { advanceProviderContinuation } = runInput
    const { startDescriptor } = input
    const ofRun = { scope, requestId }
    const log = createCallLog()
    const events: RunEvents = createRunEvents({
      ...options,
      state: prepared,
      consumer: { onEnvelope, drainEnvelopes, ...(advanceProviderContinuation && { advanceProviderContinuation }) },
    })
    const tracker = options.createRecoveryTracker({ getState: events.state, toolNames: startDescriptor.toolNames })
    let client: ProcessStreamClient | undefined
    // Remembers a leave, or a cancel that came before there was a client, so that connect can
    // apply it to the client it makes.
    let hasLeft = false
    const stopped = defer()
    // Replaced whenever the stream is lost and is to be taken up again, so it is read through a
    // function and not kept by the tool calls.
    let connected = defer()
    const calls: ToolCalls = createToolCalls({
      ...options,
      log,
      support: toolSupport,
      bridge: options.executionBridge,
      // Built anew at each call, since the provider run id is still empty until bind has stored
      // it.
      owner: () => {
        const { providerRunId } = events.state()
        return { ...ofRun, providerRunId, modelCallRef: input.modelCallRef, startDescriptor }
      },
      // Calls are started from connect and accept, and in both a client exists by then.
      transport: () => client!,
      connected: () => connected.promise,
      tracker,
      onState: events.take,
      onProgress: () => void onProgress?.('tool'),
      // Leaving makes the client let go of its stream, so that follow gets to an ending and finds
      // the failure there.
      onFailure: () => client?.leave(),
    })

    /** What is in the journal already is told again: the service may have said it just before a cut. */
    async function catchUp(): Promise<readonly ProviderStreamV1Event[]> {
      // Runs once, before the first connection. The log learns which calls were requested and
      // which results were taken, but no call starts here, as there is no client to post through.
      const records = await events.reconcileDurableCursor()
      await events.replayProjected(records)
      await events.projectPending(records)
      const stored = records.map(eventFromDurableEntryV1)
      for (const event of stored) log.note(event)
      for (const verdict of log.verdicts()) await calls.acknowledge(verdict)
      return stored
    }

    /** Up to the service's word on a result, which is written down before the run can end on what follows. */
    async function accept(batch: readonly ProviderStreamV1Event[]): Promise<void> {
      // A batch of text, verdict, text, verdict, end is taken in three steps: the first two
      // events, the next two, then the end. Each verdict is thus recorded before the end is
      // stored, after which the run would no longer be open.
      const verdict = batch.findIndex(isVerdict)
      const [first, rest] = verdict === -1 ? [batch, []] : [batch.slice(0, verdict + 1), batch.slice(verdict + 1)]
      await events.acceptNetworkEvents(first)
      for (const event of first) log.note(event)
      // Needs at least one event in the batch; the length check below keeps that true for the
      // rest.
      const last = first.at(-1)!
      if (isVerdict(last)) await calls.acknowledge(last)
      // Comes after the events are noted, so that a call requested in this batch is found. It does
      // nothing while another call is at work.
      calls.start()
      if (rest.length > 0) await accept(rest)
    }

    async function admit(snapshot: InputAdmissionSnapshot): Promise<void> {
      // Recorded before it is shown. If the process ends between the two, startTerms shows the
      // stored snapshot next time.
      events.take(await processRunStore.recordInputAdmission({ ...ofRun, snapshot, now: now() }))
      await showAdmission(snapshot)
    }
    const showAdmission = (snapshot: InputAdmissionSnapshot) =>
      admissionEvents.commit({ scope, modelCallRef: input.modelCallRef, modelId, snapshot })

    /** A stop that came in meanwhile wins: nothing is started after it. */
    async function beginAttempt(kind: 'start' | 'resume'): Promise<void> {
      const state = await readRunState(processRunStore, ofRun)
      // Applies to a start alone. A resume goes through for a stopped run as well, because its
      // stream still has to be read to the end.
      if (kind === 'start' && !(state && isOpen(state) && !runInput.signal?.aborted)) {
        await client!.cancel()
        throw codedError(CANCELLED)
      }
      events.take(await processRunStore.recordAttempt({ ...ofRun, kind, now: now() }))
    }

    /** A run can be stopped before its id is known. The service hears of it as soon as there is one. */
    async function stopRemotely(): Promise<void> {
      const settings = { config: { cloud: given.cloud }, request: given.request, cloudSettings: given.account }
      // Works from the stored run and not from the present client. A failure is swallowed, since
      // the callers have their own ending to reach and cannot do more about it.
      await cancel.cancelPersisted(settings).catch(() => {})
    }

    async function bind(providerRunId: string): Promise<void> {
      const state = await processRunStore.bindRun({ ...ofRun, providerRunId, now: now() })
      events.take(state)
      // A stop recorded before this moment had no id to be sent with, and cancelPersisted would
      // have answered 'not-found'. Now that the id is stored, it can be sent.
      if (!isOpen(state)) await stopRemotely()
    }

    async function startTerms() {
      const { publicBodyDigest: requestBodyDigest } = input.frozenRequest
      // The digest is recorded before the first attempt and left alone after it, when a start with
      // that body may already have gone out.
      if (events.state().startAttempts === 0) {
        events.take(await processRunStore.recordFrozenRequest({ ...ofRun, requestBodyDigest, now: now() }))
      }
      const { inputAdmission, startAttempts } = events.state()
      const snapshot = inputAdmission?.snapshot as InputAdmissionSnapshot | undefined
      if (snapshot) await showAdmission(snapshot)
      return {
        prompt: given.prompt,
        toolDeclarations: startDescriptor.toolDeclarations,
        toolCatalogVersion: catalogVersionOf(startDescriptor),
        clientRunId: input.processIdentity.clientRunId,
        ...(input.contextTokens !== undefined && { contextTokens: input.contextTokens }),
        ...(input.inputTokenBudget && { inputTokenBudget: input.inputTokenBudget }),
        onInputAdmission: admit,
        admissionClock: clock,
        ...(snapshot && { inputAdmission: snapshot }),
        requestBodyDigest,
        wasStartSent: startAttempts > 0,
      }
    }

    async function connect(stored: readonly ProviderStreamV1Event[]): Promise<StreamOutcome> {
      const { providerRunId } = events.state()
      // With a known run id the client takes up that run from the stored events; without one it
      // gets the terms of a start. Those are awaited before client is assigned, so a leave in that
      // time finds no new client.
      client = createAssistantProviderProcessStreamClientV1({
        ...given.account,
        appId,
        modelId,
        fetchImpl,
        processStreamCapability: capability,
        onEvents: accept,
        onAttempt: beginAttempt,
        onRunId: bind,
        onStream: connected.resolve,
        ...(providerRunId ? { recovery: { runId: providerRunId, events: stored } } : await startTerms()),
      })
      // Catches up on a leave or an early cancel that the new client has not heard of.
      if (hasLeft) client.leave()
      // Calls left over from the journal can be executed before the stream is up; their results
      // wait for the connection, up to a limit.
      calls.start()
      return client.start()
    }

    /** Once a start may have arrived, no refusal proves that nothing runs. */
    const mayRun = ({ providerRunId, resumeAttempts }: ProviderProcessRunState) =>
      providerRunId !== '' || resumeAttempts > 0 || prepared.startAttempts > 0

    /** Ends the run here too, if it cannot go on after such a failure. */
    async function endBy(reasonCode: string): Promise<void> {
      const state = (await readRunState(processRunStore, ofRun)) ?? events.state()
      // The attempts counted by mayRun are those from before this drive, so a plain refusal of its
      // own first start can still end the run. A reason that is not terminal leaves the stored run
      // open for a later try.
      if (state.terminal || !isTerminalProviderProcessTransportErrorV1(reasonCode, mayRun(state))) return
      events.take(await processRunStore.recordTerminal({ ...ofRun, reasonCode, now: now() }))
    }

    async function endAfter(error: unknown): Promise<RunAnswer> {
      const code = codeOf(error)
      // A stopped run takes no more text, which can be noticed before the stop itself.
      const isStopped = Boolean((await runtimeStore.runStore.getRun({ scope }))?.stopIntent)
      if (code === CANCELLED || hasLeft || isStopped) return cancelled()
      const isUncertain = calls.failure() !== undefined || tracker.anyRequired()
      // Nobody will go on with it, and it must not wait and cost.
      const isOver = isUncertain || isTerminalProviderProcessTransportErrorV1(code, true)
      // Needs an id, as there is nothing to address without one. The wait is limited to STOP_MS,
      // so an unresponsive service cannot hold back the answer.
      if (isOver && events.state().providerRunId) await within(STOP_MS, stopRemotely())
      // No end is recorded here: what the tool did is open, and the tracker's answer says so.
      if (isUncertain) return tracker.uncertainResult()
      await endBy(code)
      return failed(code)
    }

    async function endOf(outcome: StreamOutcome | null): Promise<RunAnswer> {
      const { events: records, state } = await events.readJournal()
      // Read afresh, because a stop may have been written by other code since this run last took
      // its state.
      const { cancelIntent, terminal } = (await readRunState(processRunStore, ofRun)) ?? state
      if (terminal?.type === 'terminal') {
        return projectAssistantProviderProcessCompletionV1(records, state, capability) as unknown as RunAnswer
      }
      if (terminal?.type === 'cancel') return cancelled(terminal.reasonCode)
      const { admissionTokens, code, maxInputTokens, reason, retryable, stage, status } = outcome ?? {}
      // The stored end outranks what the client says. With neither, as when a stream just stops,
      // the run counts as interrupted.
      const ending = terminal?.reasonCode ?? reason ?? 'PROVIDER_STREAM_INTERRUPTED'
      if (cancelIntent.state !== 'none' || status === 'cancelled') return cancelled(ending)
      await endBy(ending)
      // The figures describe the client's own code, so they are added when that is the ending
      // told. If the store names another reason, they are left out.
      return failed(ending, code === ending ? { admissionTokens, maxInputTokens, retryable, stage } : {})
    }

    async function follow(): Promise<RunAnswer> {
      let stored = await catchUp()
      const { cancelIntent, providerRunId, startAttempts, terminal } = events.state()
      // The journal already had the end, so it is answered without a connection.
      if (terminal) return endOf(null)
      if (cancelIntent.state === 'requested') {
        // Nothing was ever sent, so nothing has to be stopped. With an id the stop is sent again
        // and the stream is still followed to its end.
        if (!providerRunId && startAttempts === 0) return cancelled()
        if (providerRunId) await stopRemotely()
      }
      try {
        for (;;) {
          const ended = await connect(stored).then(
            (outcome) => ({ outcome }),
            (error: unknown) => ({ error }),
          )
          // A rejection was turned into a value above, so even an error of undefined is told apart
          // from an outcome.
          if ('outcome' in ended) return await endOf(ended.outcome)
          // The stream was lost while a tool is worked on or the user decides: the service waits for the result anyway.
          const answering = calls.answering()
          // While a result is being posted, answering resolves at once and the stream is taken up
          // again directly; while a tool is executing, it waits for that to finish.
          if (!answering || !isOneOf(codeOf(ended.error), PASSING)) return await endAfter(ended.error)
          // Made before the wait, so that a result finished meanwhile waits for the new stream.
          // The old promise has been resolved and would let the post go out at once.
          connected = defer()
          const isStopped = await Promise.race([answering.then(() => false), stopped.promise.then(() => true)])
          if (isStopped) return cancelled()
          // Read again, since the lost stream has added events after the first catch-up, and the
          // new client resumes from them.
          stored = (await events.readJournal()).events.map(eventFromDurableEntryV1)
          // Known only by now: a call has failed a moment after its work has.
          if (calls.failure() !== undefined) return await endAfter(ended.error)
        }
      } finally {
        // Runs on every way out: the executing tool gets the abort signal and limited time to
        // finish before the answer is given.
        await calls.stop()
      }
    }

    return Object.freeze({
      follow,
      leave(): void {
        hasLeft = true
        stopped.resolve()
        client?.leave()
      },
      transport: Object.freeze({
        async cancel() {
          // Ends the wait in follow at once, which could otherwise last as long as the tool or the
          // user's decision.
          stopped.resolve()
          if (client) return client.cancel()
          // No client means no stream to cancel; the one that connect may still make is told to
          // leave, and the zeros say that nothing was received.
          hasLeft = true
          return { status: 'cancel-requested', lastSequence: 0, replayBytes: 0, replayEventCount: 0 } as const
        },
      }),
    })
  }

  return Object.freeze({
    async run(runInput: RunInput): Promise<RunAnswer> {
      const given = readRunRequest(runInput)
      if (!given) return NOT_TAKEN
      try {
        return await drive(given, runInput)
      } catch (error) {
        // Failures of preparing and following become an answer with a code, so the caller need not
        // catch them.
        return failed(codeOf(error))
      }
    },
    ...cancel,
  })
}

export type ProviderProcessStreamRuntime = ReturnType<typeof createAssistantProviderProcessStreamRuntimeV1>

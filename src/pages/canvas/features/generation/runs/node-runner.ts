/*
 * Carries a generation from a node's current settings to a result or failure written back into
 * that node. A run is planned, reserved in the node's data, saved, sent over the bridge and then
 * delivered or failed. Since the canvas can change during each wait, owns decides afterwards
 * whether the node still belongs to this run. liveRuns holds the runs in progress and keeps a node
 * from having two at once. Recovery takes the same path, but with the identity stored in the node.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { describeRunStage, type GenerationRunResult } from '#shared/canvas/nodes/generation-result.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { GenerationDraftNode, MediaKind, ResultPolicy } from '#shared/canvas/types.ts'
import type { ManualQuoteOffer } from '#shared/generation/manual/manual-quote.ts'
import type {
  NodeExecutionFailure,
  NodeExecutionResult,
  NodeExecutionSuccess,
} from '#shared/generation/requests/answers.ts'
import { buildNodeExecutionRequest } from '#shared/generation/requests/execution-request.ts'
import { createGenerationIdentity } from '#shared/generation/requests/generation-identity.ts'
import type { NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import { pause } from '#shared/kit/waiting.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'
import type { ImageReports } from '../../../document/presentation-confirmation.ts'
import { liveNodeData, untilNoGesture } from './node-access.ts'
import { settleGenerationResult } from './result-handoff.ts'
import { buildCatalogRefreshNotice, runFailurePatch } from './run-failure.ts'
import { buildRunInput, inputSignatureOf, resultPolicyOf, type RunSubject } from './run-input.ts'
import {
  buildRunWaitOutcomePatch,
  endedRunPatch,
  findStoredRun,
  isBusy,
  type RunIdentity,
  type RunPatch,
  runProgressPatch,
  staleResultPatch,
  writeNodeRunPatch,
} from './run-patches.ts'

export type RunBridge = Pick<
  DesktopBridge,
  'runNodeExecution' | 'onNodeExecutionProgress' | 'commitGenerationResult' | 'releaseGenerationResult'
>

export interface RunOptions {
  readonly manualGenerationOffer?: ManualQuoteOffer
  /** Picks up the node's stored run and never submits anew. */
  readonly recoverOnly?: boolean
}

export interface LiveRun extends RunIdentity {
  readonly nodeId: string
  readonly recoverOnly: boolean
  readonly resultPolicy?: ResultPolicy
  readonly startedAt: number
  /** Known with the first progress that names it. */
  taskId?: string
}

export interface FinishedRun {
  readonly node: GenerationDraftNode
  readonly run: LiveRun
  readonly answer: NodeExecutionSuccess
  readonly result: GenerationRunResult
}

export interface NodeRunnerNeeds {
  readonly kind: MediaKind
  readonly bridge: RunBridge
  readonly session: CanvasSceneSession
  /** Nothing when the node is gone or the canvas has been left. */
  readonly readSubject: (nodeId: string) => RunSubject | undefined
  readonly isDisposed: () => boolean
  /** True once the saved file holds the canvas as it is now. */
  readonly persist: () => Promise<boolean>
  readonly requestedAt: (nodeId: string, now: number, preferStored: boolean) => number
  /** Writes a result into its node, or throws the sentence of a refusal. "pending" leaves the hand-off to the installer. */
  readonly install: (finished: FinishedRun) => 'applied' | 'pending'
  /** Reads the catalogue again and answers the line and spec that the node can use now. */
  readonly refreshRoute: (nodeId: string) => Promise<object | null>
  readonly onSettled: () => void
  readonly reports?: ImageReports
}

export interface NodeRunner {
  /** Answers whether a result reached the node. */
  readonly run: (nodeId: string, options: RunOptions) => Promise<boolean>
  readonly liveRuns: ReadonlyMap<string, LiveRun>
}

/** An earlier showing of this canvas can still be waiting for the same task. */
const BUSY_RETRY_MS = 1500

/**
 * Stands in when the bridge call itself rejects: the request may have been carried out, so the
 * outcome counts as unknown, not as a plain failure.
 */
const UNANSWERED: NodeExecutionFailure = { ok: false, error: '', errorCode: 'CLIENT_GENERATION_OUTCOME_UNKNOWN' }

/**
 * One run of a node: its identity is saved in the canvas file before anything is sent, and cleared only in the change
 * that writes its result or its end. After every wait the node is read again, since anything may have happened to it.
 */
export function createNodeRunner(needs: NodeRunnerNeeds): NodeRunner {
  const { kind, bridge, session } = needs
  // Keyed by node id. An entry exists from the end of planning until the run has settled.
  const liveRuns = new Map<string, LiveRun>()

  const write = (nodeId: string, patch: RunPatch) => writeNodeRunPatch(session, nodeId, patch)

  // Compares the identity stored in the live node with this run's. A disposed runner, a deleted
  // node or a newer run all give false, and then this run must no longer write.
  function owns({ nodeId, executionKey, inputSignature }: LiveRun): boolean {
    const data = needs.isDisposed() ? undefined : liveNodeData(session, nodeId)
    return data?.runExecutionKey === executionKey && data.runInputSignature === inputSignature
  }

  // Unlike owns, this computes the signature anew from the present settings. A node can still
  // belong to the run while its prompt or options have moved on. A missing subject counts as
  // changed.
  function inputChanged({ nodeId, inputSignature }: LiveRun): boolean {
    const subject = needs.readSubject(nodeId)
    return !subject || inputSignatureOf(subject.node, subject.draft) !== inputSignature
  }

  function plan(
    subject: RunSubject,
    { recoverOnly = false, manualGenerationOffer }: RunOptions,
  ): { run: LiveRun; request: NodeExecutionRequest } {
    const { node, draft } = subject
    // The stored run is sure to exist here, because run checks for it before planning a recovery.
    // A manual offer brings its own attempt id, which becomes the execution key; otherwise a new
    // one is created.
    const identity = recoverOnly
      ? findStoredRun(node.data)!
      : {
          executionKey: manualGenerationOffer?.generationAttemptId ?? createGenerationIdentity(),
          inputSignature: inputSignatureOf(node, draft),
        }
    // Recovery keeps the policy saved with the run, so settings changed since then do not alter
    // where its result goes.
    const resultPolicy = recoverOnly ? node.data.runResultPolicy : resultPolicyOf(subject)
    const run: LiveRun = {
      ...identity,
      nodeId: node.id,
      recoverOnly,
      resultPolicy,
      startedAt: needs.requestedAt(node.id, Date.now(), recoverOnly),
    }
    // A new run has no task id at this point; a recovery passes on the one from its stored
    // identity, if there is one.
    const input = buildRunInput(subject, {
      generationAttemptId: run.executionKey,
      expectedTaskId: run.taskId,
      inputSignature: run.inputSignature,
      resultPolicy,
      recoverOnly,
      manualGenerationOffer,
    })
    return { run, request: buildNodeExecutionRequest(input, manualGenerationOffer?.executionRequestId) }
  }

  // Marks the node as running and writes the key and signature that owns looks for, so it has to
  // come before the first ownership check. Progress and outcome of an earlier run are cleared in
  // the same change.
  function reserve(run: LiveRun): void {
    const runStage = run.recoverOnly ? 'reconciling' : 'submitting'
    needs.reports?.beginAttempt(run.nodeId, run.executionKey)
    write(run.nodeId, {
      runStatus: 'running',
      runStage,
      runMessage: describeRunStage(runStage, kind),
      runProgress: undefined,
      runOutcomeCode: undefined,
      runExecutionKey: run.executionKey,
      runInputSignature: run.inputSignature,
      runResultPolicy: run.resultPolicy,
      runStartedAt: run.startedAt,
      runRequestedAt: run.startedAt,
    })
  }

  async function execute(run: LiveRun, request: NodeExecutionRequest): Promise<NodeExecutionResult> {
    // Listening starts before the request is sent, so that early progress is not lost. The channel
    // also reports other requests, hence the comparison of ids.
    const stopListening = bridge.onNodeExecutionProgress((progress) => {
      if (progress.executionIdentity.executionRequestId !== request.executionIdentity.executionRequestId || !owns(run))
        return
      // Has to be worked out before the next line fills in the task id, or it would never be true.
      const namesTaskFirst = !run.taskId && progress.taskId
      run.taskId ??= progress.taskId || undefined
      write(run.nodeId, runProgressPatch(kind, progress, run))
      // The task is paid for: its id must outlive a crash from now on.
      if (namesTaskFirst) void needs.persist()
    })
    try {
      // Only a recovery that finds the node busy goes round again, after 1500 ms. A new run is
      // sent once, whatever the answer. If the node is lost during the pause, the busy answer is
      // returned and fail drops it without writing.
      for (;;) {
        const answer = await bridge.runNodeExecution(request).catch(() => UNANSWERED)
        if (answer.ok || !run.recoverOnly || answer.errorCode !== 'CLIENT_GENERATION_NODE_BUSY') return answer
        await pause(BUSY_RETRY_MS)
        if (!owns(run)) return answer
      }
    } finally {
      stopListening()
    }
  }

  // Writes the answer into the node if it still fits. "rejected" covers a lost node, changed input
  // and an installer that threw; in the last two cases the node also gets a patch that says so.
  function writeResult(run: LiveRun, answer: NodeExecutionSuccess): 'applied' | 'pending' | 'rejected' {
    const node = owns(run) ? needs.readSubject(run.nodeId)?.node : undefined
    if (!node) return 'rejected'
    if (inputChanged(run)) {
      write(run.nodeId, staleResultPatch(kind, answer.generationCommitToken !== undefined))
      return 'rejected'
    }
    const { completedAt = Date.now(), assets = [], output, model: modelTitle, generationResultPolicy } = answer
    // Where the answer names no line, the node's present line is recorded with the result.
    const { routeLineId = node.data.routeLineId, routeLineName = node.data.routeLineName } = answer
    try {
      return needs.install({
        node,
        run,
        answer,
        result: { completedAt, assets, output, modelTitle, generationResultPolicy, routeLineId, routeLineName },
      })
    } catch (error) {
      write(run.nodeId, endedRunPatch(userSentence(error, '生成结果没有写入，已保留原结果。')))
      return 'rejected'
    }
  }

  async function deliver(run: LiveRun, answer: NodeExecutionSuccess): Promise<boolean> {
    // The wait can outlast the canvas, so the disposed check has to follow it.
    await untilNoGesture(session)
    // The canvas was left: the result stays sealed, and the main process writes it into the file.
    if (needs.isDisposed()) return false
    const outcome = writeResult(run, answer)
    // The installer now has charge of saving and settling; doing either here would run ahead of
    // it.
    if (outcome === 'pending') return true
    if (outcome === 'rejected') {
      const { generationPresentationToken: presentationToken = '' } = answer
      needs.reports?.trackRuntimeRejected({ nodeId: run.nodeId, attemptId: run.executionKey, presentationToken })
    }
    // The save is awaited before the hand-off is settled, so the bridge does not hear the outcome
    // ahead of that attempt.
    await needs.persist()
    await settleGenerationResult(bridge, answer.generationCommitToken, outcome)
    return outcome === 'applied'
  }

  async function fail(run: LiveRun, failure: NodeExecutionFailure): Promise<void> {
    // Only a new run may refresh the catalogue. The refresh is another wait, so ownership is
    // checked after it.
    const notice = run.recoverOnly
      ? null
      : await buildCatalogRefreshNotice(failure, () => needs.refreshRoute(run.nodeId))
    if (!owns(run)) return
    const changed = inputChanged(run)
    // Without a notice the failure alone shapes the patch, using the task id from progress or else
    // from the failure. With one, the refreshed route is applied only if the input is unchanged;
    // otherwise the user's newer selection stays. endedRunPatch is spread last, so its fields win
    // over those of the notice.
    if (!notice)
      write(
        run.nodeId,
        runFailurePatch(failure, { ...run, kind, taskId: run.taskId ?? failure.taskId, inputChanged: changed }),
      )
    else
      write(
        run.nodeId,
        changed
          ? endedRunPatch(notice.selectionPreservedMessage)
          : { ...notice.patch, ...endedRunPatch(notice.message) },
      )
  }

  /** Nothing was sent. A stored run keeps its identity, so that it can be picked up later. */
  function refuse({ id, data }: GenerationDraftNode, recoverOnly: boolean, sentence: string): false {
    const stored = recoverOnly ? findStoredRun(data) : null
    write(id, stored ? { ...buildRunWaitOutcomePatch(stored, false), runMessage: sentence } : endedRunPatch(sentence))
    return false
  }

  async function perform(subject: RunSubject, run: LiveRun, request: NodeExecutionRequest): Promise<boolean> {
    reserve(run)
    const saved = await needs.persist()
    // Checked before the save result: a node that changed hands during the save must not receive
    // this run's refusal.
    if (!owns(run)) return false
    if (!saved) return refuse(subject.node, run.recoverOnly, '画布还没有保存，本次没有提交生成。请保存后重试。')
    const answer = await execute(run, request)
    if (answer.ok) return deliver(run, answer)
    await fail(run, answer)
    return false
  }

  // Answers false without touching the node when it is gone, already has a live run, has no stored
  // run to recover, or is busy and a new run is asked for.
  async function run(nodeId: string, options: RunOptions): Promise<boolean> {
    const subject = needs.readSubject(nodeId)
    if (!subject || liveRuns.has(nodeId)) return false
    if (options.recoverOnly ? !findStoredRun(subject.node.data) : isBusy(subject.node.data)) return false
    let planned: ReturnType<typeof plan>
    try {
      // Planning can throw on settings that cannot be sent. The run is not registered yet, so
      // there is nothing to clean up and the node just gets the sentence.
      planned = plan(subject, options)
    } catch (error) {
      return refuse(subject.node, options.recoverOnly === true, userSentence(error, '当前设置无法生成，请检查后重试。'))
    }
    // No wait lies between the check of liveRuns above and this line, so a second call for the
    // same node cannot slip in.
    liveRuns.set(nodeId, planned.run)
    try {
      return await perform(subject, planned.run, planned.request)
    } finally {
      // Removed before onSettled is called, so the callback already sees the node without a live
      // run. Both steps also happen when perform throws.
      liveRuns.delete(nodeId)
      needs.onSettled()
    }
  }

  // Freezing protects the object, not the map: callers see liveRuns change as runs come and go.
  return Object.freeze<NodeRunner>({ run, liveRuns })
}

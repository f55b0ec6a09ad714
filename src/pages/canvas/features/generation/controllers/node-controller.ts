import type { DesktopBridge } from '#shared/bridge/index.ts'
import { resolveModelRouteSelection } from '#shared/models/cloud/model-route-selection.ts'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { appendArtifactRun, type GenerationRunResult } from '#shared/canvas/nodes/generation-result.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { DraftNodeOf, GenerationDraftNode, MediaKind, NodeDataByKind } from '#shared/canvas/types.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import type { NodeQuoteAnswer } from '#shared/generation/requests/answers.ts'
import { requestNodeExecutionQuote } from '#shared/generation/requests/execution-request.ts'
import type { ImageReports } from '../../../document/presentation-confirmation.ts'
import type { QuoteOwner } from '../quotes/quote-owner.ts'
import { findGenerationNode, liveNodeData } from '../runs/node-access.ts'
import { createNodeRunner, type NodeRunner, type NodeRunnerNeeds, type RunBridge } from '../runs/node-runner.ts'
import { createNodeRunPreparationOwner } from '../runs/preparation-owner.ts'
import { buildRunInput, inputSignatureOf, type RunSubject } from '../runs/run-input.ts'
import {
  endedRunPatch,
  findStoredRun,
  isManualAttempt,
  isUnansweredSubmission,
  NO_IDENTITY,
  NO_PROGRESS,
  pendingVideoOf,
  restingStatus,
  type RunPatch,
  writeNodeRunPatch,
} from '../runs/run-patches.ts'

export interface NodeControllerNeeds {
  readonly bridge: RunBridge & Pick<DesktopBridge, 'quoteNodeExecution' | 'cancelCloudRuntimeTask'>
  readonly session: CanvasSceneSession
  readonly workflowScopeKey: string
  readonly projectFolderPath: string
  readonly getWorkflowTitle: () => string
  readonly getModels: (kind: MediaKind) => readonly PageCatalogModel[]
  readonly refreshModels: () => Promise<boolean>
  readonly isCanvasShown: () => boolean
  /** Absent: whoever disposes a controller leaves its canvas. */
  readonly isCanvasKept?: () => boolean
  readonly persist: () => Promise<boolean>
  readonly onRunSettled: () => void
  /** A quote is never sent twice, so only a read of the account can renew a refused session, or end it. */
  readonly onQuoteRefused?: () => void
  readonly imageReports?: ImageReports
}

/** What the controllers of image, video and audio nodes have in common. */
export interface NodeController<Kind extends MediaKind = MediaKind> extends NodeRunner {
  readonly getNode: (nodeId: string) => DraftNodeOf<Kind> | undefined
  /** An edit by the user. */
  readonly patch: (nodeId: string, patch: Partial<NodeDataByKind[Kind]>) => boolean
  /** The node's input signature with `patch` merged in; "" when the node is gone. */
  readonly getQuoteKey: (nodeId: string, patch?: Partial<NodeDataByKind[Kind]>) => string
  readonly quote: (nodeId: string, patch: object, requestId: string, previewOnly?: boolean) => Promise<NodeQuoteAnswer>
  readonly getQuoteOwner: (nodeId: string) => QuoteOwner
  /** The node holds an earlier run: a press can only pick that up, whatever the input is now. */
  readonly isRecoverOnly: (nodeId: string) => boolean
  /** An earlier submission got no answer and may have been paid for: the next press buys once more. */
  readonly mayHavePaid: (nodeId: string) => boolean
  /** The stored run can be given up. One with a price bound is settled by the service's word instead. */
  readonly canGiveUp: (nodeId: string) => boolean
  /** Forgets the stored run, which is then never fetched. */
  readonly giveUp: (nodeId: string) => void
  /** The user's press on the node as it is now: cancels a preparation, picks up a stored run, or prepares and runs. */
  readonly press: (nodeId: string) => Promise<void>
  /** Shows a sentence on a node that cannot run as it is. */
  readonly refuse: (nodeId: string, sentence: string) => void
  /** Picks up stored runs, of the given nodes or of all; answers their number. */
  readonly resumePending: (nodeIds?: readonly string[]) => number
  readonly dispose: () => void
}

export function createNodeController<Kind extends MediaKind>(
  kind: Kind,
  needs: NodeControllerNeeds,
  install: NodeRunnerNeeds['install'],
): NodeController<Kind> {
  const { bridge, session, workflowScopeKey, projectFolderPath } = needs
  const preparations = createNodeRunPreparationOwner(session)
  const label = CONTENT_KIND_LABELS[kind]
  let disposed = false

  const isDisposed = () => disposed || !needs.isCanvasShown()

  function readSubject(nodeId: string, patch: object = {}): RunSubject | undefined {
    const found = isDisposed() ? undefined : findGenerationNode(session, nodeId)
    if (found?.data.kind !== kind) return undefined
    const node = { ...found, data: { ...found.data, ...patch } } as GenerationDraftNode
    return { node, draft: session.readDraft(), models: needs.getModels(kind), projectFolderPath, workflowScopeKey }
  }

  function getQuoteKey(nodeId: string, patch?: object): string {
    const subject = readSubject(nodeId, patch)
    return subject ? inputSignatureOf(subject.node, subject.draft) : ''
  }

  async function refreshRoute(nodeId: string): Promise<object | null> {
    const subject = (await needs.refreshModels()) ? readSubject(nodeId) : undefined
    const model = subject?.models.find(({ id }) => id === subject.node.data.modelId)
    const { lineId, specId } = resolveModelRouteSelection(model, {}, 'new')
    return specId ? { lineId: lineId || undefined, specId } : null
  }

  const runner = createNodeRunner({
    kind,
    bridge,
    session,
    readSubject,
    isDisposed,
    install,
    refreshRoute,
    persist: needs.persist,
    requestedAt: preparations.runRequestedAt,
    onSettled: needs.onRunSettled,
    reports: kind === 'image' ? needs.imageReports : undefined,
  })

  function isRecoverOnly(nodeId: string): boolean {
    const data = liveNodeData(session, nodeId)
    return data !== undefined && data.runStatus !== 'running' && !pendingVideoOf(data) && findStoredRun(data) !== null
  }

  function mayHavePaid(nodeId: string): boolean {
    const data = liveNodeData(session, nodeId)
    return data !== undefined && isUnansweredSubmission(data)
  }

  const canGiveUp = (nodeId: string) =>
    isRecoverOnly(nodeId) && !isManualAttempt(liveNodeData(session, nodeId)?.runExecutionKey)

  function giveUp(nodeId: string): void {
    const data = liveNodeData(session, nodeId)
    if (!data || !canGiveUp(nodeId) || runner.liveRuns.has(nodeId)) return
    const runStatus = restingStatus(data)
    writeNodeRunPatch(session, nodeId, {
      ...NO_IDENTITY,
      ...NO_PROGRESS,
      runStatus,
      runMessage: undefined,
      runOutcomeCode: undefined,
    })
  }

  /** An attempt that cannot be found again would block its node for good. Only the user's press gives it up. */
  function giveUpLostAttempt(nodeId: string): void {
    const data = liveNodeData(session, nodeId)
    if (!data?.runExecutionKey || data.runOwner || pendingVideoOf(data) || runner.liveRuns.has(nodeId)) return
    // The purchase may still end before it is sent; until then the node goes on to say what may have been paid.
    const runOutcomeCode = 'submission-uncertain'
    writeNodeRunPatch(session, nodeId, { ...NO_IDENTITY, ...NO_PROGRESS, runStatus: 'error', runOutcomeCode })
  }

  async function press(nodeId: string): Promise<void> {
    const owner = preparations.get(nodeId)
    if (owner.getSnapshot().cancelable) return owner.cancelPreparation()
    if (isRecoverOnly(nodeId)) {
      await runner.run(nodeId, { recoverOnly: true })
      return
    }
    giveUpLostAttempt(nodeId)
    const quoteKey = getQuoteKey(nodeId)
    const preparation = quoteKey ? await owner.prepare({ isCurrent: () => getQuoteKey(nodeId) === quoteKey }) : null
    if (!preparation) return
    await runner
      .run(nodeId, { manualGenerationOffer: preparation.manualGenerationOffer })
      .finally(preparation.releasePreparation)
  }

  function resume({ id, data }: GenerationDraftNode): boolean {
    if (data.runOwner || pendingVideoOf(data) || runner.liveRuns.has(id)) return false
    if (data.runStatus === 'canceled' && data.runAsyncTaskId)
      writeNodeRunPatch(session, id, endedRunPatch(`上次${label}任务已取消，可以重新生成。`))
    if (data.runStatus !== 'running' && data.runStatus !== 'error') return false
    const isFindable = findStoredRun(data) !== null
    if (isFindable) void runner.run(id, { recoverOnly: true })
    else if (data.runStatus === 'running')
      writeNodeRunPatch(session, id, {
        ...NO_PROGRESS,
        runStatus: 'error',
        runOutcomeCode: 'submission-uncertain',
        runMessage: '本次等待已结束，提交结果尚未确认。已保留原请求编号。',
      })
    return isFindable
  }

  return Object.freeze<NodeController<Kind>>({
    ...runner,
    getNode: (nodeId) => {
      const node = isDisposed() ? undefined : findGenerationNode(session, nodeId)
      return node?.data.kind === kind ? (node as DraftNodeOf<Kind>) : undefined
    },
    patch: (nodeId, patch) => !isDisposed() && session.patchNodeContent(nodeId, patch),
    getQuoteKey,
    async quote(nodeId, patch, requestId, previewOnly = false) {
      // The main process makes a binding quote from the saved file.
      if (!previewOnly && !(await needs.persist())) throw new Error('画布还没有保存，本次没有提交生成。请保存后重试。')
      const subject = readSubject(nodeId, patch)
      if (!subject) throw new Error(`${label}节点已经不可用。`)
      const answer = await requestNodeExecutionQuote(
        bridge,
        buildRunInput(subject, {}, previewOnly),
        requestId,
        previewOnly,
      )
      if (!answer.ok && !previewOnly) needs.onQuoteRefused?.()
      return answer
    },
    getQuoteOwner: preparations.get,
    isRecoverOnly,
    mayHavePaid,
    canGiveUp,
    giveUp,
    press,
    refuse(nodeId, sentence) {
      if (!isDisposed() && !runner.liveRuns.has(nodeId))
        writeNodeRunPatch(session, nodeId, { runStatus: 'error', runOutcomeCode: 'cloud-failed', runMessage: sentence })
    },
    resumePending(nodeIds) {
      if (isDisposed()) return 0
      const nodes = session
        .readDraft()
        .nodes.filter(
          (node): node is GenerationDraftNode =>
            node.data.kind === kind && isGenerationNode(node) && (nodeIds?.includes(node.id) ?? true),
        )
      preparations.clearAbandoned(nodes.map(({ id }) => id))
      return nodes.filter(resume).length
    },
    dispose() {
      disposed = true
      preparations.dispose()
    },
  })
}

export interface ResultCommit {
  readonly node: GenerationDraftNode
  readonly result: GenerationRunResult
  readonly patch: RunPatch
  readonly startedAt: number
}

/** Makes a result its node's own and ends the run, in one saved change with the record of that run. */
export function commitResult(
  { session, getWorkflowTitle }: NodeControllerNeeds,
  { node, result, patch, startedAt }: ResultCommit,
): boolean {
  const runs = appendArtifactRun(session.flushDraft().artifactRuns, {
    activeWorkflowTitle: getWorkflowTitle(),
    node,
    result,
    runMode: 'manual',
    startedAt,
  })
  return session.commitGeneratedArtifact(node.id, { ...patch, ...NO_IDENTITY, ...NO_PROGRESS }, runs)
}

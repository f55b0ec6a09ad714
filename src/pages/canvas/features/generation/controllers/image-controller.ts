/*
 * Adds to the shared node controller what image runs need: a check that a result belongs to its
 * task, a report once a picture is on the node, the choice of one image from a group, and
 * cancellation on leaving the canvas. A finished run passes through `install`, where the identity
 * check comes before any write and the report comes after a successful commit. Selecting and
 * disposing work on the node and the live runs that the shared controller keeps.
 */
import { installGenerationResult } from '#shared/canvas/nodes/generation-result.ts'
import type { NodeExecutionSuccess } from '#shared/generation/requests/answers.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { appliedImage } from '../../../document/presentation-confirmation.ts'
import type { FinishedRun } from '../runs/node-runner.ts'
import { cancelNodeCloudTask } from '../runs/result-handoff.ts'
import { imageRunOutcomeCode, isManualAttempt, writeNodeRunPatch } from '../runs/run-patches.ts'
import { commitResult, createNodeController, type NodeController, type NodeControllerNeeds } from './node-controller.ts'

export interface ImageNodeController extends NodeController<'image'> {
  /** Shows one image of a group as the node's result; the group stays, so the user can choose again. */
  readonly selectMidjourneyCandidate: (nodeId: string, assetId: string) => boolean
}

export function assertImageResultTaskIdentity(
  { taskId, assets = [] }: NodeExecutionSuccess,
  expectedTaskId: string | undefined,
): void {
  // A missing expected id is refused just like a different one, so a result without any task name
  // cannot be installed.
  if (!expectedTaskId || trimmedText(taskId) !== expectedTaskId)
    throw new Error('生成任务身份不一致，已保留节点原有图片。请重新运行当前节点。')
  // Both task fields of an image are compared, and blank ones are skipped. With `task` expected,
  // an image whose parent is `other` is refused, while one that names no task passes.
  const namedTasks = assets
    .filter(({ type }) => type === 'image')
    .flatMap(({ parentTaskId, asyncTaskId }) => [parentTaskId, asyncTaskId].map(trimmedText))
  if (namedTasks.some((named) => named !== '' && named !== expectedTaskId))
    throw new Error('生成图片的任务身份与本次运行不一致，已拒绝覆盖当前节点。')
}

export function createImageNodeController(needs: NodeControllerNeeds): ImageNodeController {
  function install({ node, run, answer, result }: FinishedRun): 'applied' {
    // A task that finishes at once is first named by its result.
    assertImageResultTaskIdentity(answer, run.taskId ?? trimmedText(answer.taskId))
    const patch = installGenerationResult(node, result, 'image')
    // Computed before the commit, because it compares the picture the node had with the one about
    // to replace it.
    const runOutcomeCode = imageRunOutcomeCode(node.data.generatedAsset, patch.generatedAsset)
    if (!commitResult(needs, { node, result, patch: { ...patch, runOutcomeCode }, startedAt: run.startedAt }))
      throw new Error('not written')
    needs.imageReports?.trackRuntimeApplied(
      appliedImage({
        nodeId: node.id,
        attemptId: run.executionKey,
        presentationToken: answer.generationPresentationToken,
        workflowScopeKey: needs.workflowScopeKey,
        asset: patch.generatedAsset,
        runOutcomeCode,
      }),
    )
    return 'applied'
  }

  const controller = createNodeController('image', needs, install)

  // The shared methods are spread first, so the `dispose` below replaces the inherited one and has
  // to call it itself.
  return Object.freeze<ImageNodeController>({
    ...controller,
    selectMidjourneyCandidate(nodeId, assetId) {
      const generatedAsset = controller
        .getNode(nodeId)
        ?.data.generatedAssets?.find(({ id, type }) => id === assetId && type === 'image')
      // False covers a missing node, a node without a group, an id not in the group and an asset
      // that is not an image.
      return generatedAsset !== undefined && writeNodeRunPatch(needs.session, nodeId, { generatedAsset })
    },
    dispose() {
      controller.dispose()
      // Elements that have failed are shown again, and then take up what is running.
      if (needs.isCanvasKept?.()) return
      // The runs are read after the shared `dispose`, which therefore must leave them in
      // `liveRuns`. Manual attempts are not cancelled, and a failed cancel is ignored so that
      // leaving cannot raise an unhandled rejection.
      for (const { executionKey, taskId } of controller.liveRuns.values()) {
        if (!isManualAttempt(executionKey)) cancelNodeCloudTask(needs.bridge, taskId).catch(() => {})
      }
    },
  })
}

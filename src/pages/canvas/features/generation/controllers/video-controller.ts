/*
 * Holds a finished video back as a pending artifact on its node and makes it the node's result
 * only after a playback verdict. The shared controller runs the generation and calls the install
 * callback here, which stores the artifact under a fresh token; promotion and rejection must name
 * that token, so a verdict on a replaced video changes nothing. Commit tokens, attempts that
 * failed to decode and nodes under recovery are kept in memory per controller, so a pending video
 * read from a saved file starts without them.
 */
import { installGenerationResult } from '#shared/canvas/nodes/generation-result.ts'
import { patchVideoDimensions } from '#shared/canvas/scene/video-dimensions.ts'
import type { DraftNodeOf, PendingGeneratedArtifact } from '#shared/canvas/types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { FinishedRun } from '../runs/node-runner.ts'
import { settleGenerationResult } from '../runs/result-handoff.ts'
import { NO_IDENTITY, NO_PROGRESS, type RunPatch, writeNodeRunPatch } from '../runs/run-patches.ts'
import { commitResult, createNodeController, type NodeController, type NodeControllerNeeds } from './node-controller.ts'

/** A finished video waits beside the node's result until it has shown that it plays. */
export interface VideoNodeController extends NodeController<'video'> {
  /**
   * True only once the result is written to the node; a video that must first be fetched again
   * also answers false.
   */
  readonly promotePendingVideo: (nodeId: string, token: string) => boolean
  readonly rejectPendingVideo: (nodeId: string, token: string, reason?: 'decode' | 'timeout') => boolean
  readonly recordVideoIntrinsicSize: (nodeId: string, sourcePath: string, width: number, height: number) => boolean
}

const REJECTIONS = {
  decode: '新视频无法播放，已保留上一版结果。请重试。',
  timeout: '新视频验证超时，已保留上一版结果。请重试。',
}

/**
 * A pending video without an identity passes. With one, plan digest, request id and attempt id
 * must all equal the node's current run fields, so a node that has moved on to another attempt no
 * longer matches.
 */
function matchesAssistantRun(
  { data }: DraftNodeOf<'video'>,
  { generationResultIdentity: identity }: PendingGeneratedArtifact,
): boolean {
  return (
    !identity ||
    (identity.planDigest === data.runPlanDigest &&
      identity.executionRequestId === data.runExecutionRequestId &&
      identity.generationAttemptId === data.runExecutionKey)
  )
}

export function createVideoNodeController(needs: NodeControllerNeeds): VideoNodeController {
  const { bridge, session } = needs
  /** By the token of their pending video. */
  const commitTokens = new Map<string, string | undefined>()
  /** Attempts whose video has failed to play once. */
  const unplayable = new Set<string | undefined>()
  /** Nodes whose pending video is being handed over again. */
  const reestablishing = new Set<string>()

  // Runs as the runner's install step. The installed fields go into the pending artifact and not
  // onto the node, so the previous result stays in place; their runStatus is left out, and
  // promotion sets its own.
  function holdAsPending({ node, answer, result }: FinishedRun): 'pending' {
    const { runStatus: _, ...fields } = installGenerationResult(node, result, 'video')
    const pending = withoutAbsent({ ...fields, token: crypto.randomUUID() }) as PendingGeneratedArtifact
    // Stored even when the answer has no commit token, because promotion asks has() to tell a
    // video received by this controller from one it only found on the node. It is set before the
    // patch below makes the video visible.
    commitTokens.set(pending.token, answer.generationCommitToken)
    writeNodeRunPatch(session, node.id, {
      pendingGeneratedArtifact: pending,
      runStage: 'materializing',
      runMessage: '正在确认新视频可以播放…',
    })
    return 'pending'
  }

  const controller = createNodeController('video', needs, holdAsPending)

  // Both verdicts pass through here. If token A was replaced by B, a late verdict for A gets null
  // and the node is left alone.
  function findPending(nodeId: string, token: string) {
    const node = controller.getNode(nodeId)
    const pending = node?.data.pendingGeneratedArtifact
    return node && pending?.token === token && matchesAssistantRun(node, pending) ? { node, pending } : null
  }

  function handOff(token: string, outcome: 'applied' | 'rejected'): void {
    const commitToken = commitTokens.get(token)
    commitTokens.delete(token)
    // Persisting comes first, so the outcome is reported after the save attempt has ended.
    void needs.persist().then(() => settleGenerationResult(bridge, commitToken, outcome))
  }

  /** The pending video came from the saved file, without its commit token: the main process hands the result over again. */
  async function reestablish(nodeId: string, token: string): Promise<void> {
    // Several promotions may arrive for the same video while its recovery is still under way; only
    // the first starts a run.
    if (reestablishing.has(nodeId)) return
    reestablishing.add(nodeId)
    // A successful recovery ends in holdAsPending, which puts a new token on the node, and
    // playback is judged again under that token. A thrown error counts as not recovered.
    const isBack = await controller.run(nodeId, { recoverOnly: true }).catch(() => false)
    reestablishing.delete(nodeId)
    // The user can ask for the result again, but not of a node that waits for a video to play.
    if (!isBack && findPending(nodeId, token))
      writeNodeRunPatch(session, nodeId, { pendingGeneratedArtifact: undefined })
  }

  function promotePendingVideo(nodeId: string, token: string): boolean {
    const found = findPending(nodeId, token)
    if (!found || found.pending.generationResultPolicy !== found.node.data.runResultPolicy) return false
    const { node, pending } = found
    const identity = pending.generationResultIdentity
    if (!identity && !commitTokens.has(token)) {
      void reestablish(nodeId, token)
      return false
    }
    // An assistant's video is promoted only while the input is unchanged. If the identity holds
    // signature A and an edit makes the current quote key B, this answers false and the video
    // stays pending.
    if (
      identity &&
      !(
        node.data.runOwner === 'assistant' &&
        [node.data.runInputSignature, controller.getQuoteKey(nodeId)].every(
          (signature) => signature === identity.inputSignature,
        )
      )
    )
      return false

    const { token: _, ...fields } = pending
    const {
      artifactOutput,
      generatedAsset,
      generatedAssets = [],
      generatedAt,
      generationResultPolicy,
      runModelTitle,
    } = pending
    // artifactOutput and generationResultIdentity are named besides the spread fields, so an
    // artifact lacking them puts undefined in the patch and does not simply omit the key.
    const patch: RunPatch = {
      ...fields,
      artifactOutput,
      generationResultIdentity: identity,
      runStatus: 'done',
      pendingGeneratedArtifact: undefined,
      visualSummary: undefined,
    }
    const result = {
      assets: generatedAssets,
      asset: generatedAsset,
      completedAt: generatedAt,
      output: artifactOutput ?? '',
      modelTitle: runModelTitle,
      generationResultPolicy,
    }
    const written = commitResult(needs, { node, result, patch, startedAt: node.data.runStartedAt ?? generatedAt })
    // When the commit fails, the commit token stays in the map and a later promotion can still use
    // it.
    if (written) handOff(token, 'applied')
    return written
  }

  function rejectPendingVideo(nodeId: string, token: string, reason: keyof typeof REJECTIONS = 'decode'): boolean {
    const found = findPending(nodeId, token)
    if (!found) return false
    const { node, pending } = found
    const { runExecutionKey, runResultPolicy } = node.data
    // Fetched again and still unplayable, it would block the node for good: it goes to the retained results.
    const isOfAssistant = pending.generationResultIdentity !== undefined
    const givesUp = !isOfAssistant && reason === 'decode' && unplayable.has(runExecutionKey)
    // Added after the check above, so the first decode failure of an attempt only marks it and the
    // second gives it up. A timeout neither marks nor gives up.
    if (reason === 'decode') unplayable.add(runExecutionKey)
    // The assistant's main process lets go of its node itself, and has to find it by its identity.
    const keepsIdentity = isOfAssistant || (runResultPolicy === 'media-result-v1' && !givesUp)
    const written = writeNodeRunPatch(session, nodeId, {
      ...NO_PROGRESS,
      ...(keepsIdentity ? {} : NO_IDENTITY),
      pendingGeneratedArtifact: undefined,
      runStatus: 'error',
      runMessage: REJECTIONS[reason],
    })
    // Without giving up, nothing is reported.
    if (written && givesUp) handOff(token, 'rejected')
    return written
  }

  return Object.freeze<VideoNodeController>({
    ...controller,
    promotePendingVideo,
    rejectPendingVideo,
    recordVideoIntrinsicSize(nodeId, sourcePath, width, height) {
      const patch =
        needs.isCanvasShown() &&
        patchVideoDimensions(session.sceneStore.getSnapshot().nodesById.get(nodeId), sourcePath, width, height)
      return patch ? writeNodeRunPatch(session, nodeId, patch) : false
    },
  })
}

/*
 * Builds the controller for audio nodes, whose finished runs end in one of two ways. The run's
 * result policy picks the installer: a sound is committed onto the audio node itself, a
 * transcription is written through the transcript installer together with a patch for the source
 * node.
 */
import { createTranscriptRecord } from '#shared/canvas/derived/transcript-identity.ts'
import { installTranscriptNode } from '#shared/canvas/derived/transcript-install.ts'
import { installGenerationResult } from '#shared/canvas/nodes/generation-result.ts'
import type { FinishedRun } from '../runs/node-runner.ts'
import { NO_IDENTITY, NO_PROGRESS } from '../runs/run-patches.ts'
import { commitResult, createNodeController, type NodeController, type NodeControllerNeeds } from './node-controller.ts'

export type AudioNodeController = NodeController<'audio'>

export function createAudioNodeController(needs: NodeControllerNeeds): AudioNodeController {
  function installSound({ node, run, result }: FinishedRun): boolean {
    return commitResult(needs, {
      node,
      result,
      patch: installGenerationResult(node, result, 'audio'),
      startedAt: run.startedAt,
    })
  }

  /** The text becomes a node of its own beside the audio node, which keeps its sound. */
  function installTranscript({ node, run, answer, result }: FinishedRun): boolean {
    // Just these three fields are taken from the generic patch; whatever else it holds is left out
    // of the source node's update.
    const { generatedAt, runModelTitle, generationResultPolicy } = installGenerationResult(
      node,
      result,
      'audio-transcription',
    )
    const record = createTranscriptRecord(node.id, run.executionKey, answer.taskId)
    // The two spreads come first, so the status and message set below win over fields of the same
    // name.
    const sourcePatch = {
      ...NO_IDENTITY,
      ...NO_PROGRESS,
      runStatus: 'done',
      runMessage: '转写已完成。',
      generatedAt,
      runModelTitle,
      generationResultPolicy,
      transcriptionResult: record,
    }
    return installTranscriptNode(needs.session, {
      record,
      result,
      sourcePatch,
      startedAt: run.startedAt,
      workflowTitle: needs.getWorkflowTitle(),
    })
  }

  return createNodeController('audio', needs, (finished) => {
    const install = finished.run.resultPolicy === 'text-result-v1' ? installTranscript : installSound
    // A false answer from either installer becomes an exception, so `applied` is returned only for
    // a result that was written.
    if (!install(finished)) throw new Error('not written')
    return 'applied'
  })
}

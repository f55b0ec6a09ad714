/*
 * Writes the result of a finished run into the canvas node reserved for it and answers how far
 * that got. The entry point first checks scope, reservation, lock, inputs and the node's earlier
 * result state, then takes one of three paths: transcript text, a video to be previewed, or plain
 * result fields. Text and plain fields are read back from the draft before 'installed' is
 * answered, whereas a video is only parked on the node. A check that fails before the write gives
 * 'rejected'; a write that fails or does not read back gives 'recovery-required'.
 */
import { isExpectationOf } from '#shared/assistant/generation/delivery.ts'
import {
  cleanAssistantGenerationReservation,
  isReservedForAssistantRun,
} from '#shared/assistant/generation/reservation.ts'
import { normalGenerationNode, RESULT_FIELDS, resultStateDigest } from '#shared/assistant/generation/result-state.ts'
import {
  buildResultPatch,
  cleanAssistantGenerationSavedExpectation,
  currentInputSignature,
  isAssistantGenerationInstalled,
  resultFieldsAfter,
  runResultOf,
} from '#shared/assistant/generation/saved-expectation.ts'
import type {
  AssistantGenerationReservation,
  AssistantGenerationSavedExpectation,
  AssistantRunResult,
} from '#shared/assistant/generation/types.ts'
import { cleanTranscriptRecord } from '#shared/canvas/derived/transcript-identity.ts'
import { installTranscriptNode } from '#shared/canvas/derived/transcript-install.ts'
import { isUsableAsset } from '#shared/canvas/draft/media-assets.ts'
import { appendArtifactRun, type GenerationResultPatch } from '#shared/canvas/nodes/generation-result.ts'
import type { GenerationDraftNode, PendingGeneratedArtifact, Point } from '#shared/canvas/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import {
  imageRunOutcomeCode,
  NO_IDENTITY,
  NO_PROGRESS,
  pendingVideoOf,
  type RunPatch,
} from '#pages/canvas/features/generation/runs/run-patches.ts'
import { appliedImage } from '#pages/canvas/document/presentation-confirmation.ts'
import { findRunNode, isLocked, type RunnerContext } from './node-runs.ts'
import { placeGenerationResultNode } from './result-placement.ts'

/**
 * 'awaiting-preview' is answered when a video has just been parked, and again for a repeated
 * install while that same video still waits.
 */
export type InstallOutcome = 'installed' | 'awaiting-preview' | 'rejected' | 'recovery-required'

interface Install {
  readonly reservation: AssistantGenerationReservation
  readonly expected: AssistantGenerationSavedExpectation
  readonly result: AssistantRunResult
}

const WORKFLOW_TITLE = '当前工作流'
/**
 * Every result field set to undefined. Spread first in a patch, it clears what an earlier result
 * left in fields that the new one does not fill.
 */
const NO_RESULT = Object.fromEntries(RESULT_FIELDS.map((field) => [field, undefined])) as GenerationResultPatch

/** A video that has still to prove that it plays; null when there is none to play. */
export function buildPendingVideoArtifact(
  patch: GenerationResultPatch,
  token: string,
): PendingGeneratedArtifact | null {
  const { generatedAsset, generatedAssets = [], generatedAt } = patch
  // The main asset wins if it is a video, otherwise the first video in the list. An image as main
  // asset with the list image, video therefore gives the video.
  const video = generatedAsset?.type === 'video' ? generatedAsset : generatedAssets.find(({ type }) => type === 'video')
  if (!video || !isUsableAsset(video) || !Number.isFinite(generatedAt)) return null
  // The run status is left out because the node keeps its own while the video waits:
  // putPendingVideo sets it to 'running'.
  const { runStatus: _status, visualSummary: _summary, ...fields } = patch
  // The chosen video comes after the spread, so it replaces a main asset that was not a video.
  return Object.freeze(withoutAbsent({ ...fields, generatedAsset: video, token }) as PendingGeneratedArtifact)
}

/** Puts exactly that on the node which the main process will look for in the saved file, or changes nothing. */
export function installAssistantGenerationResult(
  context: RunnerContext,
  install: {
    readonly reservation: unknown
    readonly expected: unknown
    readonly result: AssistantRunResult
  },
): InstallOutcome {
  const outcome = orNull((): InstallOutcome => {
    const reservation = cleanAssistantGenerationReservation(install.reservation)
    const expected = cleanAssistantGenerationSavedExpectation(install.expected)
    if (reservation.workflowScopeKey !== context.workflowScopeKey || !isExpectationOf(expected, reservation))
      return 'rejected'
    const draft = context.bridge.readDraft()
    // Asked before the node is checked, so that repeating an install that already succeeded
    // answers 'installed' even if the node has since been locked or its inputs have changed.
    if (isAssistantGenerationInstalled({ draft, expected })) return 'installed'
    const node = findRunNode(draft, reservation)
    // The signature comparison keeps a result off a node whose inputs are no longer those the run
    // was reserved with.
    const isReady =
      !!node &&
      isReservedForAssistantRun(node, reservation) &&
      !isLocked(draft, node) &&
      currentInputSignature(node, draft) === reservation.inputSignature
    if (!isReady) return 'rejected'
    // A video already waiting is never overwritten here. The same identity means a repeated
    // request; another identity, or none at all, is refused.
    const pending = pendingVideoOf(node.data)
    if (pending) {
      const { generationResultIdentity: identity } = pending
      return identity && canonicalJson(identity) === canonicalJson(expected.identity) ? 'awaiting-preview' : 'rejected'
    }
    const normal = normalGenerationNode(node)
    // The expectation was worked out from one particular result state. If the node's results have
    // changed since, the expected fields no longer follow from it and nothing is written.
    if (!normal || resultStateDigest(normal) !== expected.beforeResultDigest) return 'rejected'
    return put(context, normal, { reservation, expected, result: install.result })
  })
  return outcome ?? 'rejected'
}

function put(context: RunnerContext, node: GenerationDraftNode, install: Install): InstallOutcome {
  const { expected, reservation, result } = install
  if (expected.transcriptOutput !== undefined) return putTranscript(context, install)
  // The patch is built anew from the run result and must lead to exactly the expected fields.
  // Canonical JSON is compared, so that the two sides are matched by content and not by object
  // identity.
  const patch = buildResultPatch(node, result, expected.identity)
  const fields = resultFieldsAfter(node, patch)
  if (canonicalJson(fields) !== canonicalJson(expected.fields)) return 'rejected'
  const draft = context.bridge.readDraft()
  // Worked out before any write, because the placement can throw. An undefined position leaves the
  // node where it is.
  const position = placeGenerationResultNode({ draft, node, fields, origin: reservation.workflowPlacement })
  if (node.data.kind === 'video') return putPendingVideo(context, patch, install, position)
  return confirm(context, expected, commitFields(context, node, install, position))
}

function putTranscript(
  { bridge, ...context }: RunnerContext,
  { expected, reservation, result }: Install,
): InstallOutcome {
  const { assets, generationResultPolicy, output } = result
  // The text must be the expected output to the letter and come without assets; otherwise nothing
  // is installed.
  const isText =
    generationResultPolicy === 'text-result-v1' && output === expected.transcriptOutput && assets.length === 0
  if (!isText) return 'rejected'
  const installed = installTranscriptNode(bridge, {
    record: cleanTranscriptRecord(expected.fields['transcriptionResult']),
    result: runResultOf(result),
    sourcePatch: { ...expected.fields, artifactOutputKind: undefined, ...NO_IDENTITY, ...NO_PROGRESS },
    startedAt: reservation.startedAt,
    workflowTitle: WORKFLOW_TITLE,
  })
  return confirm({ bridge, ...context }, expected, installed)
}

/** The player promotes it once it plays. */
function putPendingVideo(
  { bridge }: RunnerContext,
  patch: GenerationResultPatch,
  { expected, reservation, result }: Install,
  position: Point | undefined,
): InstallOutcome {
  // Joins attempt and completion time: attempt 'a1' completed at 1700 gives 'a1:1700', so another
  // completion of the same attempt gets another token.
  const token = `${reservation.executionIdentity.generationAttemptId}:${result.completedAt}`
  const pendingGeneratedArtifact = buildPendingVideoArtifact(patch, token)
  if (!pendingGeneratedArtifact) return 'rejected'
  // The node goes on as 'running' with full progress, since the result fields themselves are not
  // set yet; they wait inside the pending artifact.
  const waiting: RunPatch = {
    pendingGeneratedArtifact,
    runAsyncTaskId: expected.identity.taskId,
    runMessage: '视频已生成，正在验证播放…',
    runProgress: 1,
    runStage: 'materializing',
    runStatus: 'running',
  }
  const committed = bridge.commitNodeEdit(reservation.nodeId, waiting, position, { persistence: 'persistent-system' })
  // There is no read-back here, because the expected fields are not on the node before the video
  // is promoted.
  return committed ? 'awaiting-preview' : 'recovery-required'
}

function commitFields(
  { bridge, onImageRuntimeApplied, workflowScopeKey }: RunnerContext,
  node: GenerationDraftNode,
  { expected, reservation, result }: Install,
  position: Point | undefined,
): boolean {
  const { generatedAsset, ...fields } = expected.fields as GenerationResultPatch
  // Compares the asset the node held before the write with the new one, so it needs the node as it
  // was read earlier, not the draft after the commit.
  const runOutcomeCode = imageRunOutcomeCode(node.data.generatedAsset, generatedAsset)
  // Later entries win: first all result fields are emptied, then the expected ones are filled in,
  // and last the identity and progress entries override whatever the expectation held for them.
  // Only an image node has its outcome code written.
  const patch: RunPatch = {
    ...NO_RESULT,
    ...fields,
    generatedAsset,
    ...NO_IDENTITY,
    ...NO_PROGRESS,
    visualSummary: undefined,
    ...(node.data.kind === 'image' && { runOutcomeCode }),
  }
  // Audio without a result policy is patched in place: no artifact run is recorded and the
  // position is not used.
  if (node.data.kind === 'audio' && !result.generationResultPolicy) {
    return bridge.patchNodeContent(node.id, patch, { persistence: 'persistent-system' })
  }
  // The run is appended to the list in the current draft, and patch, runs and position then go
  // into one commit.
  const runs = appendArtifactRun(bridge.readDraft().artifactRuns, {
    activeWorkflowTitle: WORKFLOW_TITLE,
    node,
    result: runResultOf(result),
    runMode: 'manual',
    startedAt: reservation.startedAt,
  })
  const committed = bridge.commitGeneratedArtifact(node.id, patch, runs, position)
  // The page hears of the image only after the commit succeeded, and only if the result brought a
  // presentation token to match it by.
  if (committed && node.data.kind === 'image' && result.generationPresentationToken) {
    onImageRuntimeApplied?.(
      appliedImage({
        nodeId: node.id,
        attemptId: reservation.executionIdentity.generationAttemptId,
        presentationToken: result.generationPresentationToken,
        workflowScopeKey,
        asset: generatedAsset,
        runOutcomeCode,
      }),
    )
  }
  return committed
}

/** What does not read back as expected may or may not be there: the main process looks into the file. */
function confirm(
  { bridge }: RunnerContext,
  expected: AssistantGenerationSavedExpectation,
  committed: boolean,
): InstallOutcome {
  // Without a commit the draft is not even read. A commit alone is not enough either: the draft
  // must show the expected result.
  return committed && isAssistantGenerationInstalled({ draft: bridge.readDraft(), expected })
    ? 'installed'
    : 'recovery-required'
}

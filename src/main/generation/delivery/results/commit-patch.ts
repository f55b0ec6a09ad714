/*
 * Computes the payload of a canvas after a finished image has been written into its node. It
 * starts from a target already checked against the lease, gives the node its assets, a done status
 * and a version, and puts a run record in front of the canvas's earlier ones. The new ids derive
 * from the outcome's digest, so repeating the same outcome yields the same ids and adds no second
 * version or run. The given payload is not changed, and saving the returned one is left to the
 * caller.
 */
import { codedError } from '#shared/kit/errors.ts'
import { asList, asRecord, finiteOr, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { GenerationLeaseContext } from '#main/storage/grants/types.ts'
import { plainCopy } from '../../records/results/plain-data.ts'
import { isMediaResult } from '../../records/results/result-policy.ts'
import { type CommitTarget, recordsOf } from './saved-canvas.ts'
import type { SucceededOutcome } from '../../records/results/types.ts'

// Writes a sealed picture into a canvas that no page shows. Members set to undefined leave with the final copy.

const MARKER_LENGTH = 32

/**
 * Spread over the node's data to end its waiting. Once runExecutionKey is gone, the saved node no
 * longer matches its lease, and a later check finds it stale instead of ready for another commit.
 */
const CLEARED_FIELDS = {
  runAsyncTaskId: undefined,
  runExecutionKey: undefined,
  runInputSignature: undefined,
  runStage: undefined,
  runStartedAt: undefined,
  visualSummary: undefined,
}

export interface CommitPatch {
  readonly nextPayload: WorkflowPayload
  readonly runId: string
  readonly versionId: string
}

/**
 * Counting starts at zero, so an empty list, missing numbers and negative ones all give 0.
 */
function highest(list: unknown, key: string): number {
  return recordsOf(list).reduce((most, record) => Math.max(most, finiteOr(record[key], 0)), 0)
}

const hasId = (list: unknown, id: string) => recordsOf(list).some((record) => record.id === id)

/**
 * Rounds 1 and 2.5 give floor(2.5) + 1 = 3, and a node without versions starts at 1.
 */
export const nextRound = (versions: unknown): number => Math.floor(highest(versions, 'roundIndex')) + 1

/** What the node's version and the run's artifact have in common. */
function resultContent(data: UnknownRecord, { assets, output }: SucceededOutcome) {
  return {
    assets: assets.map(({ asset }) => asset),
    output,
    prompt: typeof data.prompt === 'string' ? data.prompt : undefined,
    title: trimmedText(assets[0]?.asset.title) || '生成图片',
  }
}

function finishedNodeData(data: UnknownRecord, outcome: SucceededOutcome, versionId: string): UnknownRecord {
  const content = resultContent(data, outcome)
  const versions = asList(data.artifactVersions)
  const modelTitle = outcome.modelTitle || undefined
  const version = {
    ...content,
    createdAt: outcome.completedAt,
    id: versionId,
    modelTitle,
    roundIndex: nextRound(versions),
  }
  // The order of the spreads matters: the old data first, then the cleared fields, then the
  // result. A version with this id that is already there stays as it is, in its place.
  return {
    ...data,
    ...CLEARED_FIELDS,
    artifactOutput: outcome.output || undefined,
    artifactVersions: hasId(versions, versionId) ? versions : [...versions, version],
    generatedAsset: content.assets[0],
    generatedAssets: content.assets,
    generatedAt: outcome.completedAt,
    runMessage: outcome.output,
    runModelTitle: modelTitle,
    runProgress: 1,
    runStatus: 'done',
  }
}

function artifactRun(
  { canvas, data, payload }: CommitTarget,
  nodeId: string,
  outcome: SucceededOutcome,
  marker: string,
) {
  const artifact = {
    ...resultContent(data, outcome),
    contentType: 'image',
    id: `generation-artifact-${marker}`,
    kind: 'primary-node',
    sourcePrimaryNodeId: nodeId,
    sourceTitle: trimmedText(data.displayName) || '图片节点',
    summary: outcome.output || '图片生成产物',
  }
  // The index is one above the highest in use, so runs 1 and 4 are followed by 5 and gaps stay
  // open. A missing or zero start time becomes the completion time.
  return {
    artifacts: [artifact],
    completedAt: outcome.completedAt,
    id: `generation-run-${marker}`,
    index: highest(canvas.artifactRuns, 'index') + 1,
    runMode: 'manual',
    startedAt: finiteOr(data.runStartedAt, 0) || outcome.completedAt,
    status: 'partial',
    title: `${trimmedText(asRecord(payload.workflow).title) || '当前画布'} · 产物记录`,
    trigger: 'primary-node',
  }
}

export function createPatch(
  target: CommitTarget,
  lease: GenerationLeaseContext,
  outcome: SucceededOutcome,
  outcomeDigest: string,
): CommitPatch {
  // Media results are refused before anything is built, because the records made here describe an
  // image.
  if (isMediaResult(lease)) throw codedError('MEDIA_RESULT_REQUIRES_V3_INSTALLATION')
  const { canvas, data, index, node, payload } = target
  // The version, the run and its artifact share this beginning of the digest, which ties the three
  // together.
  const marker = outcomeDigest.slice(0, MARKER_LENGTH)
  const versionId = `generation-version-${marker}`
  const run = artifactRun(target, lease.nodeId, outcome, marker)
  const runs = asList(canvas.artifactRuns)
  const header = asRecord(payload.workflow)
  // The time does not move backwards: a completion at 500 with a header at 700 and a canvas at 600
  // gives 700, for header and canvas alike.
  const updatedAt = Math.max(outcome.completedAt, highest([header, canvas], 'updatedAt'))

  // The index must come from this same nodes array. The with call copies the array and throws a
  // RangeError when the index lies outside it.
  const nextCanvas = {
    ...canvas,
    nodes: asList(canvas.nodes).with(index, { ...node, data: finishedNodeData(data, outcome, versionId) }),
    artifactRuns: hasId(runs, run.id) ? runs : [run, ...runs],
    updatedAt,
  }
  const draft = asRecord(payload.draft)
  // When the draft is itself the canvas, the new canvas takes its place. Otherwise it goes under
  // v2Canvas, and the draft takes over the canvas's viewport if there is one. The test compares
  // object identity, so the target must hold the canvas as findCanvas returned it.
  const nextDraft =
    draft === canvas ? nextCanvas : { ...draft, v2Canvas: nextCanvas, viewport: canvas.viewport ?? draft.viewport }
  const nextPayload = plainCopy<unknown>({ ...payload, workflow: { ...header, updatedAt }, draft: nextDraft })
  return { nextPayload: nextPayload as WorkflowPayload, runId: run.id, versionId }
}

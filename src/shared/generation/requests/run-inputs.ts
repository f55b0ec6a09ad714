/*
 * Turns a draft node and the canvas around it into the input of a run or a price preview, with one
 * exported builder for each media kind. A builder gets a payload first, shapes it into a running
 * execution node with the settings of its kind, and then joins that node to the graph, the
 * mentions and the identity fields. Whether the request is a recovery is worked out from the
 * request alone; it relaxes the payload checks and allows a substitute payload. A payload that
 * fails outside a recovery ends in a thrown error whose message is the reason written for the
 * user.
 */
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { createLegacyTaskNode } from '#shared/canvas/nodes/task-nodes.ts'
import type { DraftNodeOf, GenerationDraftNode, MediaKind } from '#shared/canvas/types.ts'
import { trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import type { PageCatalogModel } from '../catalog/page-catalog.ts'
import { CLOUD_APP_ID } from '#shared/models/cloud/cloud-settings.ts'
import { pickValues } from '#shared/models/midjourney/image-controls.ts'
import { resolveModelReferencePolicy } from '#shared/models/references/reference-policy.ts'
import { buildAudioRunPayload, type AudioPayloadOptions } from './audio-payload.ts'
import { buildExecutionGraph, graphIntoNode, ROLE_OF_KIND, type CanvasGraph } from './execution-graph.ts'
import { buildImageRunPayload, buildVideoRunPayload, checkMidjourneyActionSource } from './picture-payloads.ts'
import { resolveRunTarget, type PayloadResult, type RunPayload } from './run-payload.ts'
import type {
  ExecutionIdentityInput,
  ExecutionNode,
  GenerationSettings,
  MentionedSources,
  NodeRunInput,
  RunPassThrough,
} from './types.ts'

interface RunRequest extends ExecutionIdentityInput, RunPassThrough, Pick<NodeRunInput, 'onRuntimeTask'> {
  readonly node: GenerationDraftNode
  readonly graph: CanvasGraph
  readonly recoverOnly?: boolean
}

/**
 * The kind also names the model list: 'image' asks for `imageModelOptions` next to a node with
 * image data, so a list cannot be paired with a node of another kind.
 */
export type RunInputArguments<Kind extends MediaKind> = Omit<RunRequest, 'node'> & {
  readonly node: DraftNodeOf<Kind>
} & Readonly<Record<`${Kind}ModelOptions`, readonly PageCatalogModel[]>>

/** The main process finds such an attempt again without a task id. */
const FINDABLE_ATTEMPT_PREFIX = 'manual-v2-'

/**
 * A stored task id counts only with `recoverOnly`, so an ordinary run of a node that ran before
 * does not carry its old id along. False and empty text both become undefined, the one value that
 * callers test for.
 */
const recoveryTaskIdOf = ({ node, recoverOnly }: RunRequest) =>
  (recoverOnly && trimmedText(node.data.runAsyncTaskId)) || undefined

/**
 * `recoverOnly` alone is not enough. An image with attempt id 'manual-v2-7' is recoverable without
 * a task id, and so is another kind with a result policy. An image with attempt id 'x' and no
 * stored task id yields false, and is then checked like a new run.
 */
function isRecovery(request: RunRequest): boolean {
  const { node, recoverOnly = false, generationAttemptId = '', resultPolicy } = request
  const needsNoTaskId =
    node.data.kind === 'image' ? generationAttemptId.startsWith(FINDABLE_ATTEMPT_PREFIX) : resultPolicy !== undefined
  return needsNoTaskId ? recoverOnly : recoveryTaskIdOf(request) !== undefined
}

/** A recovery sends no prompt, so it works whatever the user has done to it since. */
const payloadOptions = (request: RunRequest, pricePreview: boolean) => ({
  pricePreview: pricePreview || isRecovery(request),
})

/** An earlier run can be fetched although its model, line or spec is no longer offered. */
function payloadOf<Input extends object>(
  request: RunRequest,
  result: PayloadResult<Input>,
): RunPayload<Partial<Input>> {
  // A payload that could be built is used even in a recovery; the substitute below is only for one
  // that failed.
  if (result.ok) return result.payload
  if (!isRecovery(request)) throw new Error(result.reason)
  const { kind, specId = '' } = request.node.data
  // The policy decides before the kind does: 'text-result-v1' gives 'audio.transcribe', while a
  // video node without it gives 'video.generate'.
  const taskType = request.resultPolicy === 'text-result-v1' ? 'audio.transcribe' : `${kind}.generate`
  // Only the prompt exists here, hence `Partial`: the builders must cope with every other input
  // field being undefined.
  const input = { prompt: '' } as Partial<Input> & { readonly prompt: string }
  return { appId: CLOUD_APP_ID, capability: kind, input, modelId: '', specId, taskType }
}

/**
 * Settings taken from the payload are written after `ownSettings` and win a clash. The spread of
 * the legacy node likewise comes first, so that the fields below it replace its defaults.
 */
function runNodeOf(
  request: RunRequest,
  models: readonly PageCatalogModel[],
  payload: RunPayload<object>,
  ownSettings: GenerationSettings,
): ExecutionNode {
  const { id, position, data } = request.node
  // The lookup uses the id stored in the node, because `payload.modelId` is the runtime id or, in
  // a recovery, empty. The model may be gone by then, so its name and title are optional.
  const model = models.find((option) => option.id === data.modelId)
  const title = CONTENT_KIND_LABELS[data.kind]
  const taskId = recoveryTaskIdOf(request)
  return {
    ...createLegacyTaskNode(data.kind, Math.round(position.x), Math.round(position.y), ROLE_OF_KIND[data.kind]),
    id,
    title,
    nodeView: 'content',
    contentRole: 'generator',
    status: 'running',
    input: payload.input.prompt,
    output: '',
    note: `内容节点：V2 ${title}生成。`,
    generationSettings: withoutAbsent({
      ...ownSettings,
      aspectRatio: payload.aspectRatio || undefined,
      lineId: payload.lineId,
      model: model?.model,
      modelTitle: model?.title,
      modelItemId: data.modelId,
      recoverTaskId: taskId,
      runAsyncTaskId: taskId,
      sizePreset: payload.specId,
    }),
  }
}

/** A hint is the id of an item of the mention menu: its section, a colon, and the id of a node or a group. */
function mentionedSourcesOf({ node, graph }: RunRequest): MentionedSources {
  // Without a colon, `indexOf` gives -1 and the slice starts at 0, so the whole hint is the id.
  // With one, 'nodes:n4' gives 'n4'. An id that matches no group is taken as a node id, without a
  // check that the node exists.
  const sourcesOf = (hint: string) => {
    const id = hint.slice(hint.indexOf(':') + 1)
    return graph.groups?.find((group) => group.id === id)?.nodeIds ?? [id]
  }
  return new Map(Object.entries(node.data.referenceMentionHints ?? {}).map(([label, hint]) => [label, sourcesOf(hint)]))
}

function runInputOf(request: RunRequest, runNode: ExecutionNode): NodeRunInput {
  const { allNodes, allEdges } = buildExecutionGraph(runNode, graphIntoNode(runNode.id, request.graph))
  // The order of the edges becomes the order of the references. Audio gets none, even when its
  // edges are kept.
  const referenceOrder = runNode.kind === 'audio' ? [] : allEdges.map(({ from }) => from)
  // Adding the order makes a copy of the node. The copy must also replace `runNode` in `allNodes`
  // below, or the list would hold a node without the order. That swap compares by identity, so the
  // graph has to contain the very object passed in.
  const node =
    referenceOrder.length > 0
      ? { ...runNode, generationSettings: { ...runNode.generationSettings, referenceOrder } }
      : runNode
  const { generationAttemptId, expectedTaskId, inputSignature, workflowScopeKey } = request
  // An image run drops the result policy, in line with `isRecovery`, which goes by the attempt id
  // for images.
  const resultPolicy = node.kind === 'image' ? undefined : request.resultPolicy
  return withoutAbsent({
    node,
    allNodes: allNodes.map((each) => (each === runNode ? node : each)),
    allEdges,
    onRuntimeTask: request.onRuntimeTask,
    projectFolderPath: request.projectFolderPath,
    manualGenerationOffer: request.manualGenerationOffer,
    manualGenerationPreview: request.manualGenerationPreview,
    runIndex: 1,
    source: node.input,
    mentionedSources: mentionedSourcesOf(request),
    recoverOnly: isRecovery(request),
    executionIdentity: withoutAbsent({
      generationAttemptId,
      expectedTaskId,
      inputSignature,
      workflowScopeKey,
      resultPolicy,
    }),
  })
}

export function buildImageRunInput(request: RunInputArguments<'image'>, pricePreview = false): NodeRunInput {
  const {
    node: { data },
    imageModelOptions: models,
  } = request
  // A node with a stored Midjourney action goes through its own source check instead of the image
  // payload, and the price preview option plays no part there.
  const payload = payloadOf(
    request,
    data.mjActionJson === undefined
      ? buildImageRunPayload(data, models, payloadOptions(request, pricePreview))
      : checkMidjourneyActionSource(data, models),
  )
  return runInputOf(
    request,
    runNodeOf(request, models, payload, { ...pickValues(data), mjActionJson: data.mjActionJson }),
  )
}

export function buildVideoRunInput(request: RunInputArguments<'video'>, pricePreview = false): NodeRunInput {
  const models = request.videoModelOptions
  const payload = payloadOf(
    request,
    buildVideoRunPayload(request.node.data, models, payloadOptions(request, pricePreview)),
  )
  const { audioEnabled, durationSeconds, videoInputMode } = payload.input
  // Undefined leaves `sound` as false, and spreading false adds nothing, so the setting stays
  // absent. An explicit false becomes 'silent'.
  const sound = audioEnabled !== undefined && ({ videoAudioMode: audioEnabled ? 'audio' : 'silent' } as const)
  return runInputOf(request, runNodeOf(request, models, payload, { durationSeconds, ...sound, videoInputMode }))
}

export function buildAudioRunInput(
  request: RunInputArguments<'audio'> & Pick<AudioPayloadOptions, 'voiceConsent'>,
  pricePreview = false,
): NodeRunInput {
  const {
    node: { data },
    audioModelOptions: models,
    voiceConsent,
  } = request
  const payload = payloadOf(
    request,
    buildAudioRunPayload(data, models, { ...payloadOptions(request, pricePreview), voiceConsent }),
  )
  // The prompt is taken out because it already travels as the input of the run node, and the
  // language is put back under the name that the settings use.
  const { prompt: _prompt, language, ...settings } = payload.input
  const runNode = runNodeOf(request, models, payload, {
    ...settings,
    audioLanguage: language,
    taskType: payload.taskType,
  })
  // Audio that is still linked from an earlier purpose must not be read aloud as a reference note.
  const target = resolveRunTarget(models, data)
  // In a recovery the target may no longer resolve; the run then goes out without references, just
  // as for a spec whose total limit is 0.
  const takesAudio =
    target.ok && resolveModelReferencePolicy({ capability: 'audio', selectedSpec: target.spec }).totalLimit > 0
  return runInputOf(takesAudio ? request : { ...request, graph: { nodes: [], edges: [] } }, runNode)
}

/*
 * Makes the record of one generation from a tool call and a canvas, and checks any such record
 * when it is read back. A new plan is compiled from the node, given ids that follow from its
 * source, sealed with a digest and sent through the same checker as a stored one. The checker
 * tests keys, identity and digest first, then model, placement, result policy and run. Plans that
 * pass are remembered by object, so they are not checked again. The last functions derive the
 * execution references for success and failure.
 */
import { assistantRuntimeHostIdentity } from '#shared/assistant/scopes/canvas-scope.ts'
import type { GenerationActionPlan } from '#shared/assistant/facades/types.ts'
import { compileCanvasV3GenerationRequestFromOwnedNode, isTranscription } from '#shared/assistant/facades/generation.ts'
import type { CapabilityDescriptor } from '#shared/assistant/facades/types.ts'
import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import { publicText } from '#shared/assistant/formats/public-data.ts'
import { TOOL_SOURCE_SCHEMA, type ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { cleanWorkflowPlacement } from '#shared/assistant/generation/workflow-placement.ts'
import type { WorkflowPlacement } from '#shared/assistant/generation/types.ts'
import type { CanvasDraft, ResultPolicy } from '#shared/canvas/types.ts'
import { canonicalJson, digest, frozenJsonClone, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, isOneOf, isRecord } from '#shared/kit/values.ts'
import type { ExecutionReference } from '../runs/types.ts'
import { assertQualifiedGenerationSelection } from './images/choices.ts'
import { cleanImageBinding, isImageRunPlan } from './images/run-binding.ts'
import { cleanMediaRunBinding } from './media/run-binding.ts'
import { cleanBinding as cleanRunV2Binding } from './submission/binding.ts'
import { GENERATION_PLAN_SCHEMA, type MainGenerationPlan } from './plan.ts'
import { identityOf, isMediaRunPlan, policyOf, sealPlan, takesReferences, usesV2 } from './plan-identity.ts'
import type { GenerationStage, MaterializedGeneration } from './types.ts'

// A plan says everything about one paid generation before a single point is spent. It proves that its parts belong
// together, and nothing about the canvas, the run or the price as they are now.

const MAX_TITLE = 160
const NODE_REFERENCE = /^node-[0-9a-f]{64}$/
const MODEL_KEYS = ['modelItemId', 'modelId', 'appId', 'kind'] as const
/**
 * The keys are checked exactly, so a new field of a plan must be entered here or among the
 * optional ones, or plans that carry it are refused.
 */
const REQUIRED_KEYS = [
  'schema',
  'source',
  'nodeId',
  'nodeRef',
  'kind',
  'request',
  'inputSignature',
  'workflowScopeKey',
  'confirmationSummary',
  'originalDraft',
  'actionId',
  'executionIdentity',
  'planDigest',
] as const
const OPTIONAL_KEYS = ['modelBinding', 'imageRun', 'imageChoices', 'generationRun', 'workflowPlacement'] as const

/**
 * The reason becomes part of the code: 'NODE_BUSY' gives HARNESS_GENERATION_NODE_BUSY.
 */
export function failGeneration(reason: string): never {
  throw codedError(`HARNESS_GENERATION_${reason}`)
}
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/**
 * The digest covers every field of the source but itself.
 */
function hasSourceDigest({ sourceDigest, ...body }: ToolSource): boolean {
  return sourceDigest === digest(TOOL_SOURCE_SCHEMA, body)
}
/**
 * The plan keeps the plain scope key and the source keeps the identity derived from it, so the key
 * is derived again before the two are compared.
 */
const isOfScope = ({ workflowScopeKey, source }: Pick<MainGenerationPlan, 'workflowScopeKey' | 'source'>): boolean =>
  assistantRuntimeHostIdentity('workflow', workflowScopeKey) === source.scope.workflowScopeKey

/** What the tool knows of the node that the model named. */
export interface PlanTarget {
  readonly nodeId: string
  readonly dataDigest?: string
  readonly referenceKind?: 'task-node-reference-v1'
  readonly scope?: RunScope
  readonly layoutOrigin?: unknown
}

/**
 * A missing scope is compared as null and so cannot match. All three conditions are needed before
 * a change of the node's data is overlooked.
 */
function isCurrentReference(source: ToolSource, { referenceKind, scope }: PlanTarget): boolean {
  return (
    policyOf({ source }).generationTargets === 'task-reference' &&
    referenceKind === 'task-node-reference-v1' &&
    same(scope ?? null, source.scope)
  )
}

/**
 * Only the comparison of data can be waived. A node that is missing, present twice, locked or busy
 * is refused either way.
 */
function targetNode({ nodes, groups }: CanvasDraft, target: PlanTarget, mayHaveChanged: boolean) {
  const { nodeId, dataDigest } = target
  const [node, ...namesakes] = nodes.filter(({ id }) => id === nodeId)
  if (!node || namesakes.length > 0) return failGeneration('NODE_CHANGED')
  const { type, data } = node
  // The digest covers type and data but not position, so moving the node does not count as a
  // change.
  const isSame = mayHaveChanged || digest('assistant-main-node-data-v1', { type, data }) === dataDigest
  // A lock on any group that holds the node counts as a lock on the node.
  const isLocked =
    asRecord(node).locked === true || groups.some((group) => group.locked && group.nodeIds.includes(nodeId))
  if (!isSame || isLocked) failGeneration('NODE_CHANGED')
  const { runStatus, runAsyncTaskId, runExecutionKey, pendingGeneratedArtifact } = asRecord(data)
  // One leftover trace of a run is enough, even if the status no longer says 'running'; a second
  // generation could otherwise start on the same node.
  const isBusy = runStatus === 'running' || [runAsyncTaskId, runExecutionKey, pendingGeneratedArtifact].some(Boolean)
  return isBusy ? failGeneration('NODE_BUSY') : node
}

/** A node keeps the place that the layout gave it only until it shows something or joins a group. */
function isPlacedAt({ nodes, groups }: CanvasDraft, nodeId: string, { x, y }: WorkflowPlacement): boolean {
  // A missing node has no position, and undefined equals no coordinate, so the answer is false.
  const node = nodes.find(({ id }) => id === nodeId)
  const { generatedAsset, generatedAssets } = asRecord(node?.data)
  return (
    node?.position.x === x &&
    node.position.y === y &&
    !generatedAsset &&
    asList(generatedAssets).length === 0 &&
    !groups.some((group) => group.nodeIds.includes(nodeId))
  )
}

function titleOf(data: unknown): string {
  const { displayName } = asRecord(data)
  // Cut by code points and not by UTF-16 units, so a character made of two units is not split. The
  // second cut holds the limit whatever publicText returns.
  const title = typeof displayName === 'string' ? [...displayName].slice(0, MAX_TITLE).join('') : '素材'
  return [...publicText(title, MAX_TITLE)].slice(0, MAX_TITLE).join('')
}

export function createMainGenerationPlan({
  source,
  target,
  draft,
  descriptor,
  mediaCatalogFacts,
  workflowScopeKey,
}: {
  readonly source: ToolSource
  readonly target: PlanTarget
  readonly draft: CanvasDraft
  readonly descriptor: CapabilityDescriptor
  readonly mediaCatalogFacts: MediaCatalogFacts
  readonly workflowScopeKey: string
}): MainGenerationPlan {
  // The tool, the scope and the source's digest are settled before the canvas is looked at.
  if (source.toolName !== 'canvas_generate' || !isOfScope({ workflowScopeKey, source })) failGeneration('SCOPE')
  if (!hasSourceDigest(source)) failGeneration('SOURCE')
  const { nodeId, layoutOrigin } = target
  const node = targetNode(draft, target, isCurrentReference(source, target))
  const policy = policyOf({ source })
  // An option is passed only when the policy of the source's registry revision has it, so a call
  // made under an older revision is compiled by that revision's terms.
  const compiled = compileCanvasV3GenerationRequestFromOwnedNode({
    draft,
    descriptor,
    mediaCatalogFacts,
    workflowScopeKey,
    nodeId,
    title: titleOf(node.data),
    ...(policy.mediaResultCommit && { resultPolicy: 'media-result-v1' }),
    ...(policy.generationTextResults && { textResultPolicy: 'text-result-v1' }),
    ...(policy.voiceConsent && { voiceConsent: 'prepare' }),
  })
  const { kind, request, inputSignature, confirmationSummary } = compiled
  // Linked media are refused outright and not dropped, since the result would otherwise lack what
  // the user connected.
  if (request.referenceAssets.length > 0 && !takesReferences({ source, kind })) {
    failGeneration('REFERENCES_NOT_CONNECTED')
  }
  // A layout place counts only if the policy knows of it and the node still stands there. A node
  // that was moved gives a plan without a placement, not an error.
  const origin = policy.workflowResultPlacement && isRecord(layoutOrigin) ? cleanWorkflowPlacement(layoutOrigin) : null
  // The whole canvas goes into the plan, so that the placement can be checked again later from the
  // plan alone.
  const plan = {
    schema: GENERATION_PLAN_SCHEMA,
    source,
    nodeId,
    nodeRef: String(source.arguments.nodeRef as string),
    kind,
    request,
    inputSignature,
    workflowScopeKey,
    confirmationSummary,
    originalDraft: draft,
    ...identityOf({ source, nodeId }),
    ...(origin && isPlacedAt(draft, nodeId, origin) && { workflowPlacement: origin }),
  } as const
  // The digest is taken from the frozen copy, and the new plan must pass the same checks as one
  // that is read back.
  return cleanMainGenerationPlan(sealPlan(frozenJsonClone(plan) as unknown as typeof plan))
}

function hasParts(plan: MainGenerationPlan): boolean {
  const { planDigest, source, nodeRef, nodeId, kind, request, actionId, executionIdentity, ...rest } = plan
  const { node, referenceAssets } = request
  // The ids are worked out again from the source and the node, so a record cannot bring ids of its
  // own.
  const identity = identityOf(plan)
  // Everything but the digest is put together again, optional parts included, so a change to any
  // field breaks the seal.
  const body = { ...rest, source, nodeRef, nodeId, kind, request, actionId, executionIdentity }
  return (
    plan.schema === GENERATION_PLAN_SCHEMA &&
    source.schema === TOOL_SOURCE_SCHEMA &&
    source.toolName === 'canvas_generate' &&
    hasSourceDigest(source) &&
    matches(nodeRef, NODE_REFERENCE) &&
    source.arguments.nodeRef === nodeRef &&
    isOneOf(kind, ['image', 'video', 'audio']) &&
    node.id === nodeId &&
    node.kind === kind &&
    node.nodeView === 'content' &&
    node.modelMode !== 'custom' &&
    (referenceAssets.length === 0 || takesReferences(plan)) &&
    same({ actionId, executionIdentity }, identity) &&
    isOfScope(plan) &&
    planDigest === sealPlan(body).planDigest
  )
}

function checkModel({ modelBinding, request, kind }: MainGenerationPlan): void {
  // A plan without a price has no model binding, which is no error here.
  if (!modelBinding) return
  const binding = snapshotExact(modelBinding, MODEL_KEYS)
  // The model must be the one set on the node, and of the plan's kind.
  const isOwn = binding.modelItemId === request.node.generationSettings?.modelItemId && binding.kind === kind
  const areIds = MODEL_KEYS.every((key) => matches(binding[key], /^[A-Za-z0-9._:-]{1,180}$/))
  if (!isOwn || !areIds) failGeneration('MODEL_BINDING')
}

function checkPlacement(plan: MainGenerationPlan): void {
  const { workflowPlacement, originalDraft, nodeId } = plan
  if (!workflowPlacement) return
  const isAllowed = policyOf(plan).workflowResultPlacement === true
  // Unlike creation, which leaves a stale place out, the checker refuses a plan whose stated place
  // does not fit its own canvas.
  if (!isAllowed || !isPlacedAt(originalDraft, nodeId, cleanWorkflowPlacement(workflowPlacement))) {
    failGeneration('WORKFLOW_PLACEMENT')
  }
}

/**
 * Images have no policy here. Other kinds get 'media-result-v1' where results are committed,
 * except that a transcription gets 'text-result-v1', or none if the revision has no text results.
 */
export function resultPolicyOf(plan: MainGenerationPlan): ResultPolicy | undefined {
  const { mediaResultCommit, generationTextResults } = policyOf(plan)
  if (plan.kind === 'image' || !mediaResultCommit) return undefined
  if (!isTranscription(plan.request.node.generationSettings)) return 'media-result-v1'
  return generationTextResults ? 'text-result-v1' : undefined
}

function checkResult(plan: MainGenerationPlan): void {
  const { request, kind, nodeId, inputSignature, workflowScopeKey } = plan
  const { generationCommitBinding: binding } = request
  const resultPolicy = resultPolicyOf(plan)
  // A request without a binding gives undefined, which is right just when no policy is expected.
  if (binding?.resultPolicy !== resultPolicy) failGeneration('RESULT_POLICY')
  if (!resultPolicy) return
  const expected = { nodeType: kind, nodeId, inputSignature, workflowScopeKey, resultPolicy }
  // The binding is compared as a whole, so an extra field fails as surely as a wrong one.
  if (!same(binding, expected)) failGeneration('RESULT_BINDING')
}

function checkRun(plan: MainGenerationPlan): void {
  const { modelBinding, imageRun, imageChoices, generationRun, kind, source } = plan
  const isQualified = kind === 'image' && policyOf(plan).qualifiedImageCatalog === true
  // For images under a qualified catalogue, choices and model binding come together: both or
  // neither passes, one alone fails. Everywhere else choices are refused.
  if (imageChoices ? !isQualified || !modelBinding : isQualified && modelBinding) failGeneration('IMAGE_CHOICES')
  if (imageChoices) assertQualifiedGenerationSelection(imageChoices, plan, modelBinding!)
  if (imageRun) cleanImageBinding(plan)
  else if (modelBinding && isImageRunPlan(plan)) failGeneration('IMAGE_BINDING_MISSING')
  // A run present is checked by the cleaner of its protocol. One that is missing matters only once
  // a model is bound, so a plan without a price passes.
  if (generationRun !== undefined) {
    if (usesV2(source)) cleanRunV2Binding(plan)
    else cleanMediaRunBinding(plan)
  } else if (modelBinding && isMediaRunPlan(plan)) failGeneration('MEDIA_BINDING_MISSING')
}

/** The checker's own results: a plan holds the whole canvas, and every record of its run brings it along. */
const checkedPlans = new WeakSet<object>()

export function cleanMainGenerationPlan(value: unknown): MainGenerationPlan {
  // Objects are remembered, not contents: an equal copy is checked in full. This rests on plans
  // being frozen, since one that could still change would keep its pass.
  if (typeof value === 'object' && value !== null && checkedPlans.has(value)) return value as MainGenerationPlan
  const plan = frozenJsonClone(value) as unknown as MainGenerationPlan
  if (checkedPlans.has(plan)) return plan
  snapshotExact(plan, [...REQUIRED_KEYS, ...OPTIONAL_KEYS.filter((key) => Object.hasOwn(plan, key))])
  if (!hasParts(plan)) failGeneration('PLAN')
  // The parts come first because these checks read the request and its node, and the model is
  // checked before the run that builds on it.
  for (const check of [checkModel, checkPlacement, checkResult, checkRun]) check(plan)
  // Added only after every check, so a plan that failed is tested again the next time.
  checkedPlans.add(plan)
  return plan
}

export const asGenerationActionPlan = (plan: MainGenerationPlan): GenerationActionPlan => ({
  primitiveIntent: {
    inputSignature: plan.inputSignature,
    workflowScopeKey: plan.workflowScopeKey,
    generationPlan: plan,
  },
})

function referenceOf(
  { actionId, executionIdentity }: MainGenerationPlan,
  proof: Pick<ExecutionReference, 'receiptId' | 'readbackDigest'>,
): ExecutionReference {
  // The attempt id follows from the source and the node, so every reference for the same
  // generation has the same execution key.
  const executionKey = executionIdentity.generationAttemptId
  return Object.freeze({ owner: 'generation-task', state: 'verified', actionId, executionKey, ...proof })
}

/** For a generation that ended without a result. */
export function generationTerminalReference(plan: MainGenerationPlan, stage: GenerationStage): ExecutionReference {
  // The stage is part of the evidence: the same plan and stage give the same receipt, and another
  // stage gives another.
  const evidence = digest('assistant-main-generation-terminal-v1', { planDigest: plan.planDigest, stage })
  return referenceOf(plan, { receiptId: `generation-terminal-${evidence}`, readbackDigest: evidence })
}

/** For a result that stands on the saved canvas. */
export function generationSuccessReference(
  plan: MainGenerationPlan,
  { expected, outcomeDigest }: Pick<MaterializedGeneration, 'expected' | 'outcomeDigest'>,
): ExecutionReference {
  // The receipt id names the outcome alone, while the readback digest also ties it to this plan
  // and to what is expected on the canvas.
  const facts = { planDigest: plan.planDigest, expected, outcomeDigest }
  const readbackDigest = digest('assistant-main-generation-saved-v1', facts)
  return referenceOf(plan, { receiptId: `generated-${outcomeDigest}`, readbackDigest })
}

/*
 * Turns a tool call that changes the canvas into a plan, hands that plan to the page, and reads
 * the saved canvas back as proof. Preparing takes a query capture first, fetches extra facts where
 * the tool needs them, then reads the saved draft and passes it all to one of the planners. The
 * finished plan is what the later steps work on: it is sent, its receipt is saved, the file is
 * read back, and the page is asked to show the nodes. Between those steps the domain keeps one
 * map, from a plan's digest to the interaction revision the page answered with. Refusals are
 * thrown as coded errors, which the calling tool turns into answers.
 */
import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { isGraphTool } from '#shared/assistant/plans/graph-arguments.ts'
import { NAME as LAYOUT_TOOL } from '#shared/assistant/plans/layout-plan.ts'
import { NAME as SETTINGS_TOOL } from '#shared/assistant/plans/node-settings-plan.ts'
import { TOOL as TABLE_TOOL } from '#shared/assistant/plans/table-arguments.ts'
import type { QuerySource } from '#shared/assistant/query/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import type { MjActionOperation } from '#shared/models/midjourney/assistant-action-settings.ts'
import { cleanMainNodeMutationPlan, isMutationPlan } from '#main/assistant/records/canvas-plans/plan-records.ts'
import { mutationExecutionReference, mutationProof } from '#main/assistant/records/canvas-plans/retained-change.ts'
import type { MutationPlan, WritePlan } from '#main/assistant/records/canvas-plans/write-plan.ts'
import type { ImageCatalogChoices } from '#main/assistant/records/generation/images/catalog.ts'
import { harnessRegistryPolicy, harnessUsesGenerationRunImages } from '#main/assistant/records/registry/revisions.ts'
import type { CanvasBroker } from '../broker.ts'
import type { HarnessQueryCapture, HarnessQueryDomain, TableReferences } from '../reading/types.ts'
import type { CanvasContext } from '../types.ts'
import { createMainGraphPlan, type ResolvedGraph } from './graph-plan.ts'
import { createMainLayoutPlan } from './layout-plan.ts'
import type { PlanningInput } from './planning.ts'
import { createNodeSettingsPlan } from './settings-plan.ts'
import { createMainTablePlan } from './table-plan.ts'
import { createMainNodeMutationPlan } from './text-plan.ts'
import type { MutationDomain, PrepareMutation } from './types.ts'

/**
 * What one run supplies. The three optional functions may be absent: a call that needs
 * readMidjourneyAction or qualifyImageContext is then refused, and a plan with image choices is
 * rejected before it is sent if verifyImageSelection is missing.
 */
export interface MutationDomainOptions {
  readonly scope: RunScope
  readonly broker: CanvasBroker
  readonly queryDomain: HarnessQueryDomain
  /** The picture models that the service offers too; for runs that need them. */
  readonly qualifyImageContext?: (
    source: ToolSource,
    context: Pick<CanvasContext, 'summary' | 'mediaCatalogFacts'>,
    signal: AbortSignal,
  ) => Promise<ImageCatalogChoices>
  /** Whether a chosen picture model is still the account's. */
  readonly verifyImageSelection?: (plan: MutationPlan, signal: AbortSignal) => Promise<boolean>
  /**
   * sourceNode comes from the saved draft and is undefined when no saved node has the resolved id,
   * so an implementation has to handle that case.
   */
  readonly readMidjourneyAction?: (
    source: ToolSource,
    sourceNode: CanvasDraft['nodes'][number] | undefined,
    signal: AbortSignal,
  ) => Promise<MjActionOperation>
}

/**
 * These pass the room check whichever tool they belong to, so that a full canvas can still be made
 * smaller.
 */
const REMOVING_OPERATIONS = ['disconnect', 'remove-rows', 'remove-columns']

/**
 * One match is enough: canvas_delete and the layout tool count whatever their arguments are, and a
 * table call counts when its operation is 'remove-rows'.
 */
const addsNothing = ({ toolName, arguments: { operation } }: ToolSource): boolean =>
  isOneOf(toolName, ['canvas_delete', LAYOUT_TOOL]) || isOneOf(operation, REMOVING_OPERATIONS)

function fail(reason: string): never {
  throw codedError(reason)
}

/** Whether a change of the graph also fits a media node's settings to what then feeds it. */
function needsCatalogue(
  { toolName, arguments: args }: ToolSource,
  { targets }: ResolvedGraph,
  { nodes, groups, edges }: QuerySource,
): boolean {
  // A ref that matches no target gives undefined, which finds no node or group below and so ends
  // in false.
  const idOf = (ref: unknown) => targets.find((target) => target.ref === ref)?.id
  if (toolName === 'canvas_connect') {
    const target = nodes.find(({ privateId }) => privateId === idOf(args.targetRef))
    return args.operation === 'connect' && isOneOf(target?.descriptor.kind, MEDIA_KINDS)
  }
  // Membership matters only for a group that feeds something: adding a member to a group with an
  // outgoing edge gives true, the same change to a group without one gives false.
  const group = groups.find(({ privateId }) => privateId === idOf(args.groupRef))
  const changesMembers = toolName === 'canvas_group' && isOneOf(args.operation, ['add', 'remove'])
  return (
    changesMembers &&
    group !== undefined &&
    edges.some(({ descriptor }) => descriptor.sourceGroupRef === group.descriptor.groupRef)
  )
}

/** The nodes that are known by name only: the capture has to bring their facts. */
function observedTargets({ registryRevision }: ToolSource, { targets }: ResolvedGraph) {
  // Tests for the presence of the key, not for its value.
  const unknown = targets.filter((target) => 'needsObservation' in target)
  // The policy flag counts only when there are such targets; with none, the empty list is returned
  // under any policy.
  const isAllowed = harnessRegistryPolicy(registryRevision).knownGraphNodeReferences === true
  return unknown.length === 0 || isAllowed ? unknown : fail('MAIN_GRAPH_REFERENCE_UNAVAILABLE')
}

/**
 * Takes the targets first and the query source later, because the query refs can be looked up only
 * in the source that belongs to the capture being made.
 */
const factTargets = (unknown: ResolvedGraph['targets']) => (source: QuerySource) =>
  unknown.map(({ id, kind }) => {
    // A target of another kind, or a node that the source lacks, ends in the coded error below, so
    // no target is silently dropped.
    const entry = kind === 'node' ? source.nodes.find(({ privateId }) => privateId === id) : undefined
    return { kind: 'node' as const, queryRef: entry?.descriptor.nodeRef ?? fail('MAIN_GRAPH_TARGET_UNAVAILABLE') }
  })

/** One run's way from a tool call to a change that the saved canvas proves. The page alone writes the canvas. */
export function createHarnessMutationDomain(options: MutationDomainOptions): MutationDomain {
  const { scope, broker, queryDomain, qualifyImageContext, verifyImageSelection, readMidjourneyAction } = options
  /** How far the user had come when the page made a change: by the change's digest. */
  const revisions = new Map<string, number>()
  // Gives what the broker holds at this moment, and the cast checks nothing. Callers await
  // ensureOriginalFile first; without that the draft might not match the file.
  const savedDraft = () => asRecord(broker.readOriginal(scope).draft).v2Canvas as CanvasDraft

  /** The page has just saved what it showed. Nothing is added to a canvas that could not be read back afterwards. */
  async function planningInput(source: ToolSource, capture: HarnessQueryCapture): Promise<PlanningInput> {
    // Comes before the draft is read and before the room check, so that both look at the file as
    // it now stands.
    await broker.ensureOriginalFile(source, 'prepare')
    const draft = savedDraft()
    if (!addsNothing(source) && !broker.hasRoom(scope)) fail('MAIN_MUTATION_CANVAS_FULL')
    const { workflowScopeKey } = broker.environment(scope)
    return { source, capture, draft, workflowScopeKey }
  }

  // Gives an empty object for calls without a Midjourney action, so that spreading the result into
  // the planner's input adds nothing.
  async function readMjOperation({ source, signal, mjSourceNodeId }: PrepareMutation) {
    if (!('midjourneyAction' in source.arguments)) return {}
    const isAllowed = harnessRegistryPolicy(source.registryRevision).mjActions === true
    if (!readMidjourneyAction || !isAllowed) return fail('MAIN_NODE_SETTINGS_MJ_UNAVAILABLE')
    // The file check, the node lookup and the reading of the action share one withActor step,
    // which keeps the node passed on in line with the file just checked.
    const mjOperation = await broker.withActor(source, 'prepare', async () => {
      await broker.ensureOriginalFile(source, 'prepare')
      const node = savedDraft().nodes.find(({ id }) => id === mjSourceNodeId)
      return readMidjourneyAction(source, node, signal)
    })
    return { mjOperation }
  }

  // Needs the capture, so it runs after it: the page is asked again what it offers, and the answer
  // must equal what the capture recorded.
  async function readOffer({ source, signal }: PrepareMutation, capture: HarnessQueryCapture, nodeId: string) {
    if (!('configuration' in source.arguments)) return {}
    const { summary, mediaCatalogFacts } = await broker.request(source, 'context', undefined, signal)
    const context = { summary: cleanAssistantSafeCanvasSummaryV1(summary), mediaCatalogFacts }
    const { mediaConfiguration } = readAssistantNodeCapabilityDescriptorV2(context.summary)
    // An absent configuration in the capture is compared as null. Any difference stops the call,
    // since the plan would otherwise join a node seen under one catalogue with choices from
    // another.
    if (canonicalJson(mediaConfiguration) !== canonicalJson(capture.descriptor.mediaConfiguration ?? null)) {
      fail('MAIN_NODE_SETTINGS_CATALOG_CHANGED')
    }
    const isImage = capture.source.nodes.find(({ privateId }) => privateId === nodeId)?.descriptor.kind === 'image'
    // Image choices are fetched for image nodes alone, and not under registry revisions that use
    // the images of the generation run. In the other cases the planner gets the context without
    // them.
    if (!isImage || harnessUsesGenerationRunImages(source.registryRevision)) return { context }
    if (!qualifyImageContext) return fail('MAIN_NODE_SETTINGS_IMAGE_UNAVAILABLE')
    return { context, imageChoices: await qualifyImageContext(source, context, signal) }
  }

  async function prepareGraph({ source, target, signal }: PrepareMutation): Promise<WritePlan> {
    const resolved = target as ResolvedGraph
    const unknown = observedTargets(source, resolved)
    // The optional keys are spread in only when there is something to pass: the node whose rows
    // serve as evidence, and the targets still to be observed.
    const capture = await queryDomain.capture(source, {
      signal,
      forMutation: true,
      ...(resolved.rowEvidence && { nodeId: resolved.rowEvidence.nodeId }),
      ...(unknown.length > 0 && { graphTargets: factTargets(unknown) }),
    })
    // Asks the page for its catalogue only when the change can affect what feeds a media node; the
    // planner gets null otherwise.
    const configurationFacts = needsCatalogue(source, resolved, capture.source)
      ? ((await broker.request(source, 'context', undefined, signal)).mediaCatalogFacts as unknown as MediaCatalogFacts)
      : null
    return createMainGraphPlan({ ...(await planningInput(source, capture)), resolved, configurationFacts })
  }

  // The shape of target depends on the tool: a resolved graph, table references, a list of node
  // ids for layout, or a single node id. The casts here check nothing, so target must come from
  // the resolver of the same tool.
  async function prepare(order: PrepareMutation): Promise<WritePlan> {
    const { source, target, signal } = order
    const { toolName } = source
    if (isGraphTool(toolName)) return prepareGraph(order)
    const mj = toolName === SETTINGS_TOOL ? await readMjOperation(order) : {}
    const tableEvidence = toolName === TABLE_TOOL ? (target as TableReferences) : null
    const capture = await queryDomain.capture(source, {
      signal,
      forMutation: true,
      ...(tableEvidence && { nodeId: tableEvidence.nodeId }),
    })
    const offer = toolName === SETTINGS_TOOL ? await readOffer(order, capture, target as string) : {}
    // Read after the capture and the offer, so that the saved draft is the last thing fetched
    // before the planner runs.
    const input = await planningInput(source, capture)
    if (tableEvidence) return createMainTablePlan({ ...input, tableEvidence })
    if (toolName === LAYOUT_TOOL) return createMainLayoutPlan({ ...input, nodeIds: target as readonly string[] })
    const nodeId = target as string
    return toolName === SETTINGS_TOOL
      ? createNodeSettingsPlan({ ...input, ...mj, ...offer, nodeId })
      : createMainNodeMutationPlan({ ...input, nodeId })
  }

  return Object.freeze<MutationDomain>({
    prepare,

    async execute(plan, signal) {
      // Plans without image choices skip the check and go straight to the page.
      const needsProof = 'imageChoices' in plan && plan.imageChoices !== null
      // A missing verifier yields undefined and rejects just as false does. The 'adapter' stage
      // tells the tool that the plan was not sent, so it can report that nothing was written.
      if (needsProof && !(await verifyImageSelection?.(plan, signal))) return { status: 'rejected', stage: 'adapter' }
      const answer = await broker.request(plan.source, 'mutate', plan, signal)
      const { userInteractionRevision: revision } = answer
      // Keeps 0 and other non-negative safe integers. For a missing value, -1 or 1.5 nothing is
      // stored, and present then does nothing.
      if (Number.isSafeInteger(revision) && revision! >= 0) revisions.set(plan.intentDigest, revision!)
      return answer
    },

    async persist({ source, executionKey, canvasTransactionId }, receiptId) {
      // Any status other than 'saved' gives false, which the tool reports as an unproven write.
      const { status } = await broker.request(source, 'save', { executionKey, receiptId, canvasTransactionId })
      return status === 'saved'
    },

    async present(plan) {
      const { intentDigest, operation, source } = plan
      const userInteractionRevision = revisions.get(intentDigest)
      // Taken out at once, so a second call for the same plan moves no focus. After a recovery in
      // a new domain the map has no entry, and the page is left as it is.
      revisions.delete(intentDigest)
      const targetNodeIds = 'nodeIds' in plan ? plan.nodeIds : [plan.nodeId]
      if (userInteractionRevision === undefined || targetNodeIds.length === 0) return
      // The revision goes along so the page can compare it with what the user has done since. A
      // media update that carries a prompt is shown as 'edit-prompt', other changes as 'inspect'.
      await broker.request(source, 'focus', {
        cueId: `main-write-focus-${intentDigest}`,
        targetNodeIds,
        userInteractionRevision,
        presentation: operation.type === 'media-update' && 'prompt' in operation ? 'edit-prompt' : 'inspect',
      })
    },

    async read(value) {
      // The value is cleaned again and must be a mutation plan, whoever passes it in.
      const plan = cleanMainNodeMutationPlan(value)
      if (!isMutationPlan(plan)) return fail('MAIN_MUTATION_SOURCE_CHANGED')
      await broker.ensureOriginalFile(plan.source)
      // The proof compares the plan with the saved draft, not with the page's answer to the
      // mutation.
      const readback = mutationProof.readDraft(savedDraft(), plan)
      return { readback, reference: mutationExecutionReference(plan, readback) }
    },
  })
}

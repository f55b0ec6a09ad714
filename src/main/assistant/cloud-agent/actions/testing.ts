/*
 * Sets up a tool run whose model asks for a new canvas node, and plays the page and the service
 * around it. `openActionRun` joins the run's stores to the product under test, and `follow` starts
 * a call and hands out what the page is shown. `reportOf` then turns a claimed envelope into the
 * page's report, and `tell` carries the call's result through to its acknowledgement. The same
 * summary lies behind the run's start and the call's arguments, so their digests agree.
 */
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { CREATION_CONTEXT_SCHEMA } from '#shared/assistant/formats/creation-context.ts'
import { canvasScopeBindingDigest, type ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import {
  ACTION_REFERENCE_SCHEMA,
  CONFIRMATION_V2_SCHEMA,
  type ProviderCanvasActionReference,
  type ProviderCanvasConfirmation,
} from '#shared/assistant/undo/canvas-action-references.ts'
import type { AssistantRuntimeMode } from '#shared/assistant/runtime/risk-policy.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { defer } from '#shared/kit/waiting.ts'
import { RUN } from '../../records/runs/testing.ts'
import { executionDigestOf } from '../../records/runs/clean-execution.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { createAssistantProviderCapabilitySnapshotV2 } from '../catalogue/tool-grants.ts'
import { CREATE_REPORT_PROTOCOL } from '../evidence/creation-report.ts'
import { REPORT_PROTOCOL_V2 } from '../evidence/stored-reports.ts'
import { canvasOwnerFamily } from '../records/owners/owner-family.ts'
import { preclaimFamily } from '../records/preclaims/store.ts'
import type { ToolOutcome } from '../records/result-items.ts'
import { openToolRun, TOOL_START } from '../records/testing.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import type { ActionFamilies } from './action-families.ts'
import type { CanvasActionStore } from './action-stores.ts'
import type { CanvasMainOwnerOptions } from './main-owner.ts'
import { type ActionResultReference, createAssistantProviderCanvasProductV2, PRECLAIM_REFERENCE } from './product.ts'

// New nodes of a run over real stores, beside a page that only reports.

/** Of an idle canvas without nodes. */
export function summaryOf(scope: CanvasScope) {
  // The same digest goes into the summary, its descriptor binding and its creation context, since
  // readers compare them with each other.
  const scopeDigest = canvasScopeBindingDigest(scope)
  const summary = TOOL_START.safeCanvasSummary
  // The old digest is taken out first: the new one is computed over the context without any
  // digest, and over the replaced scope.
  const { contextDigest: _digest, ...given } = asRecord(summary.creationContext)
  const context = { ...given, scopeDigest, workflowScopeKey: scope.workflowScopeKey }
  // Goes through the real cleaner, so a fixture that no longer fits the format fails here and not
  // deep inside a test.
  return cleanAssistantSafeCanvasSummaryV1({
    ...summary,
    interactionKind: 'idle',
    viewport: { x: 0, y: 0, scale: 1 },
    scopeDigest,
    nodeCapabilityDescriptorBindingV2: { ...asRecord(summary.nodeCapabilityDescriptorBindingV2), scopeDigest },
    creationContext: { ...context, contextDigest: digest(CREATION_CONTEXT_SCHEMA, context) },
  })
}

/**
 * Made once, because `startIn` and `ARGUMENTS` must name the same creation context.
 */
export const SUMMARY = summaryOf(RUN)

export function startIn(assistantModeId: AssistantRuntimeMode): ProviderStartDescriptor {
  const snapshot = { scope: RUN, safeCanvasSummary: SUMMARY, assistantModeId, presentationEnabled: true }
  // These two are split off because the descriptor calls them `toolDeclarations` and
  // `toolGrantDigest`; the remaining facts overwrite those of `TOOL_START` under their own names.
  const { declarations, grantDigest, ...facts } = createAssistantProviderCapabilitySnapshotV2(snapshot)
  return {
    ...TOOL_START,
    ...facts,
    safeCanvasSummary: SUMMARY as unknown as UnknownRecord,
    toolDeclarations: declarations as unknown as readonly UnknownRecord[],
    toolGrantDigest: grantDigest,
    assistantModeId,
  }
}

/** Whatever a page reports counts as saved. */
export const FAMILIES: ActionFamilies = { creation: { assertSaved: async () => {} } }

/**
 * The digest is that of the context the run started with. A test of a stale call can spread these
 * arguments and replace it.
 */
export const ARGUMENTS = { kind: 'image', content: '一片海', snapshotDigest: SUMMARY.creationContext!.contextDigest }

/** As the page reports a picture's draft that it has made and saved. */
export function reportOf(claimed: ClaimedEnvelope, status = 'verified') {
  const { actionGrantDigest, claimId, execution, executionKey, primitiveIntentDigest: intentDigest } = claimed
  const { actionId, binding, canvasTransactionId, intent, undoTransactionId } = asRecord(execution)
  // Common to both outcomes, and taken from the claim so that the report answers exactly that
  // execution.
  const head = {
    protocol: CREATE_REPORT_PROTOCOL,
    tool: 'tessary_canvas_create_node',
    status,
    executionKey,
    intentDigest,
  }
  const envelope = { protocol: REPORT_PROTOCOL_V2, actionGrantDigest, claimId }
  // Any status but `verified` reports that nothing changed, with a code and without receipt,
  // evidence or undo.
  if (status !== 'verified') {
    return { ...envelope, report: { ...head, mutationCount: 0, code: 'CANVAS_REVISION_CHANGED' } }
  }
  // Fixed, so two verified reports carry the same receipt id.
  const receiptId = 'receipt-1'
  const baseRevision = asRecord(binding).sceneRevision as number
  // One creation moves the scene on by one: a base revision of 7 gives 8 as the next.
  const revisions = { baseRevision, nextRevision: baseRevision + 1 }
  // Used both as the node's digest in the evidence and as the state after the action in the undo
  // record, which therefore describe the same node.
  const nodeDigest = 'b'.repeat(64)
  // The node's identity comes from the claimed intent; the page does not choose one of its own.
  const { nodeIdentity } = asRecord(intent)
  const nodeType = 'tessary-v2-basic-image'
  const undoRecovery = {
    schema: 'assistant-create-node-recovery-v1',
    actionType: 'v2_create_node',
    actionId,
    receiptId,
    ...revisions,
    postStateDigest: nodeDigest,
    targetNodeId: nodeIdentity,
    targetNodeType: nodeType,
  }
  const frame = { x: 0, y: 0, width: 320, height: 240 }
  const createdNodeEvidence = { nodeIdentity, nodeType, dataDigest: 'c'.repeat(64), frame, nodeDigest }
  // Shared by the readback and the proof. A value changed in only one of them would leave the
  // report with a digest that does not match its contents.
  const facts = { receiptId, canvasTransactionId, undoTransactionId, createdNodeEvidence }
  const readback = { actionId, executionKey, intentDigest, ...facts, ...revisions }
  const proof = {
    ...facts,
    undoRecovery,
    continuationState: 'reread-required',
    readbackDigest: digest('assistant-provider-canvas-create-recovered-readback-v2', readback),
  }
  return { ...envelope, report: { ...head, mutationCount: 1, ...proof } }
}

/** The owner of new nodes, in a run whose model asks for one. */
export async function openActionRun(mode: AssistantRuntimeMode = 'low-risk-auto') {
  // Each reading moves the time on by one, so the first gives 2001 and no two are equal. The
  // object is returned too, which lets a test jump ahead by setting `now`.
  const time = { now: 2000 }
  const clock = () => (time.now += 1)
  // Links the run to the product, which is made after it. The product is handed `note`, which
  // fills this map, and the run's `verify` looks references up in it by digest; one that was not
  // noted gives null.
  const verified = new Map<string, ExecutionReference>()
  const run = await openToolRun([preclaimFamily, canvasOwnerFamily], startIn(mode), {
    clock,
    executionOwners: { verify: (reference) => verified.get(executionDigestOf(reference)) ?? null },
  })
  const runtimeStore = run.runtimeStore as unknown as CanvasActionStore
  const verifiedReferences = {
    note: (reference: ExecutionReference) => void verified.set(executionDigestOf(reference), reference),
  }
  const options: CanvasMainOwnerOptions = { runtimeStore, verifiedReferences, clock }
  const product = createAssistantProviderCanvasProductV2(options, FAMILIES)
  const callCreate = (given: object = ARGUMENTS) => run.call('tessary_canvas_create_node', given)
  // Reads one page of at most 2000 events, from the start of the run.
  const events = async () => (await run.runtimeStore.runStore.readEvents({ scope: RUN, limit: 2000 })).items
  const stop = async () => {
    const stopped = { stopId: 'stop', goalRevision: 1, reason: 'user-stop', requestedAt: clock() } as const
    await run.runtimeStore.runStore.requestStop({ scope: RUN, stop: stopped } as never)
  }
  return { ...run, runtimeStore, time, options, product, callCreate, events, stop }
}

export type ActionRun = Awaited<ReturnType<typeof openActionRun>>

/**
 * Just the members that `tell` uses, so a run opened in another way can be answered too.
 */
type AnsweringRun = Pick<ActionRun, 'clock' | 'providerEvents' | 'runtimeStore' | 'send' | 'store'>

/** The result of a call, from its receipt to the service's verdict. */
export async function tell(run: AnsweringRun, { protocol, ...result }: ActionResultReference): Promise<ToolOutcome> {
  const { clock, providerEvents, runtimeStore, send, store } = run
  const records = runtimeStore.providerProcessRuns
  // The reference's protocol decides between two parallel pairs of methods. Receipt and
  // acknowledgement must come from the same pair.
  const isRefusal = protocol === PRECLAIM_REFERENCE
  const { identity, ...digests } = result
  // The records take the identity's fields and the digests side by side, without the nesting of
  // the result.
  const reference = { ...identity, ...digests }
  const { scope, requestId, providerRunId, toolCallId } = identity
  // The method is taken off `records` and called on its own, so it must not depend on `this`. The
  // same goes for the acknowledgement.
  const receive = isRefusal ? records.recordToolPreclaimReceiptV2 : records.recordToolReceiptV2
  const { result: told } = await receive({ ...reference, now: clock() }, { runtimeStore })
  // The order follows a real delivery: receipt, submission, the service's event, acknowledgement.
  // The last needs the sequence number that sending the event returns.
  await store.recordToolSubmitting({ scope, requestId, providerRunId, toolCallId, now: clock() })
  const sequence = await send({ phase: 'result_accepted', round: 1, toolCallId })
  const acknowledge = isRefusal ? records.recordToolPreclaimAcknowledgementV2 : records.recordToolAcknowledgementV2
  await acknowledge({ ...reference, sequence, now: clock() }, { providerEvents })
  return told
}

/** The model's call until it has an answer, and what the page gets to see meanwhile. */
export function follow({ product }: ActionRun, identity: AcceptedToolIdentity, signal?: AbortSignal) {
  // Keeps everything shown, in order, including a second reference of the same schema, which the
  // promises below do not give out.
  const seen: (ProviderCanvasConfirmation | ProviderCanvasActionReference)[] = []
  const shown = new Map<string, ReturnType<typeof defer<ProviderCanvasActionReference & ProviderCanvasConfirmation>>>()
  // Whichever side comes first makes the deferred value, so a test may wait before the page is
  // shown anything or ask afterwards.
  const waitFor = (schema: string) => {
    const known = shown.get(schema) ?? defer()
    shown.set(schema, known)
    return known
  }
  const request = { protocol: 'assistant-provider-tool-request-v2', ...identity }
  // Starts the call at once. Without a signal the key is left out altogether, as spreading
  // undefined adds nothing.
  const result = product.execute(request, {
    ...(signal && { signal }),
    onPrepared(reference) {
      seen.push(reference)
      // A promise settles once, so a later reference with the same schema leaves the first one in
      // place.
      waitFor(reference.schema).resolve(reference as never)
    },
  })
  // Marks a rejection as handled, so that a call failing before the test awaits it does not count
  // as an unhandled rejection. Whoever awaits `result` still gets the error.
  result.catch(() => {})
  return {
    result,
    seen,
    // Stays unsettled for as long as no confirmation is shown, so it is for calls that are
    // expected to ask.
    question: () => waitFor(CONFIRMATION_V2_SCHEMA).promise,
    action: async () => {
      // Cuts the reference down to these five fields and leaves out whatever else it was shown
      // with.
      const { actionGrantDigest, actionRef, executionKey, intentDigest, scope } =
        await waitFor(ACTION_REFERENCE_SCHEMA).promise
      return { scope, actionRef, executionKey, intentDigest, actionGrantDigest }
    },
  }
}

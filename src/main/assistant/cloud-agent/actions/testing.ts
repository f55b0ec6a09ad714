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
import type { PrimitiveReport, ReportKind, ReportKinds } from '../evidence/report-kinds.ts'
import { REPORT_PROTOCOL_V2 } from '../evidence/stored-reports.ts'
import { BASIC_PLAN_SCHEMA, type BasicPlan } from '../plans/basic-plan.ts'
import { createCanvasOwnerFamily } from '../records/owners/owner-family.ts'
import { openToolRun, TOOL_START } from '../records/testing.ts'
import type { ProviderStartDescriptor, RecordFamily } from '../types.ts'
import type { ActionFamilies } from './action-families.ts'
import type { CanvasActionStore } from './action-stores.ts'
import type { CanvasMainOwnerOptions } from './main-owner.ts'
import { createAssistantProviderCanvasProductV2 } from './product.ts'

// New nodes of a run over real stores. What the page reports of them is taken as it is.

/** Of an idle canvas without nodes. */
export function summaryOf(scope: CanvasScope) {
  const scopeDigest = canvasScopeBindingDigest(scope)
  const summary = TOOL_START.safeCanvasSummary
  const { contextDigest: _digest, ...given } = asRecord(summary.creationContext)
  const context = { ...given, scopeDigest, workflowScopeKey: scope.workflowScopeKey }
  return cleanAssistantSafeCanvasSummaryV1({
    ...summary,
    interactionKind: 'idle',
    viewport: { x: 0, y: 0, scale: 1 },
    scopeDigest,
    nodeCapabilityDescriptorBindingV2: { ...asRecord(summary.nodeCapabilityDescriptorBindingV2), scopeDigest },
    creationContext: { ...context, contextDigest: digest(CREATION_CONTEXT_SCHEMA, context) },
  })
}

export const SUMMARY = summaryOf(RUN)

export function startIn(assistantModeId: AssistantRuntimeMode): ProviderStartDescriptor {
  const snapshot = { scope: RUN, safeCanvasSummary: SUMMARY, assistantModeId, presentationEnabled: true }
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

const creation: ReportKind<BasicPlan> = {
  cleanReport: (report, { primitiveIntent: { executionKey, intentDigest } }) => {
    const facts = {
      ...report,
      executionKey,
      intentDigest,
      summary: report.status === 'verified' ? '已创建' : '没有创建',
    }
    return { ...facts, resultDigest: digest('test-report', facts) } as unknown as PrimitiveReport
  },
  resultText: ({ status, summary }) => JSON.stringify({ status, summary }),
}
export const kinds: ReportKinds = { [BASIC_PLAN_SCHEMA]: creation }

export const ownerFamily = createCanvasOwnerFamily({ kinds })

export const FAMILIES: ActionFamilies = {
  createContinuation: () => ({ readContext: async () => ({ summary: SUMMARY }) }),
  creation: { assertSaved: async () => {} },
}

export const ARGUMENTS = { kind: 'image', content: '一片海', snapshotDigest: SUMMARY.creationContext!.contextDigest }

/** As the page reports a node that it has made and saved. */
export function reportOf(claimed: ClaimedEnvelope, status = 'verified') {
  const { actionGrantDigest, actionRef, claimId, execution } = claimed
  const { canvasTransactionId, undoTransactionId } = asRecord(execution)
  const receiptId = 'receipt-1'
  const undoRecovery = {
    schema: 'assistant-create-node-recovery-v1',
    actionType: 'v2_create_node',
    actionId: actionRef,
    receiptId,
    baseRevision: 3,
    nextRevision: 4,
    postStateDigest: 'b'.repeat(64),
    targetNodeId: 'node-1',
    targetNodeType: 'tessary-v2-basic-image',
  }
  const proof = { receiptId, readbackDigest: 'c'.repeat(64), canvasTransactionId, undoTransactionId, undoRecovery }
  const report = {
    protocol: 'assistant-provider-canvas-create-report-v2',
    status,
    ...(status === 'verified' ? { mutationCount: 1, ...proof } : { mutationCount: 0, code: 'CANVAS_REVISION_CHANGED' }),
  }
  return { protocol: REPORT_PROTOCOL_V2, actionGrantDigest, claimId, report }
}

/** Takes whatever an owner can prove, and keeps nothing. */
export const preclaimFamily: RecordFamily = {
  operations: () => ({
    async recordToolPreclaimOutcomeV2(input, hooks) {
      const { now: _now, ...identity } = input as UnknownRecord
      const { readOutcome } = (hooks as { readonly preclaimOwner: { readonly readOutcome: Function } }).preclaimOwner
      const evidence = (await readOutcome(identity)) as object | null
      if (!evidence) throw new Error('nothing is proven')
      return { outcome: { outcomeDigest: digest('test', evidence) } }
    },
    readToolPreclaimOutcomeV2: async () => null,
    recordToolPreclaimReceiptV2: async () => null,
    readToolPreclaimReceiptV2: async () => null,
    recordToolPreclaimAcknowledgementV2: async () => null,
  }),
}

/** The owner of new nodes, in a run whose model asks for one. */
export async function openActionRun(mode: AssistantRuntimeMode = 'low-risk-auto') {
  const time = { now: 2000 }
  const clock = () => (time.now += 1)
  const verified = new Map<string, ExecutionReference>()
  const run = await openToolRun([preclaimFamily, ownerFamily], startIn(mode), {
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
  const events = async () => (await run.runtimeStore.runStore.readEvents({ scope: RUN, limit: 2000 })).items
  const stop = async () => {
    const stopped = { stopId: 'stop', goalRevision: 1, reason: 'user-stop', requestedAt: clock() } as const
    await run.runtimeStore.runStore.requestStop({ scope: RUN, stop: stopped } as never)
  }
  return { ...run, runtimeStore, time, options, product, callCreate, events, stop }
}

export type ActionRun = Awaited<ReturnType<typeof openActionRun>>

/** The model's call until it has an answer, and what the page gets to see meanwhile. */
export function follow({ product }: ActionRun, identity: AcceptedToolIdentity, signal?: AbortSignal) {
  const seen: (ProviderCanvasConfirmation | ProviderCanvasActionReference)[] = []
  const shown = new Map<string, ReturnType<typeof defer<ProviderCanvasActionReference & ProviderCanvasConfirmation>>>()
  const waitFor = (schema: string) => {
    const known = shown.get(schema) ?? defer()
    shown.set(schema, known)
    return known
  }
  const request = { protocol: 'assistant-provider-tool-request-v2', ...identity }
  const result = product.execute(request, {
    ...(signal && { signal }),
    onPrepared(reference) {
      seen.push(reference)
      waitFor(reference.schema).resolve(reference as never)
    },
  })
  result.catch(() => {})
  return {
    result,
    seen,
    question: () => waitFor(CONFIRMATION_V2_SCHEMA).promise,
    action: async () => {
      const { actionGrantDigest, actionRef, executionKey, intentDigest, scope } =
        await waitFor(ACTION_REFERENCE_SCHEMA).promise
      return { scope, actionRef, executionKey, intentDigest, actionGrantDigest }
    },
  }
}

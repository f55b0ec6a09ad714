import type { JsonObject } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { ProviderCanvasToolReference } from '#shared/assistant/undo/types.ts'
import type { ConfirmationDecision } from '../../cloud-agent/actions/confirmation-owner.ts'
import type { CanvasActionReference } from '../../cloud-agent/types.ts'
import { failAction } from './action-context.ts'

// The canvas tools that runs of the cloud service ask for. Their owners keep what each call has come to; the page that
// shows the canvas claims a call, carries it out and reports.

export type Decision = 'approve' | 'reject'

export interface ProviderCanvasAction {
  readonly scope: RunScope
  readonly actionRef: string
  readonly executionKey: string
  readonly intentDigest: string
}

export interface ProviderCanvasClaim extends ProviderCanvasAction {
  readonly claimantId: string
}

export interface ClaimRelease {
  readonly claimantId: string
  readonly reason: 'renderer-destroyed'
  /** All claims of the page without these two. */
  readonly scope?: RunScope
  readonly actionRef?: string
}

export interface ToolAnswer extends UnknownRecord {
  readonly status: string
}

/** A change whose call has ended without the page's word on it. */
export interface TerminalCanvasRecovery {
  readonly mode: 'receipt-readback-only'
  readonly availability: 'waiting-owner' | 'ready-to-reconcile'
  readonly attemptRevision: number
  readonly reference: ProviderCanvasToolReference & JsonObject
}

type ToolRequest = UnknownRecord

/** Whoever executes tool calls; what the hooks are is between it and the runtime of cloud runs. */
interface ToolExecutor {
  readonly execute: (request: ToolRequest, hooks?: unknown) => Promise<unknown>
  readonly canResumeExecuting: (request: ToolRequest) => Promise<boolean> | boolean
}

/** Of the calls that name their canvas tool in its first form. */
export interface ProviderCanvasOwner extends ToolExecutor {
  readonly authorize: (decision: ProviderCanvasAction & { readonly decision: Decision }) => Promise<unknown>
  readonly rejectProviderCanvasTool: (input: {
    readonly scope: RunScope
    readonly reference: ProviderCanvasToolReference
  }) => Promise<unknown>
  readonly claimProviderCanvasTool: (claim: ProviderCanvasClaim) => Promise<ToolAnswer>
  readonly recoverProviderCanvasTool: (claim: ProviderCanvasClaim) => Promise<ToolAnswer>
  readonly reportProviderCanvasTool: (claim: ProviderCanvasClaim & { readonly report: unknown }) => Promise<ToolAnswer>
  readonly releaseProviderCanvasToolClaim: (
    release: ClaimRelease,
  ) => Promise<{ readonly status: string; readonly count: number }>
  readonly readActiveProviderCanvasRecovery: (
    scope: RunScope,
    reference: ProviderCanvasToolReference,
  ) => Promise<TerminalCanvasRecovery | null>
  readonly readTerminalProviderCanvasRecovery: (scope: RunScope) => Promise<TerminalCanvasRecovery | null>
}

/** Of the calls that name a version of their protocol. */
export interface VersionedCanvasOwner extends ToolExecutor {
  readonly decideConfirmation: (decision: ConfirmationDecision) => Promise<{ readonly status: string }>
  readonly readRecoveries: (scope: RunScope) => Promise<unknown>
  readonly recover: (reference: CanvasActionReference) => Promise<{ readonly status: string }>
}

export interface ProviderCanvasNeeds {
  readonly providerCanvas?: ProviderCanvasOwner
  readonly versionedCanvas?: VersionedCanvasOwner
}

const isVersioned = (request: ToolRequest) => asRecord(request).protocol === 'assistant-provider-tool-request-v2'

/** Leads each tool call of a cloud run to its owner. */
export function createProviderToolRouting({ providerCanvas, versionedCanvas }: ProviderCanvasNeeds) {
  const ownerOf = (request: ToolRequest) => (isVersioned(request) ? versionedCanvas : providerCanvas)
  return {
    async executeProviderTool(request: ToolRequest, hooks?: unknown): Promise<unknown> {
      const missing = isVersioned(request) ? 'versioned Canvas owner' : 'provider Canvas tool bridge'
      const owner = ownerOf(request) ?? failAction('UNAVAILABLE', `${missing} is unavailable`)
      return owner.execute(request, hooks)
    },
    async canResumeProviderToolExecution(request: ToolRequest): Promise<boolean> {
      const answer = async () => (await ownerOf(request)?.canResumeExecuting(request)) === true
      return isVersioned(request) ? answer().catch(() => false) : answer()
    },
  }
}

/** What the runtime of cloud runs gets of it. */
export function createAssistantModelTaskExecutionBridgeV1(tools: ReturnType<typeof createProviderToolRouting>) {
  return Object.freeze({
    canResumeExecuting: tools.canResumeProviderToolExecution,
    /** A run that was torn down waits for nobody's failure. */
    execute(request: ToolRequest, hooks: unknown): Promise<unknown> {
      const execution = tools.executeProviderTool(request, hooks)
      execution.catch(() => {})
      return execution
    },
  })
}

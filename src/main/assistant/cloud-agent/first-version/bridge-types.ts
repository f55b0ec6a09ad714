import type { ProviderCanvasToolReference } from '#shared/assistant/undo/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { recoveryError } from '../evidence/recovery-error.ts'
import type { ProviderCanvasToolReport } from '../plans/canvas-tool-report.ts'
import type { ToolOwnerPreparation, ToolOwnerResult } from '../schema/tool-owner.ts'

/** Names one action of a run in every operation. */
export interface ProviderCanvasActionIdentity {
  readonly scope: RunScope
  readonly actionRef: string
  readonly executionKey: string
  readonly intentDigest: string
}

export interface ProviderCanvasOwnerResponse {
  readonly status:
    | 'prepared'
    | 'claimed'
    | 'authorized'
    /** Recorded now, and by this page: it carries the action out. */
    | 'dispatch'
    /** Another page is at it. */
    | 'reconcile-only'
    /** Nobody is at it any more: this page says what was really done. */
    | 'reconcile-final'
    /** It has to be shown again. */
    | 'reproject'
    | 'reported'
  readonly reference: ProviderCanvasToolReference
  readonly execution?: ToolOwnerPreparation
  readonly result?: ToolOwnerResult
  readonly rendererReport?: ProviderCanvasToolReport
}

const FAMILY = 'ASSISTANT_PROVIDER_TOOL_RENDERER_BRIDGE_'
export const WAIT_ABORTED = `${FAMILY}WAIT_ABORTED`

export type BridgeFault =
  | 'INVALID'
  | 'STATE_INVALID'
  | 'IDENTITY_CONFLICT'
  | 'AUTHORIZATION_INVALID'
  | 'CLAIMANT_INVALID'

export function failBridge(fault: BridgeFault, text: string, cause?: unknown): never {
  throw codedError(`${FAMILY}${fault}`, text, cause === undefined ? undefined : { cause })
}

export const waitAborted = () => recoveryError(WAIT_ABORTED, 'the run has stopped while a page was at its action')
export const deadlineExceeded = (cause: unknown) =>
  recoveryError(`${FAMILY}REPORT_DEADLINE_EXCEEDED`, 'no page has reported the action in time', cause)

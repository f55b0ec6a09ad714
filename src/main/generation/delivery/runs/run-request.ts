import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { NodeExecutionResult, NodeRunProgress } from '#shared/generation/requests/answers.ts'
import type { ExecutionIdentity } from '#shared/generation/requests/types.ts'
import { ID_PATTERN, matches } from '#shared/kit/records.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasStorageContext } from '#main/storage/grants/types.ts'
import { readTexts } from '../../records/results/lease-checks.ts'
import { pick } from '../../records/results/plain-data.ts'
import type { ResultStaging } from '../staging/staged-files.ts'

const IDENTITY_KEYS = ['executionRequestId', 'generationAttemptId', 'expectedTaskId'] as const

/** A page's request as the storage has cleaned it, with the grant that it was prepared under. */
export type RunRequest = UnknownRecord & { readonly generationStorageContext?: CanvasStorageContext }

export interface ExecutionHooks {
  readonly signal?: AbortSignal
  readonly staging?: ResultStaging
  readonly onRuntimeTask?: (progress: NodeRunProgress) => void
  /** The one paid request is posted through this, and in no other way. */
  readonly withRuntimeSubmit?: <Reply>(post: () => Promise<Reply>) => Promise<Reply>
}

export type Executor = (request: RunRequest, hooks: ExecutionHooks) => Promise<NodeExecutionResult>

export const commitBindingOf = (request: UnknownRecord): UnknownRecord => asRecord(request.generationCommitBinding)

/** Absent members read as the empty text. */
export const identityTextsOf = (request: UnknownRecord) => readTexts(asRecord(request.executionIdentity), IDENTITY_KEYS)

export function contentKindOf(request: UnknownRecord): MediaKind | undefined {
  const { nodeView, kind } = asRecord(request.node)
  return nodeView === 'content' && isMediaKind(kind) ? kind : undefined
}

/** The identity to echo: none unless every member that is present is an id. */
export function usableIdentityOf(request: UnknownRecord): ExecutionIdentity | undefined {
  const identity = pick(asRecord(request.executionIdentity), IDENTITY_KEYS)
  const isUsable = 'executionRequestId' in identity && Object.values(identity).every((id) => matches(id, ID_PATTERN))
  return isUsable ? (identity as ExecutionIdentity) : undefined
}

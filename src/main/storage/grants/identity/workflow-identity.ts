import { sha256 } from '#primitives'
import { asRecord } from '#shared/kit/values.ts'
import type { VerifiedStorageRecord } from '../types.ts'

export type HostIdentityKind = 'workspace' | 'project' | 'canvas' | 'workflow' | 'workflow-id'

const READABLE_IDENTITY = /^[^/\\\u0000-\u001f\u007f]{0,128}$/

/** A value as a scope may carry it: paths and long texts are replaced by their digest. */
export function assistantRuntimeHostIdentity(kind: HostIdentityKind, value: string): string {
  const trimmed = value.trim()
  if (READABLE_IDENTITY.test(trimmed)) return trimmed
  return `${kind}:${sha256(`assistant-runtime-${kind}-identity-v1\0${trimmed}`)}`
}

export function generationWorkflowScopeKey({
  storageKind,
  canvasId,
  rootPath,
}: Pick<VerifiedStorageRecord, 'storageKind' | 'canvasId' | 'rootPath'>): string {
  return storageKind === 'personal' ? `personal:${canvasId}` : `${rootPath}::${canvasId}`
}

/** Whether a canvas file with this header is the file of the context. */
export function generationWorkflowFileMatches(
  workflow: unknown,
  context: Pick<VerifiedStorageRecord, 'storageKind' | 'canvasId' | 'workflowFileName'>,
): boolean {
  const { id, fileName } = asRecord(workflow)
  if (!context.canvasId || !context.workflowFileName || fileName !== context.workflowFileName) return false
  return context.storageKind === 'personal' || (context.storageKind === 'project' && id === context.canvasId)
}

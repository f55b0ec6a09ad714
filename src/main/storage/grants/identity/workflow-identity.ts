/*
 * Derives the key that groups generation work by canvas, and checks a canvas file's header against
 * a stored context.
 */
import { asRecord } from '#shared/kit/values.ts'
import type { VerifiedStorageRecord } from '../types.ts'

export function generationWorkflowScopeKey({
  storageKind,
  canvasId,
  rootPath,
}: Pick<VerifiedStorageRecord, 'storageKind' | 'canvasId' | 'rootPath'>): string {
  // A project canvas `c1` under `/p` gives `/p::c1`; a personal one gives `personal:c1`, whatever
  // its root.
  return storageKind === 'personal' ? `personal:${canvasId}` : `${rootPath}::${canvasId}`
}

/** Whether a canvas file with this header is the file of the context. */
export function generationWorkflowFileMatches(
  workflow: unknown,
  context: Pick<VerifiedStorageRecord, 'storageKind' | 'canvasId' | 'workflowFileName'>,
): boolean {
  const { id, fileName } = asRecord(workflow)
  if (!context.canvasId || !context.workflowFileName || fileName !== context.workflowFileName) return false
  // For a personal canvas the file name settles it; a project file must carry the canvas id too.
  return context.storageKind === 'personal' || (context.storageKind === 'project' && id === context.canvasId)
}

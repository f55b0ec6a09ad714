import { sha256 } from '#primitives'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'

export const ASSISTANT_WORKSPACE_ID = 'tessary-local-workspace-v1'

export type HostIdentityKind = 'workspace' | 'project' | 'canvas' | 'workflow' | 'workflow-id'

const READABLE_IDENTITY = /^[^/\\\u0000-\u001f\u007f]{0,128}$/

/** A value as a scope may carry it: paths and long texts are replaced by their digest. */
export function assistantRuntimeHostIdentity(kind: HostIdentityKind, value: string): string {
  const trimmed = value.trim()
  if (READABLE_IDENTITY.test(trimmed)) return trimmed
  return `${kind}:${sha256(`assistant-runtime-${kind}-identity-v1\0${trimmed}`)}`
}

export interface CanvasPlace {
  readonly storageKind: 'project' | 'personal'
  readonly canvasId: string
  /** The key under which the canvas's generations are bound. */
  readonly workflowScopeKey: string
  /** The `identityKey` of the project's folder; a personal canvas has none. */
  readonly projectIdentityKey: string
}

/**
 * The scope of the assistant's memory of a canvas, as page and main process both derive it. The form without a
 * `workflowId` has another digest and is only ever compared with.
 */
export function expectedScope(place: CanvasPlace, withWorkflowId = true): CanvasScope {
  const { storageKind, canvasId, workflowScopeKey, projectIdentityKey } = place
  const project = storageKind === 'personal' ? `personal-project:${canvasId}` : projectIdentityKey
  return Object.freeze({
    workspaceId: assistantRuntimeHostIdentity('workspace', ASSISTANT_WORKSPACE_ID),
    projectId: assistantRuntimeHostIdentity('project', project),
    canvasId: assistantRuntimeHostIdentity('canvas', canvasId),
    workflowScopeKey: assistantRuntimeHostIdentity('workflow', workflowScopeKey),
    ...(withWorkflowId && { workflowId: assistantRuntimeHostIdentity('workflow-id', canvasId) }),
  })
}

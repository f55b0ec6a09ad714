/*
 * Builds the editing features over a test session and a stub host, and returns both with small
 * readers for assertions.
 */
import { onTestFinished } from 'vitest'
import { testSession } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { createWorkspaceCore } from '../../core/workspace-core.ts'
import type { WorkspaceHost } from '../../core/workspace-host.ts'
import { createEditing } from './editing.ts'

/** The editors over a live scene, without an engine. */
export function testEditing(draft: Partial<CanvasDraft>) {
  const canvas = testSession(draft)
  const settings = { getSnapshot: () => ({}), subscribe: () => () => {} } as unknown as WorkspaceHost['settings']
  const host: Partial<WorkspaceHost> = { session: canvas.session, settings, registerDraftFlush: () => () => {} }
  const core = createWorkspaceCore(host as WorkspaceHost)
  // Ties disposal to the running test, so the helper has to be called from inside one.
  onTestFinished(core.owned.dispose)
  return {
    ...canvas,
    ...createEditing(core),
    core,
    revision: () => canvas.scene().sceneRevision,
    undoSteps: () => core.sceneStore.getHistorySnapshot().cursor,
    // An unknown id yields undefined despite the declared type.
    nodeOf: (nodeId: string) => canvas.scene().nodesById.get(nodeId)!,
  }
}

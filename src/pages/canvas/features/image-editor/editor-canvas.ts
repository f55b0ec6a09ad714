/*
 * Binds one canvas and one extension bridge into a frozen object through which the editor host and
 * its sessions work. The scope key is taken once, at creation, and compared with the live runtime
 * at every check, so the object counts as stale while another workflow is active. Requests go
 * through `send`, which turns a negative answer into a thrown error, and `readSource` gives a text
 * by which a picture can be compared before and after a wait.
 */
import type { SessionAction, SessionActions, SessionRequest } from '#shared/bridge/extensions.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { resolveImageEditSource } from '#shared/canvas/derived/image-edit.ts'
import { withArrayBuffers } from '#shared/extensions/byte-buffers.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import type { WorkspaceRuntime } from '../../core/workspace-host.ts'
import type { ExtensionBridge } from './ports.ts'

export interface EditorCanvasNeeds extends Pick<
  WorkspaceCore,
  'session' | 'canEditNode' | 'isCurrent' | 'focusCanvas'
> {
  readonly runtime: WorkspaceRuntime
  readonly bridge: ExtensionBridge
  readonly focusAfterEdit: (nodeId: string) => void
  readonly onUnsavedChange?: (isUnsaved: boolean) => void
}

export type EditorCanvas = ReturnType<typeof createEditorCanvas>

export function refuse(sentence: string): never {
  throw new Error(sentence)
}

/** The steps that opening and saving share. Each asks anew whether the page still shows the same canvas. */
export function createEditorCanvas(needs: EditorCanvasNeeds) {
  const { runtime, bridge, session } = needs
  // Fixed here so that a later switch of workflow is noticed, and so that a save names this canvas
  // and not whichever is active by then.
  const scopeKey = runtime.activeWorkflowScopeKey
  const isCurrent = () =>
    needs.isCurrent() &&
    runtime.activeWorkflowScopeKey === scopeKey &&
    runtime.getCurrentScopeKey() === runtime.safeDiagnosticsScopeKey

  async function send<Action extends SessionAction>(
    request: SessionRequest<Action>,
  ): Promise<Partial<SessionActions[Action][1]>> {
    if (!bridge.extensionSession || !isCurrent()) refuse('当前画布尚未就绪。')
    const answer = await bridge.extensionSession(request as SessionRequest)
    // The code travels on the error beside the message, so a caller can tell failures apart
    // without reading the sentence.
    if (!answer.ok) throw Object.assign(new Error(answer.error), { code: answer.errorCode })
    return withArrayBuffers(answer) as Partial<SessionActions[Action][1]>
  }

  async function saveFormally(): Promise<void> {
    // Checked on both sides of the wait: if the canvas is switched while the save runs, even a
    // successful save ends in the refusal below.
    const isSaved = isCurrent() && (await runtime.persistCanvasArtifacts(scopeKey)) && isCurrent()
    if (!isSaved) refuse('画布尚未完成正式保存，请核对项目状态。')
  }

  return Object.freeze({
    ...needs,
    isCurrent,
    send,
    saveFormally,
    /** As a text that is equal for equal sources. Throws for a node that is no usable picture. */
    readSource: (nodeId: string) =>
      canonicalJson(resolveImageEditSource(session.flushDraft().nodes.find(({ id }) => id === nodeId))),
    /** Nobody is left to hear the answer. */
    abandon: (sessionId: string) => void bridge.extensionSession?.({ action: 'close', sessionId }).catch(() => {}),
  })
}

import {
  findCreation,
  type CreationIdentity,
  type CreationReadback,
} from '#shared/assistant/plans/creation-readback.ts'
import type { AssistantCanvasHost } from '../types.ts'

/** The node that a cloud run has made on the shown canvas, with its proof. */
export function readAssistantCreationReadbackV2(
  host: AssistantCanvasHost,
  { workflowScopeKey, ...identity }: CreationIdentity & { readonly workflowScopeKey: string },
): CreationReadback | null {
  const isShown = host.getAssistantCanvasScope?.()?.workflowScopeKey === workflowScopeKey
  return isShown ? findCreation(host.getDraft(), identity) : null
}

import type { RuntimeNode } from '../scene/types.ts'
import {
  projectAudioPresentation,
  projectImagePresentation,
  projectVideoPresentation,
  type AudioPresentation,
  type ImagePresentation,
  type VideoPresentation,
} from './generation-presentations.ts'

export type NodePresentation = ImagePresentation | VideoPresentation | AudioPresentation

/** The presentation of a generation node of any kind; null for other nodes. */
export function projectNodePresentation(node: RuntimeNode, workflowScopeKey = ''): NodePresentation | null {
  return (
    projectImagePresentation(node, workflowScopeKey) ?? projectVideoPresentation(node) ?? projectAudioPresentation(node)
  )
}

/** The identity that texture and media status events of the node carry. */
export function presentedSourceIdentity(presentation: NodePresentation): string {
  return presentation.kind === 'video' ? presentation.sourceResultIdentity : presentation.resultSourceIdentity
}

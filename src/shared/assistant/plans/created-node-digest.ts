import { digest } from '#shared/kit/canonical-json.ts'
import { refuseBare } from '#shared/kit/records.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { canonicalForm } from './canonical-form.ts'

const fail = refuseBare('ASSISTANT_CREATED_NODE_INVALID')

/** Tells whether a node is still as the assistant created it. */
export function canvasV3AssistantCreatedNodeDigestV1({ id, type, position, style, data }: CanvasDraftNode): string {
  const node = canonicalForm({ id, type, position, style: style ?? null, data }, fail)
  return digest('assistant-canvas-created-node-v1', node)
}

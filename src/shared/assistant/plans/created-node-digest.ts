import { digest } from '#shared/kit/canonical-json.ts'
import { refuseBare } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { canonicalForm } from './canonical-form.ts'

const fail = refuseBare('ASSISTANT_CREATED_NODE_INVALID')

/** Tells whether a node is still as the assistant created it. What only the page remembers of a node is left out. */
export function canvasV3AssistantCreatedNodeDigestV1({ id, type, position, style, data }: CanvasDraftNode): string {
  const { autoFocus: _focus, updatedAt: _time, ...content } = asRecord(data)
  const node = canonicalForm({ id, type, position, style: style ?? null, data: content }, fail)
  return digest('canvas-v3-assistant-created-node-v1', node)
}

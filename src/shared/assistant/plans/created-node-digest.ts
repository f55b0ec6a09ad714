import { digest } from '#shared/kit/canonical-json.ts'
import { refuseBare } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { canonicalForm } from './canonical-form.ts'

const fail = refuseBare('ASSISTANT_CREATED_NODE_INVALID')

/** Tells whether a node is still as the assistant created it. */
export function canvasV3AssistantCreatedNodeDigestV1({ id, type, position, style, data }: CanvasDraftNode): string {
  const node = canonicalForm({ id, type, position, style: style ?? null, data }, fail)
  return digest('assistant-canvas-created-node-v1', node)
}

/** `postStateDigest` is that of a stored undo record. Older records left out two fields, under a label of their own. */
export function isNodeAsCreated(node: CanvasDraftNode, postStateDigest: string): boolean {
  if (canvasV3AssistantCreatedNodeDigestV1(node) === postStateDigest) return true
  const { id, type, position, style } = node
  const { autoFocus: _focus, updatedAt: _time, ...data } = asRecord(node.data)
  const older = canonicalForm({ id, type, position, style: style ?? null, data }, fail)
  return digest('canvas-v3-assistant-created-node-v1', older) === postStateDigest
}

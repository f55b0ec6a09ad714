/*
 * Works out which ports a node offers and whether they can be used now. portsOfNode takes a
 * table's ports from the table itself; for other nodes it derives roles from the content and lets
 * buildConnectionPortDescriptors turn them into ports.
 */
import { connectionNodeKind } from '#shared/canvas/connections/scene-checks.ts'
import { getTablePortAnchors, getTablePorts, type TableBodyMetrics } from '#shared/canvas/connections/table-ports.ts'
import { V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'
import { isTableNode, productionNodeKind, resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import { currentAsset } from '#shared/canvas/presentation/generation-presentations.ts'
import type { PortRole } from '#shared/canvas/scene/definitions/registry.ts'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'

export interface PortDescriptor {
  readonly availability: 'available' | 'waiting-for-result'
  readonly nodeId: string
  readonly portId: string
  readonly role: PortRole
  readonly rowHeightWorld?: number
}

/** The role "source" means that the node has something to give now, "target" that it takes links. */
export function buildConnectionPortDescriptors({
  nodeId,
  roles,
}: {
  readonly nodeId: string
  readonly roles: readonly PortRole[]
}): PortDescriptor[] {
  const availability = roles.includes('source') ? 'available' : 'waiting-for-result'
  const output: PortDescriptor = { availability, nodeId, portId: V2_OUTPUT_HANDLE_ID, role: 'source' }
  const input: PortDescriptor = { availability: 'available', nodeId, portId: V2_INPUT_HANDLE_ID, role: 'target' }
  // A node that takes links shows its output even with nothing to give: roles of ["target"] yield
  // an available input and a waiting output. ["source"] yields one available output, and no roles
  // yield no ports.
  if (roles.includes('target')) return [input, output]
  return roles.includes('source') ? [output] : []
}

/** `rowWindow` tells which rows a table's open editor shows. */
export function portsOfNode(node: RuntimeNode, rowWindow?: TableBodyMetrics | null): PortDescriptor[] {
  if (isTableNode(node)) {
    // The row window counts for the table it belongs to; other tables list their ports without it.
    const ports = rowWindow?.nodeId === node.id ? getTablePortAnchors(node, rowWindow) : getTablePorts(node)
    return ports.map((port) => ({ ...port, availability: 'available' }))
  }
  const generated = productionNodeKind(node)
  const roles: PortRole[] = []
  // A generation node becomes a source once it has a current asset, while for other nodes a
  // resolved kind is enough.
  if (generated ? currentAsset(node.content, generated) : resolveNodeKind(node)) roles.push('source')
  if (connectionNodeKind(node)) roles.push('target')
  return buildConnectionPortDescriptors({ nodeId: node.id, roles })
}

/*
 * Turns stored nodes and edges into the draft's own shapes, one value at a time. A node's type
 * decides its kind, the kind picks a data rule, and the cleaned data then helps to decide the
 * style. Edges need only two different ends; whether those nodes exist is not checked here.
 */
import { asRecord, asText, isOneOf, trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import { connectionId, LINK_TYPE, PERSISTED_NODE_KINDS, V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '../constants.ts'
import { nodeKindOfType } from '../nodes/node-types.ts'
import { draftNodeStyle, normalizeDraftPosition } from '../nodes/size-policies.ts'
import { normalizeTableData } from '../table/table-data.ts'
import type { CanvasDraftEdge, CanvasDraftNode, MaterialNodeData, NodeDataByKind, NodeKind } from '../types.ts'
import { nonEmpty } from './fields.ts'
import { normalizeAudioNodeData, normalizeImageNodeData, normalizeVideoNodeData } from './generation-data.ts'
import { normalizeDocumentNodeData, normalizeMaterialNodeData, normalizeTextNodeData } from './node-data.ts'

/** A material with a file derives its address whenever it is shown, so that moving the file's folder breaks nothing. */
function storedMaterialData(data: unknown): MaterialNodeData {
  // Overriding `sourceMissing` after the spread discards the stored answer, so the normalizer
  // works it out again from the addresses present.
  const material = normalizeMaterialNodeData({ ...asRecord(data), sourceMissing: undefined })
  return material.filePath ? withoutAbsent({ ...material, objectUrl: undefined }) : material
}

/**
 * The mapped type asks for a rule per `NodeKind`, so a new kind does not compile until it has one.
 */
const DATA_RULES: { readonly [Kind in NodeKind]: (data: unknown) => NodeDataByKind[Kind] } = {
  material: storedMaterialData,
  document: normalizeDocumentNodeData,
  text: normalizeTextNodeData,
  table: normalizeTableData,
  image: normalizeImageNodeData,
  video: normalizeVideoNodeData,
  audio: normalizeAudioNodeData,
}

/** Nothing for a node of an unknown type; throws when the data of a known one is refused. */
export function normalizeDraftNode(value: unknown): CanvasDraftNode | undefined {
  const stored = asRecord(value)
  const kind = nodeKindOfType(stored.type)
  // Having a kind is not enough: the type must also be listed as persisted, or the node is left
  // out.
  if (!kind || !isOneOf(stored.type, PERSISTED_NODE_KINDS)) return undefined
  // Must run before the style, which takes the cleaned data. An error thrown by a rule passes to
  // the caller.
  const data = DATA_RULES[kind](stored.data)
  return {
    id: asText(stored.id),
    type: stored.type,
    data,
    position: normalizeDraftPosition(stored.position),
    ...(stored.selected ? { selected: true } : {}),
    style: draftNodeStyle(kind, stored.style, data),
  } as CanvasDraftNode
}

export function normalizeDraftEdge(value: unknown): CanvasDraftEdge | undefined {
  const stored = asRecord(value)
  const source = trimmedText(stored.source)
  const target = trimmedText(stored.target)
  if (!source || !target || source === target) return undefined
  // Handles get their defaults before the id is derived, so an edge stored without id or handles
  // gets an id built from the default handles.
  const sourceHandle = nonEmpty(stored.sourceHandle) ?? V2_OUTPUT_HANDLE_ID
  const targetHandle = nonEmpty(stored.targetHandle) ?? V2_INPUT_HANDLE_ID
  return {
    id: trimmedText(stored.id) || connectionId(source, sourceHandle, target, targetHandle),
    ...(stored.selected === true ? { selected: true } : {}),
    source,
    sourceHandle,
    target,
    targetHandle,
    type: LINK_TYPE,
  }
}

/*
 * Builds the record that a node made by hand starts with. createManualNodeTemplate picks the
 * default factory for the kind. buildManualNodeRecord then lays the remembered model selection and
 * a freshly numbered name over that template, except for text and table nodes, which keep their
 * defaults. All input comes in with the request and nothing is kept between calls, so the
 * numbering rests on the nodes that the caller passes.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { patchDraftNodeData } from '#shared/canvas/connections/reference-sync.ts'
import {
  createDefaultAudioNode,
  createDefaultImageNode,
  createDefaultTableNode,
  createDefaultTextNode,
  createDefaultVideoNode,
} from '#shared/canvas/nodes/default-nodes.ts'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { isStillOffered, type NodeModelOption } from '#shared/canvas/nodes/model-options.ts'
import type { CanvasDraftNode, MediaKind, Point } from '#shared/canvas/types.ts'
import type { ManualNodePreference, ManualNodeSelection } from '#shared/settings/manual-node-preferences.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import type { ModelCatalog } from '../../core/model-catalog.ts'

export const CREATABLE_KINDS = ['text', 'image', 'video', 'audio', 'table'] as const
export type CreatableKind = (typeof CREATABLE_KINDS)[number]

type Catalog = ModelCatalog<NodeModelOption>

const MEDIA_TEMPLATES = { image: createDefaultImageNode, video: createDefaultVideoNode, audio: createDefaultAudioNode }

export function createManualNodeTemplate(
  kind: CreatableKind,
  id: string,
  point: Point,
  catalog: Catalog,
): CanvasDraftNode {
  if (kind === 'text') return createDefaultTextNode(id, point)
  if (kind === 'table') return createDefaultTableNode(id, point)
  // The two returns above narrow the kind to a medium, so the key becomes imageModelOptions,
  // videoModelOptions or audioModelOptions.
  return MEDIA_TEMPLATES[kind](id, point, catalog[`${kind}ModelOptions`])
}

/** The name that was given to a node, by the user or automatically; "" when it has none. */
export const givenNameOf = ({ type, data }: CanvasDraftNode): string =>
  asText(asRecord(data)[type === NODE_TYPES.text ? 'title' : 'displayName'])

/** "图片 3" after "图片 2", whatever has been deleted below it. */
export function nextAutomaticDisplayName(existingNodes: readonly CanvasDraftNode[], kind: MediaKind): string {
  const label = CONTENT_KIND_LABELS[kind]
  // The pattern is anchored at both ends, so "图片 3 b" does not count. With "图片 2" and "图片 5"
  // present the result is "图片 6"; with no match the highest stays 0 and the result is "图片 1".
  const numbered = new RegExp(`^${label} (\\d{1,9})$`)
  const highest = existingNodes.reduce(
    (most, node) => Math.max(most, Number(numbered.exec(givenNameOf(node))?.[1] ?? 0)),
    0,
  )
  return `${label} ${highest + 1}`
}

function selectionData(kind: MediaKind, selection: ManualNodeSelection): object {
  const { specId, generateAudio } = selection
  // The chosen specId goes under a different field for each kind. An undefined generateAudio
  // leaves audioEnabled out of the patch instead of setting it to undefined.
  const derived = {
    image: { resolution: specId },
    video: { qualityId: specId, ...(generateAudio !== undefined && { audioEnabled: generateAudio }) },
    audio: {},
  }
  // The default model's line must not stay behind when the remembered model has none.
  return { lineId: undefined, ...selection, ...derived[kind] }
}

export interface ManualNodeRequest {
  readonly kind: CreatableKind
  readonly id: string
  readonly point: Point
  readonly catalog: Catalog
  readonly preferences: ManualNodePreference
  readonly existingNodes: readonly CanvasDraftNode[]
}

/** The record that a node made by hand starts with: the kind's defaults under what the user chose last. */
export function buildManualNodeRecord({
  kind,
  id,
  point,
  catalog,
  preferences,
  existingNodes,
}: ManualNodeRequest): CanvasDraftNode {
  const template = createManualNodeTemplate(kind, id, point, catalog)
  if (kind === 'text' || kind === 'table') return template
  const selection = preferences.selections[kind]
  // The order of the spreads matters: displayName follows the remembered selection, so no field of
  // the selection can replace the new name. A selection that is missing or no longer offered
  // spreads nothing.
  return patchDraftNodeData(template, {
    ...(selection && isStillOffered(selection, catalog[`${kind}ModelOptions`]) && selectionData(kind, selection)),
    displayName: nextAutomaticDisplayName(existingNodes, kind),
    ...(kind !== 'audio' && { aspectRatioAuthority: 'automatic' }),
  })
}

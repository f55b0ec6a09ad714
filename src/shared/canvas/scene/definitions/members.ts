/*
 * Supplies the text limits, field helpers, port placement, budgets and base record from which the
 * definitions are assembled. A definition spreads `commonMembers` first and then writes its own
 * members over it, so later keys win. The text helpers turn loosely typed content into short
 * strings, with an empty result standing for no usable text, which callers replace by a fallback
 * or by undefined.
 */
import { asRecord, asText, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { NODE_DEFINITION_IDS, NODE_TYPES, V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '../../constants.ts'
import { presentedFrame, SIZE_POLICIES } from '../../nodes/size-policies.ts'
import type { Frame, NodeKind } from '../../types.ts'
import { clonePlain, freezeDeep } from '../freeze.ts'
import type { DefinedNode, NodeDefinition, NodePort, PortRole } from './registry.ts'

// What the builtin definitions have in common.

export const NAME_LENGTH = 80
export const SUMMARY_LENGTH = 220
export const NODE_ID_LENGTH = 160

/** Trimmed and cut to whole characters. */
export function boundedText(value: unknown, limit: number): string {
  // `length` counts UTF-16 units, and a character takes at most two, so the first `2 * limit`
  // units hold enough characters while a huge text is not split whole. With a limit of 80, 100
  // emoji have 200 units; 160 are kept and give 80 emoji. A pair halved by the first cut lies
  // beyond the limit and is dropped by the second.
  const text = trimmedText(value)
  return text.length <= limit
    ? text
    : Array.from(text.slice(0, 2 * limit))
        .slice(0, limit)
        .join('')
}

export const frozenRecord = <Members extends object>(members: Members): Members => Object.freeze(withoutAbsent(members))

export const pickFields = (content: UnknownRecord, keys: readonly string[]): UnknownRecord =>
  frozenRecord(Object.fromEntries(keys.map((key) => [key, content[key]])))

export function mediaDisplayName(content: UnknownRecord, fallback: string): string {
  // Order is priority: a blank display name gives way to the annotation's name, and `fallback` is
  // used uncut when neither has text.
  const names = [content.displayName, asRecord(content.referenceAnnotation).name]
  return boundedText(names.find(trimmedText), NAME_LENGTH) || fallback
}

export function summarizeAnnotations({ referenceAnnotation, visualSummary }: UnknownRecord) {
  return {
    referenceNote: boundedText(asRecord(referenceAnnotation).note, SUMMARY_LENGTH) || undefined,
    visualStatus: boundedText(asRecord(visualSummary).status, 24) || undefined,
    visualSummary: boundedText(asText(asRecord(visualSummary).summary), SUMMARY_LENGTH) || undefined,
  }
}

/** The common port of a role, half-way down its side of the frame. */
export function sidePort(frame: Frame, role: PortRole): NodePort {
  // For a frame at x 100, y 50, 200 wide and 80 high, y is 90; the source port sits at x 300 and
  // the target port at x 100.
  const y = frame.y + frame.height / 2
  return Object.freeze(
    role === 'source'
      ? { direction: 'output', id: V2_OUTPUT_HANDLE_ID, role, side: 'right', x: frame.x + frame.width, y }
      : { direction: 'input', id: V2_INPUT_HANDLE_ID, role, side: 'left', x: frame.x, y },
  )
}

/**
 * Content is frozen and drafts are changeable, so each direction copies: editing the lists and
 * records of a draft leaves the node's content alone.
 */
export const COPYING_DRAFT_ADAPTER: NodeDefinition['draftAdapter'] = Object.freeze({
  fromDraft: (data: unknown) => freezeDeep(asRecord(data)),
  toDraft: (content: UnknownRecord) => clonePlain(content),
})

export const PRESERVING_FALLBACK = Object.freeze({
  invalidPayloadStatus: 'unavailable-content',
  preserveOpaquePayload: true,
  unknownVersionStatus: 'unavailable-definition',
} as const)

export const MEDIA_BUDGET = Object.freeze({
  domSurfaces: 1,
  mediaElements: 1,
  textures: 1,
  activeMediaOwnership: 'user-active-plus-bounded-grace',
})
export const SURFACE_BUDGET = Object.freeze({ domSurfaces: 1, mediaElements: 0, textures: 1 })

export function commonMembers(kind: NodeKind, portRoles: readonly PortRole[]) {
  // `getPorts` is bound to this function, not to `geometry.getFrame`. A definition that replaces
  // `getFrame` must replace `getPorts` too, or its ports stay on the presented frame.
  const getFrame = (node: DefinedNode) => presentedFrame(NODE_TYPES[kind], node.frame, node.content)
  return {
    definitionId: NODE_DEFINITION_IDS[kind],
    version: 1,
    legacyKinds: [NODE_TYPES[kind]],
    draftAdapter: COPYING_DRAFT_ADAPTER,
    geometry: { getFrame, getPorts: (node: DefinedNode) => portRoles.map((role) => sidePort(getFrame(node), role)) },
    sizePolicy: SIZE_POLICIES[kind],
    fallback: PRESERVING_FALLBACK,
  }
}

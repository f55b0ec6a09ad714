import {
  CREATION_CONTEXT_SCHEMA,
  REVISIONS,
  type CanvasRevision,
  type CreationContext,
} from '#shared/assistant/formats/creation-context.ts'
import { canonicalForm } from '#shared/assistant/plans/canonical-form.ts'
import type { CanvasDraft, CanvasDraftNode, DraftViewport, Size } from '#shared/canvas/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { refuseBare } from '#shared/kit/records.ts'
import { asRecord, compareTexts, finiteOr, pickMembers } from '#shared/kit/values.ts'
import type { CanvasContextProjection, FocusInsets } from '../types.ts'

// The picture of an idle canvas against which the assistant plans a new node. It is compared again before the node is
// made, by the page and by the main process.

const fail = refuseBare('CANVAS_CONTEXT_SOURCE_UNAVAILABLE')

/** Drafts share the lists that an edit did not touch, and those are frozen: each is read once. */
const listDigests = new WeakMap<object, string>()

function digestOfList<Item>(domain: string, list: readonly Item[], project: (item: Item) => unknown): string {
  const known = listDigests.get(list)
  if (known) return known
  const found = digest(domain, list.map(project).join('\n'))
  if (Object.isFrozen(list)) listDigests.set(list, found)
  return found
}

/** Without the size, which grows as the user types. */
const placeOf = ({ id, position, type }: CanvasDraftNode) => JSON.stringify([id, type, position.x, position.y])

const withoutSelection = (item: object) => {
  const { selected: _selected, ...facts } = asRecord(item)
  return JSON.stringify(facts)
}

const sorted = (ids: readonly string[]) => [...ids].sort((a, b) => compareTexts(a, b))

/** What a creation must leave as it is. */
export function preservedSceneDigest(draft: CanvasDraft, selection: CanvasContextProjection['selection']): string {
  return digest('assistant-canvas-creation-preserved-scene-v1', {
    activeEditor: canonicalForm(draft.activeEditor ?? null, fail),
    edges: digestOfList('edges', draft.edges, withoutSelection),
    groups: digestOfList('groups', draft.groups, withoutSelection),
    selection: {
      edgeIds: sorted(selection.edgeIds),
      groupIds: sorted(selection.groupIds),
      nodeIds: sorted(selection.nodeIds),
      revision: selection.selectionRevision,
    },
    viewport: canonicalForm(draft.viewport ?? null, fail),
  })
}

const wholeInset = (inset: number | undefined) => Math.max(0, Math.round(finiteOr(inset, 0)))

export interface CreationContextInput {
  readonly interactionKind: string
  readonly scopeDigest: string
  readonly workflowScopeKey: string
  readonly revisions: CanvasRevision
  readonly viewport: DraftViewport
  readonly geometry: { readonly canvasSize: Size; readonly focusInsets: FocusInsets }
  readonly draft: CanvasDraft
  readonly selection: CanvasContextProjection['selection']
  readonly nodeConfigurationSnapshotDigest: string
}

/** Nothing while the user drags or edits. */
export function buildCreationContext(input: CreationContextInput): CreationContext | undefined {
  const { draft, geometry, revisions, scopeDigest, selection, viewport, workflowScopeKey } = input
  if (input.interactionKind !== 'idle') return undefined
  const { canvasSize, focusInsets } = geometry
  const context = {
    schema: CREATION_CONTEXT_SCHEMA,
    scopeDigest,
    workflowScopeKey,
    interactionKind: 'idle',
    ...pickMembers(revisions, REVISIONS),
    viewportDigest: digest('assistant-canvas-creation-viewport-v1', {
      canvasSize: { height: finiteOr(canvasSize.height, 0), width: finiteOr(canvasSize.width, 0) },
      focusInsets: {
        bottom: wholeInset(focusInsets.bottom),
        left: wholeInset(focusInsets.left),
        right: wholeInset(focusInsets.right),
        top: wholeInset(focusInsets.top),
      },
      viewport: pickMembers(viewport, ['x', 'y', 'scale']),
    }),
    placementDigest: digestOfList('assistant-canvas-creation-placement-v1', draft.nodes, placeOf),
    preservedSceneDigest: preservedSceneDigest(draft, selection),
    nodeConfigurationSnapshotDigest: input.nodeConfigurationSnapshotDigest,
  } as const
  return Object.freeze({ ...context, contextDigest: digest(CREATION_CONTEXT_SCHEMA, context) })
}

const PLACE = [
  'schema',
  'scopeDigest',
  'workflowScopeKey',
  'placementDigest',
  'nodeConfigurationSnapshotDigest',
] as const

type GivenContext = CreationContext | undefined

/**
 * Whether the canvas has the same nodes in the same places. What was written in them meanwhile does not matter: the
 * user's text reaches the canvas with every autosave, and a running generation reports all the time. This is enough for
 * a change whose objects are compared one by one.
 */
export const matchCanvasPlaces = (current: GivenContext, bound: GivenContext): boolean =>
  !!current &&
  !!bound &&
  PLACE.every((key) => current[key] === bound[key]) &&
  current.interactionKind === 'idle' &&
  bound.interactionKind === 'idle' &&
  current.sceneRevision >= bound.sceneRevision

/** Whether a plan that was bound to an earlier context still holds. Looking around and selecting do not matter. */
export const matchCreationContext = (current: GivenContext, bound: GivenContext): boolean =>
  matchCanvasPlaces(current, bound) &&
  current!.contentRevision === bound!.contentRevision &&
  current!.geometryRevision === bound!.geometryRevision

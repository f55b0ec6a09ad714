import { normalizeDraftNode } from '#shared/canvas/draft/draft-nodes.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import type {
  AudioNodeData,
  CanvasDraftNode,
  GenerationDraftNode,
  GenerationResultFields,
  ResultCaption,
} from '#shared/canvas/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { fieldList } from '#shared/kit/field-list.ts'
import { isRecord, pickMembers, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'

// Page and main process must see the same result on a node, whichever of them looks.

/** What a result leaves on its node. */
export const RESULT_FIELDS = fieldList<
  | keyof (GenerationResultFields & ResultCaption & Pick<AudioNodeData, 'transcriptionResult'>)
  | 'generationResultPolicy'
  | 'runStatus'
>()([
  'artifactOutput',
  'artifactOutputKind',
  'artifactVersions',
  'generatedAsset',
  'generatedAssets',
  'generatedAt',
  'generationResultIdentity',
  'generationResultPolicy',
  'routeLineId',
  'routeLineName',
  'runMessage',
  'runModelTitle',
  'runStatus',
  'transcriptionResult',
])

/** A run writes these before it has a result. */
const CAPTIONS_OF_A_RUN = ['routeLineId', 'routeLineName', 'runMessage', 'runStatus']
/** The page adds these to an asset once it has shown it. */
const NOTED_WHEN_SHOWN = ['width', 'height', 'durationMs', 'thumbnailPath']

export function normalGenerationNode(node: CanvasDraftNode | undefined): GenerationDraftNode | null {
  const normal = node && normalizeDraftNode(node)
  return normal && isGenerationNode(normal) ? normal : null
}

/** Of a node's normalised data. */
export const readResultFields = (data: object): UnknownRecord =>
  withoutAbsent(pickMembers(data as UnknownRecord, RESULT_FIELDS))

function withoutNotes(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutNotes)
  if (!isRecord(value)) return value
  const members = Object.entries(value).filter(([key]) => !NOTED_WHEN_SHOWN.includes(key))
  return Object.fromEntries(members.map(([key, member]) => [key, withoutNotes(member)]))
}

/** Tells whether a node still shows the result that it showed when its run was planned. */
export function resultStateDigest(node: GenerationDraftNode): string {
  const fields = Object.entries(readResultFields(node.data)).filter(([key]) => !CAPTIONS_OF_A_RUN.includes(key))
  return digest('canvas-v3-assistant-result-state-v2', withoutNotes(Object.fromEntries(fields)))
}

/** Whether `actual` is what was expected, apart from what the page notes of an asset by itself. */
export function matchesResult(expected: unknown, actual: unknown): boolean {
  if (Array.isArray(expected)) {
    return (
      Array.isArray(actual) &&
      actual.length === expected.length &&
      expected.every((item, index) => matchesResult(item, actual[index]))
    )
  }
  if (!isRecord(expected) || !isRecord(actual)) return Object.is(expected, actual)
  const keys = Object.keys({ ...expected, ...actual })
  return keys.every(
    (key) => (!(key in expected) && NOTED_WHEN_SHOWN.includes(key)) || matchesResult(expected[key], actual[key]),
  )
}

import { isMediaKind, nodeKindOfType } from '#shared/canvas/nodes/node-types.ts'
import type {
  ChoiceField,
  ImageControlValues,
  TextLayoutFields,
  TextNodeData,
  TextTableModeFields,
} from '#shared/canvas/types.ts'
import { fieldList } from '#shared/kit/field-list.ts'
import { promptWithoutSeededLines } from '#shared/canvas/resources/prompt-seeds.ts'
import { asText, isRecord, trimmedText } from '#shared/kit/values.ts'

const TEXT_KEYS: readonly string[] = fieldList<
  keyof TextNodeData,
  'artifactVersions' | 'locked' | 'transcriptionSource' | keyof (TextLayoutFields & TextTableModeFields)
>()(['autoFocus', 'kind', 'placeholder', 'text', 'title'])

/** What a node has from its template and from the remembered model choice. */
const TEMPLATE_CHOICES = fieldList<
  ChoiceField,
  'generationPreset' | 'instrumental' | 'mjActionJson' | keyof ImageControlValues
>()([
  'aspectRatio',
  'audioEnabled',
  'audioFormat',
  'audioLanguage',
  'audioPitch',
  'audioSpeed',
  'audioVoice',
  'audioVolume',
  'authorizedVoiceClone',
  'durationId',
  'generateAudio',
  'kind',
  'lineId',
  'modelId',
  'prompt',
  'qualityId',
  'resolution',
  'specId',
  'videoInputMode',
  'videoReferenceMode',
  'voiceDescription',
])

/** The rest comes with its name, its place on the canvas and its links. */
const GENERATION_KEYS: readonly string[] = [
  ...TEMPLATE_CHOICES,
  'adaptiveVisualAspectRatio',
  'aspectRatioAuthority',
  'autoFocus',
  'displayName',
  'referencePromptSeededText',
]

/** A blank node holds nothing of its own, so changing its kind loses no work. */
export function isBlankNode(node: { readonly type: string; readonly data: unknown }): boolean {
  const [kind, data] = [nodeKindOfType(node.type), node.data]
  if (!(kind === 'text' || isMediaKind(kind)) || !isRecord(data)) return false
  if (data.locked === true || data.authorizedVoiceClone === true || trimmedText(data.voiceDescription)) return false
  const keys = kind === 'text' ? TEXT_KEYS : GENERATION_KEYS
  if (Object.entries(data).some(([key, value]) => value !== undefined && !keys.includes(key))) return false
  if (kind === 'text') return typeof data.text === 'string' && data.text.trim() === ''
  return promptWithoutSeededLines(asText(data.prompt), data.referencePromptSeededText) === ''
}

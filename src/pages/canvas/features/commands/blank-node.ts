import { isMediaKind, nodeKindOfType } from '#shared/canvas/nodes/node-types.ts'
import { promptWithoutSeededLines } from '#shared/canvas/resources/prompt-seeds.ts'
import { asText, isRecord, trimmedText } from '#shared/kit/values.ts'

const TEXT_KEYS = new Set(['autoFocus', 'kind', 'placeholder', 'text', 'title'])

/** What a node has from its template, from the remembered model choice and from being linked. */
const GENERATION_KEYS = new Set([
  'adaptiveVisualAspectRatio',
  'aspectRatio',
  'aspectRatioAuthority',
  'audioEnabled',
  'audioFormat',
  'audioLanguage',
  'audioPitch',
  'audioSpeed',
  'audioVoice',
  'audioVolume',
  'authorizedVoiceClone',
  'autoFocus',
  'displayName',
  'durationId',
  'generateAudio',
  'kind',
  'lineId',
  'modelId',
  'prompt',
  'qualityId',
  'referencePromptSeededText',
  'resolution',
  'specId',
  'videoInputMode',
  'videoReferenceMode',
  'voiceDescription',
])

/** A blank node holds nothing of its own, so changing its kind loses no work. */
export function isBlankNode(node: { readonly type: string; readonly data: unknown }): boolean {
  const [kind, data] = [nodeKindOfType(node.type), node.data]
  if (!(kind === 'text' || isMediaKind(kind)) || !isRecord(data)) return false
  if (data.locked === true || data.authorizedVoiceClone === true || trimmedText(data.voiceDescription)) return false
  const keys = kind === 'text' ? TEXT_KEYS : GENERATION_KEYS
  if (Object.entries(data).some(([key, value]) => value !== undefined && !keys.has(key))) return false
  if (kind === 'text') return typeof data.text === 'string' && data.text.trim() === ''
  return promptWithoutSeededLines(asText(data.prompt), data.referencePromptSeededText) === ''
}

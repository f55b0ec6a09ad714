/*
 * Picks the task type under which a request is sent. The item's capability leads to a job, and for
 * audio the allowed task types or the model's fingerprint refine it. The type set on the node is
 * tried first, then the job's preferred one, each against the binding's allowed list.
 */
import { audioFamilyOfFingerprint, fingerprintOf } from '#shared/generation/capabilities/audio-rules.ts'
import { isMidjourneyGridImageItem } from '#shared/models/midjourney/image-semantics.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { settingsOf, type RuntimeItem, type RuntimeRequest } from '../runtime-request.ts'

/** The preferred task type of each job, and the one for models that do not allow it. */
const TASK_TYPES = {
  image: ['content-node.image.generate', 'image.generate'],
  imageEdit: ['content-node.image.edit', 'image.generate'],
  video: ['content-node.video.generate', 'video.generate'],
  transcription: ['content-node.audio.transcribe', 'audio.transcribe'],
  music: ['content-node.audio.music.generate', 'audio.generate'],
  speech: ['content-node.audio.generate', 'audio.generate'],
  chat: ['assistant.chat', 'assistant.chat'],
  text: ['content-node.text.generate', 'content-node.text.generate'],
} as const

type Job = keyof typeof TASK_TYPES

function audioJob({ id, model, title, note, cloud }: RuntimeItem, request: RuntimeRequest): Job {
  // Matches a type with or without its `content-node.` prefix. An item without a binding allows
  // nothing here and goes on to the fingerprint.
  const allows = (taskType: string) =>
    cloud?.allowedTaskTypes.some((allowed) => allowed === taskType || allowed === `content-node.${taskType}`)
  // A model that allows both transcription and music counts as transcription.
  if (allows('audio.transcribe')) return 'transcription'
  if (allows('audio.music.generate')) return 'music'
  return audioFamilyOfFingerprint(fingerprintOf(id, model, title, note, settingsOf(request).modelTitle))
}

function jobOf(item: RuntimeItem, request: RuntimeRequest, hasReferences: boolean): Job {
  // A grid model keeps the plain image job even when it has references.
  if (item.capability === 'image') return hasReferences && !isMidjourneyGridImageItem(item) ? 'imageEdit' : 'image'
  if (item.capability === 'video') return 'video'
  if (item.capability === 'audio') return audioJob(item, request)
  return item.capability === 'assistant' && hasReferences ? 'chat' : 'text'
}

export function runtimeTaskType(item: RuntimeItem, request: RuntimeRequest, references: readonly unknown[]): string {
  const allowed = item.cloud?.allowedTaskTypes ?? []
  const [preferred, fallback] = TASK_TYPES[jobOf(item, request, references.length > 0)]
  const wishes = [trimmedText(settingsOf(request).taskType), preferred].filter(Boolean)
  // An empty list allows everything, so the node's own type then wins unchecked. If
  // `image.generate` alone is allowed, an edit finds `content-node.image.edit` missing and falls
  // back to `image.generate`. The fallback itself is not checked against the list.
  return wishes.find((taskType) => allowed.length === 0 || allowed.includes(taskType)) ?? fallback
}

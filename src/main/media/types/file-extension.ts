import { cleanMimeType } from './generated-media-validation.ts'

/** The first extension whose pattern matches; the last of a kind matches everything. */
const EXTENSIONS = {
  audio: { wav: /wav/, flac: /flac/, aac: /aac/, ogg: /ogg|opus/, pcm: /l16|pcm/, m4a: /mp4|m4a/, mp3: /^/ },
  video: { webm: /webm/, mov: /quicktime|mov/, mp4: /^/ },
  image: { jpg: /jpeg|jpg/, webp: /webp/, png: /^/ },
}

export function extensionFromMimeType(mimeType: unknown, kind?: string): string {
  const cleaned = cleanMimeType(mimeType)
  const patterns = EXTENSIONS[kind === 'audio' || kind === 'video' ? kind : 'image']
  return Object.entries(patterns).find(([, pattern]) => pattern.test(cleaned))![0]
}

const MIME_TYPES = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  bmp: 'image/bmp',
  avif: 'image/avif',
  svg: 'image/svg+xml',
  ico: 'image/x-icon',
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  mkv: 'video/x-matroska',
  avi: 'video/x-msvideo',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  flac: 'audio/flac',
  ogg: 'audio/ogg',
  opus: 'audio/ogg',
  pcm: 'audio/L16',
  txt: 'text/plain',
  md: 'text/markdown',
  srt: 'text/plain',
  vtt: 'text/vtt',
} as const

/** Lower case and without the dot. */
export type MediaExtension = keyof typeof MIME_TYPES

export const MEDIA_EXTENSIONS = Object.keys(MIME_TYPES) as MediaExtension[]

/** Each place names the files that it knows; for any other extension its map has nothing. */
export const mimeTypesOf = (extensions: readonly MediaExtension[]): ReadonlyMap<string, string> =>
  new Map(extensions.map((extension) => [extension, MIME_TYPES[extension]]))

/** The extensions that files of these types get. */
export const extensionsByMimeType = (extensions: readonly MediaExtension[]): ReadonlyMap<string, string> =>
  new Map(extensions.map((extension) => [MIME_TYPES[extension], extension]))

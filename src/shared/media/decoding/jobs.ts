// What travels between the main process and a hidden decode view: one job there, one answer back.

/** The object that a view's page finds on its global scope. It also names the view's two messages. */
export type ViewName = 'tessaryMediaDecoder' | 'tessaryImageDecoder' | 'tessaryFrameCapture' | 'tessaryVideoPoster'

export const jobMessage = (view: string) => `decode-view:${view}:job`
export const answerMessage = (view: string) => `decode-view:${view}:answer`

export interface ViewBridge<Job> {
  /** A page takes one job in its life. */
  readonly receive: (handler: (job: Job & { readonly id: string }) => void) => void
  readonly result: (answer: object) => void
}

export interface PixelSize {
  readonly width: number
  readonly height: number
}

export interface AudioShape {
  readonly kind: 'audio'
  readonly durationMs: number
  readonly sampleRateHz: number
  readonly channels: number
}

export interface VideoShape extends PixelSize {
  readonly kind: 'video'
  readonly durationMs: number
  readonly hasAudio: boolean
}

export type ExpectedAudio = AudioShape & { readonly mimeType: 'audio/mpeg' | 'audio/wav' }
export type ExpectedVideo = VideoShape & { readonly mimeType: 'video/mp4' }
export type ExpectedMedia = ExpectedAudio | ExpectedVideo

export type AudioDecodeFacts = AudioShape & { readonly decodedSamples: number }
export type VideoDecodeFacts = VideoShape & { readonly decodedFrames: number; readonly decodedAudioFrames: number }
export type MediaDecodeFacts = AudioDecodeFacts | VideoDecodeFacts

export const FRAME_KINDS_OF_MODE = { first: ['first'], last: ['last'], 'first-last': ['first', 'last'] } as const
export type FrameMode = keyof typeof FRAME_KINDS_OF_MODE
export type FrameKind = 'first' | 'last'

export const isFrameMode = (value: unknown): value is FrameMode =>
  typeof value === 'string' && Object.hasOwn(FRAME_KINDS_OF_MODE, value)

type Bytes = Uint8Array<ArrayBuffer>

export interface MediaJob {
  readonly bytes: Bytes
  readonly expected: ExpectedMedia
}

export interface WebpJob extends PixelSize {
  readonly bytes: Bytes
}

export interface FrameJob {
  readonly bytes: Bytes
  readonly mode: FrameMode
}

export interface PosterJob {
  readonly address: string
}

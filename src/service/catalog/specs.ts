/*
 * Builds the specs of picture and video models from shared tables of sizes and ratios, and holds
 * the options and ranges of the speech controls. A caller names a size and its billing terms;
 * label, side and description come from the table row. `perSecondVideoSpec` goes through
 * `videoSpec`, which fills in what the two have in common.
 */
import type { Spec } from './model.ts'

// What the models of both run paths have in common.

export const PICTURE_RATIOS = ['1:1', '3:4', '4:3', '9:16', '16:9', '2:3', '3:2', '21:9']
export const VIDEO_RATIOS = ['16:9', '9:16', '1:1', '4:3', '3:4', '21:9']
export const IMAGE_TASKS = ['content-node.image.generate', 'content-node.image.edit']
export const VIDEO_TASKS = ['content-node.video.generate']

/**
 * The keys serve as spec ids and, through `keyof typeof`, as the type of the ids that
 * `pictureSpec` accepts.
 */
const PICTURE_SIZES = {
  '1k': { label: '1K', side: 1024, description: '适合构图草稿与快速预览' },
  '2k': { label: '2K', side: 2048, description: '细节更足，适合成稿' },
  '4k': { label: '4K', side: 3072, description: '适合海报与大幅面输出' },
}

const VIDEO_SIZES = {
  '480p': { label: '480p', side: 480, description: '适合快速试镜头' },
  '720p': { label: '720p', side: 720, description: '清晰度与速度均衡' },
  '1080p': { label: '1080p', side: 1080, description: '适合成片' },
}

export function pictureSpec(id: keyof typeof PICTURE_SIZES, salePoints: number): Spec {
  return {
    id,
    ...PICTURE_SIZES[id],
    billingMode: 'fixed',
    salePoints,
    supportedAspectRatios: PICTURE_RATIOS,
    inputTypes: ['text', 'image'],
    outputTypes: ['image'],
  }
}

export function videoSpec(id: keyof typeof VIDEO_SIZES, terms: Omit<Spec, 'id' | 'label' | 'description'>): Spec {
  // `terms` comes last, so it can replace the default ratios and output types.
  return { id, ...VIDEO_SIZES[id], supportedAspectRatios: VIDEO_RATIOS, outputTypes: ['video'], ...terms }
}

export function perSecondVideoSpec(
  id: keyof typeof VIDEO_SIZES,
  durationPoints: number,
  { takesVideo = true } = {},
): Spec {
  // The price sits in the per-second fields, hence `salePoints` of 0. At 10 points, a video
  // reference is rated at 15; without `takesVideo` that field is absent, not undefined.
  return videoSpec(id, {
    billingMode: 'duration',
    salePoints: 0,
    durationPoints,
    ...(takesVideo && { videoReferenceDurationPoints: durationPoints * 1.5 }),
    durationOptions: [5, 8, 10, 15],
    audioSupported: true,
  })
}

export const FORMAT_OPTIONS = [
  { value: 'mp3', label: 'MP3' },
  { value: 'wav', label: 'WAV' },
]

export const SPEECH_CONTROLS = {
  voiceOptions: [
    { value: 'warm-female', label: '温暖女声', note: '适合旁白' },
    { value: 'calm-male', label: '沉稳男声', note: '适合纪录片' },
    { value: 'bright-youth', label: '明亮少年', note: '适合对白' },
  ],
  formatOptions: FORMAT_OPTIONS,
  speedRange: { min: 0.5, max: 2, step: 0.05, defaultValue: 1 },
  pitchRange: { min: -12, max: 12, step: 1, defaultValue: 0 },
  volumeRange: { min: 0.1, max: 2, step: 0.1, defaultValue: 1 },
}

/*
 * Declares the models that run by protocol v2. Each pairs a catalogue record with a function that
 * returns the profiles for a spec, and runV2Model joins the two. The record speaks of input slots
 * and prices, the profile of parameters, reference counts and results, so a change to one usually
 * needs the same change in the other. The finished list is appended after the first-path models.
 */
import { TRANSCRIPTION_LANGUAGE_OPTIONS, VOICE_STUDIO_MODEL_ID } from '#shared/generation/capabilities/audio-rules.ts'
import type { NumberDescriptor } from '#shared/models/inputs/input-profile.ts'
import { IMAGE_PROTOCOL, NUMBER_CONTROLS, ratiosFor } from '#shared/models/midjourney/image-controls.ts'
import { FIRST_FRAME_ALONE, FRAME_AND_REFERENCE_SLOTS, type Model, slot, type Spec } from './model.ts'
import {
  candidates,
  choice,
  CLIP,
  pictures,
  type ProfileTerms,
  references,
  runV2Model,
  sound,
  TRANSCRIPT,
} from './run-v2-profiles.ts'
import {
  FORMAT_OPTIONS,
  perSecondVideoSpec,
  PICTURE_RATIOS,
  pictureSpec,
  SPEECH_CONTROLS,
  VIDEO_RATIOS,
  VIDEO_TASKS,
} from './specs.ts'

// Exactly one profile of a model may fit a request: those of one spec differ in their references or their input mode.

const IMAGE_TASKS = ['content-node.image.generate']
/**
 * Applies to reading and cloning alike. Counted in Unicode scalars, so a character stored as two
 * UTF-16 units counts once.
 */
const MAX_SPOKEN_CHARACTERS = 2000
const BADGE = '先报价'

/**
 * Drops everything but the values, so the accepted choices follow the option lists used by the
 * controls.
 */
const choiceOf = (options: readonly { readonly value: string }[]) => choice(...options.map(({ value }) => value))

/**
 * Recasts a speech control as a number descriptor. The caller supplies the precision: 2 for speed,
 * 0 for pitch and 1 for volume.
 */
function range(control: (typeof SPEECH_CONTROLS)['speedRange'], precision: number): NumberDescriptor {
  return { type: 'number', min: control.min, max: control.max, precision, default: control.defaultValue }
}

/**
 * Ignores the spec, so both painters offer the same profile at every size and on every line.
 * References are optional, and their limit of 6 matches the image_reference slot of both models.
 */
const pictureProfiles = (): ProfileTerms[] => [
  {
    name: 'picture',
    operation: 'image.generate',
    parameterSchema: { aspectRatio: choice(...PICTURE_RATIOS), imageCount: choice(1) },
    referenceRules: [references('image_reference', 0, 6)],
    result: pictures('main', 1),
  },
]

const PAINTER = runV2Model(
  {
    id: 'tessary-image-cloud',
    title: '云绘 · 通用',
    description: '先报价再生成，中断后可以接回原任务，最多可带 6 张参考图。',
    capability: 'image',
    badges: [BADGE],
    taskTypes: IMAGE_TASKS,
    specs: [pictureSpec('1k', 3), pictureSpec('2k', 4.5)],
    capabilityProfile: { inputSlots: [slot('image_reference', 'image', 6)] },
  },
  pictureProfiles,
)

/**
 * The first line is the default, which makes it the dearer one: 6 points for 1k against 4.2
 * off-peak. The off-peak line has no 2k spec.
 */
const ROUTED_PAINTER = runV2Model(
  {
    id: 'tessary-image-cloud-pro',
    title: '云绘 · 专业',
    description: '先报价再生成，可以在优先线路和错峰线路之间选择。',
    capability: 'image',
    badges: [BADGE, '多线路'],
    taskTypes: IMAGE_TASKS,
    lines: [
      { id: 'priority', name: '优先线路', specs: [pictureSpec('1k', 6), pictureSpec('2k', 9)] },
      { id: 'off-peak', name: '错峰线路', specs: [pictureSpec('1k', 4.2)] },
    ],
    capabilityProfile: { inputSlots: [slot('image_reference', 'image', 6)] },
  },
  pictureProfiles,
)

/**
 * Gives two profiles divided by the number of pictures: none fits the first, one to four fit the
 * second. imageWeight belongs to the second alone, as it has no meaning without a picture.
 */
function imagineProfiles({ id }: Spec): ProfileTerms[] {
  // Takes imageWeight out of the shared controls so that the spread below cannot bring it into the
  // plain profile.
  const { imageWeight, ...controls } = NUMBER_CONTROLS
  const parameterSchema = {
    aspectRatio: choice(...ratiosFor(IMAGE_PROTOCOL)),
    imageCount: choice(1),
    ...controls,
    raw: { ...choice(false, true), default: true },
  }
  // Tied to the spec ids given in IMAGINE. If 'hd' were renamed there alone, the 2K spec would be
  // announced as 1K.
  const resolution = id === 'hd' ? '2K' : '1K'
  const terms = {
    operation: 'image.generate',
    imageControls: { protocol: IMAGE_PROTOCOL, resolution },
    result: candidates(resolution),
  } as const
  return [
    { name: 'imagine', ...terms, parameterSchema },
    {
      name: 'imagine-references',
      ...terms,
      parameterSchema: { ...parameterSchema, imageWeight },
      referenceRules: [references('image_reference', 1, 4)],
    },
  ]
}

/**
 * The spread comes first so that the new id and label replace those of pictureSpec. The ratios
 * come from the same source as the profile's choice, which keeps spec and profile in step.
 */
const imagineSpec = (spec: Spec, id: string, label: string): Spec => ({
  ...spec,
  id,
  label,
  supportedAspectRatios: [...ratiosFor(IMAGE_PROTOCOL)],
})

const IMAGINE = runV2Model(
  {
    id: 'tessary-image-imagine',
    title: '云绘 · Midjourney',
    description: '一次得到四张候选图，可调风格化、混乱度等参数，并从选中的候选继续变化。',
    capability: 'image',
    badges: [BADGE, '四候选'],
    taskTypes: IMAGE_TASKS,
    specs: [
      imagineSpec(pictureSpec('1k', 8), 'standard', '标准 1K'),
      imagineSpec(pictureSpec('2k', 12), 'hd', '高清 2K'),
    ],
    capabilityProfile: { inputSlots: [slot('image_reference', 'image', 4)] },
  },
  imagineProfiles,
)

/**
 * Durations are taken from the spec, so the profile accepts what the spec lists. Sound is left to
 * the request.
 */
const clipParameters = ({ durationOptions = [] }: Spec) => ({
  aspectRatio: choice(...VIDEO_RATIOS),
  durationSeconds: choice(...durationOptions),
  audioEnabled: choice(true, false),
})

/**
 * Splits requests by input mode. In the first profile every reference may be absent, so a request
 * of text alone belongs there. The second needs a first frame and the videoInputMode parameter,
 * while the last frame is optional.
 */
function clipProfiles(spec: Spec): ProfileTerms[] {
  const parameterSchema = clipParameters(spec)
  const terms = { operation: 'video.generate', result: CLIP } as const
  return [
    {
      name: 'references',
      ...terms,
      parameterSchema,
      referenceRules: [
        references('image_reference', 0, 4),
        references('video_reference', 0, 1),
        references('audio_reference', 0, 1),
      ],
    },
    {
      name: 'frames',
      ...terms,
      parameterSchema: { ...parameterSchema, videoInputMode: choice('first_last_frame') },
      referenceRules: [references('first_frame', 1, 1), references('last_frame', 0, 1)],
    },
  ]
}

/**
 * The constraints mirror clipProfiles: its frames profile has no rule for audio or video
 * references, so neither may be combined with first and last frames.
 */
const CAMERA = runV2Model(
  {
    id: 'tessary-video-cloud',
    title: '云影 · 通用',
    description: '先报价再生成，按秒计费，支持首尾帧和图片、视频、音频参考。',
    capability: 'video',
    badges: [BADGE, '首尾帧', '可带声音'],
    taskTypes: VIDEO_TASKS,
    specs: [perSecondVideoSpec('720p', 2.6), perSecondVideoSpec('480p', 1.4)],
    capabilityProfile: {
      features: ['first_last_frame', 'audio_output'],
      inputSlots: FRAME_AND_REFERENCE_SLOTS,
      constraints: [
        { type: 'mutually_exclusive', features: ['first_last_frame', 'audio_reference'] },
        { type: 'mutually_exclusive', features: ['first_last_frame', 'video_reference'] },
      ],
    },
  },
  clipProfiles,
)

// Outside the mode of first and last frame a picture travels as an image reference.
const ANIMATOR = runV2Model(
  {
    id: 'tessary-video-cloud-start',
    title: '云影 · 图生视频',
    description: '先报价再生成，按秒计费，以一张图片作为首帧。',
    capability: 'video',
    badges: [BADGE, '首帧', '可带声音'],
    taskTypes: VIDEO_TASKS,
    specs: [perSecondVideoSpec('720p', 2, { takesVideo: false })],
    capabilityProfile: FIRST_FRAME_ALONE,
  },
  (spec) => [
    {
      name: 'first-frame',
      operation: 'video.generate',
      parameterSchema: clipParameters(spec),
      referenceRules: [references('image_reference', 1, 1)],
      result: CLIP,
    },
  ],
)

/**
 * Spread into both spoken profiles, which therefore share one result form and one text limit.
 */
const SPOKEN = {
  result: sound('bounded'),
  inputLimits: { promptCharacters: { unit: 'unicode-scalar', max: MAX_SPOKEN_CHARACTERS } },
} as const

const SPEECH: ProfileTerms = {
  name: 'read',
  operation: 'audio.generate',
  parameterSchema: {
    voice: choiceOf(SPEECH_CONTROLS.voiceOptions),
    format: choiceOf(FORMAT_OPTIONS),
    speed: range(SPEECH_CONTROLS.speedRange, 2),
    pitch: range(SPEECH_CONTROLS.pitchRange, 0),
    volume: range(SPEECH_CONTROLS.volumeRange, 1),
  },
  ...SPOKEN,
}

/**
 * authorizedVoiceClone accepts true alone, and the null written after the spread leaves it without
 * a preset, so consent has to be given in the request. Exactly one voice sample is needed.
 */
const VOICE_CLONE: ProfileTerms = {
  name: 'read',
  operation: 'audio.voice-clone',
  parameterSchema: { format: choiceOf(FORMAT_OPTIONS), authorizedVoiceClone: { ...choice(true), default: null } },
  referenceRules: [references('voice_sample', 1, 1)],
  ...SPOKEN,
}

/**
 * The spec id decides the profile: 'voice-clone' gets the cloning one, any other id plain reading.
 * Both are billed per thousand characters with a least charge: cloning 50 characters comes to 0.6
 * points and is charged 1, while reading 100 comes to 0.5, above its least of 0.2.
 */
const SPEAKER = runV2Model(
  {
    id: VOICE_STUDIO_MODEL_ID,
    title: '云声 · 配音',
    description: '先报价再生成，按字数计费；经本人授权后也可以用一段录音克隆音色。',
    capability: 'audio',
    badges: [BADGE],
    taskTypes: ['content-node.audio.generate', 'content-node.audio.voice-clone'],
    specs: [
      {
        id: 'speech',
        label: '朗读配音',
        description: '按字数计费',
        billingMode: 'character',
        salePoints: 0.2,
        characterPoints: 5,
        inputTypes: ['text'],
        outputTypes: ['audio'],
        audioControls: SPEECH_CONTROLS,
      },
      {
        id: 'voice-clone',
        label: '音色克隆',
        description: '需要一段已获授权的录音',
        billingMode: 'character',
        salePoints: 1,
        characterPoints: 12,
        inputTypes: ['text', 'audio'],
        outputTypes: ['audio'],
        audioControls: { formatOptions: FORMAT_OPTIONS },
      },
    ],
  },
  ({ id }) => [id === 'voice-clone' ? VOICE_CLONE : SPEECH],
)

/**
 * The price is fixed, so 10, 20 and 30 seconds cost the same 6 points.
 */
const COMPOSER = runV2Model(
  {
    id: 'tessary-music-cloud',
    title: '云声 · 配乐',
    description: '先报价再生成，按描述写一段背景音乐。',
    capability: 'audio',
    badges: [BADGE],
    taskTypes: ['content-node.audio.music'],
    specs: [
      {
        id: 'score',
        label: '背景音乐',
        description: '约 20 秒',
        billingMode: 'fixed',
        salePoints: 6,
        inputTypes: ['text'],
        outputTypes: ['audio'],
      },
    ],
  },
  () => [
    {
      name: 'music',
      operation: 'audio.music',
      parameterSchema: { durationSeconds: choice(20, 10, 30), instrumental: choice(true, false) },
      result: sound('requested'),
    },
  ],
)

/**
 * Spread into both specs of the scribe, which differ in how they are billed and not in what they
 * take.
 */
const RECORDING = { inputTypes: ['audio'], outputTypes: ['text'] }

/**
 * Standard transcription costs 0.05 points a second, so 10 minutes come to 600 × 0.05 = 30 points,
 * and anything up to 2 seconds costs the least charge of 0.1. The precise spec is billed by
 * tokens: 1000 in and 1000 out make 2 + 4 = 6 points. One recording is required, and the prompt
 * may be empty because the recording is the input.
 */
const SCRIBE = runV2Model(
  {
    id: 'tessary-transcribe-cloud',
    title: '云声 · 转写',
    description: '先报价再生成，把 10 分钟以内的 MP3 或 WAV 录音转写成文字。',
    capability: 'audio',
    badges: [BADGE],
    taskTypes: ['content-node.audio.transcribe'],
    specs: [
      {
        id: 'transcribe',
        label: '标准转写',
        description: '按录音时长计费',
        billingMode: 'duration',
        salePoints: 0.1,
        durationPoints: 0.05,
        ...RECORDING,
      },
      {
        id: 'transcribe-precise',
        label: '精细转写',
        description: '按实际用量结算，不超过报价上限',
        billingMode: 'token',
        salePoints: 0.01,
        inputTokenPoints: 2,
        outputTokenPoints: 4,
        ...RECORDING,
      },
    ],
  },
  () => [
    {
      name: 'recording',
      operation: 'audio.transcribe',
      parameterSchema: { language: choiceOf(TRANSCRIPTION_LANGUAGE_OPTIONS) },
      referenceRules: [references('audio_reference', 1, 1)],
      inputLimits: { allowEmptyPrompt: true },
      result: TRANSCRIPT,
    },
  ],
)

/**
 * These come after the first-path models in the catalogue, which already has a default for
 * pictures, video and audio, so none of these becomes one. The order here is the order in which
 * clients receive them.
 */
export const RUN_V2_MODELS: readonly Model[] = [
  PAINTER,
  ROUTED_PAINTER,
  IMAGINE,
  CAMERA,
  ANIMATOR,
  SPEAKER,
  COMPOSER,
  SCRIBE,
]

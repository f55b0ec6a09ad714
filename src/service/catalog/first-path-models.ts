/*
 * Declares the models of the first path as plain data: pictures, videos, audio and text, joined at
 * the end into one list. None of them has a generationRun, so the catalogue shows them whatever
 * protocols a client asks for. Order carries meaning throughout: the first model of a capability,
 * the first line of a model and the first spec of a line are the defaults. Prices are in points
 * and are read by priceOf according to the billing mode.
 */
import { FIRST_FRAME_ALONE, FRAME_AND_REFERENCE_SLOTS, type Model, slot, type Spec } from './model.ts'
import { IMAGE_TASKS, perSecondVideoSpec, pictureSpec, SPEECH_CONTROLS, VIDEO_TASKS, videoSpec } from './specs.ts'

/**
 * The sketch model is also offered for image runs. The studio model has lines in place of specs:
 * with nothing chosen it resolves to the stable line at 1k for 5 points, and 4k exists on that
 * line alone, so asking for it on the economy line is refused. The quartet spec spreads
 * pictureSpec first and then replaces id, label and description; in the other order the generic
 * ones would win.
 */
const IMAGE_MODELS: readonly Model[] = [
  {
    id: 'tessary-image-sketch',
    title: '绘境 · 速写',
    description: '出图快、价格低，适合找构图和试风格，最多可带 4 张参考图。',
    capability: 'image',
    badges: ['快速'],
    taskTypes: IMAGE_TASKS,
    specs: [pictureSpec('1k', 2), pictureSpec('2k', 3.5)],
    capabilityProfile: { inputSlots: [slot('image_reference', 'image', 4)] },
    takesImageRuns: true,
  },
  {
    id: 'tessary-image-studio',
    title: '绘境 · 精绘',
    description: '面向成稿的高分辨率出图，可以自选线路，最多可带 8 张参考图。',
    capability: 'image',
    badges: ['高清', '多线路'],
    taskTypes: IMAGE_TASKS,
    lines: [
      { id: 'stable', name: '稳定线路', specs: [pictureSpec('1k', 5), pictureSpec('2k', 8), pictureSpec('4k', 14)] },
      { id: 'economy', name: '经济线路', specs: [pictureSpec('1k', 3.2), pictureSpec('2k', 5.6)] },
    ],
    capabilityProfile: { inputSlots: [slot('image_reference', 'image', 8)] },
  },
  {
    id: 'tessary-image-quartet',
    title: '绘境 · 四宫格',
    description: '一条提示词得到四张候选图，适合比较不同的方向。',
    capability: 'image',
    badges: ['四候选'],
    taskTypes: ['content-node.image.generate'],
    specs: [{ ...pictureSpec('1k', 6), id: 'standard', label: '标准四宫格', description: '一次生成四候选' }],
    capabilityProfile: { inputSlots: [slot('image_reference', 'image', 4)] },
    makesGrid: true,
  },
]

/**
 * The motion model puts 720p first to make it the default, although 480p costs less. Its
 * constraints bar a video reference together with generated sound, and first and last frames
 * together with an audio reference. The draft model is described by mediaRunCapability, which
 * announces silent output, so its audioEnabled must stay false. Its single duration of 5 seconds
 * is also what that capability publishes.
 */
const VIDEO_MODELS: readonly Model[] = [
  {
    id: 'tessary-video-motion',
    title: '流光 · 标准',
    description: '按秒计费，支持首尾帧和图片、视频、音频参考，可同时生成声音。',
    capability: 'video',
    badges: ['首尾帧', '可带声音'],
    taskTypes: VIDEO_TASKS,
    specs: [perSecondVideoSpec('720p', 2.4), perSecondVideoSpec('480p', 1.2), perSecondVideoSpec('1080p', 4.8)],
    capabilityProfile: {
      features: ['first_last_frame', 'smart_storyboard', 'extend_video', 'audio_output'],
      inputSlots: FRAME_AND_REFERENCE_SLOTS,
      constraints: [
        { type: 'mutually_exclusive', features: ['first_last_frame', 'audio_reference'] },
        { type: 'mutually_exclusive', features: ['video_reference', 'audio_output'] },
      ],
    },
  },
  {
    id: 'tessary-video-draft',
    title: '流光 · 轻量',
    description: '固定价格的 5 秒无声短片，可带 1 张参考图。',
    capability: 'video',
    badges: ['快速'],
    taskTypes: VIDEO_TASKS,
    specs: [videoSpec('480p', { billingMode: 'fixed', salePoints: 4, durationOptions: [5], audioEnabled: false })],
    capabilityProfile: { inputSlots: [slot('image_reference', 'image', 1)] },
    takesMediaRuns: true,
  },
  {
    id: 'tessary-video-start',
    title: '流光 · 图生视频',
    description: '按秒计费，以一张图片作为首帧。',
    capability: 'video',
    badges: ['首帧', '可带声音'],
    taskTypes: VIDEO_TASKS,
    specs: [perSecondVideoSpec('720p', 1.8, { takesVideo: false })],
    capabilityProfile: FIRST_FRAME_ALONE,
  },
]

/**
 * For speech, characterPoints is the price of a thousand characters and salePoints the least
 * charge: 500 characters cost 2 points, while 10 come to 0.04 and are charged 0.1. Score and
 * transcription are fixed, so their salePoints is the whole price. The transcriber turns audio
 * into text, the reverse of the speech model's input and output types.
 */
const AUDIO_MODELS: readonly Model[] = [
  {
    id: 'tessary-speech-narrator',
    title: '清音 · 配音',
    description: '把文字读成旁白或对白，可调音色、语速、音调和音量。',
    capability: 'audio',
    taskTypes: ['content-node.audio.generate'],
    specs: [
      {
        id: 'speech',
        label: '朗读配音',
        description: '按字数计费',
        billingMode: 'character',
        salePoints: 0.1,
        characterPoints: 4,
        inputTypes: ['text'],
        outputTypes: ['audio'],
        audioControls: SPEECH_CONTROLS,
      },
    ],
  },
  {
    id: 'tessary-music-score',
    title: '清音 · 配乐',
    description: '按描述生成一段背景音乐。',
    capability: 'audio',
    taskTypes: ['content-node.audio.music.generate'],
    specs: [
      {
        id: 'score',
        label: '背景音乐',
        description: '约 20 秒',
        billingMode: 'fixed',
        salePoints: 5,
        inputTypes: ['text'],
        outputTypes: ['audio'],
      },
    ],
  },
  {
    id: 'tessary-transcribe-scribe',
    title: '清音 · 转写',
    description: '把一段 MP3 或 WAV 录音转写成文字。',
    capability: 'audio',
    taskTypes: ['content-node.audio.transcribe'],
    specs: [
      {
        id: 'transcribe',
        label: '录音转写',
        description: '按次计费',
        billingMode: 'fixed',
        salePoints: 0.5,
        inputTypes: ['audio'],
        outputTypes: ['text'],
      },
    ],
  },
]

/**
 * Shared by both text models, though only the first also answers assistant turns.
 */
const TEXT_TASKS = ['content-node.text.generate', 'assistant.chat']

/**
 * Both rates are per thousand tokens, and 0.01 is the least charge. With rates of 0.2 and 0.8,
 * 1000 tokens in and 500 out cost 0.2 + 0.4 = 0.6 points.
 */
const tokenSpec = (inputTokenPoints: number, outputTokenPoints: number): Spec => ({
  id: 'standard',
  label: '标准',
  description: '按用量计费',
  billingMode: 'token',
  salePoints: 0.01,
  inputTokenPoints,
  outputTokenPoints,
})

/**
 * No contextTokens is given here: takesModelTurns makes the catalogue add turn fields, and these
 * include a context size taken from the model terms.
 */
const TEXT_MODEL: Model = {
  id: 'tessary-text-writer',
  title: '演练模型',
  description: '不是真正的语言模型：只按固定规则听懂几种画布请求，供试用助手。',
  capability: 'assistant',
  taskTypes: TEXT_TASKS,
  inputCapabilities: { text: true, image: true },
  takesModelTurns: true,
  specs: [tokenSpec(0.2, 0.8)],
}

/**
 * Without takesModelTurns the catalogue adds no turn fields, so this model has to state its
 * context size itself.
 */
const BRIEF_TEXT_MODEL: Model = {
  id: 'tessary-text-brief',
  title: '文思 · 速记',
  description: '写短句和标题，不支持助手任务。',
  capability: 'assistant',
  badges: ['快速'],
  taskTypes: TEXT_TASKS,
  inputCapabilities: { text: true },
  contextTokens: 32_000,
  specs: [tokenSpec(0.1, 0.4)],
}

/**
 * The writer must stay ahead of the brief model, since the first of a capability becomes the
 * default: the brief one cannot take assistant turns.
 */
export const FIRST_PATH_MODELS: readonly Model[] = [
  ...IMAGE_MODELS,
  ...VIDEO_MODELS,
  ...AUDIO_MODELS,
  TEXT_MODEL,
  BRIEF_TEXT_MODEL,
]

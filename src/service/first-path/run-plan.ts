/*
 * Turns a parsed request into a work order and the charge for it. planRun resolves the offer,
 * refuses what the model or its references do not allow, builds the order for the model's
 * capability and then prices it. The price comes last because seconds and output tokens are read
 * from the finished order. A check that fails throws a refusal, so a plan is returned only after
 * the checks have passed.
 */
import {
  mutuallyExclusiveReferenceConflict,
  referenceKindsSatisfyCapacityPools,
} from '#shared/models/references/reference-fit.ts'
import { resolveModelReferencePolicy } from '#shared/models/references/reference-policy.ts'
import { codePointLength } from '#shared/kit/values.ts'
import type { Charge } from '../accounts/billing.ts'
import { type Offer, resolveOffer } from '../catalog/models.ts'
import { priceOf, type Usage } from '../catalog/prices.ts'
import { refusal } from '../http/route.ts'
import { pictureSize, videoSize } from '../media/sizes.ts'
import { SAMPLE_TRANSCRIPT, sampleAnswer, secondsToSpeak, tokensIn } from '../media/texts.ts'
import type { WorkOrder } from '../media/work-orders.ts'
import type { RunRequest } from './run-request.ts'

const DEFAULT_PICTURE_SIDE = 1024
const DEFAULT_VIDEO_SIDE = 720
/**
 * Counts only when the request names no length and the spec lists none. A spec with the options 8
 * and 10 gives 8 seconds, not this value.
 */
const DEFAULT_VIDEO_SECONDS = 5
const DEFAULT_MUSIC_SECONDS = 20

export interface RunPlan extends Offer {
  readonly order: WorkOrder
  readonly charge: Charge
}

const unsupported = (hint: string) => refusal(400, 'INPUT_NOT_SUPPORTED', hint)

/** The request's choice when it is on offer; without a choice, the first on offer. */
function offered<Value>(choice: Value | undefined, options: readonly Value[] = [], what: string): Value | undefined {
  // A missing list counts as empty: any explicit choice is then refused, and no choice gives
  // undefined, which is why callers add their own default. With the options 16:9 and 1:1, no
  // choice gives 16:9, 1:1 gives itself and 4:3 throws.
  if (choice === undefined || options.includes(choice)) return choice ?? options[0]
  throw unsupported(`所选规格不支持这个${what}，请重新选择。`)
}

function assertReferencesFit({ references, input }: RunRequest, { model, spec }: Offer): void {
  const inputMode = input.videoInputMode
  const referenceKinds = references.map((reference) => reference.kind)
  const policy = resolveModelReferencePolicy({ ...model, selectedSpec: spec, inputMode })
  const { constraints } = model.capabilityProfile ?? {}
  const use = { constraints, inputMode, referenceKinds, generateAudio: input.audioEnabled }
  // All four tests must hold: the total, the limit of each kind, the shared capacity pools and the
  // exclusions between kinds. If the limit for images is 2, two images and a video pass the second
  // test for images, while a third image fails it.
  const fits =
    references.length <= policy.totalLimit &&
    referenceKinds.every((kind) => referenceKinds.filter((other) => other === kind).length <= policy.limits[kind]) &&
    referenceKindsSatisfyCapacityPools(referenceKinds, policy, inputMode) &&
    mutuallyExclusiveReferenceConflict(use).length === 0
  if (!fits) throw unsupported('这些参考素材不能用于所选模型，请调整后再生成。')
}

function pictureOrder({ aspectRatio, input }: RunRequest, { model, spec }: Offer, seed: string): WorkOrder {
  const ratio = offered(aspectRatio, spec.supportedAspectRatios, '画面比例') ?? '1:1'
  const size = pictureSize(ratio, spec.side ?? DEFAULT_PICTURE_SIDE)
  const count = model.makesGrid ? 4 : 1
  return { kind: 'image', ...size, prompt: input.prompt, seed, format: 'png', count, withGrid: model.makesGrid }
}

function videoOrder({ aspectRatio, input }: RunRequest, { spec }: Offer, seed: string): WorkOrder {
  const ratio = offered(aspectRatio, spec.supportedAspectRatios, '画面比例') ?? '16:9'
  // For the sound, the spec's own audioEnabled wins whenever it is set, even against the request.
  // Only without it does the request count, and then only if the spec supports audio.
  return {
    kind: 'video',
    ...videoSize(ratio, spec.side ?? DEFAULT_VIDEO_SIDE),
    prompt: input.prompt,
    seed,
    seconds: offered(input.durationSeconds, spec.durationOptions, '时长') ?? DEFAULT_VIDEO_SECONDS,
    withSound: spec.audioEnabled ?? (spec.audioSupported === true && input.audioEnabled === true),
  }
}

function spokenSeconds({ input }: RunRequest, { spec }: Offer): number {
  const { voiceOptions, ...ranges } = spec.audioControls ?? {}
  // Called only for its refusal; the returned voice is not needed for the length. A spec without
  // voice options refuses any named voice.
  offered(
    input.voice,
    voiceOptions?.map((option) => option.value),
    '音色',
  )
  // The name of a control leads to its range, so speed is held against speedRange. Both ends are
  // allowed: in a range from 0.5 to 2, the value 2 passes and 2.1 throws. A value for a control
  // without a range is refused too.
  for (const control of ['speed', 'pitch', 'volume'] as const) {
    const [value, range] = [input[control], ranges[`${control}Range`]]
    if (value === undefined || (range && value >= range.min && value <= range.max)) continue
    throw unsupported('语速、音调或音量超出了可用范围。')
  }
  return secondsToSpeak(input.prompt, input.speed)
}

function audioOrder(run: RunRequest, offer: Offer, seed: string): WorkOrder {
  const isMusic = run.taskType.includes('.music.')
  // Music takes the requested length and skips the voice checks. Speech ignores durationSeconds,
  // because its length follows from the prompt and the speed.
  const seconds = isMusic ? (run.input.durationSeconds ?? DEFAULT_MUSIC_SECONDS) : spokenSeconds(run, offer)
  return { kind: 'audio', seed, format: run.input.format ?? 'mp3', seconds }
}

const textOrder = ({ input }: RunRequest): WorkOrder => ({ kind: 'text', text: sampleAnswer(input.prompt) })

const ORDER_OF_CAPABILITY = { image: pictureOrder, video: videoOrder, audio: audioOrder, assistant: textOrder }

function orderFor(run: RunRequest, offer: Offer, seed: string): WorkOrder {
  // Must come before the prompt check, since a transcription works from audio and may have an
  // empty prompt.
  if (run.taskType.endsWith('.transcribe')) {
    if (!run.input.audioUrl) throw unsupported('音频转写需要一段音频。')
    return { kind: 'text', text: SAMPLE_TRANSCRIPT }
  }
  // The prompt was trimmed when the request was read, so one made of spaces alone is refused here
  // as well.
  if (run.input.prompt === '') throw unsupported('请先填写提示词。')
  return ORDER_OF_CAPABILITY[offer.model.capability](run, offer, seed)
}

function usageOf({ input, references }: RunRequest, order: WorkOrder): Usage {
  // Picture and text orders have no seconds, and only text orders have token counts. For a
  // transcription the output tokens are those of the transcript.
  return {
    seconds: 'seconds' in order ? order.seconds : undefined,
    characters: codePointLength(input.prompt),
    referenceKinds: references.map((reference) => reference.kind),
    ...(order.kind === 'text' && { inputTokens: tokensIn(input.prompt), outputTokens: tokensIn(order.text) }),
  }
}

/** Checks a request against the catalogue and says what it makes and costs. Quote and run share it. */
export function planRun(run: RunRequest, seed: string): RunPlan {
  const offer = resolveOffer(run)
  const { model, spec } = offer
  if (model.generationRun || run.capability !== model.capability || !model.taskTypes.includes(run.taskType)) {
    throw refusal(400, 'TASK_TYPE_NOT_ALLOWED', '这个模型不支持此类任务。')
  }
  if (run.stream && model.capability !== 'assistant') throw unsupported('只有文本模型支持流式输出。')
  assertReferencesFit(run, offer)
  const order = orderFor(run, offer, seed)
  const usage = usageOf(run, order)
  // The price is worked out from the full usage, but the charge records token counts only when the
  // spec bills by token.
  const charge = {
    cost: priceOf(spec, usage),
    billingMode: spec.billingMode,
    capability: model.capability,
    model: model.title,
    specId: spec.id,
    taskType: run.taskType,
    prompt: run.input.prompt,
    ...(spec.billingMode === 'token' && { inputTokens: usage.inputTokens, outputTokens: usage.outputTokens }),
  }
  return { ...offer, order, charge }
}

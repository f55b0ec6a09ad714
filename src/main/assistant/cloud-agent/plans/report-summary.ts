/*
 * Turns the stored outcome of a canvas action into one fixed sentence in Chinese. Status is looked
 * at first, then the failure code; for a failed creation the chosen configuration is compared with
 * the capability catalogue in the run's canvas summary, to name what could have been chosen
 * instead. The comparison goes from model to spec to single settings and stops at the first level
 * that does not fit. Where it finds nothing, the general message for the code is used. The store
 * variant fetches the canvas summary first and then puts the sentence into the report.
 */
import { readAssistantNodeCapabilityViewV1 } from '#shared/assistant/capabilities/capability-view.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import type { NodeConfigurationRequest } from '#shared/assistant/catalogue/types.ts'
import { CONFIGURATION_SNAPSHOT_CHANGED_SUMMARY } from '#shared/assistant/provider/report-texts.ts'
import { orNull } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, codePointLength, unique, type UnknownRecord } from '#shared/kit/values.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import type { CreateNodeIntent, ProviderCanvasExecutionIntent } from './canvas-tool-intent.ts'
import {
  CREATE_INTENT_SCHEMA,
  CREATED_KIND_LABELS,
  isPublicFailureCode,
  PUBLIC_FAILURE_MESSAGES,
} from './tool-arguments.ts'

// The one sentence that user and model read of an action's outcome. It comes from the stored facts, never from the words
// of the page, and is part of the stored report.

const MAX_OPTIONS = 8
/**
 * This and the limits below count code points, not UTF-16 units or bytes.
 */
const MAX_OPTION_LENGTH = 32
const MAX_OPTIONS_LENGTH = 80
const MAX_SUMMARY_LENGTH = 240

/** Of a report, the facts that decide its summary. */
export interface ReportedOutcome {
  readonly status: string
  readonly mutationCount: number
  readonly code?: string
  readonly summary?: string
}

/**
 * Joins distinct, non-empty strings in their given order and skips other values. The first text
 * that does not fit ends the list, even if a later one is shorter. With three texts of 32 code
 * points, two are joined to 65 with their separator, and the third would make 97, over the limit
 * of 80.
 */
export function optionText(values: readonly unknown[], whenEmpty = '请重新读取当前设置'): string {
  const texts = unique(values.filter((value): value is string => typeof value === 'string' && value !== ''))
  let joined = ''
  for (const text of texts.slice(0, MAX_OPTIONS)) {
    // Array.from splits by code point, so the cut cannot fall inside a surrogate pair.
    const option = Array.from(text).slice(0, MAX_OPTION_LENGTH).join('')
    if (codePointLength(joined) + codePointLength(option) > MAX_OPTIONS_LENGTH) break
    joined = joined === '' ? option : `${joined}、${option}`
  }
  return joined || whenEmpty
}

const AUDIO_LABELS = {
  language: '语言',
  voiceChoiceId: '声线',
  formatChoiceId: '格式',
  speed: '语速',
  pitch: '音调',
  volume: '音量',
  voiceDescription: '音色描述',
} as const
const LANGUAGES: Readonly<Record<string, string>> = { auto: '自动', zh: '中文', en: '英文' }

const labelsOf = (choices: unknown) => asList(choices).map((choice) => asRecord(choice).label)
const offers = (choices: unknown, choiceId: string) =>
  asList(choices).some((choice) => asRecord(choice).choiceId === choiceId)

/** What the spec has against one of the chosen values; nothing when it offers it. */
function pictureProblems(spec: UnknownRecord, { aspectRatio, durationId, generateAudio }: NodeConfigurationRequest) {
  const [ratios, durations] = [asList(spec.aspectRatios), asList(spec.durationIds)]
  return [
    aspectRatio !== undefined && !ratios.includes(aspectRatio) && `画面比例可选：${optionText(ratios)}`,
    durationId !== undefined && !durations.includes(durationId) && `时长可选：${optionText(durations)}`,
    generateAudio === true && spec.canGenerateAudio !== true && '当前规格不能生成声音',
  ]
}

/**
 * Goes through the fields in the order of AUDIO_LABELS, which is also the order of the problems in
 * the sentence. A field that was not set gives no problem.
 */
function audioProblems(spec: UnknownRecord, configuration: NodeConfigurationRequest) {
  const { formats, languages, voices } = spec
  const fields = Object.keys(AUDIO_LABELS) as (keyof typeof AUDIO_LABELS)[]
  return fields.map((field) => {
    const value = configuration[field]
    const label = AUDIO_LABELS[field]
    if (value === undefined) return false
    // Comes before the value tests: for a field that the spec does not take at all, a list of
    // options or a range would mislead.
    if (!asList(spec.fields).includes(field)) return `当前规格不能设置${label}`
    if (field === 'voiceChoiceId')
      return !offers(voices, value as string) && `${label}可选：${optionText(labelsOf(voices))}`
    if (field === 'formatChoiceId')
      return !offers(formats, value as string) && `${label}可选：${optionText(labelsOf(formats))}`
    if (field === 'language') {
      const options = asList(languages)
      // A language code without a label becomes undefined and is dropped by optionText; if none
      // has a label, the fallback text is shown.
      return !options.includes(value) && `${label}可选：${optionText(options.map((each) => LANGUAGES[each as string]))}`
    }
    // A range is tested only when both bounds are there and the value is a number. With bounds 1
    // and 2, a speed of 3 gives the range sentence and a speed of 2 gives nothing.
    const { max, min } = asRecord(asRecord(spec.ranges)[field]) as { max?: number; min?: number }
    const isOutside =
      typeof value === 'number' && min !== undefined && max !== undefined && (value < min || value > max)
    return isOutside && `${label}范围：${min} 至 ${max}`
  })
}

/** Nothing when every choice is offered, or when the catalogue cannot be read. */
function configurationFailureSummary(intent: CreateNodeIntent, safeCanvasSummary: unknown): string | null {
  const { configuration, kind } = intent.arguments
  if (!configuration || kind === 'text' || !safeCanvasSummary) return null
  // A view that cannot be read becomes an empty record. For the first view this means no models
  // list, and so no sentence about the configuration.
  const view = (choice: object) =>
    orNull(() => readAssistantNodeCapabilityViewV1(safeCanvasSummary, { kind, ...choice })) ?? {}
  const all: UnknownRecord = view({})
  const usual = asRecord(all.defaultSelection)
  const modelChoiceId = configuration.modelChoiceId ?? usual.modelChoiceId
  if (!Array.isArray(all.models) || typeof modelChoiceId !== 'string') return null
  const sentence = (problems: readonly (string | false)[]) => {
    // A problem that is too long is skipped, and a shorter one after it may still get in. Text and
    // problem together stay at 238 code points or fewer, which leaves room for the separator and
    // the full stop within 240.
    let text = '没有创建节点'
    for (const problem of problems) {
      if (problem && codePointLength(text) + codePointLength(problem) < MAX_SUMMARY_LENGTH - 1) text += `；${problem}`
    }
    // The opening words hold no such separator, so finding one shows that at least one problem was
    // added.
    return text.includes('；') ? `${text}。` : null
  }
  // The specs hang on the model and the settings on the spec, so a wrong model is reported alone.
  if (!offers(all.models, modelChoiceId)) return sentence([`模型可选：${optionText(labelsOf(all.models))}`])
  const ofModel: UnknownRecord = view({ modelChoiceId })
  // The default selection names a spec for its own model only; for another model, that model's
  // default is used.
  const usualSpec =
    modelChoiceId === usual.modelChoiceId ? usual.specChoiceId : asRecord(ofModel.model).defaultSpecChoiceId
  const specChoiceId = configuration.specChoiceId ?? usualSpec
  if (typeof specChoiceId !== 'string' || !offers(ofModel.specs, specChoiceId)) {
    return sentence([`规格可选：${optionText(labelsOf(ofModel.specs))}`])
  }
  const spec = asRecord(asRecord(view({ modelChoiceId, specChoiceId })).spec)
  // Text nodes have left above, so what is not audio is tested as a picture or video
  // configuration.
  return sentence(kind === 'audio' ? audioProblems(spec, configuration) : pictureProblems(spec, configuration))
}

export function canonicalAssistantProviderCanvasReportSummaryV1(
  report: ReportedOutcome,
  intent: ProviderCanvasExecutionIntent,
  safeCanvasSummary?: unknown,
): string {
  const { code, mutationCount, status, summary } = report
  const isCreation = intent.schema === CREATE_INTENT_SCHEMA
  if (status === 'verified') {
    if (!isCreation) return `已核对 ${mutationCount} 个节点的画布变更。`
    return `已创建${CREATED_KIND_LABELS[intent.arguments.kind]}节点并完成画布核对。`
  }
  if (status === 'already-arranged') return '当前选择已经符合目标排列。'
  if (status === 'recovery-required') return '画布执行结果需要核对；系统不会自动重试。'
  if (code === 'CANVAS_ACTION_FAILED' && isCreation) {
    // The one text of the report that is let through, and only because it equals a fixed constant.
    if (summary === CONFIGURATION_SNAPSHOT_CHANGED_SUMMARY) return summary
    const failure = configurationFailureSummary(intent, safeCanvasSummary)
    if (failure) return failure
  }
  return isPublicFailureCode(code) ? PUBLIC_FAILURE_MESSAGES[code] : '画布操作没有完成，本次未确认任何修改。'
}

export interface StartDescriptorReader {
  readonly readStartDescriptor: (input: {
    readonly scope: RunScope
    readonly requestId: string
  }) => Promise<
    | { readonly status: 'ok'; readonly descriptor: Pick<ProviderStartDescriptor, 'safeCanvasSummary'> }
    | { readonly status: 'missing' | 'corrupt' }
  >
}

export interface StoredReportInput<Report extends ReportedOutcome> {
  readonly report: Report & { readonly resultDigest?: string }
  readonly intent: ProviderCanvasExecutionIntent
  readonly store: StartDescriptorReader
  readonly scope: RunScope
  readonly requestId: string
}

/** The report with its own summary. What the run was told of its nodes is read only where the summary needs it. */
export async function canonicalAssistantProviderCanvasReportFromStoreV1<Report extends ReportedOutcome>(
  input: StoredReportInput<Report>,
): Promise<Omit<Report, 'resultDigest'> & { readonly summary: string }> {
  const { intent, report, requestId, scope, store } = input
  let safeCanvasSummary: unknown
  // The same two conditions guard the configuration sentence in the summary function. If they
  // drift apart, the summary is read for nothing or is absent where it is needed.
  if (report.code === 'CANVAS_ACTION_FAILED' && intent.schema === CREATE_INTENT_SCHEMA) {
    const started = await store.readStartDescriptor({ scope, requestId })
    // A missing or corrupt descriptor is no error here: the summary stays undefined and the
    // general failure message is used. The same happens when the stored summary does not pass its
    // cleaner.
    if (started.status === 'ok') {
      safeCanvasSummary = orNull(() => cleanAssistantSafeCanvasSummaryV1(started.descriptor.safeCanvasSummary))
    }
  }
  // The summary may be replaced below, so a digest that came with the report is not carried over.
  const { resultDigest: _digest, ...facts } = report
  const summary = canonicalAssistantProviderCanvasReportSummaryV1(report, intent, safeCanvasSummary)
  // The summary is spread in last and so takes the place of any that the report brought along.
  return { ...facts, summary }
}

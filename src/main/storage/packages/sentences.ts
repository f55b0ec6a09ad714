import { asRecord, asText } from '#shared/kit/values.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { sentenceOf } from '../projects/sentences.ts'

// A failure inside the packages names a code and a place in a file. The user hears what is wrong, and of which node.

const RUNNING_TASK = '画布仍有生成或助手任务，请等待任务结束后重试。'

/** Why a canvas is not copied now. */
export const RUN_REFUSALS = {
  'running-task': RUNNING_TASK,
  'state-unverified': '尚未确认画布的运行状态，请打开画布后重试。',
} as const

const NO_SPACE = '磁盘空间不足，请清理空间后重试。'
const DAMAGED = '这个文件已损坏或不完整，无法导入。'
const FOREIGN = '内容包含当前版本无法识别的部分，无法继续。'
const CHANGED = '文件在操作期间发生变化，请重试。'

/** The first that matches. */
const SENTENCES: readonly (readonly [code: RegExp, sentence: string])[] = [
  [/SPACE_INSUFFICIENT|^ENOSPC$/, NO_SPACE],
  [/^PORTABLE_EXECUTION_/, RUNNING_TASK],
  [/REFERENCE_MISSING$/, '画布使用的文件已经不在原位置。'],
  [/REFERENCE_EXTERNAL$/, '画布使用了画布文件夹以外的文件或网络地址，请重新导入该素材。'],
  [
    /REFERENCE_(?:UNSAFE|EXCLUDED|FORBIDDEN_MANAGED|EMPTY|ALIAS_\w+)$/,
    '画布使用的文件无法安全地一起带走，请重新导入该素材。',
  ],
  [/MATERIALIZE_LIMIT|ENTRY_COUNT|SIZE_EXCEEDED/, '内容超过单个文件包的上限。'],
  [
    /^PORTABLE_PATH_(?:WINDOWS|LIMIT|UNICODE)|COLLISION/,
    '文件的名称在其他系统上无法使用，请重命名这个文件，再重新导入该素材。',
  ],
  [/^PORTABLE_TEXT_\w+_RECOVERY/, '有文本节点的内容需要先在画布中修复。'],
  [/^PORTABLE_COPY_(?:LOCATOR|SOURCE_(?:LOCATOR|UNVERIFIED|NOT_FOUND))/, '没有找到要复制的画布，请刷新后重试。'],
  [/^PORTABLE_COPY_SOURCE_AMBIGUOUS$/, '项目中有多张画布使用相同的身份，请先分别打开它们再重试。'],
  [/^PORTABLE_COPY_(?:TARGET_UNVERIFIED|PROJECT_)/, '目标项目无法确认，请重新打开项目后重试。'],
  [/CHANGED$/, CHANGED],
  [/^PORTABLE_(?:MAGIC|FORMAT|KIND|MANIFEST|FRAME|DIGEST|TRAILING|ENTRY|TOTAL|SOURCE)/, DAMAGED],
  [/^PORTABLE_(?:RAW|OWNERSHIP|FIELD|SCHEMA|OPAQUE|GRAPH|NODE|CLOSURE|PATH|COMPATIBILITY|EXCLUSIONS)/, FOREIGN],
]

export interface NamedPlace {
  /** Of a project's canvases. */
  readonly canvas?: string
  readonly node?: string
  readonly file?: string
}

export function packageSentence(error: unknown, fallback: string, place: NamedPlace = {}): string {
  const code = errorCode(error) ?? /^[A-Z][A-Z_]+/.exec(errorMessage(error))?.[0] ?? ''
  const own = sentenceOf(error, '').trim()
  const isForUsers = own !== '' && !/^[A-Z]/.test(own)
  const sentence = isForUsers ? own : (SENTENCES.find(([pattern]) => pattern.test(code))?.[1] ?? fallback)
  const { canvas, node, file } = place
  const named = [canvas && `画布“${canvas}”`, node && `节点“${node}”`, file && `文件“${file}”`].filter(Boolean)
  return named.length > 0 ? `${named.join('，')}：${sentence}` : sentence
}

const lastNameOf = (path: unknown) => asText(path).split(/[\\/]/).at(-1) || undefined

function valueAt(payload: unknown, jsonPath: string): unknown {
  const memberOf = (owner: unknown, key: string): unknown =>
    typeof owner === 'object' && owner !== null ? Reflect.get(owner, key) : undefined
  const keys = jsonPath.split(/[.[\]]+/).slice(1)
  return keys.filter(Boolean).reduce(memberOf, payload)
}

/** The node and the file that a failure's place in a canvas names. */
export function placeIn(payload: unknown, jsonPath: string): NamedPlace {
  // Two canvases of a project disagree about a file: its own path is the place.
  if (!jsonPath.startsWith('$')) return { file: lastNameOf(jsonPath) }
  const node = /^\$\.draft\.v2Canvas\.nodes\[\d+\]/.exec(jsonPath)?.[0]
  if (!node) return {}
  const { displayName, title, fileName } = asRecord(valueAt(payload, `${node}.data`))
  const file = lastNameOf(valueAt(payload, jsonPath))
  return { node: asText(displayName) || asText(title) || asText(fileName) || undefined, file }
}

import { asRecord, asText } from '#shared/kit/values.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { sentenceOf } from '../projects/sentences.ts'

// A failure inside the packages names a code and a place in a file. The user hears what is wrong, and of which node.

export const RUNNING_TASK = '画布仍有生成或助手任务，请等待任务结束后重试。'
export const STATE_UNVERIFIED = '尚未确认画布的运行状态，请打开画布后重试。'

const NO_SPACE = '磁盘空间不足，请清理空间后重试。'
const DAMAGED = '这个文件已损坏或不完整，无法导入。'
const FOREIGN = '这个文件包含当前版本无法识别的内容，无法导入。'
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
  [/^PORTABLE_PATH_(?:WINDOWS|LIMIT|UNICODE)|COLLISION/, '有文件的名称在其他系统上无法使用，请重命名后重试。'],
  [/^PORTABLE_TEXT_\w+_RECOVERY/, '有文本节点的内容需要先在画布中修复。'],
  [/CHANGED$/, CHANGED],
  [/^PORTABLE_(?:MAGIC|FORMAT|KIND|MANIFEST|FRAME|DIGEST|TRAILING|ENTRY|TOTAL|SOURCE)/, DAMAGED],
  [/^PORTABLE_(?:RAW|OWNERSHIP|FIELD|SCHEMA|OPAQUE|GRAPH|NODE|CLOSURE|PATH|COMPATIBILITY|EXCLUSIONS)/, FOREIGN],
]

export interface NamedPlace {
  readonly node?: string
  readonly file?: string
}

export function packageSentence(error: unknown, fallback: string, place: NamedPlace = {}): string {
  const code = errorCode(error) ?? /^[A-Z][A-Z_]+/.exec(errorMessage(error))?.[0] ?? ''
  const sentence = SENTENCES.find(([pattern]) => pattern.test(code))?.[1] ?? sentenceOf(error, fallback)
  const named = [place.node && `节点“${place.node}”`, place.file && `文件“${place.file}”`].filter(Boolean)
  return named.length > 0 ? `${named.join('，')}：${sentence}` : sentence
}

/** The node and the file that a failure's place in a canvas names. */
export function placeIn(payload: unknown, error: unknown): NamedPlace {
  const jsonPath = asText(asRecord(error).jsonPath)
  const index = /^\$\.draft\.v2Canvas\.nodes\[(\d+)\]/.exec(jsonPath)?.[1]
  if (index === undefined) return {}
  const nodes = asRecord(asRecord(asRecord(payload).draft).v2Canvas).nodes
  const data = asRecord(asRecord(Array.isArray(nodes) ? nodes[Number(index)] : null).data)
  const value = jsonPath
    .split(/[.[\]]+/)
    .slice(1)
    .filter(Boolean)
    .reduce<unknown>(
      (owner, key) => (typeof owner === 'object' && owner !== null ? Reflect.get(owner, key) : undefined),
      payload,
    )
  const fileName = asText(value).split(/[\\/]/).at(-1)
  return {
    node: asText(data.displayName) || asText(data.title) || asText(data.fileName) || undefined,
    file: fileName || undefined,
  }
}

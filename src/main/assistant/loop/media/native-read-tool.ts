/*
 * Extends the node-reading tool so that the model can ask for a node's original medium through a
 * media argument. The tool's description and parameters are widened, and withMediaReads gets a
 * form that recognises such calls, checks them, finds or captures the medium through the domain,
 * presents it and words the failures.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { asText } from '#shared/kit/values.ts'
import { isPlainObject, matches } from '#shared/kit/records.ts'
import type { ToolMediaSource } from '../../records/media/types.ts'
import type { NodeReadTool } from '../canvas-tools/reading/types.ts'
import { type MediaReadNeeds, withArgumentForm, withMediaReads } from './media-read-tool.ts'

export interface NativeMediaReadDomain {
  readonly find: (source: ToolSource) => Promise<ToolMediaSource | undefined>
  readonly capture: (source: ToolSource, nodeId: string, signal: AbortSignal) => Promise<ToolMediaSource>
  readonly present: (source: ToolSource, medium: ToolMediaSource) => Promise<void>
}

export interface NativeMediaReadOptions extends MediaReadNeeds {
  readonly tool: NodeReadTool
  readonly domain: NativeMediaReadDomain
  /** The tool reads saved transcripts. */
  readonly transcriptText?: boolean
  /** Null as long as nobody says what the model takes. */
  readonly nativeMediaTypes?: readonly MediaKind[] | null
}

const NAMES: Readonly<Record<MediaKind, string>> = { image: '图片', audio: '音频', video: '视频' }
const TRANSCRIPTS = '已完成音频转写的节点，不传media即可分页读取已保存的完整转写正文。'

/**
 * With null the text names all three kinds. With a list it names just those, so image and audio
 * give 图片、音频.
 */
const describe = (types: readonly MediaKind[] | null, transcriptText: boolean): string =>
  `读取节点的文字、提示词、表格或关系。需要查看原始${types?.map((type) => NAMES[type]).join('、') ?? '图片、视频或音频'}时，传nodeRef和media=native；原素材会作为本工具结果供当前模型继续理解，只支持已协商的原生类型，不会另调识别模型。不传media则仅读取文字资料，cursor分页不与media混用。${transcriptText ? TRANSCRIPTS : ''}`

/**
 * Tried from the top, and the first match wins. The last pattern matches any string, so explain
 * finds a text for every reason; a new entry must stand before it to have an effect.
 */
const EXPLANATIONS: readonly (readonly [RegExp, string])[] = [
  [/REMOTE_MEDIA_LIMIT/, '远程素材超过本次可读取的大小，请导入较小的原件后再试。'],
  [/REMOTE_MEDIA_TIMEOUT/, '读取远程原件超时，本次没有继续使用它。'],
  [/REMOTE_MEDIA_REDIRECT/, '远程链接暂不支持直接读取，请先导入原文件。'],
  [/NOT_QUALIFIED|MODE_UNAVAILABLE/, '当前任务未开放这类原生素材输入，本次没有上传素材，也不会另调识别模型。'],
  [/SOURCE_CHANGED|SOURCE_CONFLICT/, '素材在读取期间发生变化，本次没有继续使用它，请重新选择后再查看。'],
  [/(?:)/, '本次未能读取原始素材，请检查原文件是否仍然可用。'],
]

/**
 * Exactly two keys are allowed, so a call that adds a cursor is invalid and paging cannot be mixed
 * with a native read.
 */
const isNativeRead = (args: JsonObject): boolean =>
  isPlainObject(args) &&
  Object.keys(args).length === 2 &&
  args.media === 'native' &&
  matches(args.nodeRef, /^node-[0-9a-f]{64}$/)

/** `canvas_read_node` shows the model the original of a node when it asks for that. */
export function wrapNativeMediaReadTool(options: NativeMediaReadOptions): NodeReadTool {
  const { tool, domain, transcriptText = false, nativeMediaTypes = null } = options
  // The added argument form asks for nodeRef and media and nothing more, the same rule that
  // isNativeRead applies to the call itself. The two must change together.
  const declaration = {
    description: describe(nativeMediaTypes, transcriptText),
    parameters: withArgumentForm(
      tool.parameters,
      'media',
      { type: 'string', enum: ['native'] },
      { required: ['nodeRef', 'media'], maxProperties: 2 },
    ),
  }
  const form = {
    code: 'HARNESS_NATIVE_MEDIA',
    // Tests that the argument is there, not its value: media set to another word still counts as a
    // request for media, which isValid then turns down.
    asks: (args: JsonObject) => Object.hasOwn(args, 'media'),
    isValid: isNativeRead,
    find: domain.find,
    present: domain.present,
    explain: (reason: string) => EXPLANATIONS.find(([pattern]) => pattern.test(reason))![1],
  }
  return withMediaReads(
    tool,
    declaration,
    {
      ...form,
      async capture(source, { call, state, signal }) {
        // The model knows a node by its reference, while the domain works with node ids, so the
        // reference is resolved against the state first.
        const { nodeId } = await tool.resolveNode(state, asText(call.args.nodeRef))
        return domain.capture(source, nodeId, signal)
      },
    },
    options,
  )
}

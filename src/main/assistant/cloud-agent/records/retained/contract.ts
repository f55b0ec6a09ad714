/*
 * Turns a tool name and the argument text of a call into a result body of a fixed shape.
 * cleanArguments parses and judges the text: its null stands for ARGUMENTS_INVALID, while its
 * cleaned arguments go to readBody for the two reading tools or to committedBody for the title and
 * the prompt. The functions keep no state and commit nothing themselves, which lets a stored
 * outcome be compared with a freshly built body. That comparison is why wording and member names
 * count as much as the status.
 */
import {
  projectAssistantInitialCanvasSummaryV2,
  QUERY_INVALID,
} from '#shared/assistant/capabilities/capability-view.ts'
import { readAssistantNodeCapabilityViewV2 } from '#shared/assistant/capabilities/capability-read.ts'
import { SNAPSHOT_INVALID } from '#shared/assistant/capabilities/media-snapshot.ts'
import { isValidModelThreadTitle } from '#shared/assistant/runtime/thread-titles.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import { getAssistantToolCapabilityV2 } from '../../catalogue/catalogues.ts'
import { assertDeclaredArguments } from '../../catalogue/declared-arguments.ts'
import {
  PRESENT_PROMPT_TOOL_NAME as PROMPT,
  READ_CONTEXT_TOOL_NAME as CONTEXT,
  READ_NODE_CAPABILITIES_TOOL_NAME as CAPABILITIES,
  THREAD_TITLE_TOOL_NAME as TITLE,
} from '../../catalogue/tool-names.ts'
import type { ProviderStartDescriptor } from '../../types.ts'
import { isPromptContent, isPromptLabel } from './prompt-texts.ts'

// The four tools that the main process answers itself, and every answer that they can give. An answer is worked out again
// whenever its run is read: a changed text or rule would make the runs that hold it unreadable.

export const NAMES = Object.freeze([CONTEXT, CAPABILITIES, TITLE, PROMPT] as const)
/**
 * These two answer from the start descriptor alone, so their result can be worked out without
 * asking the thread.
 */
export const READING_NAMES = Object.freeze([CONTEXT, CAPABILITIES] as const)

export type RetainedTool = (typeof NAMES)[number]
export type FailureReason =
  | 'ARGUMENTS_INVALID'
  | 'CAPABILITY_UNAVAILABLE'
  | 'THREAD_NOT_ELIGIBLE'
  | 'THREAD_COMMIT_ABSENT'

export interface ResultBody extends UnknownRecord {
  readonly status: 'succeeded' | 'failed' | 'rejected'
}

const PROTOCOL = 'tessary-local-tool-result-v2'

/**
 * The permission comes from the catalogue entry of the tool, so a preparation can be checked
 * against it instead of being believed.
 */
export const permissionFor = (tool: RetainedTool): string => getAssistantToolCapabilityV2(tool)!.permission

/**
 * These rules run after the declared schema has passed.
 */
const areMeaningful: Readonly<Record<RetainedTool, (given: UnknownRecord) => boolean>> = {
  [CONTEXT]: () => true,
  // The choices nest: a specification needs a model, and a model needs a media kind. With kind
  // 'image' alone both conditions hold; a specChoiceId without a modelChoiceId fails the second.
  [CAPABILITIES]: ({ kind, modelChoiceId, specChoiceId }) =>
    (modelChoiceId === undefined || isOneOf(kind, MEDIA_KINDS)) &&
    (specChoiceId === undefined || modelChoiceId !== undefined),
  [TITLE]: ({ title }) => isValidModelThreadTitle(title),
  [PROMPT]: ({ content, label }) => isPromptContent(content) && (label === undefined || isPromptLabel(label)),
}

/** Null for arguments that the tool refuses. */
export function cleanArguments(tool: RetainedTool, argumentsText: string): UnknownRecord | null {
  // Throwing sends a schema mismatch through the catch below, the same way out as text that
  // JSON.parse cannot read.
  const refuse = (): never => {
    throw new Error('refused')
  }
  try {
    const given = JSON.parse(argumentsText) as UnknownRecord
    assertDeclaredArguments(given, getAssistantToolCapabilityV2(tool)!.inputSchema, refuse)
    // Frozen before it is handed out, so that nobody alters the arguments after they were judged.
    return areMeaningful[tool](given) ? deepFreeze(given) : null
  } catch {
    return null
  }
}

const succeeded = (tool: RetainedTool, members: UnknownRecord): ResultBody =>
  deepFreeze({ protocol: PROTOCOL, tool, status: 'succeeded', ...members })

const TEXTS: Readonly<Record<RetainedTool, Partial<Record<FailureReason, string>>>> = {
  [CONTEXT]: {
    ARGUMENTS_INVALID: '读取画布不需要参数，请用空对象重新调用。',
    CAPABILITY_UNAVAILABLE: '本轮绑定的画布摘要不可用。',
  },
  [CAPABILITIES]: {
    ARGUMENTS_INVALID: '节点设置读取条件与本轮冻结快照不匹配，请从节点类型这一层重新读取，不能猜测或近似匹配。',
    CAPABILITY_UNAVAILABLE: '本轮绑定的节点设置快照不可用，不能使用旧设置或猜测值。',
  },
  [TITLE]: {
    ARGUMENTS_INVALID: '对话名称须为 3 到 16 个汉字，或 6 到 32 个字母，不含空格、引号和表情，首尾不用标点。',
    THREAD_NOT_ELIGIBLE: '这个对话现在不能由模型命名，保留原来的名称。',
  },
  [PROMPT]: {
    ARGUMENTS_INVALID: '提示词须有内容且不超过 4096 个字；标签须为一行，不超过 12 个汉字。',
    THREAD_NOT_ELIGIBLE: '这个对话现在不能展示提示词。',
    THREAD_COMMIT_ABSENT: '提示词框未保存，可重新发送本次要求。',
  },
}

export function failureBody(tool: RetainedTool, reasonCode: FailureReason): ResultBody {
  // THREAD_COMMIT_ABSENT and CAPABILITY_UNAVAILABLE give 'failed'; the two reasons named here give
  // 'rejected'.
  const status = isOneOf(reasonCode, ['ARGUMENTS_INVALID', 'THREAD_NOT_ELIGIBLE']) ? 'rejected' : 'failed'
  // The reason must be one that TEXTS lists for this tool: THREAD_COMMIT_ABSENT, for example, has
  // a text for the prompt alone.
  return deepFreeze({ protocol: PROTOCOL, tool, status, reasonCode, message: TEXTS[tool][reasonCode]! })
}

/** Says nothing of when the thread took it, nor of what else the thread holds. */
export const committedBody = (tool: RetainedTool, { label, title }: UnknownRecord): ResultBody =>
  succeeded(tool, tool === TITLE ? { title } : { kind: 'prompt', ...(label !== undefined && { label }) })

/**
 * A query that does not fit the snapshot ends as 'rejected', a snapshot that cannot be read as
 * 'failed'.
 */
const READ_FAILURES: Readonly<Record<string, FailureReason>> = {
  [QUERY_INVALID]: 'ARGUMENTS_INVALID',
  [SNAPSHOT_INVALID]: 'CAPABILITY_UNAVAILABLE',
  ASSISTANT_NODE_CAPABILITY_READ_V2_INVALID: 'CAPABILITY_UNAVAILABLE',
}

/** Reads what the run was started with, never the canvas as it is now. */
export function readBody(
  { safeCanvasSummary }: ProviderStartDescriptor,
  tool: RetainedTool,
  given: UnknownRecord,
): ResultBody {
  try {
    return tool === CONTEXT
      ? succeeded(tool, { canvasSummary: projectAssistantInitialCanvasSummaryV2(safeCanvasSummary) })
      : succeeded(tool, { capabilityView: readAssistantNodeCapabilityViewV2(safeCanvasSummary, given) })
  } catch (error) {
    const reason = READ_FAILURES[errorCode(error) ?? '']
    // An error without a code, or with one that is not listed, is thrown on, so an unexpected
    // fault never becomes an answer to the model.
    if (!reason) throw error
    return failureBody(tool, reason)
  }
}

/*
 * Checks the tool grant of the first catalogue and the result of an executed call, and keeps the
 * text of calls as items of the run. A cleaned result goes to `writeResultItem`, whose item id and
 * digest end up in the tool's receipt. When the result is to be posted, `readToolResultText` finds
 * that item again and compares its digest with the receipt. The support object keeps no state of
 * its own; what it writes goes through the runtime support built from the same options.
 */
import { PROVIDER_STREAM_V1_LIMITS } from '#shared/assistant/provider/stream-types.ts'
import { exactRecord, list, matching, oneOf, text } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { assistantToolActivityLabelV1 } from '../catalogue/catalogues.ts'
import { cleanAssistantProviderToolDeclarationsV1 } from '../catalogue/declarations.ts'
import { createAssistantProviderProcessRuntimeSupportV1 } from '../items/runtime-support.ts'
import { providerProcessRuntimeFailV1 } from '../items/runtime-checks.ts'
import { fail, LOCAL_ID, TOOL_RESULTS, type ToolResult } from '../schema/fields.ts'
import type { ProviderProcessToolRecord } from '../types.ts'
import type { RuntimeStorePort } from './ports.ts'
import type { RuntimeToolGrant } from './runtime-input.ts'

// The calls of the first catalogue, and the text that any call's result is posted with.

const PERMISSION = /^[a-z][a-z0-9-]{2,95}$/
/**
 * One frozen value shared by all runs that get no tools.
 */
const NO_TOOLS: RuntimeToolGrant = Object.freeze({
  toolDeclarations: Object.freeze([]),
  toolNames: Object.freeze([]),
  actionPermissions: Object.freeze([]),
})

export interface FirstGrantInput {
  /** Whether the model's stream can carry calls at all. */
  readonly catalogToolEvents: boolean
  /**
   * These three come in unchecked and belong together by position: entry 0 of each describes the
   * same tool.
   */
  readonly declarations: unknown
  readonly toolNames: unknown
  readonly actionPermissions: unknown
}

/** The tools of a run of the first catalogue: as many names and permissions as declarations, in the same order. */
export function cleanRuntimeToolGrantV1(input: FirstGrantInput): RuntimeToolGrant {
  const refuse = (): never => fail('INVALID', 'provider runtime tool grant is invalid')
  const toolDeclarations = cleanAssistantProviderToolDeclarationsV1(input.declarations)
  // Names and permissions are not looked at on this path. Two declared tools on a stream without
  // tool events give an empty grant and no error.
  if (!input.catalogToolEvents || toolDeclarations.length === 0) return NO_TOOLS
  const names = toolDeclarations.map(({ name }) => name)
  // Each name must equal the declared one at the same index: declarations `a`, `b` with names `b`,
  // `a` are refused. A list that is too short passes this step and is caught by the count below.
  const toolNames = list(
    input.toolNames,
    {},
    (name, index) => (name === names[index] ? (name as string) : refuse()),
    refuse,
  )
  // The pattern allows 3 to 96 characters: one lowercase letter, then 2 to 95 letters, digits or
  // hyphens.
  const clean = (permission: unknown) => matching(permission, PERMISSION, refuse)
  const actionPermissions = list(input.actionPermissions, { distinct: true }, clean, refuse)
  // Both counts are needed. With two declarations, two names and one permission, every entry is
  // valid by itself but the second tool would have no permission.
  const isWhole = toolNames.length === names.length && actionPermissions.length === names.length
  return isWhole ? Object.freeze({ toolDeclarations, toolNames, actionPermissions }) : refuse()
}

export interface ExecutionResultV1 {
  readonly status: ToolResult
  readonly receiptId: string
  readonly resultText: string
}

export function cleanExecutionResultV1(value: unknown): ExecutionResultV1 {
  const refuse = (): never => fail('INVALID', 'provider tool execution result is invalid')
  const given = exactRecord(value, ['status', 'receiptId', 'resultText'], refuse)
  // The limit is on bytes, so a text in Chinese reaches it with fewer characters than one in
  // English.
  const resultText = text(given.resultText, { maxBytes: PROVIDER_STREAM_V1_LIMITS.toolResultBytes }, refuse)
  // A text with a NUL character is refused as a whole and not shortened or repaired, so what is
  // stored is what the owner gave.
  return Object.freeze({
    status: oneOf(given.status, TOOL_RESULTS, refuse),
    receiptId: matching(given.receiptId, LOCAL_ID, refuse),
    resultText: resultText.includes('\0') ? refuse() : resultText,
  })
}

/**
 * The methods below split off `toolCallId`, which goes into the item id, and pass the other fields
 * on to the item.
 */
interface OwnCall {
  readonly scope: RunScope
  readonly requestId: string
  readonly providerRunId: string
  readonly toolCallId: string
}

export function createAssistantProviderProcessToolSupportV1(options: {
  readonly runtimeStore: RuntimeStorePort
  readonly clock: () => number
}) {
  const { deterministicItemId, ensureItem, findItem } = createAssistantProviderProcessRuntimeSupportV1(options)

  return Object.freeze({
    /** The whole text, as an item of the run. A repeat writes nothing. */
    async writeResultItem({ toolCallId, ...of }: OwnCall, { status, resultText }: ExecutionResultV1) {
      // The id is derived from the scope and the call, so a repeat aims at the same item.
      // `complete` is true for a failed call too, because its text is whole; only `finishReason`
      // tells the two apart.
      return ensureItem({
        ...of,
        itemId: deterministicItemId('result', of.scope, toolCallId),
        kind: 'result',
        source: 'tool-owner',
        content: resultText,
        complete: true,
        finishReason: status === 'succeeded' ? 'tool-complete' : 'failed',
      })
    },
    /** What the user reads while the call is worked on. */
    async writeRequestItem({ toolCallId, ...of }: OwnCall, name: string, isDone = false): Promise<void> {
      // The id has its own prefix, so this item and the result of the same call stay apart. A
      // later call with `isDone` set aims at the same item as the first. The content is a label
      // made from the tool's name, without its arguments.
      await ensureItem({
        ...of,
        itemId: deterministicItemId('tool', of.scope, toolCallId),
        kind: 'tool',
        source: 'provider-tool-request',
        content: assistantToolActivityLabelV1(name),
        complete: isDone,
        finishReason: 'tool-complete',
      })
    },
    /** To the last character what the receipt was written for. */
    async readToolResultText(scope: RunScope, tool: ProviderProcessToolRecord): Promise<string> {
      const item = tool.resultItemId === undefined ? undefined : await findItem(scope, tool.resultItemId)
      // The item must be completed and its digest must match the one in the receipt. A missing id,
      // a missing item, an unfinished one or a changed text all end in the same error, so a text
      // other than the recorded one is not posted.
      const isRecorded = item?.state === 'completed' && item.contentDigest === tool.resultDigest
      return isRecorded
        ? item.content
        : providerProcessRuntimeFailV1('TOOL_STATE_INVALID', 'tool result text is unavailable')
    },
  })
}

export type ToolSupport = ReturnType<typeof createAssistantProviderProcessToolSupportV1>

/** Whether the tool ran, or its result arrived, cannot be told: the user has to look. */
export const assistantProviderToolRecoveryResultV1 = () =>
  Object.freeze({
    handled: true,
    result: Object.freeze({
      ok: false,
      code: 'PROVIDER_TOOL_RECOVERY_REQUIRED',
      error: '工具的执行结果无法确认，请先检查画布，再继续。',
      recoveryRequired: true,
    }),
  } as const)

/*
 * Turns a raw tool request into a frozen one with checked ids, names and declarations, and
 * computes the execution key and receipt id that belong to it. Cleaners either return the value or
 * throw an error of one family, which the tool owner answers as a rejected call. The arguments
 * stay text at this stage: a tool reads them with `parseArguments` and then checks each value, for
 * which the last cleaners are meant. `isCatalogGrantApproved` works on the cleaned request and
 * compares its tools with the catalogue.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, list, plainRecord } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { isValidModelThreadTitle } from '#shared/assistant/runtime/thread-titles.ts'
import { codePointLength, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { ACTION_CONTRACT } from '../../records/clarifications/prompt.ts'
import { getAssistantToolCapabilityV1 } from '../catalogue/catalogues.ts'
import {
  cleanAssistantProviderToolDeclarationsV1,
  isAssistantProviderKnownDeclarationV1,
} from '../catalogue/declarations.ts'
import type { ToolDeclaration } from '../catalogue/types.ts'
import { toolExecutionKey } from '../plans/canvas-tool-intent.ts'
import { isPromptContent, isPromptLabel } from '../records/retained/prompt-texts.ts'
import type { ToolResult } from '../schema/fields.ts'

// How a call of the first catalogue is taken in. Nothing here reads a store: what the request says of its run is proven
// by `frozen-grant.ts`.

export const OWNER_FAMILY = 'ASSISTANT_PROVIDER_TOOL_OWNER_'
const MAX_TOOLS = 16

/**
 * Returns `never`, so it can stand as the other branch of an expression and the checked value
 * keeps its narrow type. A cause is attached only if there is one.
 */
export function failIntake(fault: 'INVALID' | 'ARGUMENTS_INVALID', text: string, cause?: unknown): never {
  throw codedError(`${OWNER_FAMILY}${fault}`, text, cause === undefined ? undefined : { cause })
}

/**
 * Refuses empty text, outer spaces, control characters, both slashes and anything longer than the
 * maximum, and never repairs: ` a` is an error and does not become `a`. Length is counted in code
 * points, so an emoji outside the basic plane counts once and not twice.
 */
export function cleanText(value: unknown, label: string, maximum = 180): string {
  const isText =
    typeof value === 'string' &&
    value !== '' &&
    value === value.trim() &&
    codePointLength(value) <= maximum &&
    !/[\u0000-\u001f\u007f/\\]/.test(value)
  return isText ? value : failIntake('INVALID', `${label} is invalid`)
}

/**
 * At most 16 texts of up to 128 code points each, without duplicates.
 */
const cleanTexts = (value: unknown, label: string): readonly string[] =>
  list(
    value,
    { max: MAX_TOOLS, distinct: true },
    (each) => cleanText(each, label, 128),
    () => failIntake('INVALID', `${label} list is invalid`),
  )

const KEYS = [
  'protocol',
  'scope',
  'requestId',
  'providerRunId',
  'toolCallId',
  'name',
  'argumentsText',
  'executionKey',
  'actionContract',
  'toolNames',
  'actionPermissions',
  'toolDeclarations',
  'safeCanvasSummary',
] as const
/**
 * The intake lets these pass unchecked, present or not. Code that needs one must check it first,
 * as `changeCanvas` does with the model call reference.
 */
const OPTIONAL_KEYS = ['modelCallRef', 'assistantModeId', 'toolGrantDigest'] as const

export interface ToolRequestV1 {
  readonly scope: RunScope
  readonly requestId: string
  readonly providerRunId: string
  readonly toolCallId: string
  readonly name: string
  readonly executionKey: string
  /**
   * Computed from the scope and the three ids, whereas `executionKey` is only what the request
   * says. The intake does not compare them; the tool owner does.
   */
  readonly expectedExecutionKey: string
  readonly receiptId: string
  readonly toolNames: readonly string[]
  readonly actionPermissions: readonly string[]
  readonly declarations: readonly ToolDeclaration[]
  /** As it came, for the checks that follow. */
  readonly input: UnknownRecord
}

export function cleanProviderToolRequestCandidate(value: unknown): ToolRequestV1 {
  // Throws, which is why the calls below need no `return`. The default reason serves
  // `exactRecord`, should it call this without one.
  const refuse = (reason = '') => failIntake('INVALID', `provider tool request is malformed (${reason})`)
  const input = exactRecord(value, KEYS, refuse, OPTIONAL_KEYS)
  if (input.protocol !== 'assistant-provider-tool-request-v1') refuse('protocol')
  const scope = runScope(input.scope)
  const requestId = cleanText(input.requestId, 'request id')
  const providerRunId = cleanText(input.providerRunId, 'cloud run id')
  const toolCallId = cleanText(input.toolCallId, 'tool call id')
  // Only these four go into the receipt id and the expected key. The same call asked again
  // therefore gets the same receipt, even if its name or arguments differ.
  const call = { scope, requestId, providerRunId, toolCallId }
  return deepFreeze({
    ...call,
    executionKey: cleanText(input.executionKey, 'execution key'),
    name: cleanText(input.name, 'tool name', 64),
    receiptId: `tool-receipt-${digest('assistant-provider-tool-receipt-v1', call).slice(0, 36)}`,
    expectedExecutionKey: toolExecutionKey(call),
    toolNames: cleanTexts(input.toolNames, 'tool name'),
    actionPermissions: cleanTexts(input.actionPermissions, 'tool permission'),
    declarations: cleanAssistantProviderToolDeclarationsV1(input.toolDeclarations),
    input: { ...input },
  })
}

/** Values are checked by each tool. */
export function parseArguments<const Key extends string>(
  argumentsText: unknown,
  allowed: readonly Key[],
  required: readonly Key[],
): Readonly<Partial<Record<Key, unknown>>> {
  // Absent arguments end in the `catch` as well, because `JSON.parse(undefined)` throws.
  let value: unknown
  try {
    value = JSON.parse(argumentsText as string)
  } catch (cause) {
    return failIntake('ARGUMENTS_INVALID', 'arguments are not valid JSON', cause)
  }
  // Text such as `null` or `3` is valid JSON but has no fields, and is refused here.
  const given = plainRecord(value, () => failIntake('INVALID', 'arguments must be a plain data object'))
  // With `a` and `b` allowed and `a` required, `{"a":1}` fits, `{"b":1}` lacks a field and
  // `{"a":1,"c":2}` has one too many. A field given as null counts as present.
  const fits = Object.keys(given).every((key) => isOneOf(key, allowed)) && required.every((key) => key in given)
  if (!fits) failIntake('ARGUMENTS_INVALID', 'arguments have unknown or missing fields')
  return { ...given } as Readonly<Partial<Record<Key, unknown>>>
}

/** Whether the tools of a request are those of the catalogue to the last character, and this one among them. */
export function isCatalogGrantApproved(request: ToolRequestV1): boolean {
  const { actionPermissions, declarations, input, name, toolNames } = request
  // The three lists belong together by position, so their lengths are compared before any index is
  // used. Without that a surplus permission or declaration would go unnoticed, and the index into
  // `declarations` could miss.
  return (
    input.actionContract === ACTION_CONTRACT &&
    toolNames.includes(name) &&
    toolNames.length === actionPermissions.length &&
    toolNames.length === declarations.length &&
    toolNames.every((toolName, index) => {
      const declaration = declarations[index]!
      // A tool that the catalogue does not know has an undefined permission, which equals no text,
      // so the whole grant fails with it. Order matters too: the same tools with two permissions
      // swapped are not approved.
      return (
        declaration.name === toolName &&
        getAssistantToolCapabilityV1(toolName)?.permission === actionPermissions[index] &&
        isAssistantProviderKnownDeclarationV1(toolName, declaration)
      )
    })
  )
}

/**
 * A bad title is an arguments fault and a bad prompt an invalid request. Both codes begin with
 * `OWNER_FAMILY`, so the tool owner gives the model the same answer.
 */
export const cleanSuggestedTitle = (value: unknown): string =>
  isValidModelThreadTitle(value) ? value : failIntake('ARGUMENTS_INVALID', 'suggested title is invalid')

export const cleanPromptContent = (value: unknown): string =>
  isPromptContent(value) ? value : failIntake('INVALID', 'prompt content is invalid')

/**
 * An absent label is allowed and stays undefined; an unfit one is refused and not dropped.
 */
export const cleanPromptLabel = (value: unknown): string | undefined =>
  value === undefined || isPromptLabel(value) ? value : failIntake('INVALID', 'prompt label is invalid')

export interface ToolAnswerV1 {
  readonly status: ToolResult
  readonly receiptId: string
  readonly resultText: string
}

export const answerOf = (status: ToolResult, receiptId: string, resultText: string): ToolAnswerV1 =>
  Object.freeze({ status, receiptId, resultText })

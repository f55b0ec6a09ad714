/*
 * Turns the argument text of a canvas tool call into a frozen, checked value for creating a node,
 * moving the selection or arranging it. The exported entry point confirms that the tool belongs to
 * the canvas, parses the text and hands the result to that tool's cleaner. Numbers out of range
 * and unknown choices are refused through `fail`, not adjusted. The failure texts above the
 * cleaners form a closed table, from which both the code type and the run-time check are derived.
 */
import { cleanNodeConfigurationRequest } from '#shared/assistant/capabilities/requested-configuration.ts'
import type { NodeConfigurationRequest } from '#shared/assistant/catalogue/types.ts'
import { ARRANGE_MODES, SELECTED_LAYOUT_GAP, type ArrangeMode } from '#shared/canvas/layout/selected-layout.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { exactRecord, oneOf, safeInteger, text, type Fail } from '#shared/kit/records.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { failCanvasContract } from '../catalogue/canvas-context.ts'
import { getAssistantToolCapabilityV1 } from '../catalogue/catalogues.ts'
import { CREATE_NODE_TOOL_NAME, MOVE_SELECTED_TOOL_NAME } from '../catalogue/tool-names.ts'
import { MAX_ARGUMENT_BYTES, parseArguments } from './arguments-text.ts'

// What the model may ask of the three tools that change the canvas in a run with the first catalogue.

export const CREATE_INTENT_SCHEMA = 'assistant-provider-canvas-create-node-intent-v1'

/** All that a model is told of why its action did not happen. Stored reports hold these texts: a new one is added beside. */
export const PUBLIC_FAILURE_MESSAGES = Object.freeze({
  USER_REJECTED: '用户没有批准这个画布操作，本次没有修改。',
  USER_CANCELLED: '用户已经取消这个画布操作，本次没有修改。',
  CANVAS_ACTION_FAILED: '画布操作没有完成，本次没有修改。',
  CANVAS_REVISION_CHANGED: '当前画布内容已经变化，本次没有覆盖新的修改。',
})
export type PublicFailureCode = keyof typeof PUBLIC_FAILURE_MESSAGES
/**
 * Built from the table's own keys, so inherited names such as 'toString' do not pass as codes,
 * which they would with the `in` operator.
 */
export const PUBLIC_FAILURE_CODES: ReadonlySet<string> = new Set(Object.keys(PUBLIC_FAILURE_MESSAGES))

/**
 * The cast only satisfies the set's type: `has` converts nothing, so null, undefined or a number
 * gives false and does not throw.
 */
export const isPublicFailureCode = (code: unknown): code is PublicFailureCode =>
  PUBLIC_FAILURE_CODES.has(code as string)

export const DIRECTIONS = ['left', 'right', 'up', 'down'] as const
export const CREATED_KINDS = ['text', 'image', 'video', 'audio'] as const
/** In stored plans and reports, whatever the kinds are called on the canvas. */
export const CREATED_KIND_LABELS = { text: '文本', image: '图片', video: '视频', audio: '音频' } as const

export interface CreateNodeArguments {
  readonly kind: (typeof CREATED_KINDS)[number]
  readonly title?: string
  readonly content?: string
  readonly configuration?: NodeConfigurationRequest
}
export interface MoveSelectedArguments {
  readonly direction: (typeof DIRECTIONS)[number]
  readonly distance: number
}
export interface ArrangeSelectedArguments {
  readonly layout: ArrangeMode
  readonly gap: number
}
export type CanvasToolArguments = CreateNodeArguments | MoveSelectedArguments | ArrangeSelectedArguments

const MAX_DISTANCE = 240

const fail: Fail = (reason) => failCanvasContract(`Canvas tool arguments are invalid (${reason})`)

/** Blank counts as not given. */
function optionalText(value: unknown, maxCodePoints: number, isTitle: boolean): string | undefined {
  if (value === undefined) return undefined
  // Tab, line feed and carriage return are left out of this class on purpose of the content, which
  // may run over several lines; a title is held to one line further down.
  if (typeof value !== 'string' || /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/.test(value)) {
    return fail('not a plain text')
  }
  if (value.trim() === '') return undefined
  // Trimming comes before the line check, so the title 'Plan\n' is kept as 'Plan' while 'A\nB' is
  // refused. Content keeps its outer spaces.
  const kept = isTitle ? value.trim() : value
  if (isTitle && /[\t\r\n]/.test(kept)) return fail('title of several lines')
  // For a title of 48 code points, 192 bytes is 48 × 4, and UTF-8 needs at most four bytes for a
  // code point.
  return text(kept, { maxCodePoints, maxBytes: isTitle ? 192 : MAX_ARGUMENT_BYTES }, fail)
}

function cleanConfiguration(kind: CreateNodeArguments['kind'], value: unknown): NodeConfigurationRequest | undefined {
  if (value === undefined) return undefined
  if (kind === 'text') return fail('a text node has no configuration')
  try {
    return cleanNodeConfigurationRequest(kind, value)
  } catch (cause) {
    // A bad control of an image is a bad argument like any other.
    if (errorCode(cause) !== 'GENERATION_IMAGE_CONTROLS_INVALID') throw cause
    return failCanvasContract('image controls are invalid', cause)
  }
}

export function cleanCreateNodeArguments(value: unknown): CreateNodeArguments {
  const given = exactRecord(value, ['kind'], fail, ['title', 'content', 'configuration'])
  // The kind is settled first because the check of the configuration depends on it.
  const kind = oneOf(given.kind, CREATED_KINDS, fail)
  return Object.freeze(
    withoutAbsent({
      kind,
      title: optionalText(given.title, 48, true),
      content: optionalText(given.content, 4096, false),
      configuration: cleanConfiguration(kind, given.configuration),
    }),
  ) as CreateNodeArguments
}

/**
 * Both members are required. The distance runs from 1 to 240 and the direction carries the sign,
 * so 0, -5 and 241 are refused.
 */
function cleanMoveArguments(value: unknown): MoveSelectedArguments {
  const { direction, distance } = exactRecord(value, ['direction', 'distance'], fail)
  return Object.freeze({
    direction: oneOf(direction, DIRECTIONS, fail),
    distance: safeInteger(distance, { min: 1, max: MAX_DISTANCE }, fail),
  })
}

function cleanArrangeArguments(value: unknown): ArrangeSelectedArguments {
  // The default stands in only for an absent or undefined gap; null goes on to the integer check.
  // The default passes through the same range check as a given gap.
  const { layout, gap = SELECTED_LAYOUT_GAP.default } = exactRecord(value, ['layout'], fail, ['gap'])
  const { minimum: min, maximum: max } = SELECTED_LAYOUT_GAP
  return Object.freeze({ layout: oneOf(layout, ARRANGE_MODES, fail), gap: safeInteger(gap, { min, max }, fail) })
}

export function cleanAssistantProviderCanvasToolArgumentsV1(
  toolName: string,
  argumentsText: unknown,
): CanvasToolArguments {
  if (getAssistantToolCapabilityV1(toolName)?.owner !== 'renderer-canvas') return fail('not a Canvas tool')
  const value = parseArguments(argumentsText, fail)
  if (toolName === CREATE_NODE_TOOL_NAME) return cleanCreateNodeArguments(value)
  // Whatever is neither create nor move is treated as arrange. This holds only while the canvas
  // owns three tools, so a fourth needs its own branch here.
  return toolName === MOVE_SELECTED_TOOL_NAME ? cleanMoveArguments(value) : cleanArrangeArguments(value)
}

/*
 * Builds and checks the question put to the user before a change is carried out. The plan's schema
 * decides between a text, a table and a graph confirmation; `forPlan` fills in the fields, adds
 * the summary and sends the result through `clean`. `clean` composes the summary again from the
 * other fields, so what the user reads cannot differ from what the record holds. The same function
 * therefore writes and verifies the text.
 */
import { exactRecord, literal, matching, refuseBare, safeInteger } from '#shared/kit/records.ts'
import { isAssistantCanvasMutationSummaryV2 } from './mutation-description.ts'
import { isGraphSummary } from './graph-arguments.ts'
import { SCHEMA as GRAPH_PLAN_SCHEMA, type MainGraphPlan } from './graph-plan.ts'
import { MAX_TEXT_LENGTH } from './literal-replacement.ts'
import type { MainMutationPlan } from './mutation-plan.ts'
import { contentText, titleText } from './plan-checks.ts'
import { MAX_PREVIEW_LENGTH, SCHEMA as TABLE_PLAN_SCHEMA, type MainTablePlan } from './table-plan.ts'

// What the user is asked before a change that replaces or removes something.

export const SCHEMA = 'assistant-main-mutation-confirmation-v1'
export const TABLE_SCHEMA = 'assistant-main-table-confirmation-v1'
export const GRAPH_SCHEMA = 'assistant-main-graph-confirmation-v1'
/**
 * Five minutes, in milliseconds.
 */
const LIFETIME_MS = 300_000

interface ConfirmationHead<Schema extends string> {
  readonly schema: Schema
  readonly confirmationId: string
  readonly goalRevision: number
  readonly createdAt: number
  readonly expiresAt: number
  /** The text that the user reads. */
  readonly summary: string
}

export interface TextConfirmation extends ConfirmationHead<typeof SCHEMA> {
  readonly nodeTitle: string
  readonly text: string
}

export interface TableConfirmation extends ConfirmationHead<typeof TABLE_SCHEMA> {
  readonly nodeTitle: string
  readonly operationSummary: string
  readonly preview: string
  readonly edgeCount: number
  readonly referenceCount: number
}

export interface GraphConfirmation extends ConfirmationHead<typeof GRAPH_SCHEMA> {
  readonly operationSummary: string
  readonly preview: string
}

export type MutationConfirmation = TextConfirmation | TableConfirmation | GraphConfirmation

/**
 * Serves twice: as the exact set of keys that `clean` accepts, and as the list from which it
 * builds its result. A field added to an interface above must be added here too, or records that
 * carry it are refused.
 */
const KEYS = {
  [SCHEMA]: ['schema', 'confirmationId', 'goalRevision', 'nodeTitle', 'text', 'createdAt', 'expiresAt', 'summary'],
  [TABLE_SCHEMA]: [
    'schema',
    'confirmationId',
    'goalRevision',
    'nodeTitle',
    'operationSummary',
    'preview',
    'edgeCount',
    'referenceCount',
    'createdAt',
    'expiresAt',
    'summary',
  ],
  [GRAPH_SCHEMA]: [
    'schema',
    'confirmationId',
    'goalRevision',
    'operationSummary',
    'preview',
    'createdAt',
    'expiresAt',
    'summary',
  ],
} as const

const fail = refuseBare('MUTATION_CONFIRMATION_INVALID')

/**
 * Takes `summary` from each member separately, so that `schema` still tells the variants apart in
 * the switch below.
 */
type Unsummarized<Confirmation> = Confirmation extends MutationConfirmation ? Omit<Confirmation, 'summary'> : never

/**
 * A removal's summary already carries its counts in full-width brackets. The text is cut there
 * because the effect sentence states them again: "删除 2 行表格（…）" with 3 edges and 1 reference
 * becomes "删除 2 行表格 · 「T」。将移除 3 条连接、1 处素材引用。" for a node titled T. With both counts at zero the
 * sentence says that undo restores the table.
 */
export function tableDescription(confirmation: Omit<TableConfirmation, 'summary'>): string {
  const { edgeCount, nodeTitle, operationSummary, referenceCount } = confirmation
  const loses = edgeCount !== 0 || referenceCount !== 0
  const effect = loses ? `将移除 ${edgeCount} 条连接、${referenceCount} 处素材引用。` : '可通过撤销恢复。'
  return `${operationSummary.split('（')[0]} · 「${nodeTitle}」。${effect}`
}

/**
 * `clean` compares stored summaries with this output, so a change of wording makes confirmations
 * written with the old wording fail.
 */
export function summary(confirmation: Unsummarized<MutationConfirmation>): string {
  switch (confirmation.schema) {
    case GRAPH_SCHEMA:
      return `${confirmation.operationSummary}\n\n${confirmation.preview}`
    case TABLE_SCHEMA:
      return `${tableDescription(confirmation)}\n\n${confirmation.preview}`
    case SCHEMA:
      return `替换「${confirmation.nodeTitle}」的全部文字；可通过撤销恢复。\n\n新内容：\n${confirmation.text}`
  }
}

export function forPlan(
  plan: MainMutationPlan | MainTablePlan | MainGraphPlan,
  createdAt: number,
  confirmationId: string,
): MutationConfirmation {
  const head = { confirmationId, goalRevision: plan.source.goalRevision, createdAt, expiresAt: createdAt + LIFETIME_MS }
  // A function, because only the table and graph branches use the plan's summary.
  const shown = () => ({ operationSummary: plan.safeProjection.summary })
  const confirmationOf = (): Unsummarized<MutationConfirmation> => {
    if (plan.schema === GRAPH_PLAN_SCHEMA) {
      return { ...head, ...shown(), schema: GRAPH_SCHEMA, preview: plan.preview }
    }
    const { nodeTitle } = plan
    if (plan.schema === TABLE_PLAN_SCHEMA) {
      const { edgeCount, referenceCount } = exactRecord(plan.effects, ['edgeCount', 'referenceCount'], fail)
      // The casts only satisfy the compiler; `clean` checks at the end that both are whole numbers
      // within range.
      const effects = { edgeCount: edgeCount as number, referenceCount: referenceCount as number }
      return { ...head, ...shown(), ...effects, schema: TABLE_SCHEMA, nodeTitle, preview: plan.preview }
    }
    // A prompt update has no `text` in its operation and so cannot be turned into a confirmation;
    // it fails here.
    return { ...head, schema: SCHEMA, nodeTitle, text: 'text' in plan.operation ? plan.operation.text : fail() }
  }
  const confirmation = confirmationOf()
  return clean({ ...confirmation, summary: summary(confirmation) })
}

export function clean(value: unknown): MutationConfirmation {
  const schema = (value as { schema?: unknown } | null)?.schema
  // An unknown or missing schema is treated as the text variant and then fails the checks that
  // follow, so no separate branch is needed for it.
  const variant = schema === TABLE_SCHEMA || schema === GRAPH_SCHEMA ? schema : SCHEMA
  const record: Readonly<Record<string, unknown>> = exactRecord(value, KEYS[variant], fail)
  literal(record.schema, variant, fail)
  matching(record.confirmationId, /^mutation-confirm-[a-f0-9]{48}$/, fail)
  safeInteger(record.goalRevision, { min: 1 }, fail)
  const createdAt = safeInteger(record.createdAt, { min: 1 }, fail)
  // The lifetime is fixed, not merely limited: created at 1,000 means expiring at exactly 301,000.
  // This tests the span and not the current time.
  literal(safeInteger(record.expiresAt, {}, fail), createdAt + LIFETIME_MS, fail)

  // A graph change may concern several objects, so its confirmation has no single node title.
  if (variant !== GRAPH_SCHEMA) titleText(record.nodeTitle, fail)
  if (variant === SCHEMA) contentText(record.text, MAX_TEXT_LENGTH, fail)
  else {
    contentText(record.preview, MAX_PREVIEW_LENGTH, fail, true)
    // The operation summary must be a line that the matching description code recognises; free
    // text is refused.
    const isKnown = variant === GRAPH_SCHEMA ? isGraphSummary : isAssistantCanvasMutationSummaryV2
    if (!isKnown(record.operationSummary)) fail()
  }
  if (variant === TABLE_SCHEMA) {
    // The same bounds as for the counts inside a table removal's summary.
    safeInteger(record.edgeCount, { min: 0, max: 256 }, fail)
    safeInteger(record.referenceCount, { min: 0, max: 40_000 }, fail)
  }
  const confirmation = record as unknown as MutationConfirmation
  // Comes after the field checks, because the summary is put together from those fields.
  literal(record.summary, summary(confirmation), fail)
  // The fields are strings and numbers, so freezing the top level is enough to fix the whole
  // record.
  return Object.freeze(
    Object.fromEntries(KEYS[variant].map((key) => [key, record[key]])),
  ) as unknown as MutationConfirmation
}

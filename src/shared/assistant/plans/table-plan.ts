/*
 * Verifies a plan for changing one table by deriving much of it again from its own parts. The
 * codec's clean gets the tool arguments from the frame check, resolves them against the plan's
 * evidence, and demands that the operation, preview, action types and summary agree with what it
 * computes. Evidence must therefore be read before the operation and the preview, and effects
 * before the changes, whose number follows from edgeCount. A plan that passes is returned as it
 * came.
 */
import { exactRecord, hex64, list, literal, oneOf, refuseBare, safeInteger, text } from '#shared/kit/records.ts'
import { describeAssistantCanvasMutationV2 } from './mutation-description.ts'
import { MUTATION_ID_PREFIX, mutationIdentity } from './mutation-plan.ts'
import {
  COMMON_PLAN_KEYS,
  assertDistinct,
  assertPlanFrame,
  assertPlannedNode,
  assertSameData,
  assertSummary,
  contentText,
  objectKindRef,
  readChange,
  targetId,
} from './plan-checks.ts'
import {
  cleanArguments,
  resolveOperation,
  TOOL,
  type TableArguments,
  type TableEvidence,
  type TableOperation,
} from './table-arguments.ts'
import type { DigestPorts, PlanCodec, PlanFrame } from './types.ts'

export type { TableEvidence, TableEvidenceEntry, TableOperation } from './table-arguments.ts'

export const SCHEMA = 'assistant-main-table-mutation-plan-v1'
const MAX_ENTRIES = 580
const MAX_SOURCE_CALLS = 128
const MAX_EDGES = 256
const MAX_REFERENCES = 40_000
export const MAX_PREVIEW_LENGTH = 64_000

/** Changes one table, with the links and references that go with removed rows and columns. */
export interface MainTablePlan extends PlanFrame<typeof SCHEMA> {
  readonly nodeId: string
  readonly nodeTitle: string
  readonly nodeRef: string
  readonly queryNodeRef: string
  readonly queryNodeDigest: string
  readonly operation: TableOperation
  readonly tableEvidence: TableEvidence
  /**
   * edgeCount must agree with the edge changes listed in the plan. referenceCount has no such list
   * to match; it is held to its range, and it bears on the confirmation and the summary.
   */
  readonly effects: { readonly edgeCount: number; readonly referenceCount: number }
  readonly preview: string
}

const PLAN_KEYS = [
  ...COMMON_PLAN_KEYS,
  'nodeId',
  'nodeTitle',
  'nodeRef',
  'queryNodeRef',
  'queryNodeDigest',
  'tableEvidence',
  'effects',
  'preview',
] as const

const fail = refuseBare('MAIN_TABLE_PLAN_INVALID')

/** What the user reads before the change; rows and columns by the labels that the model saw. */
export function preview(args: TableArguments, { entries }: Pick<TableEvidence, 'entries'>): string {
  // An unknown reference gives an empty label here; within clean, resolveOperation has already
  // refused it.
  const labelOf = (ref: string) => entries.find((entry) => entry.ref === ref)?.label ?? ''
  const line = (cells: readonly string[]) => cells.join(' · ')
  const { cells, columnRefs = [], columns, rowRefs, rows, titles } = args
  // Rows are tested first because append-rows and replace-table have a second field that a later
  // branch would take. The titles Item and Count with the row Pen, 3 give 'Item · Count' and, on
  // the next line, 'Pen · 3'.
  if (rows) return [line(titles ?? columnRefs.map(labelOf)), ...rows.map(line)].join('\n')
  if (titles) return line(titles)
  if (cells) {
    return cells
      .map(({ rowRef, columnRef, text: content }) => `${line([labelOf(rowRef), labelOf(columnRef)])}：${content}`)
      .join('\n')
  }
  if (columns) return columns.map(({ columnRef, title }) => `${labelOf(columnRef)} → ${title}`).join('\n')
  // Remains for remove-rows and remove-columns, which have nothing but references to show.
  return (rowRefs ?? columnRefs).map(labelOf).join('、')
}

function readEvidence(value: unknown, nodeId: unknown): TableEvidence {
  const keys = ['nodeId', 'nodeDigest', 'factsDigest', 'captureId', 'entries', 'sourceCalls'] as const
  const evidence = exactRecord(value, keys, fail)
  // Ties the evidence to the plan's node; evidence of another node would supply ids from another
  // table.
  literal(evidence.nodeId, nodeId, fail)
  hex64(evidence.nodeDigest, fail)
  hex64(evidence.factsDigest, fail)
  text(evidence.captureId, {}, fail)
  const refs = list(
    evidence.entries,
    { max: MAX_ENTRIES },
    (item) => {
      const entry = exactRecord(item, ['ref', 'kind', 'id', 'label'], fail)
      const kind = oneOf(entry.kind, ['row', 'column'] as const, fail)
      text(entry.id, { maxLength: 512, noControls: true }, fail)
      text(entry.label, { maxLength: 1000, allowEmpty: true }, fail)
      return objectKindRef(entry.ref, kind, fail)
    },
    fail,
  )
  // With two entries for one reference, resolveOperation would fail and preview would silently
  // take the first label.
  assertDistinct(refs, fail)
  const readCall = (call: unknown) => text(call, { maxLength: 180, allowEmpty: true }, fail)
  list(evidence.sourceCalls, { min: 1, max: MAX_SOURCE_CALLS }, readCall, fail)
  return value as TableEvidence
}

/** The node itself, and every link that goes with it. */
function readChanges(value: unknown, nodeId: unknown, edgeCount: number): void {
  // One change for the node and one for each removed edge: with edgeCount 2 the list must hold
  // three.
  const length = edgeCount + 1
  const changes = list(value, { min: length, max: length }, (item) => readChange(item, fail), fail)
  for (const { kind, id, beforeDigest, afterDigest } of changes) {
    targetId(id, fail)
    hex64(beforeDigest, fail)
    // An edge must end as null, so it can be removed but not altered. A node must be the plan's
    // own and end with a different digest, so a change without effect fails. As ids are distinct
    // and one change must be a node, exactly one is, and the rest are edges.
    if (oneOf(kind, ['node', 'edge'] as const, fail) === 'edge') literal(afterDigest, null, fail)
    else if (id !== nodeId || hex64(afterDigest, fail) === beforeDigest) fail()
  }
  assertDistinct(
    changes.map(({ id }) => id),
    fail,
  )
  if (!changes.some(({ kind }) => kind === 'node')) fail()
}

const REPLACING = ['remove-rows', 'remove-columns', 'replace-table']

export function createMainTablePlanCodec(
  ports: DigestPorts,
): PlanCodec<MainTablePlan> & { readonly schema: typeof SCHEMA } {
  function clean(value: unknown): MainTablePlan {
    const plan = exactRecord(value, PLAN_KEYS, fail)
    const identity = (sourceDigest: string) => mutationIdentity(ports, sourceDigest, plan.nodeId)
    const frame = { ports, schema: SCHEMA, toolNames: [TOOL], idPrefix: MUTATION_ID_PREFIX, identity }
    const args = cleanArguments(assertPlanFrame(plan, frame, fail))
    targetId(plan.nodeId, fail)
    assertPlannedNode(plan, args.nodeRef, fail)

    const evidence = readEvidence(plan.tableEvidence, plan.nodeId)
    // Resolving again ties the plan's operation to its arguments: an id or text that differs from
    // them fails.
    assertSameData(ports, plan.operation, resolveOperation(args, evidence), fail)
    // Comes after the operation is settled, so the text that the user reads describes that same
    // edit.
    literal(contentText(plan.preview, MAX_PREVIEW_LENGTH, fail, true), preview(args, evidence), fail)
    const effects = exactRecord(plan.effects, ['edgeCount', 'referenceCount'], fail)
    const edgeCount = safeInteger(effects.edgeCount, { min: 0, max: MAX_EDGES }, fail)
    const referenceCount = safeInteger(effects.referenceCount, { min: 0, max: MAX_REFERENCES }, fail)

    readChanges(plan.changes, plan.nodeId, edgeCount)
    assertSameData(
      ports,
      plan.actionTypes,
      edgeCount > 0 ? ['v2_update_node', 'v2_disconnect_nodes'] : ['v2_update_node'],
      fail,
    )
    // A patch of cells that touches no links or references may carry either value. With one
    // reference affected it must ask, and so must a removal even when both counts are 0.
    const mustAsk = REPLACING.includes(args.operation) || edgeCount > 0 || referenceCount > 0
    oneOf(plan.requiresConfirmation, mustAsk ? [true] : [true, false], fail)
    assertSummary(plan, describeAssistantCanvasMutationV2(TOOL, args, { edgeCount, referenceCount }), fail)
    return value as MainTablePlan
  }

  return Object.freeze({ schema: SCHEMA, clean })
}

/*
 * Decides from a replayed journal whether the writes to the canvas that the model asked for have
 * come about. It walks the tool calls of the current goal in order, gives each a key of tool and
 * target, and keeps the latest outcome for each key. The verdict is true when no remaining outcome
 * is a failure. Two helpers are exported as well: one picks the turns of the current goal, the
 * other recognises calls dropped in favour of a new goal.
 */
import { cleanArguments, requestedReferences, TOOLS as GRAPH_TOOLS } from '#shared/assistant/plans/graph-arguments.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { matches, orNull } from '#shared/kit/records.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { verifyPromptObservation } from '../observations/prompt-observation.ts'
import { isRejectedWithoutEffect } from '../tools/clean.ts'
import type { HarnessToolCall } from '../tools/types.ts'
import type { HarnessJournalState, HarnessToolCallState, HarnessTurn } from './types.ts'

// That a model answers is no proof that the canvas work was done: every write of the current goal must have come about,
// and a later success on the same target makes up for an earlier failure.

const WRITING_TOOLS = [
  'canvas_create_draft',
  'canvas_append_text',
  'canvas_write_prompt',
  'canvas_layout',
  'canvas_replace_text',
  'canvas_edit_table',
  'canvas_set_node_settings',
  'canvas_extract_frames',
  ...GRAPH_TOOLS,
] as const

const NODE_REF = /^node-[0-9a-f]{64}$/
/**
 * Stands in the key for a call whose arguments name no usable target.
 */
const UNBOUND = 'unbound'

/** The turns after the latest applied goal: only they count for its progress. */
export function currentGoalTurns({ turns, goalApplications }: HarnessJournalState): readonly HarnessTurn[] {
  const afterTurnId = goalApplications.at(-1)?.afterTurnId
  // With turns t1, t2 and t3 and a goal applied after t2, only t3 remains. An id that is not found
  // gives -1 + 1 = 0, so all turns count.
  return afterTurnId ? turns.slice(turns.findIndex(({ id }) => id === afterTurnId) + 1) : turns
}

/** The user turned the task to something else before this call had begun. */
export function skippedForAppliedGoal(
  { toolCalls, goalApplications }: HarnessJournalState,
  turn: Pick<HarnessTurn, 'id'>,
  call: Pick<HarnessToolCall, 'id'>,
): boolean {
  const { started, prepared, result } = toolCalls[call.id] ?? {}
  const supersededBy = prepared?.supersededBy
  // All three must hold: the call never started, it was rejected without effect, and the message
  // that superseded it was applied after this very turn.
  return (
    !started &&
    isRejectedWithoutEffect(result) &&
    goalApplications.some(
      ({ sourceMessageId, afterTurnId }) => sourceMessageId === supersededBy && afterTurnId === turn.id,
    )
  )
}

function graphTarget(name: string, args: JsonObject): string | null {
  // Arguments that cannot be read give null, so a malformed call counts as one without a target
  // instead of ending the whole judgement.
  const references = orNull(() => requestedReferences(name, args))
  if (!references) return null
  const { operation = 'delete', replaceEdgeRef } = cleanArguments(name, args)
  const names = references.map(({ ref }) => ref).sort()
  // Sorting makes the key independent of the order in which the references are named: `connect`
  // with b and a gives `connect:a,b`. A replacement is marked, so it does not share a key with a
  // plain call on the same references.
  return `${operation}:${replaceEdgeRef ? 'replace:' : ''}${names.join(',')}`
}

function targetOf({ name, args }: HarnessToolCall, { prepared }: HarnessToolCallState): string | null {
  if (isOneOf(name, GRAPH_TOOLS)) return graphTarget(name, args)
  if (name === 'canvas_layout') {
    const refs = args.nodeRefs
    const areRefs = Array.isArray(refs) && refs.length > 0 && refs.every((ref) => matches(ref, NODE_REF))
    // Copied before sorting, because `sort` works in place and would reorder the arguments held in
    // the journal.
    return areRefs ? [...(refs as string[])].sort().join(',') : null
  }
  if (name === 'canvas_create_draft') {
    const { kind } = args
    // A draft has no node to name yet, so its kind serves as the target. A table counts as named
    // only when its plan has this schema.
    const isTablePlan = asRecord(prepared?.plan).schema === 'assistant-main-canvas-draft-plan-v3'
    const isNamed = isOneOf(kind, ['text', 'image', 'video', 'audio']) || (kind === 'table' && isTablePlan)
    return isNamed ? (kind as string) : null
  }
  return matches(args.nodeRef, NODE_REF) ? args.nodeRef : null
}

function isDone({ name }: HarnessToolCall, { prepared, result }: HarnessToolCallState): boolean {
  if (result?.status !== 'completed') return false
  if (result.effects === 'committed') return true
  // From here on the call completed without changing anything, which counts only if the tool shows
  // that the wanted state was already there.
  if (result.effects !== 'none') return false
  if (name === 'canvas_layout') return result.layoutOutcome === 'unchanged'
  if (isOneOf(name, GRAPH_TOOLS)) return result.graphOutcome === 'unchanged'
  if (name === 'canvas_write_prompt') return verifyPromptObservation(prepared?.plan, result)
  return name === 'canvas_set_node_settings' && matches(result.receiptRef, /^settings-observation-[0-9a-f]{64}$/)
}

export function hasCompletedCanvasWrites(state: HarnessJournalState): boolean {
  const latest = new Map<string, boolean>()
  for (const turn of currentGoalTurns(state)) {
    for (const call of turn.response?.toolCalls ?? []) {
      if (!isOneOf(call.name, WRITING_TOOLS) || skippedForAppliedGoal(state, turn, call)) continue
      // A call that the journal has no state for is taken as not started and without a result. It
      // is therefore not done and keeps the verdict false.
      const known = state.toolCalls[call.id] ?? { callId: call.id, started: false }
      const target = targetOf(call, known)
      const done = isDone(call, known)
      // A later call with the same key replaces the earlier outcome in either direction. The
      // tool's name is part of the key, so an append does not make up for a failed replacement of
      // text on the same node.
      latest.set(`${call.name} ${target ?? UNBOUND}`, done)
      // A success with a target also clears the failure of the same tool that had none: an append
      // without a node, then a committed one on A, leaves only the success.
      if (done && target !== null) latest.delete(`${call.name} ${UNBOUND}`)
    }
  }
  // Without any writes the list is empty and the answer is true, so a goal that only reads is not
  // held back.
  return [...latest.values()].every(Boolean)
}

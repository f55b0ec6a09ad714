/*
 * Condenses a run and its journal into a small frozen summary for a later task.
 * `projectTaskObservation` replays the journal, joins each touched tool call with its request, and
 * reduces the results to one verdict on the canvas, which helps decide how the next task should
 * continue. Without a journal or a runtime protocol there are no operations and the verdict is
 * 'unknown'. A journal that fails the replay throws out of the projection.
 */
import { publicText } from '#shared/assistant/formats/public-data.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import type { AssistantRun } from '../runs/types.ts'
import type { HarnessToolCall } from '../tools/types.ts'
import { replayHarnessJournal } from './replay.ts'
import type { HarnessJournalSnapshot, HarnessJournalState, HarnessToolCallState } from './types.ts'

// What the model of a later task may know of an earlier one. It is context only: it proves nothing and permits nothing.

const MAX_OPERATIONS = 12
const REQUEST_CHARACTERS = 240
const TITLE_CHARACTERS = 80

export interface ObservedOperation {
  readonly tool: string
  readonly status: string
  readonly effects: 'none' | 'committed' | 'unknown'
  readonly target?: string
  readonly matchedNodes?: number
}

export interface TaskObservation {
  readonly request: string
  readonly status: string
  readonly reason: string | null
  /** The run's journal was read. */
  readonly factsAvailable: boolean
  readonly operations: readonly ObservedOperation[]
  readonly operationsOmitted: number
  readonly canvasEffects: 'none' | 'committed' | 'unknown'
  readonly verifiedReceiptCount: number
  readonly continuation: 'verify-original-first' | 'follow-current-user-request'
}

export function publicExcerpt(text: string, maxCharacters: number): string {
  // A code point takes at most two UTF-16 units, so 480 units are enough for 240 characters and a
  // long text is not split whole. Splitting by code points keeps surrogate pairs together.
  const cut = Array.from(text.slice(0, 2 * maxCharacters)).slice(0, maxCharacters)
  return publicText(cut.join('').replace(/[\u0000-\u001f\u007f]/g, ' '), 3 * maxCharacters)
}

function reasonOf({ status, terminal }: AssistantRun): string | null {
  const ending = terminal?.status ?? status
  if (ending === 'canceled') return '用户已停止'
  if (ending === 'recovery-required') return '原请求或执行结果仍需核对'
  // Stands before the general 'failed' text, so a failed run with such a code gets the more
  // precise reason.
  if (terminal?.reasonCode.startsWith('model-turn-')) return '模型未返回完整回复'
  return ending === 'failed' ? '此前任务未完成' : null
}

function targetOf(prepared: HarnessToolCallState['prepared']): string {
  const plan = asRecord(prepared?.plan)
  const page = asRecord(asRecord(prepared?.snapshot).page)
  const titles = [
    plan.nodeTitle,
    asRecord(plan.command).title,
    asRecord(plan.confirmationSummary).nodeTitle,
    page.title,
  ]
  return titles.map((title) => asText(title)).find((title) => title !== '') ?? ''
}

function operationOf(
  call: HarnessToolCall | undefined,
  { prepared, started, result }: HarnessToolCallState,
): ObservedOperation {
  const target = targetOf(prepared)
  const { nodes } = asRecord(asRecord(prepared?.snapshot).page)
  // A started call without a result may have taken effect, so it reads 'unconfirmed' and
  // 'unknown'; one that was merely prepared reads 'not-started' and 'none', unless its preparation
  // is uncertain.
  const isUnknown = started || prepared?.status === 'uncertain'
  return {
    tool: call?.name ?? 'unknown',
    status: result?.status ?? (started ? 'unconfirmed' : 'not-started'),
    effects: result?.effects ?? (isUnknown ? 'unknown' : 'none'),
    ...(target && { target: publicExcerpt(target, TITLE_CHARACTERS) }),
    ...(Array.isArray(nodes) && { matchedNodes: nodes.length }),
  }
}

function operationsOf({ turns, toolCalls }: HarnessJournalState): readonly ObservedOperation[] {
  // Names stand in the turns' responses, outcomes in `toolCalls`; the id joins them.
  const calls = new Map(turns.flatMap(({ response }) => response?.toolCalls ?? []).map((call) => [call.id, call]))
  return Object.values(toolCalls).map((known) => operationOf(calls.get(known.callId), known))
}

/**
 * The worst case wins: one unknown outweighs any number of committed effects.
 */
const effectsOf = (operations: readonly ObservedOperation[]): TaskObservation['canvasEffects'] =>
  (['unknown', 'committed'] as const).find((kind) => operations.some(({ effects }) => effects === kind)) ?? 'none'

export function projectTaskObservation(run: AssistantRun, journal: HarnessJournalSnapshot | null): TaskObservation {
  const { goal, status, terminal, executionTruthRefs, runtimeProtocol, scope } = run
  const hasFacts = runtimeProtocol !== undefined && journal !== null
  const operations = hasFacts ? operationsOf(replayHarnessJournal(journal, scope.runId)) : []
  const verified = executionTruthRefs.filter((reference) => reference.state === 'verified').length
  // Taken from all operations, before the list is cut to the last 12, so an omitted unknown still
  // counts.
  const seen = effectsOf(operations)
  // With two references and one verified the verdict is 'unknown', whatever the operations say.
  // With both verified and no effect seen, it is 'committed'.
  const isOpen = !hasFacts || verified < executionTruthRefs.length
  const canvasEffects = isOpen ? 'unknown' : seen === 'none' && verified > 0 ? 'committed' : seen
  const ending = terminal?.status ?? status
  const mustVerify = canvasEffects === 'unknown' || ending === 'recovery-required'
  return Object.freeze<TaskObservation>({
    request: publicExcerpt(goal.summary, REQUEST_CHARACTERS),
    status: ending,
    reason: reasonOf(run),
    factsAvailable: hasFacts,
    operations: Object.freeze(operations.slice(-MAX_OPERATIONS)),
    operationsOmitted: Math.max(0, operations.length - MAX_OPERATIONS),
    canvasEffects,
    verifiedReceiptCount: verified,
    continuation: mustVerify ? 'verify-original-first' : 'follow-current-user-request',
  })
}

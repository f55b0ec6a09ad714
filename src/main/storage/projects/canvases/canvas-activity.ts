/*
 * Searches parsed canvas data of unknown shape for signs of unfinished work. The draft and its
 * nested `v2Canvas` are examined alike, first their nodes and then their task ledger, and one sign
 * in either is enough.
 */
import { asList, asRecord, isOneOf, isRecord, trimmedText } from '#shared/kit/values.ts'

/**
 * Ignores letter case and outer spaces, so " Running " counts as "running".
 */
const isAmong = (value: unknown, words: readonly string[]) => isOneOf(trimmedText(value).toLowerCase(), words)

const RUNNING = ['queued', 'running']
const EXECUTING = ['authorized', 'executing']

/**
 * A pending artifact, a task id or an execution key counts even when both status fields name a
 * finished state.
 */
function nodeHasActivity(node: unknown): boolean {
  const { status, data } = asRecord(node)
  const { runStatus, pendingGeneratedArtifact, runAsyncTaskId, runExecutionKey } = asRecord(data)
  return (
    isAmong(status, RUNNING) ||
    isAmong(runStatus, RUNNING) ||
    isRecord(pendingGeneratedArtifact) ||
    trimmedText(runAsyncTaskId) !== '' ||
    trimmedText(runExecutionKey) !== ''
  )
}

/**
 * The pending step is judged by the same words as the receipts.
 */
function ledgerHasActivity(ledger: unknown): boolean {
  const { currentWorkState, pending, workflowPlan, executionReceipts } = asRecord(ledger)
  return (
    isAmong(asRecord(currentWorkState).phase, ['executing']) ||
    isAmong(asRecord(workflowPlan).status, ['running']) ||
    [pending, ...asList(executionReceipts)].some((step) => isAmong(asRecord(step).status, EXECUTING))
  )
}

/** Whether a canvas file records a generation or an assistant task that is still in flight. */
export function workflowPayloadHasPersistedActivity(payload: unknown): boolean {
  const draft = asRecord(asRecord(payload).draft)
  return [draft, asRecord(draft.v2Canvas)].some(
    ({ nodes, assistantTaskLedger }) => asList(nodes).some(nodeHasActivity) || ledgerHasActivity(assistantTaskLedger),
  )
}

/*
 * Maps the state of a run to a tone, a text and the remedies on offer, or to null when there is
 * nothing to tell. The order of the checks matters: an interruption is looked at before the test
 * for an ended run, and the statuses with wording of their own return before the failure decides.
 */
import type { RunProjection } from '#shared/bridge/assistant-projection.ts'
import { hasEnded } from '../conversation/projection-state.ts'

export type RunRemedy = 'resume' | 'stop' | 'send-again' | 'new-thread' | 'undo'

export interface RunOutcome {
  readonly tone: 'info' | 'warning' | 'failure'
  readonly text: string
  readonly remedies: readonly RunRemedy[]
}

const INTERRUPTED = '这个任务中断了，还没有完成。已完成的内容仍然保留，可以接着做，也可以在这里停止。'
const RECOVERY = '任务停在一个需要核对的步骤，系统不会自动重做。请先看看画布上的结果。'
const RECOVERED = '中断的步骤已经核对完成，结果保存在画布上。'
const WAY_OUT = '如果不再需要这个任务，归档或删除这个对话即可。'

/** What a task left behind that did not simply succeed, and the ways on. */
export function runOutcome(run: RunProjection, isHarness: boolean): RunOutcome | null {
  const canUndo: readonly RunRemedy[] = run.undo === 'available' ? ['undo'] : []
  if (run.interrupted) return { tone: 'warning', text: INTERRUPTED, remedies: ['resume', 'stop'] }
  if (!hasEnded(run) || run.status === 'succeeded') return null
  const isUndo = run.kind === 'run-control'
  // An undo that was refused says why in its own answer.
  if (isUndo && run.status === 'failed') return null
  const { failure } = run
  if (run.status === 'canceled') {
    // No message belongs to an undo.
    const remedies: readonly RunRemedy[] = isUndo ? [] : ['send-again', ...canUndo]
    return { tone: 'info', text: '任务已停止，已完成的内容仍然保留。', remedies }
  }
  if (run.status === 'recovery-required') {
    // An execution recovery wins over a generation recovery when a run has both.
    const recovery = run.executionRecovery ?? run.generationRecovery
    if (recovery?.state === 'recovered') return { tone: 'info', text: RECOVERED, remedies: canUndo }
    // A harness run can be resumed whatever its recovery says; another run needs canRecover to be
    // exactly true, so a missing recovery leaves at most the undo.
    const canResume = isHarness || recovery?.canRecover === true
    const remedies: readonly RunRemedy[] = canResume ? ['resume', ...canUndo] : canUndo
    return { tone: 'warning', text: `${failure?.message ?? RECOVERY}${WAY_OUT}`, remedies }
  }
  const text = failure?.message ?? '本轮未能完成。'
  if (failure?.failureClass === 'context-too-large' || failure?.failureClass === 'input-limit') {
    return { tone: 'failure', text, remedies: ['new-thread', ...canUndo] }
  }
  // Wins over retryable: a failure with both offers to resume, not to send again.
  if (failure?.disposition === 'retry-same-run') return { tone: 'failure', text, remedies: ['resume', ...canUndo] }
  // Without a failure, or with one that is not retryable, the list is ['undo'] or empty.
  return { tone: 'failure', text, remedies: [...(failure?.retryable ? (['send-again'] as const) : []), ...canUndo] }
}

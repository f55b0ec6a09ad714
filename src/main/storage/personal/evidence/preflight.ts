/*
 * Answers whether a canvas may be deleted, from two sources: an inspection of its own folders, and
 * evidence on renderer, removal, assistant and disk. Both must come out as terminal. Otherwise the
 * caller gets a refusal with a sentence for the user.
 */
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { combinePortableRunPreflight, type RunEvidence } from '../../references/run-preflight.ts'
import { type Answer, refusal } from '../answers.ts'
import { readDiskEvidence } from './broker.ts'
import { inspectManagedCanvasMainRunEvidence, type ReadSettledAssistantScopes } from './main-evidence.ts'

export interface PreflightNeeds {
  readonly isInactive: (canvas: ManagedCanvasRecord) => boolean
  readonly evidenceFor: (canvas: ManagedCanvasRecord) => RunEvidence
  readonly readSettledAssistantScopes?: ReadSettledAssistantScopes
}

const REFUSALS = {
  'running-task': '这张画布仍有生成、助手或恢复任务，未执行删除。请等待任务结束，或返回画布停止并处理任务后重试。',
  'state-unverified': '尚未确认这张画布的运行状态，未执行删除。请打开画布，待恢复完成后重试。',
}

/**
 * May this canvas be deleted? Its own folders are read first: after that nothing waits, so a canvas that no page shows
 * stays so until this has answered.
 */
export async function runPreflight(needs: PreflightNeeds, canvas: ManagedCanvasRecord): Promise<Answer<'terminal'>> {
  const refuse = (status: keyof typeof REFUSALS) => refusal(status, REFUSALS[status])
  const own = await inspectManagedCanvasMainRunEvidence(canvas, needs.readSettledAssistantScopes)
  // With no page to report, its three parts count as ended and the disk alone is read here. An
  // active canvas depends on what `evidenceFor` returns.
  const evidence = needs.isInactive(canvas)
    ? { renderer: 'terminal', removal: 'terminal', assistant: 'terminal', disk: readDiskEvidence(canvas) }
    : needs.evidenceFor(canvas)
  const combined = combinePortableRunPreflight(evidence)
  // Known work is named before doubt: if the folders say 'active' while the other evidence is
  // unverified, the answer is 'running-task'.
  if (combined.status === 'running-task' || own === 'active') return refuse('running-task')
  return combined.ok && own === 'terminal' ? { ok: true, status: 'terminal' } : refuse('state-unverified')
}

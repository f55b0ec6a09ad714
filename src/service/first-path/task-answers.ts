/*
 * Turns a job into the reply that a client sees, and such a reply into an event stream. taskAnswer
 * joins the job's state with its billing row and the wallet, then adds the result or a failure
 * according to the status. textEvents works from that answer, so it cuts up text that is already
 * complete.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { type Billing, toPoints } from '../accounts/billing.ts'
import { type Assets, assetUrl } from '../assets/assets.ts'
import type { Job } from '../jobs/jobs.ts'

/**
 * The u flag keeps surrogate pairs whole and the s flag lets line breaks match, so no text is
 * lost. Twenty characters give pieces of 8, 8 and 4.
 */
const DELTA_PATTERN = /.{1,8}/gsu
const DELTA_PAUSE_MS = 15

export interface TaskDetails {
  readonly model: { readonly id: string; readonly title: string }
  readonly line?: { readonly id: string; readonly name: string }
  readonly requestDigest: string
}

export type Task = Job<TaskDetails>
export type TaskAnswer = ReturnType<typeof taskAnswer>

export interface TaskAnswerNeeds {
  readonly billing: Pick<Billing, 'row' | 'wallet'>
  readonly assets: Pick<Assets, 'byId'>
}

const STAGES = {
  queued: 'queued',
  running: 'processing',
  succeeded: 'completed',
  failed: 'failed',
  canceled: 'canceled',
}

/**
 * Other statuses have no entry, and spreading undefined adds no fields. That makes code the mark
 * of a failure in textEvents.
 */
const FAILURES: Partial<Record<Task['status'], { readonly code: string; readonly failureHint: string }>> = {
  failed: { code: 'TASK_FAILED', failureHint: '这次生成没有成功，点数已退回，请重试。' },
  canceled: { code: 'TASK_CANCELLED', failureHint: '生成已取消，点数已退回。' },
}

function resultOf({ order, assetIds }: Task, assets: TaskAnswerNeeds['assets'], origin: string) {
  // An id without an asset is dropped instead of leaving a gap in the list.
  const files = assetIds.flatMap((id) => assets.byId(id) ?? [])
  return {
    output: order.kind === 'text' ? order.text : '示例素材已生成。',
    assets: files.map((asset) => {
      const { id, kind: type, mimeType, sizeBytes, width, height, durationMs } = asset
      return { id, type, url: assetUrl(origin, asset), mimeType, sizeBytes, width, height, durationMs }
    }),
  }
}

/** The answer to a submission, a poll and a cancellation alike. */
export function taskAnswer({ billing, assets }: TaskAnswerNeeds, task: Task, origin: string) {
  const { id, status, progressPercent, details } = task
  // The row may be missing; the cost then counts as 0 and the other billing row fields stay
  // undefined.
  const row = billing.row(task.billingRowId)
  const { balance: balanceAfter, unlimited } = billing.wallet(task.accountId)
  const route = { routeLineId: details.line?.id, routeLineName: details.line?.name }
  const progress = { progressMode: 'percent', progressPercent, progressStage: STAGES[status] }
  return {
    ok: true,
    taskId: id,
    runId: id,
    status,
    asyncTask: { id, status, type: row?.taskType, ...route, ...progress },
    model: details.model,
    billing: {
      balanceAfter,
      unlimited,
      costPoints: toPoints(row?.cost ?? 0),
      billingMode: row?.billingMode,
      specId: row?.specId,
    },
    ...(status === 'succeeded' && resultOf(task, assets, origin)),
    ...FAILURES[status],
  }
}

export async function* textEvents({ output, code, failureHint, billing, runId, model }: TaskAnswer) {
  const event = (fields: object) => `data: ${JSON.stringify(fields)}\n\n`
  // Without output, as after a failure, the loop is skipped and only the closing events go out.
  for (const delta of output?.match(DELTA_PATTERN) ?? []) {
    yield event({ delta })
    await delay(DELTA_PAUSE_MS)
  }
  yield event(code ? { error: { code, failureHint } } : { billing, runId, model })
  yield 'data: [DONE]\n\n'
}

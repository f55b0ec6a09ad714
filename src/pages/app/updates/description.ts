/*
 * Turns the state of the updates into the one description that the card, the bar, the mark and the
 * settings section draw from. The attempt's phase, the offer, a problem and the running flag are
 * first reduced to a stage, and the stage then decides the version, texts, tone and button.
 * Nothing is kept between calls, so a description is only as fresh as the state it was made from.
 */
import { formatFileSize } from '#shared/canvas/draft/media-paths.ts'
import type { UpdateSnapshot } from '#shared/updates/attempt.ts'
import type { Tone } from '#pages/ui/notice.tsx'
import { UPDATE_FAILED, type UpdatesState } from './updates.ts'

export type UpdateStage =
  | 'none'
  | 'offered'
  | 'downloading'
  | 'paused'
  | 'installing'
  | 'failed'
  | 'committed'
  | 'rolled-back'

/**
 * The record is keyed by the phase type, so a phase added there does not compile until it has a
 * stage here.
 */
const STAGES: Readonly<Record<UpdateSnapshot['phase'], UpdateStage>> = {
  idle: 'none',
  cancelled: 'none',
  discovered: 'downloading',
  downloading: 'downloading',
  verifying: 'downloading',
  paused: 'paused',
  helper_preparing: 'installing',
  helper_ready: 'installing',
  saving: 'installing',
  exiting: 'installing',
  backing_up: 'installing',
  installing: 'installing',
  verifying_install: 'installing',
  waiting_for_ack: 'installing',
  rolling_back: 'installing',
  committed: 'committed',
  failed: 'failed',
  recovery_failed: 'failed',
  rolled_back: 'rolled-back',
}

/** What every place that tells of an update says of it. */
export interface UpdateDescription {
  readonly stage: UpdateStage
  readonly version: string
  readonly tone: Tone
  readonly title: string
  readonly detail: string
  /** While it is known how far the work has come. */
  readonly fraction?: number
  readonly isAtWork: boolean
  /** The button that installs the version, or tries again. */
  readonly installLabel?: string
}

/** The service no longer has what was being downloaded, so there is nothing to go on with. */
const isOutdated = ({ attempt, offer, check }: UpdatesState): boolean =>
  attempt.phase === 'paused' && (offer ? offer.version !== attempt.toVersion : check === 'up-to-date')

/**
 * The order of the checks matters: a run comes first, then the attempt's own stage, and only
 * without either do a problem and, after it, an offer count.
 */
function stageOf(state: UpdatesState): UpdateStage {
  const { attempt, offer, problem, isRunning } = state
  // An outdated pause counts as none, which lets a newer offer through: paused at 2.0 with 2.1 on
  // offer gives "offered".
  const stage = isOutdated(state) ? 'none' : STAGES[attempt.phase]
  // While a run is on, an attempt that still stands at none or paused is already shown as
  // downloading, so the install button does not stay on screen.
  if (isRunning && (stage === 'none' || stage === 'paused')) return 'downloading'
  if (stage !== 'none') return stage
  return problem ? 'failed' : offer ? 'offered' : 'none'
}

function describeDownload({ phase, transferredBytes, totalBytes }: UpdateSnapshot): string {
  if (phase === 'verifying') return '正在核对安装包…'
  // Zero bytes and an unknown count read the same.
  if (!transferredBytes) return '正在连接更新服务…'
  const received = formatFileSize(transferredBytes)
  // Without a total only the received size is told.
  return totalBytes ? `${received} / ${formatFileSize(totalBytes)}` : received
}

/** A percentage is told only of the download itself. */
const fractionOf = ({ phase, percent }: UpdateSnapshot) =>
  percent === undefined || phase === 'verifying' ? undefined : percent / 100

export function describeUpdate(state: UpdatesState): UpdateDescription {
  const { attempt, offer } = state
  const stage = stageOf(state)
  // In these cases the attempt may still name an earlier version, so the offer's is used: paused
  // at 2.0 with 2.1 offered is described as 2.1. In the other cases the attempt's version comes
  // first, and the offer's only fills in when there is none.
  const isOfOffer = stage === 'offered' || isOutdated(state)
  const version = (isOfOffer ? offer?.version : (attempt.toVersion ?? offer?.version)) ?? ''
  // A problem replaces the attempt as the source of all three fields; one it lacks is not filled
  // in from the attempt.
  const { error, nextAction, retryable } = state.problem ?? attempt
  const problem = [error, nextAction].filter(Boolean).join('')
  // Each case spreads this first, so its own tone or isAtWork overrides the default.
  const common = { stage, version, isAtWork: false, tone: 'info' } as const
  switch (stage) {
    case 'none':
      return { ...common, title: '', detail: '' }
    case 'offered':
      return {
        ...common,
        title: `新版本 ${version}`,
        detail: '安装前会保存画布，完成后自动重新打开。',
        installLabel: '下载并安装',
      }
    case 'downloading':
      return {
        ...common,
        title: `正在下载 ${version}`,
        detail: describeDownload(attempt),
        fraction: fractionOf(attempt),
        isAtWork: true,
      }
    case 'paused':
      return {
        ...common,
        title: `${version} 的下载已暂停`,
        detail: problem || '已下载的部分还在，可以接着下载。',
        fraction: fractionOf(attempt),
        installLabel: '继续下载',
      }
    case 'installing':
      return {
        ...common,
        title: state.isRunning ? `正在准备安装 ${version}` : '正在完成更新',
        detail: problem || (state.isRunning ? '接下来会保存画布并关闭应用。' : '可以继续使用，稍后会告诉你结果。'),
        isAtWork: true,
      }
    case 'committed':
      return { ...common, tone: 'success', title: `已更新到 ${version}`, detail: '画布和设置都在原来的地方。' }
    // Only nextAction is added here; the error itself is not shown at this stage.
    case 'rolled-back':
      return {
        ...common,
        tone: 'warning',
        title: '更新没有完成',
        detail: `已恢复到 ${attempt.fromVersion ?? '原来的版本'}，画布和设置没有改变。${nextAction ?? ''}`,
        installLabel: retryable ? '重试' : undefined,
      }
    // Without a label no retry is offered, and UpdateActions shows the button for a new check
    // instead.
    case 'failed':
      return {
        ...common,
        tone: 'failure',
        title: '更新没有完成',
        detail: problem || UPDATE_FAILED,
        installLabel: retryable ? '重试' : undefined,
      }
  }
}

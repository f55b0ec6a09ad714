/*
 * Turns the time, progress and stage of a run into one frozen value with its status text, ready
 * for the chrome to draw.
 */
import type { RunStage } from '#shared/canvas/types.ts'
import { clamp, finiteOr, isFiniteNumber } from '#shared/kit/values.ts'

/** What a running node shows at one moment. */
export interface RunFrame {
  readonly stage: RunStage
  readonly progressDeterminate: boolean
  /** From 0 to 1. */
  readonly progressValue: number
  readonly timestamp: number
  readonly statusText: string
}

export const RUN_STATUS_TEXTS: Readonly<Record<RunStage, string>> = Object.freeze({
  reconciling: '核对中',
  submitting: '准备中',
  queued: '排队中',
  dispatching: '请求处理中',
  materializing: '整理结果',
  processing: '生成中',
})

/**
 * Missing or non-finite progress gives the value 0 with `progressDeterminate` false, so check the
 * flag before showing the number. A finite 1.2 stays determinate and becomes 1.
 */
export function buildRunFrame(time: number, progress?: number | null, stage: RunStage = 'processing'): RunFrame {
  return Object.freeze({
    stage,
    progressDeterminate: isFiniteNumber(progress),
    progressValue: clamp(finiteOr(progress, 0), 0, 1),
    timestamp: Math.max(0, finiteOr(time, 0)),
    statusText: RUN_STATUS_TEXTS[stage],
  })
}

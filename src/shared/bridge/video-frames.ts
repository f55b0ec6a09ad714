import type { DerivedFrameResult } from '#shared/canvas/derived/frame-result.ts'
import type { OriginalVideoSelection } from '#shared/canvas/derived/media-source.ts'
import type { FrameMode } from '#shared/media/decoding/jobs.ts'
import { request, type Result } from './channel.ts'

/** Followed by a UUID. The assistant's operations have ids of another form, and a page never sees them. */
export const PAGE_OPERATION_PREFIX = 'manual-frame-'
export const FRAMES_FAILED = '视频抽帧没有完成。原视频保持不变。'
export const FRAMES_UNSAVED = '抽帧图片尚未完成保存，请接回原结果。'
export const FRAME_SOURCE_CHANGED = '视频来源已变化，请重新选择视频。'

export interface LocalFrameTarget {
  /** Device and inode of the canvas root. */
  readonly storageIdentity: string
  readonly storageKind: 'personal' | 'project'
  readonly canvasId: string
  readonly workflowFileName: string
}

export type FrameState = 'prepared' | 'staged' | 'materialized' | 'committed' | 'stopped'

/** One extraction, as the pending journal keeps it. The older schema has no staging and no pause. */
export interface LocalFrameOperation {
  readonly schema: 'local-frame-operation-v2' | 'local-frame-operation-v1'
  readonly revision: number
  readonly operationId: string
  readonly target: LocalFrameTarget
  readonly sourceNodeId: string
  readonly sourceSelection: OriginalVideoSelection
  readonly sourceSha256: string
  readonly mode: FrameMode
  readonly startedAt: number
  readonly state: FrameState
  readonly result: DerivedFrameResult | null
  /** Of the saved canvas in which the commit found the frames. */
  readonly savedDigest: string | null
  readonly stagingFiles?: readonly string[]
  readonly paused?: boolean
}

export const isFinished = ({ state }: LocalFrameOperation) => state === 'committed' || state === 'stopped'

export type FrameCommand =
  | { readonly action: 'list' }
  | { readonly action: 'start'; readonly operationId: string; readonly nodeId: string; readonly mode: FrameMode }
  | { readonly action: 'recover' | 'resume' | 'pause' | 'commit' | 'cancel'; readonly operationId: string }

export type FrameAnswer = Result<
  { readonly operation?: LocalFrameOperation | null; readonly operations?: readonly LocalFrameOperation[] },
  { readonly stopped: boolean; readonly recoveryRequired: boolean }
>

export const VIDEO_FRAME_CHANNELS = Object.freeze({
  localVideoFrames: request<[FrameCommand & { readonly workflowScopeKey: string }], FrameAnswer>(
    'desktop:local-video-frames',
    { grant: 'rootGrantId' },
  ),
})

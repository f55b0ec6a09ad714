/*
 * Checks what the page sends and words what it gets back. `readFrameRequest` turns an unknown
 * value into a frozen request or refuses it as a whole, and `failureAnswer` turns a failure into a
 * sentence and two flags for the page.
 */
import {
  FRAME_SOURCE_CHANGED,
  type FrameAnswer,
  FRAMES_FAILED,
  FRAMES_UNSAVED,
  PAGE_OPERATION_PREFIX,
} from '#shared/bridge/video-frames.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { exactRecord, matching, oneOf, text } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { fail } from '../records/video-frames/failures.ts'

/**
 * Apart from `start`, `list` and `cancel`, an action is used as the name of a runtime method, so
 * the two must match.
 */
const ACTIONS = ['start', 'recover', 'resume', 'pause', 'commit', 'list', 'cancel'] as const
/**
 * The page's prefix and a UUID in small hex letters, anchored at both ends, so ids made elsewhere
 * do not pass.
 */
export const PAGE_OPERATION_ID = new RegExp(`^${PAGE_OPERATION_PREFIX}[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$`)

const STOPPED = '已停止抽帧。'
/**
 * Both codes for a stop share the constant `STOPPED`, by which `failureAnswer` recognizes a stop.
 */
const SENTENCES = new Map([
  ['LOCAL_FRAME_STOPPED', STOPPED],
  ['LOCAL_FRAME_ABORTED', STOPPED],
  ['LOCAL_FRAME_SOURCE_TYPE', '当前抽帧支持 MP4 视频。'],
  ['LOCAL_FRAME_SOURCE_CHANGED', FRAME_SOURCE_CHANGED],
  ['LOCAL_FRAME_SOURCE_LOCKED', '请先解锁视频所在的编组。'],
  ['LOCAL_FRAME_OUTPUT_CHANGED', '已提取的图片发生变化，请核对画布。'],
  ['LOCAL_FRAME_SAVE_UNCONFIRMED', FRAMES_UNSAVED],
  ['LOCAL_FRAME_STORAGE_REJECTED', '当前画布暂时无法保存抽帧结果，请检查项目状态。'],
  ['LOCAL_FRAME_SCOPE_CHANGED', '画布已切换，请在原画布接回结果。'],
])

export type FrameRequest = ReturnType<typeof readFrameRequest>

const refused = () => fail('REQUEST')

/** The operation id of a "list" is the empty text. */
export function readFrameRequest(value: unknown) {
  const optionalKeys = ['operationId', 'nodeId', 'mode'] as const
  const request = exactRecord(value, ['action', 'rootGrantId', 'workflowScopeKey'], refused, optionalKeys)
  const { operationId, nodeId, mode } = request
  const action = oneOf(request.action, ACTIONS, refused)
  if (action === 'list' && operationId !== undefined) refused()
  // Node and mode belong to a start. With another action they are refused rather than ignored.
  if (action !== 'start' && (nodeId !== undefined || mode !== undefined)) refused()
  // `nodeId` and `mode` are passed on unchecked; whoever starts the work has to check them.
  return Object.freeze({
    action,
    rootGrantId: text(request.rootGrantId, { allowEmpty: true }, refused),
    workflowScopeKey: text(request.workflowScopeKey, { maxLength: 4096 }, refused),
    operationId: action === 'list' ? '' : matching(operationId, PAGE_OPERATION_ID, refused),
    nodeId,
    mode,
  })
}

export function failureAnswer(failure: unknown): FrameAnswer {
  const code = errorCode(failure) ?? errorMessage(failure)
  const error = SENTENCES.get(code) ?? FRAMES_FAILED
  // True when files or the record may have changed, or when the canvas has yet to be saved with
  // the frames.
  const recoveryRequired = asRecord(failure).effects === 'unknown' || code === 'LOCAL_FRAME_SAVE_UNCONFIRMED'
  return { ok: false, error, stopped: error === STOPPED, recoveryRequired }
}

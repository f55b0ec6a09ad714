/*
 * Lets the frame ask the user for one file at a time, either an image or an ICC profile. The
 * page's answer is posted under the id of the request, and a rejection becomes one of the listed
 * codes.
 */
import { isRequestId } from '#shared/extensions/editor/clean-job.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { EditorSurfaceProps } from '../../ports.ts'
import { codeAmong, hasFields, type Relay, type RelayNeeds } from './relay.ts'

const ERRORS = [
  'EDITOR_FILE_ICC_INVALID',
  'EDITOR_FILE_UNSUPPORTED',
  'EDITOR_FILE_BUSY',
  'EDITOR_FILE_SIZE',
  'EDITOR_FILE_ACCESS',
  'EDITOR_FILE_MISSING',
  'EDITOR_FILE_READ',
] as const

export function createFileRelay({ isLive, post, onFile }: RelayNeeds & Pick<EditorSurfaceProps, 'onFile'>): Relay {
  let isSelecting = false

  async function select(requestId: string, purpose: 'image' | 'icc'): Promise<void> {
    // Set before the first await, so the next message already finds it.
    isSelecting = true
    try {
      post({ type: 'file-result', requestId, file: await onFile({ action: 'select-file', purpose }) })
    } catch (failure) {
      post({ type: 'file-error', requestId, code: codeAmong(ERRORS, failure, 'EDITOR_FILE_READ') })
    } finally {
      isSelecting = false
    }
  }

  return (message) => {
    const { type, requestId, purpose } = message
    if (type !== 'select-file') return false
    // Dropped without an answer, so a purpose such as "pdf" leaves the frame waiting for nothing.
    if (!isLive() || !hasFields(message, 3) || !isRequestId(requestId) || !isOneOf(purpose, ['image', 'icc']))
      return true
    if (isSelecting) post({ type: 'file-error', requestId, message: '请先完成当前文件选择。' })
    else void select(requestId, purpose)
    return true
  }
}

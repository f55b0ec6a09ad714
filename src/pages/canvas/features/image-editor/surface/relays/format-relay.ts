/*
 * Relays format conversions, their cancellation and exports of files. A request is read and
 * checked first, and only then refused if other work runs; the id of the work under way serves
 * both as the busy mark and as the one id that can be cancelled. Failures of exports are told as
 * format-error too.
 */
import { cleanFormatRequest } from '#shared/extensions/editor/clean-format.ts'
import { isRequestId } from '#shared/extensions/editor/clean-job.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { EditorSurfaceProps } from '../../ports.ts'
import { type FrameRecord, hasFields, type Relay, type RelayNeeds } from './relay.ts'

/**
 * What the frame may learn about a request refused before it starts; other failures become a fixed
 * code for its type.
 */
const REFUSED = /^EDITOR_(?:PSD|PDF)_[A-Z_]+$/
/**
 * The wider family, for work that has started: EDITOR_PSD_LIMIT passes, while EACCES becomes
 * EDITOR_EXPORT_WRITE.
 */
const FAILED = /^EDITOR_(?:FORMAT|EXPORT|PSD|PDF)_[A-Z_]+$/

function codeIn(family: RegExp, failure: unknown, other: string): string {
  const code = errorCode(failure)
  return code && family.test(code) ? code : other
}

/** Conversions and exports run one at a time, whichever it is. */
export function createFormatRelay(needs: RelayNeeds & Pick<EditorSurfaceProps, 'onFormat' | 'onExport'>): Relay {
  const { isLive, post, onFormat, onExport } = needs
  let runningId = ''

  /** Reads the message; what it gives starts the work. */
  function prepare(message: FrameRecord, requestId: string): () => Promise<void> {
    // Throws instead of answering, so that start turns this and a failed cleaning into the same
    // kind of error.
    if (!hasFields(message, 3)) throw new Error('Unexpected fields')
    if (message.type === 'export-file') {
      const file = cleanFormatRequest(message.value, true)
      return async () =>
        post({ type: 'export-result', requestId, result: await onExport({ action: 'export-file', ...file }) })
    }
    const value = cleanFormatRequest(message.value, false)
    return async () => {
      const result = await onFormat({ action: 'format-convert', requestId, value })
      // A conversion may end without a result, and then nothing is posted.
      if (result) post({ type: 'format-result', requestId, result })
    }
  }

  async function run(requestId: string, work: () => Promise<void>): Promise<void> {
    runningId = requestId
    try {
      await work()
    } catch (failure) {
      post({ type: 'format-error', requestId, code: codeIn(FAILED, failure, 'EDITOR_EXPORT_WRITE') })
    } finally {
      runningId = ''
    }
  }

  function start(message: FrameRecord, requestId: string): void {
    try {
      // Reading comes before the check for running work, so a broken request is told what is wrong
      // with it and not that it should wait.
      const work = prepare(message, requestId)
      if (runningId) post({ type: 'format-error', requestId, code: 'EDITOR_FORMAT_BUSY' })
      else void run(requestId, work)
    } catch (failure) {
      const other = message.type === 'export-file' ? 'EDITOR_EXPORT_INVALID' : 'EDITOR_FORMAT_PROTOCOL'
      post({ type: 'format-error', requestId, code: codeIn(REFUSED, failure, other) })
    }
  }

  return (message) => {
    const { type, requestId } = message
    if (!isOneOf(type, ['format-convert', 'cancel-format', 'export-file'])) return false
    if (!isLive() || !isRequestId(requestId)) return true
    // A cancellation for any other id is dropped. Its own outcome is ignored, as the frame hears
    // of the end through the work itself.
    if (type !== 'cancel-format') start(message, requestId)
    else if (hasFields(message, 2) && requestId === runningId)
      onFormat({ action: 'cancel-format', requestId }).catch(() => {})
    return true
  }
}

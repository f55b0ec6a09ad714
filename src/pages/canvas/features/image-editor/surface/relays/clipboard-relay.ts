/*
 * Passes the frame's reads and writes of the clipboard to the page, one at a time. Each message is
 * checked for its fields and, for a write, for the size of its bytes before onClipboard is called.
 * The outcome goes back under the same requestId, a rejection only as one of the listed codes.
 */
import { MAX_FILE_BYTES } from '#shared/extensions/editor/clean-format.ts'
import { isRequestId } from '#shared/extensions/editor/clean-job.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { EditorSurfaceProps } from '../../ports.ts'
import { codeAmong, type FrameRecord, hasFields, type Relay, type RelayNeeds } from './relay.ts'

const ERRORS = [
  'EDITOR_CLIPBOARD_SIZE',
  'EDITOR_CLIPBOARD_BUSY',
  'EDITOR_CLIPBOARD_OWNER',
  'EDITOR_CLIPBOARD_READ_FAILED',
  'EDITOR_CLIPBOARD_WRITE_FAILED',
  'EDITOR_CLIPBOARD_INVALID',
] as const

type Request = Parameters<EditorSurfaceProps['onClipboard']>[0]

function readRequest(message: FrameRecord): Request | null {
  if (message.type === 'clipboard-read') return hasFields(message, 2) ? { action: 'clipboard-read' } : null
  const { bytes } = message
  // An empty buffer is refused, one of exactly MAX_FILE_BYTES is accepted. The content is not
  // looked at here.
  const isPicture = bytes instanceof ArrayBuffer && bytes.byteLength > 0 && bytes.byteLength <= MAX_FILE_BYTES
  return hasFields(message, 3) && isPicture ? { action: 'clipboard-write', bytes } : null
}

export function createClipboardRelay(needs: RelayNeeds & Pick<EditorSurfaceProps, 'onClipboard'>): Relay {
  const { isLive, post, onClipboard } = needs
  let isBusy = false

  async function run(requestId: string, request: Request): Promise<void> {
    isBusy = true
    try {
      post({ type: 'clipboard-result', requestId, result: await onClipboard(request) })
    } catch (failure) {
      post({ type: 'clipboard-error', requestId, code: codeAmong(ERRORS, failure, 'EDITOR_CLIPBOARD_INVALID') })
    } finally {
      isBusy = false
    }
  }

  return (message) => {
    const { type, requestId } = message
    if (!isOneOf(type, ['clipboard-read', 'clipboard-write'])) return false
    if (!isLive() || !isRequestId(requestId)) return true
    const request = readRequest(message)
    // This code also covers a wrong number of fields. The check comes before the one for busy, so
    // an unusable request is told so even while another runs.
    if (!request) post({ type: 'clipboard-error', requestId, code: 'EDITOR_CLIPBOARD_SIZE' })
    else if (isBusy) post({ type: 'clipboard-error', requestId, code: 'EDITOR_CLIPBOARD_BUSY' })
    else void run(requestId, request)
    return true
  }
}

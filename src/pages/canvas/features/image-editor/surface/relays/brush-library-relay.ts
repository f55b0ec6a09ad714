/*
 * Relays reading and saving of the brush library between frame and page, one request at a time. A
 * request is checked before it goes out, and the library that comes back is cleaned before it is
 * posted. A rejection reaches the frame as one of the listed codes.
 */
import { isRequestId } from '#shared/extensions/editor/clean-job.ts'
import { cleanBrushLibrary } from '#shared/extensions/editor/parameters/brushes.ts'
import { orNull } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { EditorSurfaceProps } from '../../ports.ts'
import { codeAmong, type FrameRecord, hasFields, type Relay, type RelayNeeds } from './relay.ts'

const ERRORS = [
  'EDITOR_BRUSH_READ',
  'EDITOR_BRUSH_WRITE',
  'EDITOR_BRUSH_STALE',
  'EDITOR_BRUSH_OWNER',
  'EDITOR_BRUSH_INVALID',
] as const

type Request = Parameters<EditorSurfaceProps['onBrushLibrary']>[0]

function readRequest(message: FrameRecord): Request | null {
  if (message.type === 'brush-library') return hasFields(message, 2) ? { action: 'brush-library' } : null
  // A wrong number of fields and a library that cannot be cleaned both give null, which is
  // answered with EDITOR_BRUSH_INVALID.
  const library = hasFields(message, 3) ? orNull(() => cleanBrushLibrary(message.library)) : null
  return library && { action: 'save-brush-library', library }
}

export function createBrushLibraryRelay(needs: RelayNeeds & Pick<EditorSurfaceProps, 'onBrushLibrary'>): Relay {
  const { isLive, post, onBrushLibrary } = needs
  let isBusy = false

  async function run(requestId: string, request: Request): Promise<void> {
    isBusy = true
    try {
      // Both actions answer with a library. One that cannot be cleaned ends in the catch, like a
      // rejection.
      const library = cleanBrushLibrary(await onBrushLibrary(request))
      post({ type: 'brush-library-result', requestId, library })
    } catch (failure) {
      post({ type: 'brush-library-error', requestId, code: codeAmong(ERRORS, failure, 'EDITOR_BRUSH_READ') })
    } finally {
      isBusy = false
    }
  }

  return (message) => {
    const { type, requestId } = message
    if (!isOneOf(type, ['brush-library', 'save-brush-library'])) return false
    if (!isLive() || !isRequestId(requestId)) return true
    // While a request runs the next one is not even read, so a malformed one is told busy rather
    // than invalid.
    const request = isBusy ? null : readRequest(message)
    if (request) void run(requestId, request)
    else post({ type: 'brush-library-error', requestId, code: isBusy ? 'EDITOR_BRUSH_BUSY' : 'EDITOR_BRUSH_INVALID' })
    return true
  }
}

/*
 * Takes conversion requests from editor sessions, sends each to the process for its family and
 * lets it be cancelled. The operation's name picks the family: PSD and PDF have document
 * processes, and anything else goes to the image codec. The map of running conversions is what the
 * busy check, cancelling and closing share; an entry is made before the first wait and removed
 * when the conversion ends in whatever way.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { cleanPdfRequest, cleanPsdRequest } from '#shared/extensions/editor/clean-format.ts'
import type { FormatRequest } from '#shared/extensions/editor/formats.ts'
import { isPlainObject, matches } from '#shared/kit/records.ts'
import type { EditorServices } from '../canvas/editor-services.ts'
import type { ConversionOptions } from './child-process.ts'
import { type CodecTerms, cleanImageRequest, createImageCodec } from './codec/convert-image.ts'
import { createDocumentProcess } from './document-process.ts'
import { fail as failWith } from './file-kinds.ts'

export type ProcessFormat = (request: FormatRequest, options: ConversionOptions) => Promise<object>

interface RunningConversion {
  readonly requestId: string
  readonly controller: AbortController
}

const REQUEST_ID = /^[A-Za-z0-9_-]{1,96}$/
/**
 * The keys are unknown because the operation is looked up before it has been validated. A miss
 * leads to the image cleaner, which does the refusing.
 */
const DOCUMENTS: ReadonlyMap<unknown, 'psd' | 'pdf'> = new Map([
  ['psd-read', 'psd'],
  ['psd-write', 'psd'],
  ['pdf-inspect', 'pdf'],
  ['pdf-split', 'pdf'],
  ['pdf-render', 'pdf'],
])
const CLEANERS = { psd: cleanPsdRequest, pdf: cleanPdfRequest }

const fail = (suffix: string): never => failWith(`EDITOR_FORMAT_${suffix}`, '图像格式处理没有完成。')

/**
 * Without a copy this merely validates. With one, the result no longer shares its bytes with the
 * caller, who could change them during the conversion.
 */
function clean(value: unknown, copy: boolean): FormatRequest {
  // Reading the descriptor does not run a getter; an accessor property has no value there and so
  // counts as no operation.
  const operation: unknown = isPlainObject(value) && Object.getOwnPropertyDescriptor(value, 'operation')?.value
  const family = DOCUMENTS.get(operation)
  if (family) return CLEANERS[family](value, { copy })
  const request = cleanImageRequest(value)
  return copy ? { ...request, bytes: request.bytes.slice(0) } : request
}

/** Each in a process of its own. */
export function createFormatProcess(terms: CodecTerms): ProcessFormat {
  const convertImage = createImageCodec(terms)
  const processes = { psd: createDocumentProcess('psd'), pdf: createDocumentProcess('pdf') }
  return (request, options) => {
    const family = DOCUMENTS.get(request.operation)
    return family ? processes[family](request, options) : convertImage(request as never, options)
  }
}

/** One conversion at a time, whichever session asks for it. */
export function createEditorFormats({ process }: { readonly process: ProcessFormat }): EditorServices['editorFormats'] {
  const running = new Map<string, RunningConversion>()

  return Object.freeze({
    async perform({ id }, { action, requestId, value }, authorize) {
      if (!matches(requestId, REQUEST_ID)) return fail('INVALID')
      const prove = () => authorize() || fail('OWNER')
      if (action === 'cancel-format') {
        prove()
        // A cancel that comes too late, or names another request, is ignored without an error.
        const conversion = running.get(id)
        if (conversion?.requestId === requestId) conversion.controller.abort()
        return undefined
      }
      if (action !== 'format-convert') return fail('INVALID')
      // Validated before the busy check, so a bad request is told what is wrong with it even while
      // another runs. The copy waits until the place is taken, which spares copying a picture that
      // would be refused.
      clean(value, false)
      if (running.size > 0) return fail('BUSY')
      const conversion = { requestId, controller: new AbortController() }
      const { signal } = conversion.controller
      // No await lies between the size check and this line, so two requests cannot both find the
      // map empty.
      running.set(id, conversion)
      try {
        prove()
        // Still in the turn of the call, so the bytes are copied before the caller can run again.
        const request = clean(value, true)
        // The copy of a large picture and the start of a program hold the application for a moment each. Waiting events
        // come between them only in the turn after the next.
        await nextTurn()
        await nextTurn()
        const result = await process(request, { signal })
        // An aborted process may still deliver a result; it is dropped. The owner is proved again
        // afterwards, because the conversion may have taken long.
        if (signal.aborted) return fail('CANCELED')
        prove()
        return result
      } finally {
        if (running.get(id) === conversion) running.delete(id)
      }
    },
    // Only signals the abort. The entry stays until perform has finished, and new conversions are
    // refused as busy until then.
    close: (id) => running.get(id)?.controller.abort(),
  })
}

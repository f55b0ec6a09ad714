/*
 * Moves one picture between the editor and the system clipboard, with limits on its size and an
 * inspection of its bytes in both directions. Each call runs in the turn of its session, and the
 * right to act is proved again after the waits, since it may lapse during one. Errors with a
 * clipboard code pass through unchanged, and others are reduced to a failed read or write.
 */
import type { HostClipboard } from '#desktop/host.ts'
import { arrayBufferOf } from '#shared/extensions/byte-buffers.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { MAX_IMAGE_BYTES } from '../canvas/image-bytes.ts'
import type { EditorServices } from '../canvas/editor-services.ts'
import type { InspectedImage } from '../canvas/types.ts'
import { fail as failWith } from './file-kinds.ts'
import { createTurns } from './one-at-a-time.ts'

const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp']

const fail = (suffix: string): never => failWith(`EDITOR_CLIPBOARD_${suffix}`, '图片剪贴板操作未完成。')
const isFit = ({ byteLength }: { readonly byteLength: number }) => byteLength > 0 && byteLength <= MAX_IMAGE_BYTES

/** Pictures to and from the system's clipboard, which holds one item in several forms. */
export function createEditorClipboard({
  clipboard,
  inspectImage,
}: {
  readonly clipboard: HostClipboard
  readonly inspectImage: (bytes: Uint8Array, pngOnly?: boolean) => Promise<InspectedImage>
}): EditorServices['editorClipboard'] {
  const inTurn = createTurns(() => fail('BUSY'))

  async function write(given: unknown, prove: () => true) {
    // A resizable buffer could change its length after it was measured, while the inspection is
    // awaited.
    const isFixed = given instanceof ArrayBuffer && !(given as { readonly resizable?: boolean }).resizable
    if (!isFixed || !isFit(given)) return fail('SIZE')
    const bytes = new Uint8Array(given)
    await inspectImage(bytes, true)
    // Comes after the inspection, so that no wait lies between this proof and the call that
    // changes the clipboard.
    prove()
    await clipboard.write({ 'image/png': bytes })
    prove()
    return { kind: 'written' as const }
  }

  async function read(prove: () => true) {
    const item = await clipboard.read()
    prove()
    // The order of the list decides: an item with both JPEG and PNG gives the PNG. A form that is
    // present but has no bytes is still found, and fails with SIZE instead of counting as an empty
    // clipboard.
    const bytes = IMAGE_TYPES.map((type) => item[type]).find((form) => form !== undefined)
    if (!bytes) return { kind: 'empty' as const }
    if (!isFit(bytes)) return fail('SIZE')
    const image = await inspectImage(bytes)
    prove()
    return { kind: 'image' as const, ...image, bytes: arrayBufferOf(bytes) }
  }

  return Object.freeze({
    async perform({ id }, { action, bytes }, authorize) {
      if (action !== 'clipboard-read' && action !== 'clipboard-write') return fail('INVALID')
      const prove = () => authorize() || fail('OWNER')
      return inTurn(id, async () => {
        try {
          prove()
          return await (action === 'clipboard-write' ? write(bytes, prove) : read(prove))
        } catch (error) {
          // Keeps codes such as SIZE or OWNER, which would otherwise be hidden behind the general
          // failure.
          if (errorCode(error)?.startsWith('EDITOR_CLIPBOARD_')) throw error
          return fail(action === 'clipboard-write' ? 'WRITE_FAILED' : 'READ_FAILED')
        }
      })
    },
  })
}

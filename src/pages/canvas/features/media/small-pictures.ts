import type { DesktopBridge } from '#shared/bridge/index.ts'
import { localFilePath, localFileUrl } from '#shared/canvas/draft/media-paths.ts'
import { encodeIdPart } from '#shared/canvas/presentation/media-presentations.ts'
import { orNull } from '#shared/kit/records.ts'
import { asList, asText } from '#shared/kit/values.ts'
import { pause, within } from '#shared/kit/waiting.ts'
import type { SmallPictures } from '../../engine/painters/pictures/picture-sizes.ts'

const STORAGE_KEY = 'tessary.canvas-v3.small-pictures.v1'
const MOST_REMEMBERED = 4096
/** After a large picture was decoded: the copies are made when the canvas has come to rest. */
const REST_MS = 3000
/** Long work on the canvas's files holds the answer up; the original can be read meanwhile. */
const LONGEST_WAIT_MS = 2000

/**
 * Decoding hundreds of large originals for small cards takes many seconds, so the main process keeps smaller copies. One
 * is made after its picture was first shown, and asked for from the next opening on.
 */
export function createSmallPictures(
  bridge: Pick<DesktopBridge, 'ensureCanvasImageThumbnail'>,
  storage: Pick<Storage, 'getItem' | 'setItem'> = localStorage,
) {
  const made = new Set(
    asList(orNull((): unknown => JSON.parse(storage.getItem(STORAGE_KEY) ?? '[]'))).map((each) => asText(each)),
  )
  const wanted = new Set<string>()
  const leaving = new AbortController()
  let lastWantedAt = 0
  let making: Promise<void> | null = null

  async function ask(address: string): Promise<string> {
    const sourceFilePath = localFilePath(address)
    const answer = sourceFilePath ? await bridge.ensureCanvasImageThumbnail({ sourceFilePath }) : null
    return answer?.ok ? localFileUrl(answer.cardPath) : ''
  }

  const orEmpty = (address: string) => ask(address).catch(() => '')

  function remember(): void {
    orNull(() => storage.setItem(STORAGE_KEY, JSON.stringify([...made].slice(-MOST_REMEMBERED))))
  }

  async function makeWanted(): Promise<void> {
    while (wanted.size > 0) {
      const rest = lastWantedAt + REST_MS - performance.now()
      if (rest > 0) await pause(rest, leaving.signal)
      else {
        const [address = ''] = wanted
        wanted.delete(address)
        if (await orEmpty(address)) made.add(encodeIdPart(address))
        leaving.signal.throwIfAborted()
      }
    }
  }

  return Object.freeze({
    async find(address) {
      if (!made.has(encodeIdPart(address))) return ''
      return (await within(LONGEST_WAIT_MS, orEmpty(address))) ?? ''
    },
    noteLarge(address) {
      lastWantedAt = performance.now()
      wanted.add(address)
      making ??= makeWanted()
        .catch(() => {})
        .finally(() => {
          making = null
          remember()
        })
    },
    dispose: () => leaving.abort(),
  } satisfies SmallPictures & { readonly dispose: () => void })
}

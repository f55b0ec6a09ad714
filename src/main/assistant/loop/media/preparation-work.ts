/*
 * Turns a message's attachments into work that hands each medium to a writer later on. Creating
 * the work is synchronous: sources are planned, local bytes checked, remote addresses parsed and
 * the local total held to the limit, so these errors come before any download. The capture then
 * takes the media one by one in the order named, fetches remote ones within the remaining budget,
 * and awaits each write before it moves on.
 */
import { sha256 } from '#primitives'
import type { MediaKind } from '#shared/canvas/types.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { asText } from '#shared/kit/values.ts'
import { originalMediaBytes } from '#main/media/inputs/original-media-bytes.ts'
import {
  createRemoteMediaReader,
  MAX_REMOTE_MEDIA_BYTES,
  type RemoteMediaReader,
} from '#main/media/inputs/remote-media-bytes.ts'
import { parse } from '#main/media/inputs/remote-media-origin.ts'
import type { CapturedMedium } from '../../records/harness/media-methods.ts'
import { detectMimeType } from '../run-methods/media-source-methods.ts'
import { attachmentRefDigestOf } from './message-proof.ts'
import { failMedia, type MessageMediaInput, type PlannedSource, planMessageMediaSources } from './message-plan.ts'

// The media of a message as they were when it was sent: bytes at hand are copied and addresses fixed before anything
// is waited for.

export interface CaptureWork {
  readonly signal: AbortSignal
  readonly write: (medium: CapturedMedium) => Promise<unknown>
  readonly onProgress?: () => void
}

export interface MessageMediaPreparationWork {
  readonly count: number
  readonly remoteAttachmentRefDigests: readonly string[]
  readonly capture: (work: CaptureWork) => Promise<void>
}

interface PlannedMedium {
  readonly attachmentRefDigest: string
  readonly type: MediaKind
  readonly mimeTypes: readonly string[]
  /** Empty when nothing is expected. */
  readonly expectedSha: string
  readonly maxBytes: number
  readonly source: { readonly bytes: Buffer } | { readonly url: string }
}

/** The type of the bytes, once they are known to be the expected ones. */
function inspect(
  bytes: unknown,
  { type, mimeTypes, expectedSha }: Pick<PlannedMedium, 'type' | 'mimeTypes' | 'expectedSha'>,
  maxBytes: number,
): string {
  // Empty bytes fail with the same code as too many. The size is checked first, so nothing
  // oversized is hashed.
  if (!(bytes instanceof Uint8Array) || bytes.length === 0 || bytes.length > maxBytes) return failMedia('SOURCE_LIMIT')
  const mimeType = detectMimeType(type, bytes)
  if (!mimeTypes.includes(mimeType)) failMedia('NATIVE_MODE_UNAVAILABLE')
  if (expectedSha !== '' && sha256(bytes) !== expectedSha) failMedia('SOURCE_CHANGED')
  return mimeType
}

function plan({ locator, asset, mode, maxBytes }: PlannedSource): PlannedMedium {
  const expectedSha = asText(asset.contentSha256).trim().toLowerCase()
  // A hash that is present but malformed is refused; only an absent one means that nothing is
  // expected.
  if (expectedSha !== '' && !matches(expectedSha, HEX64_PATTERN)) failMedia('SOURCE_CHANGED')
  const medium = {
    attachmentRefDigest: attachmentRefDigestOf(locator.id),
    type: locator.kind,
    mimeTypes: mode.mimeTypes,
    expectedSha,
  }
  const isLocal = Object.hasOwn(asset, '__mainOwnedBytes') || Object.hasOwn(asset, 'dataUrl')
  if (!isLocal && typeof asset.url === 'string') {
    const { href } = parse(asset.url).url
    return { ...medium, maxBytes: Math.min(maxBytes, MAX_REMOTE_MEDIA_BYTES), source: { url: href } }
  }
  // Buffer.from copies a byte array, so later changes to the asset's own array do not reach the
  // plan. The copy is inspected at once, so a wrong local file fails before any work is handed
  // out.
  const bytes = Buffer.from(originalMediaBytes(asset, maxBytes))
  inspect(bytes, medium, maxBytes)
  return { ...medium, maxBytes, source: { bytes } }
}

const NOTHING: MessageMediaPreparationWork = Object.freeze({
  count: 0,
  remoteAttachmentRefDigests: Object.freeze([]),
  capture: async () => undefined,
})

export function createMessageMediaPreparationWork(
  input: MessageMediaInput,
  readRemote: RemoteMediaReader = createRemoteMediaReader(),
): MessageMediaPreparationWork {
  if (typeof readRemote !== 'function') return failMedia('REMOTE_PORT')
  // Both lists must be empty. Assets without a reference go on to the planning, whose count check
  // refuses them.
  if (input.attachmentRefs.length === 0 && input.referenceAssets.length === 0) return NOTHING
  const { cap, sources } = planMessageMediaSources(input)
  const totalLimit = Math.min(cap.limits.maxSourceBytesPerInput, cap.limits.maxPinnedBytesPerRun)
  const media = sources.map(plan)
  const localBytes = media.reduce((sum, { source }) => sum + ('bytes' in source ? source.bytes.length : 0), 0)
  if (localBytes > totalLimit) failMedia('SOURCE_LIMIT')

  async function capture({ signal, write, onProgress }: CaptureWork): Promise<void> {
    const stop = () => (signal.aborted ? failMedia('STOPPED') : undefined)
    // Local bytes are taken off before the loop, so a remote medium named first cannot use up
    // their room. With a total of 100 and 60 local, the remote ones share 40; after one of 30 the
    // next may have 10.
    let remoteBudget = totalLimit - localBytes
    for (const medium of media) {
      const { attachmentRefDigest, type, source } = medium
      stop()
      const isRemote = 'url' in source
      const maxBytes = isRemote ? Math.min(remoteBudget, medium.maxBytes) : medium.maxBytes
      // A used-up budget fails here, before a request is made.
      if (maxBytes < 1) failMedia('SOURCE_LIMIT')
      const bytes = isRemote ? await readRemote(source.url, { maxBytes, signal }) : source.bytes
      // An abort may come during the download, so it is checked again before the bytes are
      // inspected and written.
      stop()
      // Local bytes pass through here a second time, which gives the MIME type that the writer
      // needs.
      const mimeType = inspect(bytes, medium, maxBytes)
      if (isRemote) remoteBudget -= bytes.length
      await write(Object.freeze({ attachmentRefDigest, type, mimeType, bytes }))
      stop()
      // Reported only after the write has succeeded and no stop has come. Media written before a
      // stop or failure are not taken back here.
      onProgress?.()
    }
  }

  // The digests of remote media are listed apart so that a caller can refuse them before
  // capturing, as captureMessageMedia does.
  return Object.freeze<MessageMediaPreparationWork>({
    count: media.length,
    remoteAttachmentRefDigests: Object.freeze(
      media.filter(({ source }) => 'url' in source).map(({ attachmentRefDigest }) => attachmentRefDigest),
    ),
    capture,
  })
}

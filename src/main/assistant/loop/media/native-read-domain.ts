/*
 * Reads the original medium behind a canvas node during a run and records it as a source for a
 * tool result. A capture queries the node, selects its original, gets the bytes through the
 * canvas's storage or by a remote read, checks type and hash, and queries the node once more. Only
 * then are receipt and bytes written to the run store, so a failed check records nothing. The
 * domain keeps no state of its own between calls; the clock, the stores and the reader are handed
 * in or made once when it is created.
 */
import { sha256 } from '#primitives'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { ProcessMediaCapability } from '#shared/assistant/model/wire-records.ts'
import { generatedArtifact, originalMediaSource } from '#shared/canvas/derived/media-source.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { asRecord, asText, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { originalMediaBytes } from '#main/media/inputs/original-media-bytes.ts'
import {
  createRemoteMediaReader,
  MAX_REMOTE_MEDIA_BYTES,
  type RemoteMediaReader,
} from '#main/media/inputs/remote-media-bytes.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { MediaSourceMethods } from '../../records/harness/media-methods.ts'
import { makeReceipt, receiptOf } from '../../records/media/native-read.ts'
import { nativeMode } from '../../records/media/turn-media.ts'
import type { ToolMediaSource } from '../../records/media/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { CanvasBroker } from '../canvas-tools/broker.ts'
import type { HarnessQueryCapture, HarnessQueryDomain } from '../canvas-tools/reading/types.ts'
import { withRunCursor } from '../kernel/journal-port.ts'
import { detectMimeType } from '../run-methods/media-source-methods.ts'
import { createMediaReadFinder } from './media-read-tool.ts'
import type { NativeMediaReadDomain } from './native-read-tool.ts'

const KINDS: readonly MediaKind[] = ['image', 'video', 'audio']

function fail(reason: string): never {
  throw new Error(`HARNESS_NATIVE_MEDIA_${reason}`)
}

export interface SelectedOriginal {
  readonly kind: MediaKind
  readonly path: string
  /** Empty when the node records none. */
  readonly expectedSha: string
  /**
   * A digest of node, kind, path and asset id. It does not cover the bytes, whose hash capture
   * compares separately.
   */
  readonly identity: string
}

/** The original that a node shows, never its preview. */
export function selected(
  { source, nodeFacts }: Pick<HarnessQueryCapture, 'source' | 'nodeFacts'>,
  nodeId: string,
  materialReads: boolean,
): SelectedOriginal {
  const seen = source.nodes.find(({ privateId }) => privateId === nodeId)
  const shown = seen?.descriptor.kind
  const isMaterial = shown === 'material' && materialReads
  // The captured facts must belong to the node asked for. A node that the source does not list has
  // no kind and ends here as well, as does a material node while materialReads is off.
  if (nodeFacts?.node.id !== nodeId || (!isMaterial && !isOneOf(shown, KINDS))) return fail('NODE_UNAVAILABLE')
  const { content } = nodeFacts.node
  // Material is no media kind in itself, so the kind comes from the node's content and has to pass
  // the list of kinds again.
  const kind = isMaterial ? content.kind : shown
  if (!isOneOf(kind, KINDS)) return fail('NODE_UNAVAILABLE')
  const asset: UnknownRecord = isMaterial
    ? { path: content.filePath, url: content.objectUrl, contentSha256: content.contentSha256 }
    : generatedArtifact(content)
  const path = originalMediaSource(asset)
  const expectedSha = asText(asset.contentSha256).trim().toLowerCase()
  // A missing type or hash is accepted, but one that is present must hold: a different type or a
  // malformed hash is refused and not treated as absent. Trimming and lower-casing above let a
  // hash in capitals match the pattern and the computed one.
  const isOriginal =
    path !== '' &&
    (asset.type === undefined || asset.type === kind) &&
    (expectedSha === '' || matches(expectedSha, HEX64_PATTERN))
  if (!isOriginal) return fail('ORIGINAL_UNAVAILABLE')
  const identity = digest('main-native-media-selection-v1', { nodeId, kind, path, assetId: asText(asset.id) })
  return { kind, path, expectedSha, identity }
}

export interface NativeMediaReadDomainNeeds {
  readonly runStore: Pick<MediaSourceMethods, 'readHarnessMediaSources' | 'captureHarnessToolMediaSource'>
  readonly query: Pick<HarnessQueryDomain, 'capture'>
  readonly broker: Pick<CanvasBroker, 'withActor' | 'request'>
  readonly storage: Pick<
    CanvasStorageRuntime,
    'resolveAssistantGenerationExecutionContextV2' | 'withGrantedExecutionRoot'
  >
  /** Absent when the run's model takes no media. */
  readonly capability?: ProcessMediaCapability
  readonly materialReads: boolean
  readonly clock: () => number
  readonly readRemote?: RemoteMediaReader
}

export function createNativeMediaReadDomain(needs: NativeMediaReadDomainNeeds): NativeMediaReadDomain {
  const { runStore, query, broker, storage, capability, materialReads, clock } = needs
  const { readRemote = createRemoteMediaReader() } = needs

  /** As the canvas's own storage hands it out: what the page says of a file is only a wish. */
  async function ownOriginal(source: ToolSource, { kind, path }: SelectedOriginal, signal: AbortSignal) {
    const owned = await broker.withActor(
      source,
      'prepare',
      async ({ event, assertCurrent }) => {
        // Awaited before anything else, so that if it rejects no grant is resolved and no
        // execution root is opened.
        await assertCurrent()
        const grant = storage.resolveAssistantGenerationExecutionContextV2(event, threadScopeOf(source.scope))
        // Only kind and path go into the request. The asset used from here on is the one storage
        // returns, not the one read from the node.
        const request = { ...grant, referenceAssets: [{ type: kind, path }] }
        return storage.withGrantedExecutionRoot(event, request, ({ referenceAssets }) => ({
          asset: referenceAssets[0]!,
        }))
      },
      { signal },
    )
    // The callback wraps its asset in an object, so an outcome of withActor that carries none can
    // be told apart and fails as unavailable.
    return 'asset' in owned ? asRecord(owned.asset) : fail('ORIGINAL_UNAVAILABLE')
  }

  async function readOriginal(source: ToolSource, original: SelectedOriginal, maxBytes: number, signal: AbortSignal) {
    const asset = await ownOriginal(source, original, signal)
    const { url } = asset
    // Bytes at hand win over an address: an asset with both a dataUrl and a url is read locally.
    // Only an asset with a string url and neither local field goes to the remote reader, under the
    // smaller of the mode's limit and the remote one. Everything else is left to
    // originalMediaBytes.
    const isLocal = Object.hasOwn(asset, '__mainOwnedBytes') || Object.hasOwn(asset, 'dataUrl')
    return !isLocal && typeof url === 'string'
      ? readRemote(url, { maxBytes: Math.min(maxBytes, MAX_REMOTE_MEDIA_BYTES), signal })
      : originalMediaBytes(asset, maxBytes)
  }

  return Object.freeze<NativeMediaReadDomain>({
    find: createMediaReadFinder({ runStore }),

    async capture(source, nodeId, signal) {
      // Without a capability, or with one that does not allow media in tool results, the read
      // stops before the node is queried.
      if (!capability?.toolResultMedia) return fail('NOT_QUALIFIED')
      // Kept as a function because it runs twice, before and after the bytes are read, and the two
      // selections are compared.
      const select = async () => {
        const capture = await query.capture(source, { nodeId, signal })
        return { capture, original: selected(capture, nodeId, materialReads) }
      }
      const { capture, original } = await select()
      const { kind: type, expectedSha, identity } = original
      const mode = nativeMode(capability, type) ?? fail('MODE_UNAVAILABLE')
      const bytes = await readOriginal(source, original, mode.maxSourceBytes, signal)
      const asset = { type, mimeType: detectMimeType(type, bytes), sha256: sha256(bytes), sizeBytes: bytes.length }
      // The MIME type is detected from the bytes, so an image node whose bytes are of a type the
      // mode does not list is refused here.
      if (!mode.mimeTypes.includes(asset.mimeType)) fail('MODE_UNAVAILABLE')
      // An expected hash of '' accepts any bytes; otherwise it must equal the computed one. The
      // second query is made only when the hash fits, and shows whether the node was pointed at
      // another file during the read. If the node is no longer available by then, select itself
      // throws.
      const isSame = ['', asset.sha256].includes(expectedSha) && (await select()).original.identity === identity
      if (!isSame) fail('SOURCE_CHANGED')
      const { inventory, userInteractionRevision } = capture
      const { nodes, binding } = capture.source
      // The receipt describes the first capture, the one by which the original was chosen, not the
      // repeated query.
      const seen = { nodes, inventory, querySourceDigest: binding.sourceDigest, userInteractionRevision }
      const readReceiptJson = canonicalJson(makeReceipt({ source, capture: seen, nodeId, asset }))
      const record = { scope: source.scope, readReceiptJson, now: clock(), bytes }
      // The record is built before this call, so its time and receipt stay the same however often
      // withRunCursor calls the function.
      const { sourceJson } = await withRunCursor(() => runStore.captureHarnessToolMediaSource(record))
      return JSON.parse(sourceJson) as ToolMediaSource
    },

    /** Points at the node on the page, as long as the user has not turned to something else. */
    async present(source, medium) {
      const { node, capture, receiptRef } = receiptOf(medium)
      const { userInteractionRevision } = capture
      if (userInteractionRevision === null) return
      // The revision is the one from the time of the read, not from now, so the page can tell
      // whether the user has moved on since. Without a revision no cue is sent at all.
      const cue = { cueId: receiptRef, targetNodeIds: [node.nodeId], userInteractionRevision }
      await broker.request(source, 'focus', { ...cue, presentation: 'inspect' })
    },
  })
}

/*
 * Turns the reference files of a run into a manifest of hashes, types and sizes, with the bytes
 * beside it, and holds such a manifest against an input profile. `capture` hands the assets in
 * order to `captureSource`, along with what is left of one shared byte budget. The index given
 * there stays with the source: it decides the rule that applies and pairs the manifest entry with
 * its buffer. `preflight` needs no bytes, only the manifest, so it can run on its own later.
 */
import { createHash } from 'node:crypto'
import type { MediaKind } from '#shared/canvas/types.ts'
import { KINDS } from '#shared/models/cloud/model-preferences.ts'
import { MAX_REFERENCES } from '#shared/models/inputs/input-profile.ts'
import {
  PUBLIC_UPLOAD_MAX_BYTES,
  RUNTIME_REFERENCE_MATERIALIZE_TOTAL_MAX_BYTES,
} from '#shared/models/references/reference-limits.ts'
import { fail, oneOf } from '#shared/models/protocols/run-v2/core.ts'
import type { PublicInputProfile } from '#shared/models/protocols/run-v2/profile.ts'
import {
  detectAudioMimeType,
  detectImageMimeType,
  detectVideoMimeType,
} from '#main/media/types/generated-media-validation.ts'
import { originalMediaBytes } from '#main/media/inputs/original-media-bytes.ts'
import { MAX_REMOTE_MEDIA_BYTES, type RemoteMediaReader } from '#main/media/inputs/remote-media-bytes.ts'
import {
  captureImageFacts,
  checkImageFacts,
  type ImageReader,
  refuseStopped,
} from '#main/generation/records/references/image-facts.ts'
import {
  claimedOrigin,
  cleanManifest,
  cleanSource,
  type ReferenceManifest,
  type ReferenceSource,
} from '#main/generation/records/references/reference-manifest.ts'
import { admitsKinds, ruleOfSource } from './reference-roles.ts'
import type { ResolvedReference, RunRequest } from '#main/generation/records/references/types.ts'
import { proveConsentForCapture, type VoiceAccess } from './voice-consent-proof.ts'

export interface Liveness {
  readonly signal?: AbortSignal
  /** Throws unless the run's owner, storage grant and account are still the ones it started with. */
  readonly assertActive: () => unknown
}

export interface CaptureNeeds extends Liveness, Omit<ReferenceManifest, 'sources'> {
  readonly request: RunRequest
  /** Without it no image facts are read. */
  readonly profile?: PublicInputProfile
  readonly readRemote: RemoteMediaReader
  readonly images: ImageReader
}

/** The buffers stay in memory: they never enter a record. */
export interface CapturedReferences {
  readonly manifest: ReferenceManifest
  readonly buffers: readonly Buffer[]
}

/**
 * The type is read from the bytes themselves; what the asset declares about its format is not
 * consulted.
 */
const DETECT_TYPE: Readonly<Record<MediaKind, (bytes: Buffer) => string>> = {
  image: detectImageMimeType,
  video: detectVideoMimeType,
  audio: detectAudioMimeType,
}

/**
 * The await covers a check that throws at once as well as one that rejects later. The signal comes
 * second, so an abort during that await is still noticed.
 */
export async function assertLive({ assertActive, signal }: Liveness): Promise<void> {
  await assertActive()
  refuseStopped(signal)
}

async function readBytes({ readRemote, signal }: CaptureNeeds, asset: ResolvedReference, limit: number) {
  // Earlier sources may have used up the budget exactly; the next one is then refused before any
  // read starts.
  if (limit < 1) fail('REFERENCE_LIMIT')
  // Only an asset with a URL and neither owned bytes nor a data URL goes to the remote reader.
  if (!asset.url || asset.__mainOwnedBytes || asset.dataUrl) return originalMediaBytes(asset, limit)
  return await readRemote(asset.url, { maxBytes: Math.min(limit, MAX_REMOTE_MEDIA_BYTES), signal })
}

async function captureSource(needs: CaptureNeeds, asset: ResolvedReference, index: number, bytesLeft: number) {
  const { profile, request, images, signal } = needs
  await assertLive(needs)
  const kind = oneOf(asset.type, KINDS)
  // The tighter of two caps applies: the maximum for this kind, or what the earlier sources left
  // over.
  const bytes = await readBytes(needs, asset, Math.min(PUBLIC_UPLOAD_MAX_BYTES[kind], bytesLeft))
  await assertLive(needs)
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  const mimeType = DETECT_TYPE[kind](bytes)
  // An asset without a recorded hash is compared with its own and passes. A recorded one must
  // match the bytes just read, so a file replaced since then stops the run.
  if ((asset.contentSha256 ?? sha256) !== sha256) fail('REFERENCE_CHANGED')
  // Without facts the spread below adds no `imageFacts` key at all.
  const needsFacts = profile && ruleOfSource(profile, request, kind, index)?.imageGeometry
  const facts = needsFacts && { imageFacts: await captureImageFacts(images, bytes, mimeType, signal) }
  // Reading and decoding can take long, so the run is checked once more before its result is
  // handed back.
  await assertLive(needs)
  const file = { kind, sha256, mimeType, sizeBytes: bytes.length, origin: claimedOrigin(asset), ...facts }
  return { bytes, source: cleanSource({ sourceIndex: index, sourceAssetId: asset.id, ...file }, index) }
}

/** Reads every reference in its own full bytes, one after the other. */
export async function capture(needs: CaptureNeeds): Promise<CapturedReferences> {
  const { request, accountDigest, appId, contextDigest } = needs
  const assets = request.referenceAssets ?? []
  if (assets.length === 0 || assets.length > MAX_REFERENCES) fail('REFERENCE_LIMIT')
  const sources: ReferenceSource[] = []
  const buffers: Buffer[] = []
  let bytesLeft = RUNTIME_REFERENCE_MATERIALIZE_TOTAL_MAX_BYTES
  // The reads cannot run in parallel: each limit depends on the sizes of the files before it.
  for (const [index, asset] of assets.entries()) {
    const { bytes, source } = await captureSource(needs, asset, index, bytesLeft)
    bytesLeft -= bytes.length
    sources.push(source)
    buffers.push(bytes)
  }
  return { manifest: cleanManifest({ accountDigest, appId, contextDigest, sources }), buffers }
}

/** What can be refused before anything is uploaded. */
export function preflight(
  manifest: ReferenceManifest,
  request: RunRequest,
  profile: PublicInputProfile,
  voiceAccess?: VoiceAccess,
): void {
  const { sources } = cleanManifest(manifest)
  if (profile.operation === 'audio.voice-clone') proveConsentForCapture(voiceAccess, manifest, request, profile)
  const totalBytes = sources.reduce((total, { sizeBytes }) => total + sizeBytes, 0)
  const kinds = sources.map(({ kind }) => kind)
  if (totalBytes > profile.inputLimits.maxTotalBytes || !admitsKinds(profile, request, kinds)) fail('REFERENCE_LIMIT')
  // Each source must also fit the rule of its own role, not just the totals above. No rule for the
  // role means refusal, the same as a wrong type or size.
  for (const { kind, sourceIndex, mimeType, sizeBytes, imageFacts } of sources) {
    const rule = ruleOfSource(profile, request, kind, sourceIndex)
    if (!rule?.mimeTypes.includes(mimeType) || sizeBytes > rule.maxBytes) return fail('REFERENCE_LIMIT')
    // Facts and rule have to belong together: facts captured for a rule with a geometry are
    // refused under a profile without one.
    checkImageFacts(rule, imageFacts)
  }
}

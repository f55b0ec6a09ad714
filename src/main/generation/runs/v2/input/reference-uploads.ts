/*
 * Brings captured references to the service and pins them to asset ids, writing each step to the
 * caller's journal so that a repeated `prepare` continues where the stored record stands. A source
 * goes through `upload` only while its phase is `captured`, and then through `verify` in any case.
 * Each append answers a new record, and the next append must name that record's version, so the
 * steps run strictly one after another.
 */
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import type { ModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import { MEDIA_INPUT_PROTOCOL } from '#main/media/inputs/media-metadata.ts'
import { assertLive, type CapturedReferences, type Liveness } from './reference-capture.ts'
import { originOf, type ReferenceManifest } from '#main/generation/records/references/reference-manifest.ts'
import {
  pinned,
  type PreparationEvent,
  type ReferencePreparation,
} from '#main/generation/records/references/reference-record.ts'
import type { PinnedReference } from '#main/generation/records/references/types.ts'

const MAX_METADATA_BYTES = 16_384

/** The caller's journal. */
export interface PreparationPort {
  /** The stored record of this manifest, else a new one, written first. */
  readonly capture: (manifest: ReferenceManifest) => Promise<ReferencePreparation>
  /** Refuses when the stored record has another version. */
  readonly append: (version: number, event: PreparationEvent) => Promise<ReferencePreparation>
}

export interface PreparationNeeds extends Liveness {
  readonly captured: CapturedReferences
  readonly port: PreparationPort
  readonly http: Pick<ModelTurnHttp, 'json' | 'uploadMedia'>
  readonly appId: string
  /** Until when the run may still need its references. */
  readonly minimumExpiresAt: number
}

export interface PreparedReferences {
  readonly preparationId: string
  readonly pinnedReferences: readonly PinnedReference[]
  readonly state: ReferencePreparation
}

async function upload(needs: PreparationNeeds, record: ReferencePreparation, index: number) {
  const { captured, port, http, appId, signal } = needs
  const { kind, mimeType } = record.manifest.sources[index]!
  // The intent is journaled before the bytes leave. If the process stops after this, the stored
  // phase is no longer `captured` and the file is not sent a second time.
  const requested = await port.append(record.version, { type: 'requested', index })
  await assertLive(needs)
  const { assetId } = await http.uploadMedia({ appId, type: kind, mimeType, bytes: captured.buffers[index]!, signal })
  // Continues from the version the first append returned; `record.version` is outdated by now.
  return port.append(requested.version, { type: 'acknowledged', index, assetId })
}

async function verify(needs: PreparationNeeds, record: ReferencePreparation, index: number) {
  const { port, http, appId, signal, minimumExpiresAt } = needs
  // No asset id here means an upload was begun but its answer never recorded. It may have arrived,
  // so this fails instead of sending again.
  const assetId = record.entries[index]!.assetId ?? fail('REFERENCE_UPLOAD_UNKNOWN')
  const origin = originOf(record.manifest.sources[index]!)
  // Expiry at exactly the required moment is already too early. This test comes before the
  // request, so an expired source costs no call.
  if (origin && Date.parse(origin.expiresAt) <= minimumExpiresAt) fail('REFERENCE_EXPIRED')
  await assertLive(needs)
  const query = `appId=${encodeURIComponent(appId)}&inputMediaProtocol=${MEDIA_INPUT_PROTOCOL}`
  const path = `/runtime/assets/${encodeURIComponent(assetId)}/metadata?${query}`
  const { status, body } = await http.json({ path, maxBytes: MAX_METADATA_BYTES, signal })
  if (status !== 200) fail('REFERENCE_UNAVAILABLE')
  return port.append(record.version, { type: 'metadata', index, metadata: body })
}

/** Uploads what was never sent, with the intent on disk first, and has the service confirm every source anew. */
export async function prepare(needs: PreparationNeeds): Promise<PreparedReferences> {
  let record = await needs.port.capture(needs.captured.manifest)
  // The loop walks the entries as the port first returned them while `record` moves on. That works
  // because each pass appends only for its own index.
  for (const [index, { phase }] of record.entries.entries()) {
    await assertLive(needs)
    if (phase === 'captured') record = await upload(needs, record, index)
    record = await verify(needs, record, index)
  }
  await assertLive(needs)
  // `pinned` gets the required expiry too, which also covers sources without an origin.
  return { preparationId: record.id, pinnedReferences: pinned(record, needs.minimumExpiresAt), state: record }
}

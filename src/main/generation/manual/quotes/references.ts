/*
 * Prepares a node's reference media for a run, both when a quote is made and when that quote is
 * approved. The order is captured into a manifest whose hash serves as the preparation id. Under
 * that id the journal entry is renewed for a new quote or read back for an approval, and then the
 * uploads run and record their events through a small port. Journal access goes through the view's
 * lease, while `assertActive` is handed to every stage so that a changed account or an abort can
 * end the work midway.
 */
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import { createModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import * as referenceCapture from '../../runs/v2/input/reference-capture.ts'
import { referenceHash } from '../../records/references/reference-manifest.ts'
import { pinned } from '../../records/references/reference-record.ts'
import * as referenceUploads from '../../runs/v2/input/reference-uploads.ts'
import type { PreparedReferences } from '../../runs/v2/input/reference-uploads.ts'
import type { RunRequest } from '../../records/references/types.ts'
import { createRemoteMediaReader } from '#main/media/inputs/remote-media-bytes.ts'
import { createReferencePreparationStore } from '../../delivery/journal/reference-preparations.ts'
import type { ManualContext } from '../context.ts'
import { storeRequestOf } from '../records/record-access.ts'
import { REFERENCE_RECORD_RULES } from '../../records/record-states.ts'
import type { CanvasView } from '../saved-node.ts'

export interface ReferenceOrder {
  readonly view: CanvasView
  readonly request: RunRequest
  readonly profile: RunInputProfile
  readonly accountDigest: string
  readonly appId: string
  readonly signal?: AbortSignal
  /** The preparation of the quote that is now being approved: nothing is uploaded then. */
  readonly existingId?: string
}

const changed = () => fail('REFERENCE_CHANGED')

/**
 * Ties the capture to one node of one canvas file in one storage. The same media on another node
 * gives a different digest, while the node's other settings play no part in it.
 */
function contextDigestOf({ view, request }: ReferenceOrder): string {
  const { storageIdentity, storageKind: kind, canvasId: workflowId, workflowFileName } = view.storageContext
  return referenceHash({ storageIdentity, kind, workflowId, workflowFileName, nodeId: request.node.id })
}

/** Turns a node's references into assets that the service keeps for the whole run. */
export function createManualGenerationReferences({ account, decoding: images, clock }: ManualContext) {
  const readRemote = createRemoteMediaReader()

  return async (order: ReferenceOrder): Promise<PreparedReferences | undefined> => {
    const { view, request, profile, accountDigest, signal, existingId } = order
    // A function, not a constant, because capture and upload take time and each use needs the
    // deadline counted from its own moment. With limits of 600 and 1200 seconds it answers now
    // plus 1,800,000 ms.
    const minimumExpiry = () => clock() + 1000 * (profile.limits.queueSeconds + profile.limits.pollDeadlineSeconds)
    function assertActive() {
      view.current()
      if (signal?.aborted || account.digest() !== accountDigest) fail('REFERENCE_OWNER_CHANGED')
      return account.connection()
    }

    assertActive()
    // A quote with a preparation had references, so finding none at approval means the node has
    // changed. Without one there is simply nothing to prepare.
    if (!request.referenceAssets?.length) return existingId ? changed() : undefined
    if (profile.operation === 'audio.voice-clone') fail('VOICE_CONSENT_NOT_CONNECTED')
    const captured = await referenceCapture.capture({
      ...order,
      contextDigest: contextDigestOf(order),
      readRemote,
      images,
      assertActive,
    })
    const id = referenceHash(captured.manifest)
    // For a new quote the id is compared with itself and passes. At approval the manifest captured
    // now must hash to the quoted id.
    if (id !== (existingId ?? id)) changed()
    referenceCapture.preflight(captured.manifest, request, profile)

    const store = createReferencePreparationStore(REFERENCE_RECORD_RULES, {
      request: storeRequestOf(view),
      id,
      guard: assertActive,
    })
    // Approval must find the stored preparation, still valid for the whole run, and does not renew
    // it.
    await view.lease(() =>
      existingId ? pinned(store.read() ?? changed(), minimumExpiry()) : store.renew(captured.manifest, minimumExpiry()),
    )
    const prepared = await referenceUploads.prepare({
      ...order,
      captured,
      port: {
        capture: (manifest) => view.lease(() => store.capture(manifest)),
        append: (version, event) => view.lease(() => store.append(version, event)),
      },
      http: createModelTurnHttp(account.accessFor(accountDigest, assertActive)),
      minimumExpiresAt: minimumExpiry(),
      assertActive,
    })
    // The expiry is worked out again here, since the uploads may have used up part of the time
    // that the earlier check allowed for.
    return { ...prepared, pinnedReferences: pinned(prepared.state, minimumExpiry()) }
  }
}

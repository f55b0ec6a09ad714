/*
 * Reads a picture's stored origin from the saved canvas, asks the service what can be done with
 * it, and then reads the canvas again before answering. The second read is needed because the
 * lease is not held while the service is asked, so the picture or the account may change
 * meanwhile. A phase variable follows these steps, and a failure in any of them comes back as an
 * answer with ok: false and feedback chosen by that phase.
 */
import type { MidjourneyActionsAnswer } from '#shared/bridge/generation.ts'
import type { MediaAsset } from '#shared/canvas/types.ts'
import { sourceSnapshotDigest } from '#shared/models/midjourney/action-discovery.ts'
import { PROTOCOL_V4 } from '#shared/models/midjourney/image-actions.ts'
import { exact, fail, id } from '#shared/models/protocols/run-v2/core.ts'
import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { SenderEvent } from '#main/storage/grants/types.ts'
import { freezeStorageContext } from '#main/storage/grants/work/execution-roots.ts'
import { createMjActionHttp } from '../../runs/v2/actions/action-http.ts'
import { assertAsset } from '../../records/references/media-origin.ts'
import type { ManualContext } from '../context.ts'
import type { CanvasView } from '../saved-node.ts'
import { mjActionReadFeedback, type ReadPhase } from './action-feedback.ts'
import { actionModelTitle, matchActionModel } from './action-model.ts'
import { createDiscoveryCache } from './discovery-cache.ts'

const MAX_ID_LENGTH = 512
/**
 * Fills the fields that need an origin, so both successful answers carry the same keys.
 */
const NOTHING_OFFERED = { origin: null, sourceSnapshotDigest: null, modelItemId: null, modelTitle: null }

type ReaderNeeds = Pick<ManualContext, 'storage' | 'account' | 'viewOf' | 'clock' | 'readSettings' | 'modelBinding'>

interface PictureQuery {
  readonly nodeId: string
  readonly assetId: string
  readonly accountDigest: string
}

function findAsset(data: UnknownRecord, assetId: string): Partial<MediaAsset> | undefined {
  const earlier = asList(data.artifactVersions).flatMap((version) => asList(asRecord(version).assets))
  // The order matters when an id occurs twice: the current asset wins over the list, and the list
  // over earlier versions.
  const assets = [data.generatedAsset, ...asList(data.generatedAssets), ...earlier]
  return assets.map(asRecord).find((asset) => asset.id === assetId)
}

/**
 * Called before and after the request to the service. It refuses an asset that is no image or has
 * no stored origin, and an origin that belongs to another account than the query's.
 */
function readImageSource(view: CanvasView, { nodeId, assetId, accountDigest }: PictureQuery) {
  return view.lease(async () => {
    const { data = {} } = await view.readAsync({ nodeId, nodeType: 'image', readOnlySource: true })
    const asset = findAsset(data, assetId)
    if (asset?.type !== 'image' || !asset.cloudMediaOriginJson) return fail('ACTION_SOURCE_UNAVAILABLE')
    if (assertAsset(asset.cloudMediaOriginJson, asset).accountDigest !== accountDigest) fail('ACCOUNT')
    return { asset, modelItemId: data.modelId }
  })
}

/** Answers which follow-up actions are open for one picture of a saved node. The service is asked outside the gate. */
export function createMjActionReader(needs: ReaderNeeds) {
  const { storage, account, clock } = needs
  const cached = createDiscoveryCache(clock)

  async function discover(view: CanvasView, { accountDigest, nodeId }: PictureQuery, asset: Partial<MediaAsset>) {
    const http = createMjActionHttp({ ...account.accessFor(accountDigest), now: clock, protocol: PROTOCOL_V4 })
    // The origin is part of the key, so a picture whose origin was replaced is discovered anew.
    // The account and the storage locator keep equal node ids of different accounts or canvases
    // apart.
    const key = JSON.stringify([accountDigest, view.storageContext.locatorKey, nodeId, asset.cloudMediaOriginJson])
    const found = await cached(key, () => http.fromStoredAsset(asset))
    // The expiry is checked after the wait, since it can pass while the answer is on its way. A
    // discovery that expires exactly now already counts as expired.
    return found.origin && Date.parse(found.discovery.expiresAt) <= clock() ? fail('ACTION_SOURCE_EXPIRED') : found
  }

  return async (event: SenderEvent, given: unknown): Promise<MidjourneyActionsAnswer> => {
    let phase: ReadPhase = 'source'
    try {
      const request = exact(given, ['rootGrantId', 'nodeId', 'assetId'])
      const names = { nodeId: id(request.nodeId, MAX_ID_LENGTH), assetId: id(request.assetId, MAX_ID_LENGTH) }
      const view = needs.viewOf(event, freezeStorageContext(storage.resolveGrantedCanvasContext(request, event)))
      // The account is fixed here once. Later steps compare against this digest, so a switch of
      // account cannot mix two accounts in one answer.
      const query = { ...names, accountDigest: account.digest() }
      const { asset } = await readImageSource(view, query)
      phase = 'remote'
      const { discovery, origin } = await discover(view, query, asset)
      // The next read is local again; with the phase left at 'remote', an unreadable canvas would
      // be told as a failed check of the actions.
      phase = 'source'
      const again = await readImageSource(view, query)
      const isSamePicture = again.asset.cloudMediaOriginJson === asset.cloudMediaOriginJson
      if (!isSamePicture || account.digest() !== query.accountDigest) fail('ACTION_SOURCE_CHANGED')
      if (!origin) return { ok: true, discovery, ...NOTHING_OFFERED }
      phase = 'model'
      // The model id comes from the second read, so a model chosen on the node during the request
      // counts.
      const model = matchActionModel(needs, discovery, again.modelItemId)
      return {
        ok: true,
        discovery,
        origin,
        sourceSnapshotDigest: sourceSnapshotDigest(discovery.sourceSnapshot),
        modelItemId: model.id,
        modelTitle: actionModelTitle(model),
      }
    } catch (failure) {
      return { ok: false, ...mjActionReadFeedback(failure, phase) }
    }
  }
}

import type { MidjourneyActionsAnswer } from '#shared/bridge/generation.ts'
import type { MediaAsset } from '#shared/canvas/types.ts'
import { modelSettingsForCloudRuntime } from '#shared/models/cloud/model-choice.ts'
import { type AvailableDiscovery, sourceSnapshotDigest } from '#shared/models/midjourney/action-discovery.ts'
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
import { actionModelTitle } from './action-model.ts'
import { createDiscoveryCache } from './discovery-cache.ts'

const MAX_ID_LENGTH = 512
const NOTHING_OFFERED = { origin: null, sourceSnapshotDigest: null, modelItemId: null, modelTitle: null }

type ReaderNeeds = Pick<ManualContext, 'storage' | 'account' | 'viewOf' | 'clock' | 'readSettings' | 'modelBinding'>

interface PictureQuery {
  readonly nodeId: string
  readonly assetId: string
  readonly accountDigest: string
}

function findAsset(data: UnknownRecord, assetId: string): Partial<MediaAsset> | undefined {
  const earlier = asList(data.artifactVersions).flatMap((version) => asList(asRecord(version).assets))
  const assets = [data.generatedAsset, ...asList(data.generatedAssets), ...earlier]
  return assets.map(asRecord).find((asset) => asset.id === assetId)
}

function readImageSource(view: CanvasView, { nodeId, assetId, accountDigest }: PictureQuery) {
  return view.lease(async () => {
    const { data = {} } = await view.readAsync({ nodeId, nodeType: 'image', readOnlySource: true })
    const asset = findAsset(data, assetId)
    if (asset?.type !== 'image' || !asset.cloudMediaOriginJson) return fail('ACTION_SOURCE_UNAVAILABLE')
    if (assertAsset(asset.cloudMediaOriginJson, asset).accountDigest !== accountDigest) fail('ACCOUNT')
    return { asset, modelItemId: data.modelId }
  })
}

/** The pool item that runs the actions: the node's own, else the only one of the source's model. */
function matchModel(needs: ReaderNeeds, { appId, sourceSnapshot }: AvailableDiscovery, ownItemId: unknown) {
  const isOfSource = (bound?: { readonly appId?: string; readonly modelId?: string }) =>
    bound?.appId === appId && bound.modelId === sourceSnapshot.modelId
  const { model, cloud } = needs.readSettings()
  const items = modelSettingsForCloudRuntime(model, cloud).pool.items.filter(
    (item) => item.capability === 'image' && item.accessType === 'cloud' && isOfSource(item.cloud),
  )
  const item = items.find((each) => each.id === ownItemId) ?? (items.length === 1 ? items[0] : undefined)
  if (!item || !isOfSource(needs.modelBinding('image', item.id))) return fail('ACTION_MODEL_UNAVAILABLE')
  return { modelItemId: item.id, modelTitle: actionModelTitle(item) }
}

/** Answers which follow-up actions are open for one picture of a saved node. The service is asked outside the gate. */
export function createMjActionReader(needs: ReaderNeeds) {
  const { storage, account, clock } = needs
  const cached = createDiscoveryCache(clock)

  async function discover(view: CanvasView, { accountDigest, nodeId }: PictureQuery, asset: Partial<MediaAsset>) {
    const http = createMjActionHttp({ ...account.accessFor(accountDigest), now: clock, protocol: PROTOCOL_V4 })
    const key = JSON.stringify([accountDigest, view.storageContext.locatorKey, nodeId, asset.cloudMediaOriginJson])
    const found = await cached(key, () => http.fromStoredAsset(asset))
    return found.origin && Date.parse(found.discovery.expiresAt) <= clock() ? fail('ACTION_SOURCE_EXPIRED') : found
  }

  return async (event: SenderEvent, given: unknown): Promise<MidjourneyActionsAnswer> => {
    let phase: ReadPhase = 'source'
    try {
      const request = exact(given, ['rootGrantId', 'nodeId', 'assetId'])
      const names = { nodeId: id(request.nodeId, MAX_ID_LENGTH), assetId: id(request.assetId, MAX_ID_LENGTH) }
      const view = needs.viewOf(event, freezeStorageContext(storage.resolveGrantedCanvasContext(request, event)))
      const query = { ...names, accountDigest: account.digest() }
      const { asset } = await readImageSource(view, query)
      phase = 'remote'
      const { discovery, origin } = await discover(view, query, asset)
      phase = 'source'
      const again = await readImageSource(view, query)
      const isSamePicture = again.asset.cloudMediaOriginJson === asset.cloudMediaOriginJson
      if (!isSamePicture || account.digest() !== query.accountDigest) fail('ACTION_SOURCE_CHANGED')
      if (!origin) return { ok: true, discovery, ...NOTHING_OFFERED }
      phase = 'model'
      const model = matchModel(needs, discovery, again.modelItemId)
      return {
        ok: true,
        discovery,
        origin,
        sourceSnapshotDigest: sourceSnapshotDigest(discovery.sourceSnapshot),
        ...model,
      }
    } catch (failure) {
      return { ok: false, ...mjActionReadFeedback(failure, phase) }
    }
  }
}

/*
 * Registers the handler that has a picture, or the cover of a video, summarized for a page.
 * `pictureOf` reduces the page's asset to at most one source, `withGrantedExecutionRoot` hands
 * back the granted reference, and that reference replaces the page's own asset in the request to
 * `summarizeVisualAsset`.
 */
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import {
  asList,
  asRecord,
  isRecord,
  pickMembers,
  trimmedText,
  withoutAbsent,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import type { Cloud } from '#main/account/cloud/register.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { summarizeVisualAsset, type VisionNeeds } from './visual-summary.ts'

export interface VisualSummaryNeeds extends VisionNeeds {
  readonly registrar: Pick<Registrar, 'handle'>
  readonly settings: Pick<SettingsStore, 'readSettingsFromDisk'>
  readonly cloud: Pick<Cloud, 'renewExpiredSession'>
  readonly storage: Pick<CanvasStorageRuntime, 'withGrantedExecutionRoot'>
}

/** The one source of the picture, and of a video its cover: the grant refuses an asset that names several. */
function pictureOf(asset: UnknownRecord): readonly UnknownRecord[] {
  const facts = withoutAbsent(pickMembers(asset, ['id', 'title', 'mimeType']))
  if (asset.type === 'video')
    return asset.thumbnailPath ? [{ id: asset.id, title: asset.title, type: 'image', path: asset.thumbnailPath }] : []
  // The first key with text wins, in this order, and its value is passed on as `path`. An asset
  // with both `cloudUrl` and `thumbnailPath` is sent with its `cloudUrl`.
  const source = (['path', 'cloudUrl', 'url', 'dataUrl', 'thumbnailPath'] as const).find((key) =>
    trimmedText(asset[key]),
  )
  return [{ ...facts, type: 'image', ...(source && { path: asset[source] }) }]
}

export function registerVisualSummary(needs: VisualSummaryNeeds) {
  const { cloud, registrar, settings, storage } = needs
  return registrar.handle(ASSISTANT_CHANNELS.summarizeVisualAsset, async (event, value) => {
    const request = asRecord(value)
    const asset = asRecord(request.asset)
    // Comes before the settings are read, so that `stored.cloud` is what stands on disk after the
    // renewal.
    await cloud.renewExpiredSession()
    const stored = settings.readSettingsFromDisk()
    // Model settings sent with the request win over the stored ones; the cloud settings are the
    // stored ones in both cases.
    const model = isRecord(request.modelSettings) ? request.modelSettings : stored.model
    const granted = { ...request, referenceAssets: pictureOf(asset) }
    return storage.withGrantedExecutionRoot(event, granted, async ({ referenceAssets }) => {
      const shown = withoutAbsent(pickMembers(asset, ['type', 'width', 'height']))
      // `shown` is spread last, so a video gets its own type back after its cover was granted as
      // an `image`. It holds no path, so the granted one stays.
      const owned = { ...asRecord(asList(referenceAssets)[0]), ...shown }
      return summarizeVisualAsset(needs, model, { ...request, asset: owned }, stored.cloud)
    })
  })
}

/*
 * Builds the generation parts in the order of their dependence and returns them in one frozen
 * object. The cloud runtime and media decoding come first because delivery takes both, the one as
 * bound functions and the other inside a factory for manual runs. Personal canvases are bound once
 * delivery exists, and video frames are registered last.
 */
import type { DesktopHost } from '#desktop/host.ts'
import type { Cloud } from '#main/account/cloud/register.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import { createMediaDecoding } from '#main/media/decoding/media-decoding.ts'
import type { Installation } from '#main/platform/installation.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { SafePathGuard } from '#main/storage/projects/roots/safe-path-guard.ts'
import type { DeliveryDiagnostics } from './delivery/diagnostics.ts'
import { type GenerationDeliveryNeeds, registerGenerationDelivery } from './delivery/register.ts'
import type { PersonalCanvasAccess } from './delivery/result-delivery.ts'
import { BUILT_FILE_WORKER_PATH } from './delivery/worker/file-jobs.ts'
import type { ManualDiagnostics } from './manual/context.ts'
import { createManualGenerationV2Runtime } from './manual/manual-generation.ts'
import type { GenerationPriceCatalog } from './manual/prices/price-catalog.ts'
import { registerCloudRuntime } from './runs/task/register.ts'
import type { RunObserver } from './runs/task/run-observer.ts'
import { createFrameCapture } from './video-frames/capture-view.ts'
import { registerVideoFrames } from './video-frames/register.ts'

/**
 * The whole object is spread into several of the registrations below, so renaming or dropping a
 * field here reaches them too.
 */
export interface GenerationNeeds extends Pick<
  GenerationDeliveryNeeds,
  'registrar' | 'assertTrustedFeedbackFrame' | 'onRemoteResult' | 'withoutHiddenPage'
> {
  readonly host: DesktopHost
  readonly installation: Installation
  readonly guard: SafePathGuard
  readonly settings: Pick<SettingsStore, 'readSettingsFromDisk'>
  readonly cloud: Cloud
  readonly storage: CanvasStorageRuntime
  readonly personalCanvases: PersonalCanvasAccess
  /** Hears of the catalogue before anything asks it for a price. */
  readonly priceCatalog: GenerationPriceCatalog
  readonly diagnostics: DeliveryDiagnostics & ManualDiagnostics
  readonly onRunEnded: RunObserver
}

export function registerGeneration(needs: GenerationNeeds) {
  const { host, cloud } = needs
  // Taken off its store and called on its own, so it must not rely on `this`. It is also bound as
  // the first argument of three cloud functions.
  const { readSettingsFromDisk } = needs.settings
  const cloudRuntime = registerCloudRuntime({
    cloud,
    images: host.images,
    userDataPath: host.application.folder('userData'),
    onRunEnded: needs.onRunEnded,
  })
  // One instance serves the manual runs and is handed back to the caller.
  const decoding = createMediaDecoding(needs)
  const delivery = registerGenerationDelivery({
    ...needs,
    workerPath: BUILT_FILE_WORKER_PATH,
    // A factory, since delivery supplies `execution`. Its fields override those of `needs`, and
    // the settings reader and decoding override both.
    createManualRuntime: (execution) =>
      createManualGenerationV2Runtime({ ...needs, ...execution, readSettings: readSettingsFromDisk, decoding }),
    // Searches the windows anew on each call, so an id without a window gives undefined.
    pageById: (id) => host.windows.all().find(({ page }) => page.id === id)?.page,
    runDesktopNodeExecution: cloudRuntime.runDesktopNodeExecution.bind(undefined, readSettingsFromDisk),
    previewDesktopNodePrice: cloudRuntime.previewDesktopNodePrice.bind(undefined, readSettingsFromDisk),
    quoteDesktopNodeExecution: cloudRuntime.quoteDesktopNodeExecution.bind(undefined, readSettingsFromDisk),
  })
  delivery.results.bindPersonalCanvases(needs.personalCanvases)
  const { runtime: videoFrames } = registerVideoFrames({ ...needs, captureVideoFrames: createFrameCapture(needs) })
  // The names after the spread win over delivery's own; `runtime` is the cloud runtime, while the
  // one for video goes under `videoFrames`.
  return Object.freeze({ ...delivery, decoding, videoFrames, runtime: cloudRuntime })
}

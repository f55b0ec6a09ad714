/*
 * Opens the store and the watch over the application's user data folder, and answers the pages on
 * two channels: one takes their claims about what they show, the other exports an archive. Each
 * handler checks the sending frame before it looks at the request, and a failure on the way goes
 * through safeFailure. Both the export and the returned reader take their snapshot for the account
 * the watch names at that moment.
 */
import type { HostApplication, HostSystem } from '#desktop/host.ts'
import { DIAGNOSTICS_CHANNELS, type Done } from '#shared/bridge/diagnostics.ts'
import { diagnosticsFailure, safeFailure } from '#shared/diagnostics/failures.ts'
import { type BuildMetadata, readPackagedBuildMetadata } from '#main/platform/build-metadata.ts'
import type { Installation } from '#main/platform/installation.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { answerRevealed } from '../archives/reveal.ts'
import { type ArchiveInput, buildArchive, createArchive, type GenerationArchive } from './archive.ts'
import { createPresentationObserver, type PresentationNeeds } from './presentations.ts'
import { exact, isBuildCommit } from './schema.ts'
import { createStore } from './store.ts'
import { createGenerationWatch, type WatchNeeds } from './watch.ts'

export interface ObservationNeeds extends PresentationNeeds {
  readonly application: Pick<HostApplication, 'folder'>
  readonly system: Pick<HostSystem, 'showInFolder'>
  readonly appVersion: string
  readonly readBuildMetadata: () => BuildMetadata | null
  readonly assertTrustedFeedbackFrame: (event: PageEvent) => void
  readonly platform?: NodeJS.Platform
  readonly now?: () => number
}

/** What was observed in this folder of the application's data, and who goes on watching. */
export function openObservations(needs: {
  readonly application: Pick<HostApplication, 'folder' | 'onShutdown'>
  readonly installation: Installation
  readonly readSettings: WatchNeeds['readSettings']
}) {
  const { application, installation, readSettings } = needs
  const build = readPackagedBuildMetadata(installation)
  // The build is passed on only when its commit has the form that the schema accepts for
  // buildCommit; otherwise the store opens without one.
  const store = createStore({
    rootPath: application.folder('userData'),
    ...(build && isBuildCommit(build.buildCommit) && { build }),
  })
  // Handed over without its object, so flush must work without "this".
  application.onShutdown(store.flush)
  return Object.freeze({ store, watch: createGenerationWatch({ readSettings, store }) })
}

/** The export of what was observed, and the pages' word on what they show. */
export function registerObservations(registrar: Registrar, needs: ObservationNeeds) {
  const { store, watch, application, now = Date.now } = needs
  const exportingPages = new Set<number>()
  const observePresentation = createPresentationObserver(needs)

  // The time can be given, so that a larger archive and the material inside it bear the same one.
  // Build metadata is read anew on each call, and without it nothing is built.
  function archiveInput(exportedAt = new Date(now()).toISOString()): ArchiveInput {
    const build = needs.readBuildMetadata()
    if (!build) throw diagnosticsFailure('SAFE_DIAGNOSTICS_BUILD_METADATA_UNAVAILABLE')
    const { appVersion, platform = process.platform } = needs
    return { appVersion, ...build, platform, exportedAt, snapshot: store.snapshot(watch.account()) }
  }

  async function exportFrom(event: PageEvent, request: unknown) {
    needs.assertTrustedFeedbackFrame(event)
    const { includeServiceCorrelations } = exact(request, ['includeServiceCorrelations'])
    // Only the value true passes, not a missing key or a truthy word, because the archive always
    // has an entry for the service correlations.
    if (includeServiceCorrelations !== true) {
      throw diagnosticsFailure('SAFE_DIAGNOSTICS_GENERATION_DISCLOSURE_REQUIRED')
    }
    const { id } = event.sender
    // No await stands between this check and the add, so two requests of one page cannot both get
    // through. The await inside the try keeps the page marked until the answer has settled.
    if (exportingPages.has(id)) throw diagnosticsFailure('SAFE_DIAGNOSTICS_BUSY')
    exportingPages.add(id)
    try {
      return await answerRevealed(needs.system, createArchive(application.folder('userData'), archiveInput()))
    } finally {
      exportingPages.delete(id)
    }
  }

  async function recordFrom(event: PageEvent, request: unknown): Promise<Done> {
    needs.assertTrustedFeedbackFrame(event)
    // A claim that is not borne out gives ok: false; a malformed one throws and becomes a failure.
    return { ok: await observePresentation(event, request) }
  }

  // The function is async, so even a throw from its first check arrives as a rejection that this
  // catch sees.
  registrar.handle(DIAGNOSTICS_CHANNELS.recordPresentationObservation, (event, request) =>
    recordFrom(event, request).catch(safeFailure),
  )
  registrar.handle(DIAGNOSTICS_CHANNELS.exportGenerationDiagnostics, (event, request) =>
    exportFrom(event, request).catch(safeFailure),
  )
  return Object.freeze({
    /** For an archive that holds more than this. */
    readGenerationMaterial: (exportedAt: string): GenerationArchive => buildArchive(archiveInput(exportedAt)),
  })
}

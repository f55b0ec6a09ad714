/*
 * Wires the page requests about diagnostics to what serves them, out of one bundle of needs. The
 * order of the calls follows the data: the observations yield the reader of generation material,
 * the captures take it, and the activity and the developer files then use the captures. It keeps
 * no state of its own.
 */
import type { DesktopHost } from '#desktop/host.ts'
import { readPackagedBuildMetadata } from '#main/platform/build-metadata.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import type { Installation } from '#main/platform/installation.ts'
import type { GenerationFileJobs } from '#main/generation/delivery/worker/file-jobs.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { SafePathGuard } from '#main/storage/projects/roots/safe-path-guard.ts'
import { registerCaptures } from './canvas-exports/main-runtime.ts'
import { registerDeveloperFiles } from './developer/register.ts'
import { registerFeedback } from './feedback/register.ts'
import type { SafeGenerationDiagnostics } from './ledger/types.ts'
import { type openObservations, registerObservations } from './observations/register.ts'
import { registerAssistantDiagnosticActivity } from './timeline/activity.ts'
import type { AssistantDiagnostics } from './timeline/assistant-diagnostics.ts'
import { clearDeveloperAssistantDetails } from './timeline/details.ts'

export interface DiagnosticsNeeds {
  readonly registrar: Registrar
  readonly host: Pick<DesktopHost, 'application' | 'system'>
  readonly installation: Installation
  readonly settings: Pick<SettingsStore, 'readStoredSettingsFromDisk'>
  readonly guard: SafePathGuard
  readonly storage: CanvasStorageRuntime
  readonly assertTrustedFeedbackFrame: (event: PageEvent) => void
  readonly openLedger: (rootPath: string) => SafeGenerationDiagnostics
  readonly diagnostics: AssistantDiagnostics
  /**
   * Derived from a type import, so this module does not open the observations; the caller does,
   * and passes them in.
   */
  readonly observations: ReturnType<typeof openObservations>
  readonly generation: { readonly jobs: GenerationFileJobs }
}

/** The requests of pages about diagnostics. What watches the work is handed to it where it is made. */
export function registerDiagnostics(needs: DiagnosticsNeeds): void {
  const { registrar, host, installation, storage, diagnostics } = needs
  // The host's members are lifted to the top level beside the needs. On a shared name the later
  // spread wins.
  const common = {
    ...needs,
    ...host,
    appVersion: installation.version,
    readBuildMetadata: () => readPackagedBuildMetadata(installation),
  }
  registerFeedback(registrar, common)
  // Has to come before the captures, which need the reader it returns.
  const { readGenerationMaterial } = registerObservations(registrar, {
    ...common,
    ...needs.observations,
    jobs: needs.generation.jobs,
  })
  const captures = registerCaptures(registrar, {
    ...common,
    readAssistantMaterial: diagnostics.readMaterial,
    readGenerationMaterial,
  })
  registerAssistantDiagnosticActivity(registrar, {
    diagnostics,
    resolveAuthority: captures.resolveCanvas,
    // The activity passes the page first, while the storage takes the request first and the page
    // as the sender option.
    resolveActivityContext: (sender, request) => storage.resolveCanvasObservationContext(request, { sender }),
    canvasStorageRuntime: storage,
  })
  registerDeveloperFiles(registrar, {
    ...common,
    captures,
    // The result is dropped, so the developer files get nothing back to wait for or inspect.
    clearAssistantDetails: (rootPath) => void clearDeveloperAssistantDetails(rootPath),
  })
}

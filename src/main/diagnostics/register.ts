import type { DesktopHost } from '#desktop/host.ts'
import { readPackagedBuildMetadata } from '#main/platform/build-metadata.ts'
import type { Installation } from '#main/platform/installation.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { registerCaptures } from './canvas-exports/main-runtime.ts'
import { registerFeedback } from './feedback/register.ts'
import type { SafeGenerationDiagnostics } from './ledger/types.ts'

export interface DiagnosticsNeeds {
  readonly registrar: Registrar
  readonly host: Pick<DesktopHost, 'application' | 'system'>
  readonly installation: Installation
  readonly storage: CanvasStorageRuntime
  readonly assertTrustedFeedbackFrame: (event: PageEvent) => void
  readonly openLedger: (rootPath: string) => SafeGenerationDiagnostics
}

/** The requests of pages about diagnostics. What watches the work is handed to it where it is made. */
export function registerDiagnostics(needs: DiagnosticsNeeds): void {
  const { registrar, host, installation } = needs
  const common = {
    ...needs,
    ...host,
    appVersion: installation.version,
    readBuildMetadata: () => readPackagedBuildMetadata(installation),
  }
  registerFeedback(registrar, common)
  registerCaptures(registrar, common)
}

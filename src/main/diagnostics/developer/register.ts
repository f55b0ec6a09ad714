/*
 * Registers the developer diagnostics requests by passing one shared set of needs to three
 * registrars. It adds the developer-session test to what the caller supplies, so the requests that
 * ask for it share one rule.
 */
import type { DesktopHost } from '#desktop/host.ts'
import { cloudHasDeveloperPermission } from '#shared/models/cloud/cloud-settings.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { ProjectScopeNeeds } from '#main/storage/projects/lifecycle/project-scope.ts'
import type { SafeDiagnosticsMainRuntime } from '../canvas-exports/main-runtime.ts'
import { registerCurrentDeveloperDiagnostics } from './canvas-requests.ts'
import type { ClearAssistantDetails } from './developer-store.ts'
import { registerDiagnosticsExportIpc, registerProjectDiagnosticsIpc } from './project-requests.ts'

export interface DeveloperNeeds extends ProjectScopeNeeds, Pick<DesktopHost, 'application' | 'system'> {
  readonly appVersion: string
  readonly settings: Pick<SettingsStore, 'readStoredSettingsFromDisk'>
  readonly captures: SafeDiagnosticsMainRuntime
  readonly clearAssistantDetails: ClearAssistantDetails
}

/** The files for developers: what pages record in them, and their export, opening and clearing. */
export function registerDeveloperFiles(registrar: Registrar, needs: DeveloperNeeds): void {
  const { captures, settings } = needs
  const common = {
    ...needs,
    // A function and not a stored value: the settings are read from disk at each call, so a
    // permission gained or lost counts from the next request without registering again.
    isDeveloperSession: () => cloudHasDeveloperPermission(settings.readStoredSettingsFromDisk().cloud),
  }
  registerProjectDiagnosticsIpc(registrar, common)
  registerDiagnosticsExportIpc(registrar, common)
  // The members of `captures` are spread last, so they win over a shared need of the same name.
  registerCurrentDeveloperDiagnostics(registrar, { ...common, ...captures })
}

/*
 * Registers the settings requests and then the cloud ones on the same needs, and returns what the
 * cloud part gives back.
 */
import type { DesktopHost } from '#desktop/host.ts'
import type { Installation } from '#main/platform/installation.ts'
import { readDeployment } from './cloud/deployment.ts'
import { type Cloud, type CloudNeeds, registerCloud } from './cloud/register.ts'
import { registerSettings, type SettingsNeeds } from './settings/register.ts'

export interface AccountNeeds
  extends Omit<CloudNeeds, 'application' | 'deployment' | 'settings'>, Omit<SettingsNeeds, 'application' | 'settings'> {
  readonly host: Pick<DesktopHost, 'application'>
  readonly installation: Installation
  /**
   * One store serves both parts, so it must satisfy both types.
   */
  readonly settings: CloudNeeds['settings'] & SettingsNeeds['settings']
}

export function registerAccount(needs: AccountNeeds): Cloud {
  const { application } = needs.host
  registerSettings({ ...needs, application })
  // The spread comes first; the cloud part gets a plain name and version where the settings part
  // got the host application itself.
  return registerCloud({
    ...needs,
    deployment: readDeployment(),
    application: { name: application.name(), version: needs.installation.version },
  })
}

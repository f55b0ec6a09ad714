/*
 * Ties a run to the signed-in cloud account: the digest computed from the current settings must
 * equal the one recorded in the run's model session, and that digest is what the caller gets.
 */
import { normalizeCloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { modelAccountDigest } from '#main/account/cloud/model-http/model-account.ts'
import type { ModelSessionMethods } from '../../records/harness/run-methods.ts'

/** The digest of the account that pays for a run. Fails once another one is signed in. */
export type ReadRunAccount = (scope: RunScope) => Promise<string>

export function createRunAccount({
  runStore,
  readSettings,
}: {
  readonly runStore: Pick<ModelSessionMethods, 'readHarnessModelSession'>
  readonly readSettings: () => Pick<DesktopSettings, 'cloud'>
}): ReadRunAccount {
  return async (scope) => {
    const { state } = await runStore.readHarnessModelSession({ scope })
    // Settings are read on each call, after the session has been awaited, so a sign-out or account
    // switch in the meantime is noticed here.
    const { accessToken, baseUrl, appId, user } = normalizeCloudSettings(readSettings().cloud)
    const accountId = user?.id
    if (!accessToken || !accountId) throw codedError('MAIN_GENERATION_ACCOUNT_UNAVAILABLE')
    const accountDigest = modelAccountDigest({ baseUrl, appId, accountId })
    // A session without an authorization yields undefined, which equals no digest, so it is
    // refused as a changed account too.
    if (state.authorization?.accountDigest !== accountDigest) throw codedError('MAIN_GENERATION_ACCOUNT_CHANGED')
    return accountDigest
  }
}

import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import {
  type AccountAccess,
  modelAccountDigest,
  type ModelConnection,
} from '#main/account/cloud/model-http/model-account.ts'
import type { Cloud } from '#main/account/cloud/register.ts'
import { fail } from './failure.ts'

export interface AccountNeeds {
  readonly readSettings: () => Pick<DesktopSettings, 'cloud' | 'model'>
  readonly cloud: Pick<Cloud, 'allowLoopback' | 'renewExpiredSession' | 'readHttpQuery'>
}

export type ManualAccount = ReturnType<typeof createManualAccount>

/** Who is signed in, answered at once: guards ask it while the file worker waits. */
export function createManualAccount({ readSettings, cloud }: AccountNeeds) {
  function connection(): ModelConnection {
    const { baseUrl, appId, user, accessToken } = readSettings().cloud
    return accessToken && user?.id ? { baseUrl, appId, accountId: user.id, accessToken } : fail('ACCOUNT_UNAVAILABLE')
  }

  /** The digest covers the application too. */
  function connectionOf(accountDigest: string): ModelConnection {
    const current = connection()
    return modelAccountDigest(current) === accountDigest ? current : fail('ACCOUNT_CHANGED')
  }

  /** For a client of the service that may speak for this account only. */
  function accessFor(accountDigest: string, readConnection = () => connectionOf(accountDigest)): AccountAccess {
    return {
      expectedAccountDigest: accountDigest,
      allowLoopback: cloud.allowLoopback,
      readHttpQuery: cloud.readHttpQuery,
      readConnection: () => cloud.renewExpiredSession().then(readConnection),
    }
  }

  return Object.freeze({ connection, connectionOf, accessFor, digest: () => modelAccountDigest(connection()) })
}

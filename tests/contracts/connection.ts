import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { createSecrets } from '../../src/desktop/secrets.ts'
import { registerCloud } from '../../src/main/cloud/register.ts'
import { temporaryFolder } from '../../src/main/files/testing.ts'
import { readDeployment } from '../../src/main/settings/deployment.ts'
import { createDesktopSettingsStore } from '../../src/main/settings/settings-store.ts'
import { createTestBridge } from '../../src/main/shell/testing/test-bridge.ts'
import type { RequestFilter } from '../../src/service/control/faults.ts'
import { type LocalServiceOptions, startLocalService } from '../../src/service/service.ts'
import { ACCOUNT_CHANNELS } from '../../src/shared/bridge/account.ts'
import { until } from '../support/until.ts'

/** A local service, and the real settings and cloud account of an application that knows its address. */
export async function connect(options: Partial<LocalServiceOptions> = {}) {
  const folder = temporaryFolder()
  async function startService() {
    const started = await startLocalService({ dataFolder: join(folder, 'service'), ...options })
    onTestFinished(started.stop)
    return started
  }
  const service = await startService()
  const deployment = readDeployment({ TESSARY_CLOUD_BASE_URL: service.baseUrl, TESSARY_LOCAL_SERVICE: '1' })
  const userDataPath = join(folder, 'user-data')
  const settings = createDesktopSettingsStore({
    userDataPath,
    secrets: createSecrets(() => new Uint8Array(32)),
    defaultCloudBaseUrl: deployment.defaultCloudBaseUrl,
  })
  const { registrar, page } = createTestBridge()
  const restoreSignedOutWindow = vi.fn<() => void>()
  const cloud = registerCloud({
    registrar,
    settings,
    deployment,
    application: { name: 'Tessary Hub', version: '1.2.3' },
    mainPage: () => page.event().sender,
    restoreSignedOutWindow,
  })
  const credentials = { account: service.account!, password: service.password! }
  return {
    service,
    /** Starts a stopped service again on the same data. */
    startService,
    userDataPath,
    settings,
    page,
    cloud,
    credentials,
    restoreSignedOutWindow,
    session: () => settings.readSettingsFromDisk().cloud,
    signIn: () => page.request(ACCOUNT_CHANNELS.signIn, credentials),
    /** Waits until the service has worked on that many such requests. */
    arrival: (filter: RequestFilter, count = 1) =>
      until('a request', () => service.requests(filter).filter((entry) => entry.status).length >= count),
  }
}

/** The same, signed in with the first account and with an empty request log. */
export async function connectSignedIn(options?: Partial<LocalServiceOptions>) {
  const connection = await connect(options)
  const answer = await connection.signIn()
  if (!answer.ok) throw new Error(answer.error)
  connection.service.clearRequests()
  return connection
}

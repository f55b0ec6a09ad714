/*
 * Joins a running local service to the settings and cloud account code of the application, with a
 * test bridge in the role of the page. The service starts first, because its address is known only
 * then and the deployment, the settings and the account are all built on it. Service data and user
 * data lie in separate parts of one temporary folder. connectSignedIn goes the same way and then
 * signs in through the page.
 */
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { createSecrets } from '#desktop/secrets.ts'
import { registerCloud } from '#main/account/cloud/register.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { readDeployment } from '#main/account/cloud/deployment.ts'
import { createDesktopSettingsStore } from '#main/account/settings/settings-store.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import type { RequestFilter } from '#service/control/faults.ts'
import { type LocalServiceOptions, startLocalService } from '#service/service.ts'
import { ACCOUNT_CHANNELS } from '#shared/bridge/account.ts'
import { until } from '../support/until.ts'

/** A local service, and the real settings and cloud account of an application that knows its address. */
export async function connect(options: Partial<LocalServiceOptions> = {}) {
  const folder = temporaryFolder()
  // Each start registers its own stop with the running test, so connect must be called inside one.
  // A restart returns a new handle, while `service` in the result remains the first.
  async function startService() {
    const started = await startLocalService({ dataFolder: join(folder, 'service'), ...options })
    onTestFinished(started.stop)
    return started
  }
  const service = await startService()
  const deployment = readDeployment({
    TESSARY_CLOUD_BASE_URL: service.baseUrl,
    TESSARY_LOCAL_SERVICE: '1',
    TESSARY_UPDATE_HOSTS: '127.0.0.1',
  })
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
    // Read from disk at each call, so it shows what a restarted application would find.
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
  // Sign-in has left requests of its own in the log; without this, arrival could count them and
  // return too early.
  connection.service.clearRequests()
  return connection
}

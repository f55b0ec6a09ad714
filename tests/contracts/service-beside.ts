/*
 * Starts a local service, points new settings at it, registers the cloud account code on a test
 * bridge and signs in. The order is fixed: settings and deployment need the started service's
 * values, and the sign-in request needs the channels that registerCloud has set up.
 */
import { join } from 'node:path'
import { createSecrets } from '#desktop/secrets.ts'
import { readDeployment } from '#main/account/cloud/deployment.ts'
import { registerCloud } from '#main/account/cloud/register.ts'
import { createDesktopSettingsStore } from '#main/account/settings/settings-store.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { remoteControl } from '#service/control/remote-control.ts'
import { ACCOUNT_CHANNELS } from '#shared/bridge/account.ts'
import { startServiceProcess } from '../../tools/setup/local-service.js'

/** For benchmarks: a signed-in account of this process, and the service in another, whose work is not measured. */
export async function signInBeside(base: string) {
  const service = await startServiceProcess(join(base, 'service'))
  const settings = createDesktopSettingsStore({
    userDataPath: join(base, 'user-data'),
    secrets: createSecrets(() => new Uint8Array(32)),
    defaultCloudBaseUrl: service.baseUrl,
  })
  const { registrar, page } = createTestBridge()
  const cloud = registerCloud({
    registrar,
    settings,
    deployment: readDeployment(service.env),
    application: { name: 'Tessary Hub', version: '1.2.3' },
    // Looked up at each call through the test bridge, so the page that signs in is also the main
    // page.
    mainPage: () => page.event().sender,
    restoreSignedOutWindow() {},
  })
  const { account, password } = service
  await page.request(ACCOUNT_CHANNELS.signIn, { account, password })
  return { service, control: remoteControl(service), settings, registrar, page, cloud }
}

/*
 * Wires the cloud account into the main process and answers the pages' account requests. One
 * client and one session owner are built at start. They depend on each other, so the client gets
 * `readCloudQuery` first and the owner is installed behind it afterwards. Page requests about the
 * session go to the owner, while catalog, billing and runtime requests go to the client with the
 * cloud block as it is stored at that moment. The returned object gives other capabilities the
 * same client and the same repeatable reads, so a renewal made for one of them serves all.
 */
import { ACCOUNT_CHANNELS, type CloudErrorResult, type RoleCapabilityCatalog } from '#shared/bridge/account.ts'
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import type { CloudModelCatalog } from '#shared/models/cloud/model-catalog.ts'
import { cleanCapability as cleanMediaRunCapability } from '#shared/models/protocols/run-v1/capability.ts'
import { cleanCapability } from '#shared/models/protocols/run-v2/capability.ts'
import type { Deployment } from './deployment.ts'
import { type Handler, type PageEvent, pushEvent, type Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { type CloudAppVersion, getCloudAppVersion } from './app-version.ts'
import { type CatalogObserver, getCloudModelCatalog } from './catalog/model-catalog.ts'
import { getCloudRoleCapabilities } from './catalog/role-capabilities.ts'
import { type CloudClient, createCloudClient } from './cloud-client.ts'
import { createReadOwner, type ReadOwner } from './read-owner.ts'
import { storageFailureAnswer } from './session-answers.ts'
import { type CloudSessionOwnerNeeds, createCloudSessionOwner } from './session-owner.ts'

export interface CloudNeeds {
  readonly registrar: Pick<Registrar, 'handle'>
  readonly settings: CloudSessionOwnerNeeds['settings']
  readonly deployment: Deployment
  readonly application: { readonly name: string; readonly version: string }
  /** The page that is told when the session changes. */
  readonly mainPage: () => Parameters<typeof pushEvent>[0] | undefined
  /**
   * Called after a sign-out only when its answer is ok, so a sign-out overtaken by a newer sign-in
   * leaves the window as it is.
   */
  readonly restoreSignedOutWindow: (event: PageEvent) => unknown
  readonly observeCatalog?: CatalogObserver
}

/** What other capabilities use of the cloud account. */
export interface Cloud extends Pick<ReadOwner, 'readCloudQuery' | 'readHttpQuery'> {
  readonly client: CloudClient
  readonly allowLoopback: boolean
  /** For requests that are never sent twice. When the renewal fails, the request meets the refusal itself. */
  readonly renewExpiredSession: () => Promise<void>
  readonly getCloudModelCatalog: (cloud: CloudSettings, request?: unknown) => Promise<CloudModelCatalog>
  readonly getCloudAppVersion: (cloud: CloudSettings, request?: unknown) => Promise<CloudAppVersion>
}

/** The owner answers every failure of the cloud itself; what it throws comes from the settings. */
function guarded<Answer>(handler: Handler<Answer>): Handler<Answer | CloudErrorResult> {
  // The `await` keeps a rejected promise inside this `try`; returning the promise bare would let
  // the rejection pass to the registrar.
  return async (...call) => {
    try {
      return await handler(...call)
    } catch (failure) {
      return storageFailureAnswer(failure)
    }
  }
}

export function registerCloud(needs: CloudNeeds): Cloud {
  const { registrar, settings, deployment, application } = needs
  // The read owner is empty at first: until `installReadOwner` runs, a read goes out once with the
  // credentials it was given and is not renewed.
  const { installReadOwner, readCloudQuery, readHttpQuery } = createReadOwner()
  const device = { appVersion: application.version, deviceName: application.name, platform: process.platform }
  const client = createCloudClient({ defaultBaseUrl: deployment.defaultCloudBaseUrl, device, readCloudQuery })
  const owner = createCloudSessionOwner({
    settings,
    methods: client,
    // The page is looked up at the time of each change, since it may not exist yet or may have
    // been replaced; without one the event is dropped, not queued.
    onSessionChanged(session) {
      const page = needs.mainPage()
      if (page) pushEvent(page, ACCOUNT_CHANNELS.onCloudSessionChanged, session)
    },
  })
  // Has to follow the creation of both client and owner, and precede the handlers, so that no page
  // request runs without renewal.
  installReadOwner(owner)

  // Reads the disk on each call. Keeping the block in a variable would leave handlers with the
  // credentials from before a sign-in or a renewal.
  const storedCloud = () => settings.readSettingsFromDisk().cloud
  const catalogNeeds = {
    client,
    cleaners: { v1: cleanMediaRunCapability, v2: cleanCapability },
    observe: needs.observeCatalog,
  }
  const readCatalog: Cloud['getCloudModelCatalog'] = (cloud, request) =>
    getCloudModelCatalog(catalogNeeds, cloud, request)

  /** The client sends these as read queries already; wrapping them again would repeat them four times. */
  function reading<Value, Empty>(read: (cloud: CloudSettings, request: unknown) => Promise<Value>, empty: Empty) {
    // Two layers catch different failures: the inner `catch` turns a rejected read into an answer
    // with the owner's error, and `guarded` takes what is thrown when the settings themselves
    // cannot be read. `empty` is spread last, so a failed billing read still carries `items: []`
    // and the page can go through the list without a check.
    return guarded((_event, request) => {
      const cloud = storedCloud()
      return read(cloud, request).catch((failure: unknown) => ({
        ...owner.errorResult(failure, cloud, request),
        ...empty,
      }))
    })
  }

  const signIn = guarded((_event, request) => owner.authenticate('loginCloud', request))
  const register = guarded((_event, request) => owner.authenticate('registerCloud', request))
  const refreshSession = guarded((_event, request) => owner.refresh(request))
  const getProfile = guarded((_event, request) => owner.profile(request))

  async function renewExpiredSession(): Promise<void> {
    // An expiry date that cannot be parsed gives NaN, the comparison is false and no renewal is
    // made. A token that expires exactly now counts as expired. The answer of `refresh` is ignored
    // on purpose: the request that follows shows whether the session works.
    const { accessTokenExpiresAt, refreshToken } = storedCloud()
    if (refreshToken && Date.parse(accessTokenExpiresAt) <= Date.now()) await owner.refresh()
  }

  async function signOut(event: PageEvent) {
    const answer = await owner.logout()
    // The window is restored only after the credentials are gone from the settings, because
    // `logout` clears them before it answers.
    if (answer.ok) await needs.restoreSignedOutWindow(event)
    return answer
  }

  // Not wrapped in `guarded`, because its callers expect a catalog even on failure: the error
  // travels beside empty role lists in the shape of `RoleCapabilityCatalog`.
  async function getRoleCapabilities(_event: PageEvent, request: unknown): Promise<RoleCapabilityCatalog> {
    try {
      return await getCloudRoleCapabilities(client, storedCloud(), request)
    } catch (failure) {
      const { error } = owner.errorResult(failure)
      return { ok: false, catalogState: 'unconfigured', error, managedRoleIds: [], roles: [] }
    }
  }

  registrar.handle(ACCOUNT_CHANNELS.signIn, signIn)
  registrar.handle(ACCOUNT_CHANNELS.register, register)
  registrar.handle(ACCOUNT_CHANNELS.refreshSession, refreshSession)
  registrar.handle(ACCOUNT_CHANNELS.getProfile, getProfile)
  registrar.handle(ACCOUNT_CHANNELS.signOut, guarded(signOut))
  registrar.handle(ACCOUNT_CHANNELS.getBillingDetails, reading(client.getCloudBillingDetails, { items: [] }))
  registrar.handle(ACCOUNT_CHANNELS.getModelCatalog, reading(readCatalog, { models: [] }))
  registrar.handle(ACCOUNT_CHANNELS.getRoleCapabilities, getRoleCapabilities)
  registrar.handle(ACCOUNT_CHANNELS.cancelCloudRuntimeTask, (_event, request) =>
    client.cancelCloudRuntimeTask(storedCloud(), request),
  )

  const { allowLoopback, updateDownloadHosts } = deployment
  return Object.freeze<Cloud>({
    client,
    allowLoopback,
    renewExpiredSession,
    readCloudQuery,
    readHttpQuery,
    getCloudModelCatalog: readCatalog,
    getCloudAppVersion: (cloud, request) => getCloudAppVersion({ client, updateDownloadHosts }, cloud, request),
  })
}

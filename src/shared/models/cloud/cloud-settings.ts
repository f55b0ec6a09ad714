/*
 * Reads a stored cloud block of any shape into complete settings and answers permission questions
 * about them. The main normalizer views each nested part as a record and passes it to a small
 * reader, which gives null when the field it depends on is unusable, so one damaged part does not
 * cost the others. Default settings are built from the same empty sign-in fields that describe a
 * signed-out state. The permission checks combine the grants at the top level with those under the
 * app access and accept a missing block.
 */
import { asRecord, asText, finiteOr, isFiniteNumber, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { normalizeCloudBaseUrl } from './base-address.ts'
import { CANONICAL_CLOUD_BASE_URL, LEGACY_LOCAL_CLOUD_BASE_URLS } from './deployment.ts'
import { isNonBlankText, nonBlankTexts } from './texts.ts'

export interface CloudAppAccess {
  readonly appId: string
  readonly expiresAt: string | null
  readonly permissions: readonly string[]
  readonly role: string
  readonly status: string
}

export interface CloudUser {
  readonly id: string
  readonly displayName: string
  readonly email: string | null
  readonly username: string | null
}

export interface CloudWallet {
  readonly balance: number
  readonly unlimited: boolean
}

/** The `cloud` block of the settings. */
export interface CloudSettings {
  readonly appId: string
  readonly autoLoginEnabled: boolean
  readonly baseUrl: string
  readonly rememberAccountEnabled: boolean
  /**
   * Empty whenever remembering is switched off, even if a user is present.
   */
  readonly rememberedAccount: string
  readonly accessToken: string
  readonly accessTokenExpiresAt: string
  readonly refreshToken: string
  readonly refreshTokenExpiresAt: string
  /** Names the encrypted credentials in the secrets file. */
  readonly credentialRef: string
  readonly appAccess: CloudAppAccess | null
  readonly capabilities: readonly string[]
  readonly permissions: readonly string[]
  readonly role: string | null
  readonly user: CloudUser | null
  readonly wallet: CloudWallet | null
  readonly connectedAt: number | null
}

/**
 * A default block has no stored credentials to point to.
 */
export type DefaultCloudSettings = Omit<CloudSettings, 'credentialRef'>

/** What a page sees of the cloud block. */
export interface PublicCloudSession extends Omit<CloudSettings, 'accessToken' | 'refreshToken' | 'credentialRef'> {
  /**
   * Booleans stand in for the tokens omitted above, so a page can tell whether credentials exist
   * without receiving them.
   */
  readonly session: {
    readonly id: string
    readonly hasAccessCredential: boolean
    readonly hasRefreshCredential: boolean
  }
}

export const CLOUD_APP_ID = 'tessary_corvelune'

/**
 * Checks the length and the characters only, not where the dashes stand. Upper-case letters fail,
 * so 36 times 'A' is refused.
 */
export const isCredentialRef = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f-]{36}$/.test(value)

/** Everything that a sign-in fills in, empty. */
export const signedOutFields = () => ({
  accessToken: '',
  accessTokenExpiresAt: '',
  refreshToken: '',
  refreshTokenExpiresAt: '',
  appAccess: null,
  capabilities: [],
  permissions: [],
  role: null,
  user: null,
  wallet: null,
  connectedAt: null,
})

/**
 * The signed-out fields are made anew on each call, so two default blocks never share a list.
 */
export function buildDefaultCloudSettings(baseUrl: string): DefaultCloudSettings {
  return {
    appId: CLOUD_APP_ID,
    autoLoginEnabled: true,
    baseUrl,
    rememberAccountEnabled: true,
    rememberedAccount: '',
    ...signedOutFields(),
  }
}

export function normalizeCloudSettings(
  value: unknown,
  defaults: Pick<CloudSettings, 'appId' | 'baseUrl'> = buildDefaultCloudSettings(CANONICAL_CLOUD_BASE_URL),
): CloudSettings {
  const input = asRecord(value)
  // The permissions and role below fall back to this raw record, so they can still come from an
  // access block that has no `appId` and ends as null itself.
  const access = asRecord(input.appAccess)
  const user = asRecord(input.user)
  // Only an explicit false switches this off; a missing or malformed flag counts as on.
  const rememberAccountEnabled = input.rememberAccountEnabled !== false
  // The signed-in user outranks the remembered text. With the username ' ' and the e-mail ' e@x ',
  // the result is 'e@x' and not the older 'old'. The raw record is read, so a user without an id
  // still supplies the name.
  const account = trimmedText(user.username) || trimmedText(user.email) || trimmedText(input.rememberedAccount)
  // An empty list after cleaning, such as from [''], gives way to the permissions of the app
  // access.
  const permissions = nonBlankTexts(input.permissions)
  return {
    appId: trimmedText(input.appId) || defaults.appId,
    autoLoginEnabled: input.autoLoginEnabled !== false,
    baseUrl: baseUrlOf(input, defaults.baseUrl),
    rememberAccountEnabled,
    rememberedAccount: rememberAccountEnabled ? account : '',
    accessToken: asText(input.accessToken),
    accessTokenExpiresAt: asText(input.accessTokenExpiresAt),
    refreshToken: asText(input.refreshToken),
    refreshTokenExpiresAt: asText(input.refreshTokenExpiresAt),
    credentialRef: isCredentialRef(input.credentialRef) ? input.credentialRef : '',
    appAccess: appAccessOf(access),
    capabilities: nonBlankTexts(input.capabilities),
    permissions: permissions.length > 0 ? permissions : nonBlankTexts(access.permissions),
    role: isNonBlankText(input.role) ? input.role : textOrNull(access.role),
    user: userOf(user),
    wallet: walletOf(asRecord(input.wallet)),
    connectedAt: finiteOr(input.connectedAt, null),
  }
}

/**
 * Keeps an empty string as it is: a blank top-level role with an access role of '' gives '' and
 * not null.
 */
const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null)

/** A development address left over in a signed-out block gives way to the default one. */
function baseUrlOf(input: UnknownRecord, defaultBaseUrl: string): string {
  const candidate = normalizeCloudBaseUrl(input.baseUrl) || normalizeCloudBaseUrl(defaultBaseUrl)
  // One truthy value is enough, because a half-complete session still belongs to the address it
  // was made with.
  const holdsSession = Boolean(input.accessToken || input.refreshToken || input.connectedAt)
  // Replacing the address of a block with a session would pair its tokens with another service.
  return !holdsSession && LEGACY_LOCAL_CLOUD_BASE_URLS.includes(candidate) ? defaultBaseUrl : candidate
}

function appAccessOf(access: UnknownRecord): CloudAppAccess | null {
  // The id must be text but may be empty; without it the remaining access fields are dropped.
  if (typeof access.appId !== 'string') return null
  return {
    appId: access.appId,
    expiresAt: textOrNull(access.expiresAt),
    permissions: nonBlankTexts(access.permissions),
    role: asText(access.role),
    status: asText(access.status),
  }
}

function userOf(user: UnknownRecord): CloudUser | null {
  // The id alone decides whether there is a user. It also serves as the fallback for the display
  // name, while a blank e-mail or username becomes null.
  if (typeof user.id !== 'string') return null
  return {
    id: user.id,
    displayName: asText(user.displayName, user.id),
    email: trimmedText(user.email) || null,
    username: trimmedText(user.username) || null,
  }
}

function walletOf(wallet: UnknownRecord): CloudWallet | null {
  // A balance stored as text, such as '5', is not converted and leaves no wallet. A balance of 0
  // does count as one, and `unlimited` needs an exact true.
  return isFiniteNumber(wallet.balance) ? { balance: wallet.balance, unlimited: wallet.unlimited === true } : null
}

export type CloudPermissions = Partial<Pick<CloudSettings, 'permissions' | 'appAccess' | 'role'>> | null | undefined

function isPermitted(cloud: CloudPermissions, permission: string, roles: readonly string[]): boolean {
  // Grants from both places add up, unlike the roles below.
  const granted = [...(cloud?.permissions ?? []), ...(cloud?.appAccess?.permissions ?? [])]
  // The role under the app access counts only while the top-level one is empty, so a top-level
  // role outside the list hides an 'admin' below it. With neither present, '' matches no listed
  // role.
  return granted.includes(permission) || roles.includes(cloud?.role || cloud?.appAccess?.role || '')
}

export const cloudHasDeveloperPermission = (cloud: CloudPermissions): boolean =>
  isPermitted(cloud, 'developer', ['admin', 'owner', 'developer'])

export const cloudHasCoCreationApiAccess = (cloud: CloudPermissions): boolean =>
  isPermitted(cloud, 'co_creation_api', ['co_creator'])

/**
 * Neither check includes the other: a co-creator gets in here without counting as a developer.
 */
export const canUseLocalApi = (cloud: CloudPermissions): boolean =>
  cloudHasDeveloperPermission(cloud) || cloudHasCoCreationApiAccess(cloud)

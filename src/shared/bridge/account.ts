import type { CloudWallet, PublicCloudSession } from '#shared/models/cloud/cloud-settings.ts'
import type { CatalogProtocols, CloudModelCatalog } from '#shared/models/cloud/model-catalog.ts'
import { pushedEvent, request, type Result } from './channel.ts'

/** When given, these must be the session's own; only a sign-in or registration may name others. */
export interface SessionTarget {
  readonly appId?: string
  readonly baseUrl?: string
}

interface EntryRequest extends SessionTarget {
  readonly password: string
  readonly autoLoginEnabled?: boolean
  readonly rememberAccountEnabled?: boolean
}

export interface SignInRequest extends EntryRequest {
  readonly account: string
}

export interface RegistrationRequest extends EntryRequest {
  readonly username: string
  readonly inviteCode: string
  readonly displayName?: string
}

export type FailureCategory =
  | 'auth'
  | 'permission'
  | 'rate-limit'
  | 'server'
  | 'superseded'
  | 'timeout'
  | 'network'
  | 'request'

export interface CloudErrorResult {
  readonly ok: false
  /** Absent when the settings cannot be read. */
  readonly cloud?: PublicCloudSession
  /** Absent when a later sign-in or sign-out merely overtook the request. */
  readonly error?: string
  readonly code: string
  readonly superseded?: true
  readonly failureCategory?: FailureCategory
  readonly observedAt?: string
  /** The service rejected the credentials: the user has to sign in again. */
  readonly authExpired?: boolean
  readonly sessionRecoveryAttempted?: true
}

export type SessionAnswer = { readonly ok: true; readonly cloud: PublicCloudSession } | CloudErrorResult

export interface BillingDetail {
  readonly id: string
  readonly appId: string
  readonly billingMode: string
  readonly capability: string
  readonly costPoints: number
  readonly createdAt: string
  readonly inputTokens: number | null
  readonly latencyMs: number | null
  readonly model: string
  readonly outputTokens: number | null
  readonly promptExcerpt: string
  readonly specId: string | null
  readonly status: string
  readonly taskType: string
}

export interface BillingDetails {
  readonly ok: true
  readonly items: readonly BillingDetail[]
  readonly wallet: CloudWallet | null
}

export interface RoleCapabilitySkill {
  readonly skillId: string
  readonly title: string
  readonly summary: string
  readonly category: string
  readonly triggerKeywords: readonly string[]
  readonly instructionLines: readonly string[]
  readonly outputContract: Readonly<Record<string, string | readonly string[] | boolean>>
  readonly riskLevel: 'low' | 'medium' | 'high'
  readonly version: string
}

export interface RoleCapabilityRole {
  readonly roleId: string
  readonly title: string
  readonly kind: string
  readonly summary: string
  readonly version: string
  readonly skills: readonly RoleCapabilitySkill[]
}

export interface RoleCapabilityCatalog {
  readonly ok: boolean
  readonly appId?: string
  readonly catalogState: 'configured' | 'unconfigured'
  readonly managedRoleIds: readonly string[]
  readonly roles: readonly RoleCapabilityRole[]
  readonly updatedAt?: string
  readonly error?: string
}

export type BillingAnswer = BillingDetails | (CloudErrorResult & { readonly items?: readonly never[] })
export type CatalogAnswer = CloudModelCatalog | (CloudErrorResult & { readonly models?: readonly never[] })

export const ACCOUNT_CHANNELS = Object.freeze({
  signIn: request<[SignInRequest], SessionAnswer>('desktop:cloud-login'),
  register: request<[RegistrationRequest], SessionAnswer>('desktop:cloud-register'),
  refreshSession: request<[SessionTarget?], SessionAnswer>('desktop:cloud-refresh'),
  signOut: request<[], SessionAnswer>('desktop:cloud-logout'),
  getProfile: request<[SessionTarget?], SessionAnswer>('desktop:cloud-profile'),
  getBillingDetails: request<[(SessionTarget & { readonly limit?: number })?], BillingAnswer>(
    'desktop:cloud-billing-details',
  ),
  getModelCatalog: request<[(SessionTarget & CatalogProtocols)?], CatalogAnswer>('desktop:cloud-model-catalog'),
  getRoleCapabilities: request<[SessionTarget?], RoleCapabilityCatalog>('desktop:cloud-role-capabilities'),
  cancelCloudRuntimeTask: request<[{ readonly taskId: string }], Result>('desktop:cloud-runtime-task-cancel'),
  /** The credentials rotated or ended, also when the main process found that out by itself. */
  onCloudSessionChanged: pushedEvent<PublicCloudSession>('desktop:cloud-session-changed'),
})

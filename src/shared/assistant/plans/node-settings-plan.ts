import type { MjActionOperation } from '#shared/models/midjourney/assistant-action-settings.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { ExpectedBasicConfiguration } from '../capabilities/expected-configuration.ts'
import type { MediaCatalogFacts, SafeMediaCatalogSnapshot } from '../catalogue/types.ts'
import type { NodeConfigurationRequest } from '../facades/types.ts'
import type { PlanFrame } from './types.ts'

export const NODE_SETTINGS_SCHEMAS = [
  'assistant-main-node-settings-plan-v1',
  'assistant-main-node-settings-plan-v2',
  'assistant-main-node-settings-plan-v3',
  'assistant-main-node-settings-plan-v4',
  'assistant-main-node-settings-plan-v5',
] as const

export type NodeSettingsOperation =
  | { readonly type: 'switch-mode'; readonly mode: 'text' | 'table' }
  | { readonly type: 'media-update'; readonly configuration: NodeConfigurationRequest }
  | MjActionOperation

/** Changes how one node is shown, what it generates with, or the follow-up action that it prepares. */
export interface NodeSettingsPlan extends PlanFrame<(typeof NODE_SETTINGS_SCHEMAS)[number]> {
  readonly nodeId: string
  readonly nodeTitle: string
  readonly nodeRef: string
  readonly queryNodeRef: string
  readonly queryNodeDigest: string
  readonly configurationFacts: MediaCatalogFacts | null
  readonly configurationSnapshot: SafeMediaCatalogSnapshot | null
  /** The qualified image choices of a run of the first schema. */
  readonly imageChoices: UnknownRecord | null
  readonly expectedConfiguration: ExpectedBasicConfiguration | null
  readonly operation: NodeSettingsOperation
  /** What the model is told of the result. */
  readonly publicSettings: UnknownRecord
  /** The node already has these settings: nothing is sent to the page. */
  readonly unchanged: boolean
}

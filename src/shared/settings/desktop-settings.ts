/*
 * Builds the complete desktop settings from a stored value of unknown shape. normalizeSettings
 * reads the simple fields itself and passes each nested section to a normalizer of its own, so the
 * sections are judged apart from each other. What depends on the surroundings, the default cloud
 * address and the path rules, is passed in by the caller, so the same code runs under other rules
 * in the tests.
 */
import {
  buildDefaultCloudSettings,
  normalizeCloudSettings,
  type CloudSettings,
  type PublicCloudSession,
} from '#shared/models/cloud/cloud-settings.ts'
import type { ModelConfig } from '#shared/models/cloud/model-pool-types.ts'
import { normalizeModelConfig } from '#shared/models/cloud/model-pool.ts'
import { asRecord, choiceOr, clamp, finiteOr } from '#shared/kit/values.ts'
import {
  ASSISTANT_IDS,
  normalizeCoreAssistantProfile,
  type AssistantId,
  type CoreAssistantProfile,
} from './assistant-profile.ts'
import { normalizeAgentChatLayout, type AgentChatLayout } from './chat-layout.ts'
import { normalizeManualNodePreferences, type StoredManualNodePreferences } from './manual-node-preferences.ts'
import { normalizeStorageSettings, type PathRules, type StorageSettings } from './storage-settings.ts'
import { normalizeLimits, type StoredMaterialLimits } from './task-spending.ts'

export interface CanvasTools {
  readonly canvasLocked: boolean
  readonly gridSnapEnabled: boolean
  readonly miniMapVisible: boolean
  readonly v2EdgeRenderMode: 'canvas' | 'svg-fallback'
  readonly v2RenderTraceEnabled: boolean
}

export interface DesktopSettings {
  readonly hardwareAcceleration: boolean
  readonly closeToTrayOnWindowClose: boolean
  readonly assistantId: AssistantId
  readonly coreAssistant: CoreAssistantProfile
  /**
   * May be the marker for invalid limits instead of amounts, so check its schema before reading an
   * amount.
   */
  readonly taskSpending: StoredMaterialLimits
  readonly agentChatLayout: AgentChatLayout
  readonly canvasTools: CanvasTools
  /**
   * May be a marker instead of preferences; version 1 tells the readable form apart.
   */
  readonly manualNodePreferences: StoredManualNodePreferences
  readonly canvasAcceleration: 'auto' | 'gpu' | 'compatibility'
  /**
   * Has one possible value, so whatever was stored here is overwritten.
   */
  readonly canvasEngine: 'v2-preview'
  readonly developerDiagnosticsEnabled: boolean
  readonly developerDiagnosticsRetainCount: number
  readonly storage: StorageSettings
  readonly cloud: CloudSettings
  readonly model: ModelConfig
}

/** The settings as a page sees them: no cloud credentials, but the user's own model keys. */
export interface PublicDesktopSettings extends Omit<DesktopSettings, 'cloud'> {
  readonly cloud: PublicCloudSession
}

/** What the settings depend on beside the stored value. */
export interface SettingsSurroundings {
  /**
   * Goes into the defaults that the stored cloud section is normalized against.
   */
  readonly defaultCloudBaseUrl: string
  readonly paths: PathRules
}

/**
 * Flags are compared with the exact boolean, so a text like "true" doesn't switch one on. The mini
 * map is on by default and goes off just for a stored false.
 */
function normalizeCanvasTools(value: unknown): CanvasTools {
  const tools = asRecord(value)
  return {
    canvasLocked: tools.canvasLocked === true,
    gridSnapEnabled: tools.gridSnapEnabled === true,
    miniMapVisible: tools.miniMapVisible !== false,
    v2EdgeRenderMode: choiceOr(tools.v2EdgeRenderMode, ['canvas', 'svg-fallback'], 'canvas'),
    v2RenderTraceEnabled: tools.v2RenderTraceEnabled === true,
  }
}

/** Of nothing at all it makes the defaults. */
export function normalizeSettings(
  value: unknown,
  { defaultCloudBaseUrl, paths }: SettingsSurroundings,
): DesktopSettings {
  const stored = asRecord(value)
  // The two flags tested with !== false are on when absent or not boolean; the diagnostics flag is
  // off in the same cases. The retain count is rounded before it is clamped: 250 gives 100, while
  // 0.4 rounds to 0 and gives 1.
  return {
    hardwareAcceleration: stored.hardwareAcceleration !== false,
    closeToTrayOnWindowClose: stored.closeToTrayOnWindowClose !== false,
    assistantId: choiceOr(stored.assistantId, ASSISTANT_IDS, ASSISTANT_IDS[0]),
    coreAssistant: normalizeCoreAssistantProfile(stored.coreAssistant),
    taskSpending: normalizeLimits(stored.taskSpending),
    agentChatLayout: normalizeAgentChatLayout(stored.agentChatLayout),
    canvasTools: normalizeCanvasTools(stored.canvasTools),
    manualNodePreferences: normalizeManualNodePreferences(stored.manualNodePreferences),
    canvasAcceleration: choiceOr(stored.canvasAcceleration, ['auto', 'gpu', 'compatibility'], 'auto'),
    canvasEngine: 'v2-preview',
    developerDiagnosticsEnabled: stored.developerDiagnosticsEnabled === true,
    developerDiagnosticsRetainCount: clamp(Math.round(finiteOr(stored.developerDiagnosticsRetainCount, 20)), 1, 100),
    storage: normalizeStorageSettings(stored.storage, paths),
    cloud: normalizeCloudSettings(stored.cloud, buildDefaultCloudSettings(defaultCloudBaseUrl)),
    model: normalizeModelConfig(stored.model),
  }
}

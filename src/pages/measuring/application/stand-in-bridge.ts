/*
 * Builds a bridge in three layers: a default for each channel according to its kind, then the
 * shell and performance methods of the real bridge, then answers given in memory. Its own state is
 * the one variable `stored`, which `saveSettings` replaces and which the settings and the profile
 * are read from.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { BRIDGE_CHANNELS } from '#shared/bridge/index.ts'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { PERFORMANCE_CHANNELS } from '#shared/bridge/performance.ts'
import type { SettingsSnapshot } from '#shared/bridge/settings.ts'
import { SHELL_CHANNELS } from '#shared/bridge/shell.ts'
import type { PublicDesktopSettings } from '#shared/settings/desktop-settings.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { AssistantPort } from '#pages/app/assistant/conversation/port.ts'

export interface StandInNeeds {
  readonly main: DesktopBridge
  readonly settings: PublicDesktopSettings
  /** What the sidebar lists. */
  readonly canvases: readonly ManagedCanvasRecord[]
  readonly assistant: AssistantPort
}

const PASSED_ON = { ...SHELL_CHANNELS, ...PERFORMANCE_CHANNELS }

/** Nothing that it does not know is asked of anybody. */
const DEFAULTS = {
  // A request without an answer of its own fails with a code instead of staying pending.
  request: () => Promise.reject(codedError('NOT_WHILE_MEASURING', '测量时不可用。')),
  // A synchronous caller cannot take a promise, so it gets an empty string.
  sync: () => '',
  message: () => {},
  // Subscribing has to return a function, as the subscriber may call it to stop listening.
  event: () => () => {},
}

/**
 * What the application asks of its main process, answered in memory: a measurement writes no canvas, medium or setting,
 * and sends nothing to the service.
 */
export function createStandInBridge({ main, settings, canvases, assistant }: StandInNeeds): DesktopBridge {
  let stored = settings
  const snapshot = (): SettingsSnapshot => ({
    settings: stored,
    runtime: { hardwareAccelerationEnabled: true, gpuFeatureStatus: {} },
  })
  const defaults = Object.fromEntries(
    Object.entries(BRIDGE_CHANNELS).map(([method, { kind }]) => [method, DEFAULTS[kind]]),
  )
  // The methods are copied without being bound, so they must not rely on `main` as their `this`.
  const passedOn = Object.fromEntries(
    Object.keys(PASSED_ON).map((method) => [method, Reflect.get(main, method) as unknown]),
  )
  const answers = {
    getSettings: async () => snapshot(),
    async saveSettings(next) {
      stored = next
      return snapshot()
    },
    getProfile: async () => ({ ok: true, cloud: stored.cloud }),
    getModelCatalog: async (protocols) => ({ ...protocols!, ok: true, defaults: {}, starterModels: {}, models: [] }),
    listPersonalCanvases: async () => ({ ok: true, canvases, recoveries: [], recovery: null }),
    async savePersonalCanvas({ canvasId }) {
      // Nothing is written: the answer is the listed record with a new time of change.
      const canvas = canvases.find((each) => each.canvasId === canvasId)!
      return { ok: true, canvas: { ...canvas, updatedAt: Date.now() } }
    },
    holdsCanvasGrant: async () => true,
    activateCanvasStorageContext: async () => ({ ok: true, status: 'activated', switchId: 'measured' }),
    commitCanvasStorageContext: async () => ({ ok: true, status: 'committed', committed: true }),
    ...assistant,
  } satisfies Partial<DesktopBridge>
  // Later layers win, so the order matters: with the defaults last, requests that are answered
  // above would be rejected.
  return Object.freeze({ ...defaults, ...passedOn, ...answers }) as unknown as DesktopBridge
}

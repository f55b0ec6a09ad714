/*
 * Makes the settings a measurement starts with: the assistant as a docked panel or a tray, grid
 * and mini map as requested, and a signed-in user. The values go through `normalizeSettings`,
 * after which the credential fields are replaced by flags.
 */
import { normalizeSettings, type PublicDesktopSettings } from '#shared/settings/desktop-settings.ts'
import type { MeasuringRequest } from '#shared/measuring/context.ts'
import { CANVAS_PERFORMANCE_MINIMAP_OFF_PROBES, isV3Scenario } from '#shared/measuring/ids.ts'
import { isOneOf } from '#shared/kit/values.ts'

/**
 * Every path counts as absolute and resolves to itself, so no file system is needed.
 */
const PATHS = { isAbsolute: () => true, resolve: (path: string) => path }
const FAR_AWAY = '2999-01-01T00:00:00.000Z'

/** Those of a new user who is signed in, as far as the page can tell. */
export function madeSettings(request: MeasuringRequest, showsAssistant: boolean): PublicDesktopSettings {
  const { gridSnapEnabled, probe } = request
  const { cloud, ...settings } = normalizeSettings(
    {
      agentChatLayout: { panelPlacement: 'docked', displayMode: showsAssistant ? 'panel' : 'tray' },
      canvasTools: {
        gridSnapEnabled,
        miniMapVisible: isV3Scenario(request.scenarioId)
          ? request.miniMapVisible
          : !isOneOf(probe, CANVAS_PERFORMANCE_MINIMAP_OFF_PROBES),
      },
      cloud: {
        accessTokenExpiresAt: FAR_AWAY,
        refreshTokenExpiresAt: FAR_AWAY,
        user: { id: '1', displayName: '画布' },
      },
    },
    { defaultCloudBaseUrl: 'http://127.0.0.1/', paths: PATHS },
  )
  // The named fields are picked out just to keep them from `session`; the page learns from the two
  // flags below that credentials exist.
  const { accessToken: _access, refreshToken: _refresh, credentialRef: _reference, ...session } = cloud
  return {
    ...settings,
    cloud: { ...session, session: { id: '1', hasAccessCredential: true, hasRefreshCredential: true } },
  }
}

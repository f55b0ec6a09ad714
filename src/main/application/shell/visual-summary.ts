/*
 * Handles a page's request to summarize one visual asset. The asset first goes through the page's
 * canvas grant, and only what comes back from there reaches `summarizeVisualAsset`. Settings are
 * read anew for each request, so a change applies from the next one on.
 */
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import type { Result } from '#shared/bridge/channel.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { asList, asRecord, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'

export interface VisualSummaryNeeds {
  readonly registrar: Registrar
  readonly readSettingsFromDisk: () => DesktopSettings
  /** Resolves `referenceAssets` inside the canvas that the page holds a grant for, or answers the storage's refusal. */
  readonly withGrantedExecutionRoot: (
    event: PageEvent,
    request: UnknownRecord,
    operation: (owned: UnknownRecord) => Promise<Result>,
  ) => Promise<Result>
  readonly summarizeVisualAsset: (
    model: object,
    request: UnknownRecord,
    cloud: DesktopSettings['cloud'],
  ) => Promise<Result>
}

export function registerVisualSummary(needs: VisualSummaryNeeds): void {
  needs.registrar.handle(ASSISTANT_CHANNELS.summarizeVisualAsset, (event, value) => {
    const request = asRecord(value)
    const settings = needs.readSettingsFromDisk()
    // Model settings sent by the page win if they are a record. The cloud settings come from disk
    // in either case.
    const model = isRecord(request['modelSettings']) ? request['modelSettings'] : settings.model
    // The grant works on a list, so the single asset is wrapped in one, replacing any
    // `referenceAssets` the page sent. The first resolved entry then takes the place of `asset`.
    return needs.withGrantedExecutionRoot(event, { ...request, referenceAssets: [request['asset']] }, (owned) =>
      needs.summarizeVisualAsset(model, { ...request, asset: asList(owned['referenceAssets'])[0] }, settings.cloud),
    )
  })
}

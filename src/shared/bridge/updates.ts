import type { RefusedUpdateRequest, UpdateProgress, UpdateResult, UpdateSnapshot } from '#shared/updates/attempt.ts'
import { message, pushedEvent, request } from './channel.ts'

/** The service's answer as it sent it; only the version is named again when the user installs. */
export interface UpdateOffer {
  readonly ok: boolean
  readonly updateAvailable: boolean
  readonly currentVersion?: unknown
  readonly latestVersion?: unknown
  readonly releaseDate?: unknown
  readonly releaseNotes?: unknown
  readonly sizeBytes?: number
  readonly error?: string
}

export const UPDATE_CHANNELS = Object.freeze({
  getUpdateOffer: request<[], UpdateOffer>('desktop:get-update-offer'),
  getUpdateState: request<[], (UpdateSnapshot & { readonly ok: true }) | RefusedUpdateRequest>(
    'desktop:get-update-state',
  ),
  installUpdate: request<[{ readonly latestVersion: string }], UpdateResult | RefusedUpdateRequest>(
    'desktop:install-update',
  ),
  cancelUpdate: request<[{ readonly attemptId?: string }], UpdateResult | RefusedUpdateRequest>(
    'desktop:cancel-update',
  ),
  onUpdateProgress: pushedEvent<UpdateProgress>('desktop:update-progress'),
  /** The interface is up. An updated version is kept only after this. */
  notifyReady: message<[]>('desktop:renderer-ready'),
})

import type { CloudClient } from '#main/account/cloud/cloud-client.ts'
import type { RunObserver } from './run-observer.ts'
import type { UploadServices } from './references/reference-uploads.ts'

/** What the steps of a quote or run reach the world through. */
export interface RuntimeServices extends Pick<CloudClient, 'cloudFetch' | 'normalizeCloudSettings'>, UploadServices {
  /** Holds the timings of the task watch. */
  readonly environment: NodeJS.ProcessEnv
  readonly onRunEnded?: RunObserver
}

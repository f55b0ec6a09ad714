/*
 * Assembles the cloud runtime from what the application supplies. The services are gathered in one
 * object and bound as the first argument of the run functions, so callers pass just the rest. The
 * functions thereby share one upload cache, which lets a run reuse what its quote uploaded.
 */
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { bindCloudSession } from '#main/account/cloud/credential-boundary.ts'
import type { Cloud } from '#main/account/cloud/register.ts'
import { runCloudRuntime } from './cloud-run.ts'
import { runMidjourneyActionWithCloudRuntime } from './midjourney-actions.ts'
import { createNodeExecution } from './node-execution.ts'
import type { ImageCodec } from './references/image-compaction.ts'
import { createUploadCache } from './references/upload-cache.ts'
import type { RuntimeRequest } from './runtime-request.ts'
import type { RunObserver } from './run-observer.ts'
import type { RuntimeServices } from './runtime-services.ts'
import { quoteCloudRuntime } from './submission/quote.ts'
import { runCloudRuntimeStream } from './text-stream.ts'

export interface CloudRuntimeNeeds {
  readonly cloud: Pick<Cloud, 'client' | 'renewExpiredSession'>
  readonly images: ImageCodec
  readonly userDataPath: string
  readonly environment?: NodeJS.ProcessEnv
  readonly onRunEnded?: RunObserver
}

/**
 * Derived from the returned object, so a method added there appears in the type as well.
 */
export type CloudRuntime = ReturnType<typeof registerCloudRuntime>

/** Handles no channel itself: a page's request reaches it through generation delivery, under the page's grant. */
export function registerCloudRuntime({
  cloud,
  images,
  userDataPath,
  environment = process.env,
  onRunEnded,
}: CloudRuntimeNeeds) {
  // Taken off the client and called without it, so neither function may rely on this.
  const { cloudFetch, normalizeCloudSettings } = cloud.client
  const uploadCache = createUploadCache(userDataPath, environment)
  // The cache holds the same environment object and reads its maximum age at each lookup, so a
  // changed variable takes effect without registering again.
  const services: RuntimeServices = { cloudFetch, normalizeCloudSettings, images, uploadCache, environment, onRunEnded }
  return Object.freeze({
    ...createNodeExecution(services, cloud.renewExpiredSession),
    runCloudRuntime: runCloudRuntime.bind(undefined, services),
    quoteCloudRuntime: quoteCloudRuntime.bind(undefined, services),
    runCloudRuntimeStream: runCloudRuntimeStream.bind(undefined, services),
    // The session is bound to the request before the action starts. Because the wrapper is async,
    // an error thrown while binding reaches the caller as a rejected promise.
    runMidjourneyAction: async (session: CloudSettings, request: RuntimeRequest) =>
      runMidjourneyActionWithCloudRuntime(services, bindCloudSession(session, request), request),
  })
}

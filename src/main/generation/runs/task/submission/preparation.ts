/*
 * Turns a request into the payload that is posted, uploading its references on the way. The route
 * is resolved first, because the routed item carries the specs by which references and settings
 * are then read. References are checked, uploaded and checked again, and the payload is built from
 * the result of that second check. Task type, spec and ratio come from one shared function, which
 * the price preview uses as well.
 */
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { isMidjourneyGridImageItem } from '#shared/models/midjourney/image-semantics.ts'
import { withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { cloudFailure } from '#main/account/cloud/failures.ts'
import {
  postflightRuntimeReferenceAssets,
  preflightRuntimeReferenceAssets,
  type ReferenceValidationResult,
} from '../references/reference-checks.ts'
import type { RuntimeReferenceAsset } from '../references/reference-facts.ts'
import { ensureRuntimeReferenceAssetUrls, type UploadServices } from '../references/reference-uploads.ts'
import { promptOf, referencesOf, type BoundItem, type Cancellable, type RuntimeRequest } from '../runtime-request.ts'
import { midjourneyImagineInputPayload, runtimeInputPayload } from './input-payload.ts'
import { resolveCloudRuntimeRoute, runtimeAspectRatio, runtimeSpecId, type CloudRuntimeRoute } from './route.ts'
import { runtimeTaskType } from './task-type.ts'

// A quote and a run go through this one preparation, so a price refers to the very payload that the run sends.

export interface BusinessPayload {
  readonly appId: string
  readonly aspectRatio?: string
  readonly capability?: string
  readonly input: UnknownRecord
  readonly modelId: string
  readonly referenceAssets: readonly RuntimeReferenceAsset[]
  /**
   * Left out, like `lineId`, when the id is empty.
   */
  readonly specId?: string
  readonly taskType: string
  readonly lineId?: string
}

export interface PreparedSubmission {
  readonly route: CloudRuntimeRoute
  /** The request with its references in their uploaded, public form. */
  readonly preparedRequest: RuntimeRequest
  /**
   * Built from `preparedRequest` and the routed item, so it must be made anew if either changes.
   */
  readonly businessPayload: BusinessPayload
}

/** What a run is about, without routing it and without any work on its references. */
export function cloudRuntimeRecoveryContext(item: BoundItem, request: RuntimeRequest) {
  // The spec is looked up in the binding of the item given: a routed item offers the route's
  // specs, a configured one its whole list. References matter to the task type just by being there
  // or not.
  return {
    aspectRatio: runtimeAspectRatio(item, request),
    prompt: promptOf(request),
    specId: runtimeSpecId(item.cloud, request, item),
    taskType: runtimeTaskType(item, request, referencesOf(request)),
  }
}

function withAccepted(request: RuntimeRequest, { assets, issues: [issue] }: ReferenceValidationResult): RuntimeRequest {
  // The first issue alone is reported, so the order in which the checks list them decides what the
  // user reads. Without issues the caller gets a copy, and the request passed in keeps its own
  // references.
  if (issue) throw cloudFailure(issue.code, issue.message)
  return { ...request, referenceAssets: assets }
}

function buildCloudRuntimeBusinessPayload(
  { routedItem: item, lineId }: CloudRuntimeRoute,
  request: RuntimeRequest,
): BusinessPayload {
  // Expects the prepared request: voice cloning, for one, fails in `runtimeInputPayload` unless
  // its clip already has a web address.
  const { aspectRatio, specId, taskType } = cloudRuntimeRecoveryContext(item, request)
  const input = runtimeInputPayload(item, request, taskType)
  return withoutAbsent({
    appId: item.cloud.appId,
    aspectRatio,
    capability: item.capability,
    input: isMidjourneyGridImageItem(item) ? midjourneyImagineInputPayload(input, request, aspectRatio, specId) : input,
    modelId: item.cloud.modelId,
    referenceAssets: referencesOf(request),
    specId: specId || undefined,
    taskType,
    lineId: lineId || undefined,
  })
}

export async function prepareCloudRuntimeSubmission(
  services: UploadServices,
  cloud: CloudSettings,
  configuredItem: BoundItem,
  request: RuntimeRequest,
  { signal }: Cancellable = {},
): Promise<PreparedSubmission> {
  const route = resolveCloudRuntimeRoute(configuredItem, request)
  const item = route.routedItem
  const specId = runtimeSpecId(item.cloud, request, item)
  // An issue found here is thrown by `withAccepted` before `ensureRuntimeReferenceAssetUrls` is
  // called, so a refused request uploads nothing.
  const preflight = preflightRuntimeReferenceAssets(request, item, specId)
  const purpose = item.capability === 'assistant' ? 'assistant_reference' : 'runtime_reference'
  const uploaded = await ensureRuntimeReferenceAssetUrls(services, cloud, withAccepted(request, preflight), {
    purpose,
    signal,
  })
  // The policy of the first check is handed to the second, which judges the references as they are
  // after the upload. Starting again from `request` loses nothing, since `withAccepted` replaces
  // no other member.
  const preparedRequest = withAccepted(
    request,
    postflightRuntimeReferenceAssets(uploaded, item, specId, preflight.policy),
  )
  return { route, preparedRequest, businessPayload: buildCloudRuntimeBusinessPayload(route, preparedRequest) }
}

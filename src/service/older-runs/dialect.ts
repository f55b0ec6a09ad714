import type { ServiceErrorCode } from '#shared/models/protocols/run-v2/error-replies.ts'
import type { GenerationRunQuote, GenerationRunStatus, StableAsset } from '#shared/models/protocols/run-v2/replies.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { Charge } from '../accounts/billing.ts'
import type { Model, Spec } from '../catalog/model.ts'
import { MODELS } from '../catalog/models.ts'
import { priceOf } from '../catalog/prices.ts'
import { RunRefusal } from '../generation-runs/refusals.ts'
import type { RunBody, RunProtocol } from '../generation-runs/runs.ts'

/** What is known of a body before it is planned; the plan checks all of it. */
export interface OlderBody extends RunBody, UnknownRecord {}

/** How an older protocol words what the bookkeeping of protocol v2 answers. */
export interface Dialect extends RunProtocol<OlderBody> {
  readonly root: string
  readonly quoteHeader: string
  /** Stands in every acknowledgement, status and result. */
  readonly kindFields: object
  readonly codeOf: (code: ServiceErrorCode) => string
  readonly quoteOf: (quote: GenerationRunQuote) => object
  /** The members of a status that differ; undefined drops one. */
  readonly statusChanges: (status: GenerationRunStatus) => object
  readonly resultDigest: (taskId: string, assets: readonly StableAsset[]) => string
}

export function findOffer<Capability extends { readonly revision: string }>(
  body: OlderBody,
  capabilityOf: (model: Model) => Capability | undefined,
) {
  const model = MODELS.find(({ id }) => id === body.modelId)
  const spec = model?.specs?.find(({ id }) => id === body.specId)
  const capability = model && capabilityOf(model)
  if (!model || !spec || !capability || capability.revision !== body.capabilityRevision) {
    throw new RunRefusal('GENERATION_CAPABILITY_STALE', body)
  }
  return { model, spec, capability, selection: { appId: body.appId, modelId: model.id, specId: spec.id, capability } }
}

export function priced({ capability, title }: Model, spec: Spec, prompt: string, seconds?: number) {
  const cost = priceOf(spec, { seconds })
  const taskType = `content-node.${capability}.generate`
  const charge: Charge = {
    cost,
    billingMode: spec.billingMode,
    capability,
    model: title,
    specId: spec.id,
    taskType,
    prompt,
  }
  return { spec, charge, chargeLimit: cost }
}

/*
 * Loads the model catalogue from the cloud service and reduces it to entries the client can use.
 * The requested protocols go into the query, the echoes in the answer settle which of them hold,
 * and each model is then cleaned under those.
 */
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import type { CatalogProtocols, CloudModelCatalog } from '#shared/models/cloud/model-catalog.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import { CLOUD_CATALOG_TIMEOUT_MS, type CloudClient } from '../cloud-client.ts'
import { NO_CACHE_HEADERS, withQuery } from '../cloud-request.ts'
import { type CapabilityCleaners, normalizeCatalogModel } from './models.ts'
import { negotiatedProtocols, requestedProtocols } from './protocols.ts'

/** Runs the load and passes its answer on unchanged; lets the price catalogue keep a snapshot of it. */
export type CatalogObserver = (
  session: CloudSettings,
  protocols: CatalogProtocols,
  load: () => Promise<unknown>,
) => Promise<unknown>

export interface ModelCatalogNeeds {
  readonly client: Pick<CloudClient, 'signedInSession' | 'cloudFetch'>
  readonly cleaners: CapabilityCleaners
  readonly observe?: CatalogObserver
}

export async function getCloudModelCatalog(
  { client, cleaners, observe }: ModelCatalogNeeds,
  cloud: CloudSettings,
  request?: unknown,
): Promise<CloudModelCatalog> {
  // Comes first, so an unsupported protocol throws before any request is sent.
  const requested = requestedProtocols(asRecord(request))
  const session = client.signedInSession(cloud, request)
  const path = withQuery('/client/model-catalog', { appId: session.appId, ...requested })
  // Kept as a function so that an observer can run the request itself, together with its own work.
  const load = () =>
    client.cloudFetch(session, path, { headers: NO_CACHE_HEADERS, timeoutMs: CLOUD_CATALOG_TIMEOUT_MS })
  const answer = asRecord(await (observe ? observe(session, requested, load) : load()))
  const negotiated = negotiatedProtocols(answer, requested)
  // Models that cannot be used drop out singly: three models, one of them with the capability
  // `mesh`, give two. A default spec error in one model is thrown instead and fails the whole
  // catalogue.
  return {
    ok: true,
    ...negotiated,
    defaults: asRecord(answer.defaults),
    starterModels: asRecord(answer.starterModels),
    models: asList(answer.models).flatMap((model) => normalizeCatalogModel(model, negotiated, cleaners) ?? []),
  }
}

/*
 * Offers the run records and the event streams of cloud runs as two facades that send each call to
 * the folder where the run's canvas keeps its data. Stores are made for a folder through caches,
 * and a folder's event store works on the run store from the run cache. Each event call resolves
 * its binding, takes the turn of that folder, translates its scopes to the stored canvas on the
 * way in and its answer back to the requested one.
 */
import { join } from 'node:path'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { createAssistantProviderStreamJournal } from '../../records/streams/stream-journal.ts'
import { createAssistantOwnedProviderEventStoreV1, type ProviderEventPorts } from '../provider-events.ts'
import {
  createAssistantOwnedRuntimeProviderV2,
  createAssistantProviderProcessRunStoreCacheV1,
  PROVIDER_METHODS,
  type ProviderFacadeNeeds,
  type ProviderRunStore,
} from './provider-runs.ts'

type OwnedEvents = ReturnType<typeof createAssistantOwnedProviderEventStoreV1>
/**
 * Only these operations are passed on; another one of the event store becomes reachable once it is
 * named here.
 */
const EVENT_METHODS = ['read', 'reconcile', 'accept', 'acceptBatch'] as const

/** How the records of the cloud runs of one folder are made. */
export interface CloudRunStores extends Pick<ProviderFacadeNeeds, 'withStorageSteps'> {
  readonly createStore: (runtimeRoot: string) => ProviderRunStore
}

export interface CloudRunFacades {
  readonly providerProcessRuns: ProviderRunStore
  readonly providerEvents: OwnedEvents
}

export interface CloudRunRouting extends Pick<ProviderFacadeNeeds, 'routeContext' | 'withBoundRootTurn'> {
  readonly stores: CloudRunStores
  /** Any folder: only the names of its store's operations are read. */
  readonly sampleRoot: string
}

/** The records and the streams of cloud runs, each reached in the folder of its run. */
export function createCloudRunFacades(routing: CloudRunRouting): CloudRunFacades {
  const { routeContext, sampleRoot, stores, withBoundRootTurn } = routing
  const providerProcessRunsFor = createAssistantProviderProcessRunStoreCacheV1(stores.createStore)
  const eventsFor = createAssistantProviderProcessRunStoreCacheV1((root): OwnedEvents => {
    const providerJournal = createAssistantProviderStreamJournal({ rootDirectory: join(root, 'provider-streams') })
    const processRunStore = providerProcessRunsFor(root) as unknown as ProviderEventPorts['processRunStore']
    return createAssistantOwnedProviderEventStoreV1({ providerJournal, processRunStore })
  })
  const runs = createAssistantOwnedRuntimeProviderV2({
    routeContext,
    withBoundRootTurn,
    providerProcessRunsFor,
    withStorageSteps: stores.withStorageSteps,
  })
  // Operations that PROVIDER_METHODS does not name take the general route. Their names are read
  // from a store made for the sample folder; none is called on it.
  const compatible = Object.keys(providerProcessRunsFor(sampleRoot))
    .filter((method) => !Object.hasOwn(PROVIDER_METHODS, method))
    .map((method) => [method, (input: unknown) => runs.routeCompatible(method, input as UnknownRecord)])

  const ofEvents = EVENT_METHODS.map((method) => [
    method,
    (given: UnknownRecord) => {
      const { binding, toRequested, toStored } = routeContext(given)
      const call = eventsFor(binding.rootPath)[method] as (input: unknown) => Promise<unknown>
      return withBoundRootTurn(
        [binding],
        async () => toRequested(await call(toStored(given))),
        `assistant.events.${method}`,
      )
    },
  ])
  // The facade's own methods are spread last, so they win over a compatible one of the same name.
  return Object.freeze<CloudRunFacades>({
    providerProcessRuns: Object.freeze({ ...Object.fromEntries(compatible), ...runs.facade }) as ProviderRunStore,
    providerEvents: Object.freeze(Object.fromEntries(ofEvents)) as OwnedEvents,
  })
}

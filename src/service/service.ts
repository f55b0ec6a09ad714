/*
 * Puts the local service together and starts it. `startLocalService` opens the store, builds the
 * parts in the order in which they need each other, joins their routes into one exchange and
 * listens. The parts get the same store, clock, id source and stop signal, as far as they need
 * them. Unfinished work is resumed only once the port is open and the first account has been seen
 * to. The result carries the announcement, the control functions and `stop`.
 */
import { setMaxListeners } from 'node:events'
import { createAccounts, type Credentials } from './accounts/accounts.ts'
import { createBilling } from './accounts/billing.ts'
import { accountRoutes } from './accounts/routes.ts'
import { createSessions } from './accounts/sessions.ts'
import { applicationRoutes } from './application/routes.ts'
import { createAssets } from './assets/assets.ts'
import { assetRoutes } from './assets/routes.ts'
import { catalogRoutes } from './catalog/routes.ts'
import { createFaults } from './control/faults.ts'
import { createRequestLog } from './control/request-log.ts'
import { controlRoutes, type ServiceControl } from './control/routes.ts'
import { firstPathRoutes } from './first-path/routes.ts'
import { priceBoundRoutes } from './generation-runs/price-bounds.ts'
import { generationRunRoutes } from './generation-runs/routes.ts'
import { createExchange } from './http/exchange.ts'
import { listenOnKeptPort } from './http/listen.ts'
import type { Route } from './http/route.ts'
import { createIds, randomHex } from './ids.ts'
import { createJobRunner } from './jobs/jobs.ts'
import { writeVideo, type WriteVideo } from './media/video.ts'
import { makeFiles } from './media/work-orders.ts'
import { createModelTurns } from './model-turns/model-turns.ts'
import { olderRunRoutes } from './older-runs/routes.ts'
import { createProcessStreams } from './process-streams/process-streams.ts'
import { openStore } from './store.ts'
import { createUpdates } from './updates/updates.ts'

export interface LocalServiceOptions {
  readonly dataFolder: string
  /** Makes the ids repeatable. */
  readonly seed?: string
  /**
   * The clock that is handed to the parts; `Date.now` when absent. A test can move time with it.
   */
  readonly now?: () => number
  /** The least time that a task takes, so that there is progress to watch. None when absent. */
  readonly taskDurationMs?: number
  /** How long a quote of run protocol v2 holds. As long as its profile says when absent. */
  readonly quoteLifetimeMs?: number
  /** Clips are written on the calling thread when absent. */
  readonly writeVideo?: WriteVideo
  /** The folder of a package that is offered from the start. */
  readonly updateFolder?: string
}

/** `account` and `password` are there only at the first start in a data folder. */
export interface ServiceAnnouncement extends Partial<Credentials> {
  readonly baseUrl: string
  readonly inviteCode: string
  /** For `remoteControl`; new at every start. */
  readonly controlSecret: string
  /** An application that is to take an offered update has to trust it, from its own start on. */
  readonly updateCertificate?: string
}

/**
 * The control functions are there directly as well as over HTTP, and both ways act on the same
 * objects.
 */
export interface LocalService extends ServiceAnnouncement, ServiceControl {
  readonly stop: () => Promise<void>
}

export async function startLocalService(options: LocalServiceOptions): Promise<LocalService> {
  const { dataFolder, quoteLifetimeMs, now = Date.now } = options
  // One controller stops everything: its signal goes to the job runner, to both assistant parts
  // and to each exchange.
  const stopping = new AbortController()
  // Every running task listens for the stop.
  setMaxListeners(0, stopping.signal)
  const stopped = stopping.signal
  const store = openStore(dataFolder)
  const nextId = createIds(store, options.seed)
  // `faults` is shared on purpose: control adds and releases them, the exchange is given them, and
  // held tasks wait for `faults.released`.
  const faults = createFaults()
  const log = createRequestLog()
  const billing = createBilling({ store, nextId, now })
  const accounts = createAccounts({ store, nextId, billing })
  const sessions = createSessions({ store, accounts, now })
  const assets = createAssets({ dataFolder, store, nextId })
  const runner = createJobRunner({
    store,
    nextId,
    now,
    billing,
    assets,
    // The writer is chosen here, so the runner need not know whether clips are made on this thread
    // or on another.
    makeFiles: (order) => makeFiles(order, options.writeVideo ?? writeVideo),
    taskDurationMs: options.taskDurationMs ?? 0,
    released: faults.released,
    stopped,
  })
  const assistantNeeds = { dataFolder, store, nextId, now, sessions, billing, released: faults.released, stopped }
  const modelTurns = createModelTurns({ ...assistantNeeds, assets })
  // The process streams use the terms and the scripted driver choice of the model turns, so
  // `modelTurns` has to be built first.
  const { terms, scriptedOr, fundingOf } = modelTurns
  const processStreams = createProcessStreams({ ...assistantNeeds, terms, scriptedOr })
  // Called twice, for the main routes and for the update listener. Both exchanges get the same
  // faults and log, so control covers downloads too.
  const serve = (served: readonly Route[]) => createExchange({ routes: served, faults, log, stopped })
  const updates = createUpdates({ dataFolder, serve })
  // The members of both assistant parts are spread in first, so a member of the same name further
  // down would replace theirs.
  const control: ServiceControl = {
    ...modelTurns.control,
    ...processStreams.control,
    addFault: faults.add,
    clearFaults: faults.clear,
    release: faults.release,
    requests: log.list,
    clearRequests: log.clear,
    expireAccessTokens: sessions.expireAccessTokens,
    setBalance: accounts.setBalance,
    offerUpdate: updates.offerUpdate,
  }

  const controlSecret = randomHex(24)
  // `controlRoutes` gets the very object that the caller gets, together with the secret that
  // remote callers need.
  const routes = [
    ...accountRoutes({ accounts, sessions, billing }),
    ...applicationRoutes({ sessions, updates }),
    ...catalogRoutes({ sessions, terms, quoteLifetimeMs }),
    ...assetRoutes({ sessions, assets, now }),
    ...firstPathRoutes({ sessions, billing, assets, runner, nextId }),
    ...generationRunRoutes({ sessions, store, billing, assets, runner, nextId, now, quoteLifetimeMs, fundingOf }),
    ...priceBoundRoutes({ sessions, now }),
    ...olderRunRoutes({ sessions, store, billing, assets, runner, nextId, now, fundingOf }),
    ...modelTurns.routes,
    ...processStreams.routes,
    ...controlRoutes(control, controlSecret),
  ]

  // An error up to here, such as an unreadable store or a port that cannot be opened, rejects the
  // start before any job is resumed.
  const { baseUrl, close } = await listenOnKeptPort(store, serve(routes))
  // What this returns is spread into the result below, which is how `account` and `password` reach
  // the caller.
  const firstAccount = await accounts.ensureFirstAccount()
  runner.resume()
  modelTurns.resume()
  processStreams.resume()

  // The abort comes first, so that running tasks and open streams let go before the listeners are
  // closed. The promise settles after both have closed, or rejects as soon as one of them fails.
  async function stop(): Promise<void> {
    stopping.abort()
    await Promise.all([close(), updates.close()])
  }

  // The offer is awaited, so a folder that holds no proper package makes the whole start fail.
  if (options.updateFolder !== undefined) await updates.offerUpdate(options.updateFolder)
  const { inviteCode } = accounts
  // The certificate has to be asked for after the offer above, because there is none to tell of
  // before it.
  const announcement = { baseUrl, inviteCode, controlSecret, updateCertificate: updates.certificateFile() }
  return Object.freeze({ ...announcement, ...firstAccount, ...control, stop })
}

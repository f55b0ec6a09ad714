/*
 * Puts one store interface in front of many folder stores. A call goes through `routeOf`, which
 * turns the scopes in its input into one binding and one folder store, then through `inTurn`,
 * which queues it and has the folder cleaned up, and then to the store method. Bindings come from
 * the pages that opened a canvas, unless the call runs inside a captured run owner, which goes
 * first. Stores and clean-ups are remembered per folder for the life of the router. The central
 * folder's store is opened at once, because the migration parts and the method lists are built
 * from it.
 */
import { dirname, join, resolve } from 'node:path'
import { isPlainObject } from '#shared/kit/records.ts'
import {
  type CanvasScope,
  type RunScope,
  scopeDigest,
  type ThreadScope,
  threadScope,
} from '#shared/kit/runtime-scopes.ts'
import { unique } from '#shared/kit/values.ts'
import { createAssistantCentralBusinessStateReaderV1 } from '../folder/central-store.ts'
import type { AssistantWatch } from '../../watch.ts'
import { removeEmptyJournals } from '../folder/empty-journals.ts'
import type { OwnedRuntimeRouter } from '../router-types.ts'
import { createAssistantRuntimeStoreV1, type RuntimeStoreNeeds } from '../runtime-store.ts'
import type { FolderRuntimeStore, RunLease, ThreadCopyInput } from '../types.ts'
import { type BinderNeeds, createBinder } from './binder.ts'
import { type CloudRunStores, createCloudRunFacades } from './cloud-runs.ts'
import type { VerifiedBinding } from './bindings.ts'
import { findExactScopes, mapExactScopes } from './exact-scopes.ts'
import { failRouter as fail } from './failures.ts'
import { createLegacyCanvases } from './legacy-canvases.ts'
import { createPageBindings } from './page-bindings.ts'
import { createAssistantOwnedRuntimeRootTurnV1 } from './root-turns.ts'
import { createAssistantOwnedRunStorageV1 } from './run-storage.ts'

// Every canvas keeps its assistant data in its own folder. Each store call finds that folder by the scopes in its input,
// takes its turn there and sees the scopes under which the data is stored.

export interface StoreCall {
  /**
   * `runtime` stands for the methods that sit on the folder store itself, beside its two stores.
   */
  readonly store: 'threadStore' | 'runStore' | 'runtime'
  readonly method: string
  /**
   * Already translated: an observer sees the scopes as stored, while `binding` knows both forms.
   */
  readonly input: unknown
  readonly binding: VerifiedBinding
  /** The run that the call names, as it is stored. Only for calls about both stores. */
  readonly readRun?: () => Promise<unknown>
}

/**
 * `ownedRoot` is missing from the store's needs because the router chooses it for each binding.
 */
export interface RouterNeeds
  extends Pick<BinderNeeds, 'legacyRoot' | 'resolveContext'>, Omit<RuntimeStoreNeeds, 'ownedRoot'> {
  /** Of the moves out of the central folder. By default beside that folder. */
  readonly migrationLedgerRoot?: string
  readonly migrationAvailableBytes?: (folder: string) => number
  readonly migrationProcessId?: number
  readonly now?: () => number
  readonly observeStore?: AssistantWatch['observeStore']
  readonly followModelFailures?: AssistantWatch['followModelFailures']
  /** Without it there are no runs of the cloud service. */
  readonly cloudRuns?: CloudRunStores
}

type StoreName = 'threadStore' | 'runStore'
type RuntimeMethod = 'createAndBindRun' | 'reconcileRunBinding' | 'settleRunAndThread'
type LeaseMethod =
  | 'withProviderCanvasClaimLease'
  | 'withProviderLocalToolExecutionLease'
  | 'withProviderToolSubmissionLease'
type Method = (input: unknown, ...rest: readonly unknown[]) => Promise<unknown>

/**
 * The two halves of a copy between folders. They stay off the facade, so that callers get at them
 * only through `copyThreadToCanvas`, which holds the turns of both folders.
 */
const INTERNAL_METHODS = ['exportVisibleThreadCopy', 'importVisibleThreadCopy']

/**
 * What one call needs on its way: `toStored` for what goes into the folder store, `toRequested`
 * for what comes out.
 */
interface Route {
  readonly binding: VerifiedBinding
  readonly folder: FolderRuntimeStore
  readonly toStored: <Value>(value: Value) => Value
  readonly toRequested: <Value>(value: Value) => Value
}

/** Scopes of canvases that the call does not name stay as they are. */
function translatorOf(
  bindings: readonly VerifiedBinding[],
  from: 'requestedDigest' | 'storedDigest',
  to: 'storedCanvasScope' | 'requestedCanvasScope',
) {
  // Keyed by digest, so equal scopes match even when they are different objects. If a canvas is
  // asked for as K2 and stored as K1, the way in maps the digest of K2 to K1 and the way out does
  // the reverse. `null` means no replacement.
  const targets = new Map(bindings.map((binding) => [binding[from], binding[to]]))
  return (canvas: CanvasScope) => targets.get(scopeDigest(canvas)) ?? null
}

export function createAssistantOwnedRuntimeRouterV1(needs: RouterNeeds): OwnedRuntimeRouter {
  const { legacyRoot, resolveContext, observeStore, followModelFailures, executionOwners, harness } = needs
  // Shared by every folder store that this router opens.
  const storeNeeds = { ...(executionOwners && { executionOwners }), ...(harness && { harness }) }
  const pages = createPageBindings()
  const turns = createAssistantOwnedRuntimeRootTurnV1({ fail })
  const runStorage = createAssistantOwnedRunStorageV1({ findBinding: pages.find, fail })
  const folders = new Map<string, FolderRuntimeStore>()
  // Holds the promise and not just a mark, so calls that arrive during a clean-up wait for the
  // same one and later calls do not start another.
  const healings = new Map<string, Promise<void>>()

  // One store per folder, whatever the spelling: `/p/a/../b` and `/p/b` resolve to the same key.
  // `routeOf` and the copy compare stores by identity and depend on this.
  function folderAt(rootPath: string): FolderRuntimeStore {
    const ownedRoot = resolve(rootPath)
    const folder = folders.get(ownedRoot) ?? createAssistantRuntimeStoreV1({ ownedRoot, ...storeNeeds })
    folders.set(ownedRoot, folder)
    return folder
  }

  // Opened through `folderAt`, so a binding whose root is the central folder gets this very store
  // and no second one on the same files.
  const legacyBundle = folderAt(legacyRoot)
  const { migrationLedgerRoot, migrationAvailableBytes, migrationProcessId, now } = needs
  // With the central folder at `/data/central` and no ledger root given, the ledger goes to
  // `/data/storage-migrations-v1/assistant`.
  const legacyCanvases = createLegacyCanvases({
    migration: {
      legacyRoot,
      legacyStore: legacyBundle,
      ledgerRoot: migrationLedgerRoot ?? join(dirname(legacyRoot), 'storage-migrations-v1', 'assistant'),
      ...(migrationAvailableBytes && { availableBytes: migrationAvailableBytes }),
      ...(Number.isSafeInteger(migrationProcessId) && { processId: migrationProcessId! }),
      ...(now && { now }),
    },
    pages,
    fail,
  })
  // Comes after `legacyCanvases`, whose `reopenMigration` it takes. The other direction, from the
  // migrations to `bind`, is closed only in the returned object.
  const binder = createBinder({
    legacyRoot,
    fail,
    turns,
    pages,
    resolveContext,
    centralBusinessStateFor: createAssistantCentralBusinessStateReaderV1({ legacyBundle, legacyRoot }),
    reopenMigration: legacyCanvases.reopenMigration,
  })

  // Inside a captured owner `bindingFor` answers or throws, so a run whose folder was lost never
  // falls back to the binding of a page.
  function routeOf(input: unknown): Route {
    const bindings = unique(
      findExactScopes(input).map(
        (scope): VerifiedBinding =>
          runStorage.bindingFor(scope) ??
          pages.find(scope) ??
          fail('BINDING_REQUIRED', 'Canvas scope has no verified owner binding'),
      ),
    )
    // The first binding can speak for all, since the check below makes sure that they share one
    // folder.
    const [binding] = bindings
    if (!binding) return fail('SCOPE_REQUIRED', 'routed store call has no exact scope')
    const folder = folderAt(binding.rootPath)
    // Two canvases in one project folder pass, because both paths lead to the same cached store.
    // One canvas elsewhere is enough to refuse.
    if (bindings.some(({ rootPath }) => folderAt(rootPath) !== folder)) {
      fail('CROSS_OWNER_REQUIRED', 'store call spans multiple physical owners')
    }
    const stored = translatorOf(bindings, 'requestedDigest', 'storedCanvasScope')
    const requested = translatorOf(bindings, 'storedDigest', 'requestedCanvasScope')
    const isTranslated = bindings.some(({ requestedDigest, storedDigest }) => requestedDigest !== storedDigest)
    return {
      binding,
      folder,
      toStored: (value) => (isTranslated ? mapExactScopes(value, stored) : value),
      // What a store answers is frozen through and through, and too large to look at each time.
      toRequested: (value) => (isTranslated ? mapExactScopes(value, requested) : value),
    }
  }

  // The clean-up belongs inside the turn: outside, it could come upon a journal that another call
  // is just creating.
  function inTurn<Result>(routes: readonly Route[], operation: () => Promise<Result>, label?: string): Promise<Result> {
    const bindings = routes.map(({ binding }) => binding)
    const heal = ({ rootPath }: VerifiedBinding) => {
      const healing = healings.get(rootPath) ?? removeEmptyJournals(rootPath)
      healings.set(rootPath, healing)
      return healing
    }
    return turns.withBoundRootTurn(
      bindings,
      async () => {
        await Promise.all(bindings.map(heal))
        return operation()
      },
      label,
    )
  }

  // Only the first argument is searched for scopes and translated; the rest, such as an operation,
  // goes on untouched. Being async, it turns a failed route into a rejection.
  async function callStore(store: StoreCall['store'], method: string, [given, ...rest]: readonly unknown[]) {
    const route = routeOf(given)
    const { binding, folder, toStored, toRequested } = route
    const input = toStored(given)
    // Left uncalled, so that an observer can do something before and after it. The method is taken
    // off its owner and called without `this`, so store methods must not depend on it.
    const call = () => {
      const owner = (store === 'runtime' ? folder : folder[store]) as unknown as Partial<Record<string, Method>>
      const operation = owner[method] ?? fail('METHOD_INVALID', `${store}.${method} is unavailable`)
      return operation(input, ...rest)
    }
    return inTurn(
      [route],
      async () => {
        // Asks the folder store directly, as the turn is already held, and only reads when the
        // observer wants the run.
        const readRun = () => folder.runStore.getRun({ scope: (input as { readonly scope: RunScope }).scope })
        const seen: StoreCall = { store, method, input, binding, ...(store === 'runtime' && { readRun }) }
        const output = await (observeStore ? observeStore(seen, call) : call())
        // What a handed-in operation answers is the caller's own.
        return rest.length > 0 ? output : toRequested(output)
      },
      `assistant.${store}.${method}`,
    )
  }

  // The names are read from the central store at run time. The other folder stores come from the
  // same factory, so a method added there is routed without a change here.
  function facadeFor<Name extends StoreName>(store: Name): OwnedRuntimeRouter[Name] {
    const names = Object.keys(legacyBundle[store]).filter((name) => !INTERNAL_METHODS.includes(name))
    const methods = names.map((name) => [name, (...args: readonly unknown[]) => callStore(store, name, args)])
    return Object.fromEntries(methods) as OwnedRuntimeRouter[Name]
  }

  const runtimeCall = <Name extends RuntimeMethod>(method: Name) =>
    ((input: unknown) => callStore('runtime', method, [input])) as OwnedRuntimeRouter[Name]

  // The operation runs while the folder's turn is held, so other calls to that folder wait until
  // it ends. Observers are not told, and its result goes back unchanged.
  const leaseCall =
    (method: LeaseMethod): RunLease =>
    async (input, operation) => {
      // Checked first, so that a call without an operation neither looks up a route nor queues.
      if (typeof operation !== 'function') fail('METHOD_INVALID', `${method} requires an operation`)
      const route = routeOf(input)
      return inTurn([route], () => route.folder[method](route.toStored(input), operation))
    }

  // A copy may join two folders, which `routeOf` refuses for a single input; hence each side gets
  // a route of its own.
  async function copyThreadToCanvas(input: ThreadCopyInput) {
    if (!isPlainObject(input)) fail('SCOPE_REQUIRED', 'thread copy input is invalid')
    const source = threadScope(input.sourceScope)
    const target = threadScope(input.targetScope)
    const isOneProject = source.workspaceId === target.workspaceId && source.projectId === target.projectId
    if (!isOneProject) fail('CROSS_OWNER_REQUIRED', 'thread copy cannot leave the current project')
    const from = routeOf(source)
    const to = routeOf(target)
    // `threads` is the plain facade. The method of the returned router is this function, and going
    // through that would never end.
    if (from.folder === to.folder) return threads.copyThreadToCanvas(input)
    const sourceScope: ThreadScope = from.toStored(source)
    const targetScope: ThreadScope = to.toStored(target)
    // Both turns are asked for at once, so nothing queued for either folder runs between reading
    // the copy and writing it.
    return inTurn([from, to], async () => {
      const copy = await from.folder.threadStore.exportVisibleThreadCopy({ ...input, sourceScope, targetScope })
      // The new thread belongs to the target, so the target's route translates the answer.
      return to.toRequested(await to.folder.threadStore.importVisibleThreadCopy(copy))
    })
  }

  const threads = facadeFor('threadStore')
  // The order of the spreads counts: where names coincide, the later entry wins.
  return Object.freeze<OwnedRuntimeRouter>({
    ...binder,
    ...legacyCanvases.operationsFor(binder.bind),
    hasSenderBinding: pages.hasSenderBinding,
    inspectBinding: pages.inspectBinding,
    captureRunStorageOwner: runStorage.capture,
    ...(followModelFailures && {
      observeModelFailure: followModelFailures((scope) => {
        // Brings the failure's scope into stored form, the same form in which observers see the
        // input of store calls.
        const { binding, toStored } = routeOf(scope)
        return { input: toStored(scope), binding }
      }),
    }),
    threadStore: Object.freeze({ ...threads, copyThreadToCanvas }),
    runStore: Object.freeze(facadeFor('runStore')),
    createAndBindRun: runtimeCall('createAndBindRun'),
    reconcileRunBinding: runtimeCall('reconcileRunBinding'),
    settleRunAndThread: runtimeCall('settleRunAndThread'),
    withProviderToolSubmissionLease: leaseCall('withProviderToolSubmissionLease'),
    withProviderCanvasClaimLease: leaseCall('withProviderCanvasClaimLease'),
    withProviderLocalToolExecutionLease: leaseCall('withProviderLocalToolExecutionLease'),
    ...(needs.cloudRuns &&
      createCloudRunFacades({
        stores: needs.cloudRuns,
        sampleRoot: legacyRoot,
        routeContext: routeOf,
        withBoundRootTurn: turns.withBoundRootTurn,
      })),
  })
}

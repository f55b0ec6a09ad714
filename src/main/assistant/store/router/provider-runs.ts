/*
 * Routes calls on cloud run records to the store of the folder that the run's canvas is bound to.
 * `routeV2` clones the input, finds the run it speaks for, checks nested scopes, mapping and
 * hooks, calls the store inside a root turn, and checks the answer again. Stepped methods go
 * through `runStepped`, which takes a turn for each storage step instead of one for the whole
 * call. `routeCompatible` maps scopes to their stored names and back, but turns to the strict
 * rules as soon as versioned facts appear in the input or the answer.
 */
import { isProxy } from 'node:util/types'
import { resolve } from 'node:path'
import { canonicalJson, deepFreeze, frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { canonicalObjectIdentity } from '#main/platform/files/file-gate.ts'
import { canvasScopeOf, threadScopeOf } from '../thread-of-run.ts'
import type { VerifiedBinding } from './bindings.ts'
import { exactScopeKind, findExactScopes } from './exact-scopes.ts'
import { failRouter } from './failures.ts'
import type { RootTurns } from './root-turns.ts'

// The records of cloud runs. Those of the second tool protocol carry digests over their scopes: they are never rewritten,
// and name nothing but their own run.

const CATALOG_V2 = 'assistant-tool-capability-catalog-v2'
/**
 * Compared as whole strings, so a schema of the same name with another ending does not count as
 * versioned.
 */
const VERSIONED_SCHEMAS = [
  'assistant-provider-canvas-tool-owner-v2',
  'assistant-provider-canvas-action-grant-v2',
  'assistant-provider-canvas-basic-plan-v2',
  'assistant-provider-canvas-confirmation-reference-v2',
  'assistant-provider-canvas-tool-reference-v2',
  'assistant-provider-canvas-query-owner-v2',
  'assistant-provider-canvas-query-preparation-v2',
  'assistant-provider-canvas-details-preparation-v2',
  'assistant-provider-canvas-query-opened-v2',
] as const

/** They wait for the page or for other owners between their steps, and must not hold the folder for so long. */
const STEPPED_METHODS = ['pageToolQueryV2', 'sealToolQueryDetailsV2', 'recordMutationSourceV2'] as const

const RUNTIME = ['runtimeStore'] as const
const EVENTS = ['providerEvents'] as const
const NOTHING = [] as const

/** Each strictly routed operation with the ports of other owners that it may be given. */
export const PROVIDER_METHODS = Object.freeze({
  prepareToolOwnerV2: ['authorityOwner'],
  claimToolOwnerV2: NOTHING,
  readToolOwnerV2: NOTHING,
  reportToolOwnerV2: NOTHING,
  recordGenerationStageV2: ['generationOwner', 'runtimeStore'],
  readGenerationStageV2: NOTHING,
  recordToolReceiptV2: RUNTIME,
  readToolResultV2: NOTHING,
  findToolOwnerV2: NOTHING,
  recordToolAcknowledgementV2: EVENTS,
  recordToolPreclaimOutcomeV2: ['preclaimOwner', 'runtimeStore'],
  readToolPreclaimOutcomeV2: NOTHING,
  recordToolPreclaimReceiptV2: RUNTIME,
  readToolPreclaimReceiptV2: NOTHING,
  recordToolPreclaimAcknowledgementV2: EVENTS,
  openToolQueryV2: ['queryOwner', 'runtimeStore'],
  readToolQueryOpenedV2: NOTHING,
  sealToolQueryV2: ['queryCaptureOwner', 'runtimeStore'],
  readToolQueryCaptureV2: NOTHING,
  resolveToolQuerySourceV2: NOTHING,
  pageToolQueryV2: ['queryCaptureOwner', 'runtimeStore'],
  sealToolQueryDetailsV2: ['queryDetailOwner', 'runtimeStore'],
  readToolQueryDetailsV2: NOTHING,
  recordToolQueryFailureV2: RUNTIME,
  recordToolQueryRejectedV2: RUNTIME,
  readToolQueryFailureV2: NOTHING,
  recordToolQueryFailureReceiptV2: RUNTIME,
  readToolQueryFailureResultV2: NOTHING,
  recordToolQueryFailureAcknowledgementV2: EVENTS,
  readToolQueryFailureAcknowledgementV2: NOTHING,
  recordToolRetainedOutcomeV2: RUNTIME,
  readToolRetainedOutcomeV2: NOTHING,
  recordToolRetainedReceiptV2: RUNTIME,
  readToolRetainedResultV2: NOTHING,
  recordToolRetainedAcknowledgementV2: EVENTS,
  readToolRetainedAcknowledgementV2: NOTHING,
  recordMutationSourceV2: ['sourceOwner', 'runtimeStore'],
  readMutationSourceV2: NOTHING,
  recordToolQueryReceiptV2: RUNTIME,
  readToolQueryResultV2: NOTHING,
  recordToolQueryAcknowledgementV2: EVENTS,
  readToolQueryAcknowledgementV2: NOTHING,
} as const satisfies Record<string, readonly string[]>)

export type ProviderMethod = keyof typeof PROVIDER_METHODS
/**
 * An own-property test, so that inherited names such as 'toString' do not pass as methods.
 */
const isStrict = (method: string): method is ProviderMethod => Object.hasOwn(PROVIDER_METHODS, method)

type Operation = (input: unknown, hooks?: object) => Promise<unknown>
/** The records of all cloud runs in one folder. */
export type ProviderRunStore = Readonly<Record<string, Operation>>
type StorageStep = <Result>(operation: () => Promise<Result>) => Promise<Result>

export interface ProviderRoute {
  /**
   * Compared by reference in `runStepped`: another object for the same canvas counts as a changed
   * owner.
   */
  readonly binding: VerifiedBinding
  readonly toStored: <Value>(value: Value) => Value
  readonly toRequested: <Value>(value: Value) => Value
}

export interface ProviderFacadeNeeds {
  readonly routeContext: (input: unknown) => ProviderRoute
  readonly withBoundRootTurn: RootTurns['withBoundRootTurn']
  readonly providerProcessRunsFor: (rootPath: string) => ProviderRunStore
  /** Has the store take each of its storage steps through `step`. */
  readonly withStorageSteps: <Result>(
    place: { readonly rootPath: string; readonly scope: RunScope; readonly step: StorageStep },
    operation: () => Promise<Result>,
  ) => Promise<Result>
}

const conflict = (text: string): never => failRouter('V2_IDENTITY_CONFLICT', text)
const isSame = (left: unknown, right: unknown) => canonicalJson(left) === canonicalJson(right)

/** One store for each folder. */
export function createAssistantProviderProcessRunStoreCacheV1<Store>(create: (rootPath: string) => Store) {
  const stores = new Map<string, Store>()
  return (rootPath: string): Store => {
    // Spellings such as 'a/../b' and 'b' share one store; links are not followed here.
    const root = resolve(rootPath)
    const store = stores.get(root) ?? create(root)
    stores.set(root, store)
    return store
  }
}

/**
 * Walks nested values with a list instead of recursion. One match anywhere is enough, and a value
 * without objects gives false.
 */
export function containsVersionedFacts(value: unknown): boolean {
  const seen = new Set<unknown>()
  const pending = [value]
  while (pending.length > 0) {
    const next = pending.pop()
    // The `seen` test also ends the walk on values that contain themselves.
    if (typeof next !== 'object' || next === null || seen.has(next)) continue
    // Must come before the descriptors are read, because that read would run the traps of a proxy.
    if (isProxy(next)) conflict('proxy values are not routing evidence')
    seen.add(next)
    // Descriptors show a getter without calling it. Getters are left out, while own fields that
    // are not enumerable are included.
    const members = Object.entries(Object.getOwnPropertyDescriptors(next)).filter(([, field]) => 'value' in field)
    const fields = Object.fromEntries(members.map(([name, field]) => [name, field.value as unknown]))
    if (isOneOf(fields.schema, VERSIONED_SCHEMAS) || fields.toolCatalogVersion === CATALOG_V2) return true
    pending.push(...Object.values(fields))
  }
  return false
}

const OF_IDENTITY = [
  'recordMutationSourceV2',
  'readMutationSourceV2',
  'recordGenerationStageV2',
  'readGenerationStageV2',
]

/**
 * Finds the run that a call speaks for, against which nested scopes are measured. It sits in
 * `grant.scope`, `identity.scope` or `scope`, depending on the method.
 */
function anchorOf(method: string, input: unknown): RunScope {
  const { scope, grant, identity } = asRecord(input)
  if (method === 'prepareToolOwnerV2') return runScope(asRecord(grant).scope)
  return runScope(OF_IDENTITY.includes(method) || method === 'prepare' ? asRecord(identity).scope : scope)
}

function assertOwnScopes(value: unknown, run: RunScope): void {
  const own = { run, thread: threadScopeOf(run), canvas: canvasScopeOf(run) }
  // Each found scope is held against the own scope of its kind: a thread scope against the run's
  // thread, and so on. A value without scopes passes.
  const areOwn = findExactScopes(value).every((scope) => isSame(scope, own[exactScopeKind(scope)!]))
  if (!areOwn) conflict('nested scope belongs to another run, thread or Canvas')
}

function assertUnmapped(route: ProviderRoute, input: unknown): void {
  const { requestedCanvasScope, storedCanvasScope } = route.binding
  // Both tests are needed: the canvas names may agree while the mapper would still change a scope
  // inside the input.
  if (!isSame(requestedCanvasScope, storedCanvasScope) || !isSame(route.toStored(input), input)) {
    conflict('v2 hashed facts cannot be rewritten through a legacy stored-scope alias')
  }
}

/** Live ports of other owners in this process. They are passed on as they are, and stored nowhere. */
function checkHooks(method: string, hooks: unknown): void {
  if (hooks === undefined) return
  // A method outside the strict list may take no hooks at all.
  const allowed: readonly string[] = isStrict(method) ? PROVIDER_METHODS[method] : NOTHING
  if (allowed.length === 0 || isProxy(hooks) || !isPlainObject(hooks)) conflict('unexpected Main hooks')
  const fields = Object.entries(Object.getOwnPropertyDescriptors(hooks))
  const names = fields.map(([name]) => name).sort()
  // The one case where a part of the list will do: 'preclaimOwner' alone passes, 'runtimeStore'
  // alone does not.
  const isAlone = method === 'recordToolPreclaimOutcomeV2' && names.join() === 'preclaimOwner'
  // A getter has no `value` in its descriptor and is refused without being run, like a field set
  // to null.
  const areWhole = fields.every(([, field]) => field.enumerable && Boolean(field.value))
  // Otherwise nothing may be missing: `openToolQueryV2` given 'queryOwner' without 'runtimeStore'
  // is refused.
  if (!areWhole || !(isAlone || names.join() === allowed.toSorted().join())) conflict('invalid Main hooks')
}

/**
 * Fields of the binding that must keep their values from the first step to the last.
 */
const FROZEN = [
  'rootPath',
  'runtimeRoot',
  'ownerRootPath',
  'requestedDigest',
  'storedDigest',
  'authorityEpoch',
  'identityRevision',
  'rootIdentityKey',
] as const

export function createAssistantOwnedRuntimeProviderV2(needs: ProviderFacadeNeeds) {
  const { routeContext, withBoundRootTurn, providerProcessRunsFor, withStorageSteps } = needs

  function operationOf(store: ProviderRunStore, method: string, refusal: string): Operation {
    // Bound to the store, so that methods using `this` still work when called on their own.
    return typeof store[method] === 'function' ? store[method].bind(store) : conflict(`${refusal} ${method}`)
  }

  /** Other work on the folder may run between the steps; its owner must stay the same all along. */
  async function runStepped(method: string, input: unknown, run: RunScope, hooks: object | undefined) {
    const route = routeContext(input)
    const { binding } = route
    // Copied, because a binding may be updated in place; comparing the object with itself would
    // show nothing.
    const frozen = Object.fromEntries(FROZEN.map((name) => [name, binding[name]]))
    const { rootPath } = binding
    const folder = canonicalObjectIdentity(rootPath)
    if (folder.identityKey.startsWith('future:')) conflict('stored query owner root is missing')
    // With the identity pinned, the turn also refuses a folder that was replaced at the same path.
    const stepBinding = { ...binding, rootPath, fixedStorageIdentity: folder.identityKey }

    function assertCurrent(): void {
      if (FROZEN.some((name) => binding[name] !== frozen[name])) {
        conflict('query storage binding changed during external work')
      }
      const { canonicalPath, identityKey } = canonicalObjectIdentity(rootPath)
      const isThere = canonicalPath === folder.canonicalPath && identityKey === folder.identityKey
      // Routing again finds a binding that was exchanged for another, which the folder alone would
      // not show.
      if (!isThere || routeContext(input).binding !== binding) {
        conflict('query storage owner was revoked or replaced')
      }
      assertUnmapped(route, input)
    }
    const step: StorageStep = (operation) => {
      // Checked before queueing, to fail early, and once more inside the turn, since waiting
      // leaves time for changes.
      assertCurrent()
      const inTurn = async () => {
        assertCurrent()
        return operation()
      }
      return withBoundRootTurn([stepBinding], inTurn, `assistant.${method}`)
    }

    const store = await step(async () => providerProcessRunsFor(rootPath))
    const operation = operationOf(store, method, 'missing v2 process method')
    assertCurrent()
    // No turn is taken around the whole operation; `step` takes one for each piece of storage work
    // passed to it.
    const output = await withStorageSteps({ rootPath, scope: run, step }, () => operation(input, hooks))
    // The answer is withheld when the owner changed after the last step.
    assertCurrent()
    return output
  }

  async function routeV2(method: string, given: unknown, hooks?: object): Promise<unknown> {
    let input: unknown
    try {
      // From here on the checks and the store see the same frozen copy, whatever the caller does
      // to its object.
      input = frozenJsonClone(given, 'ASSISTANT_OWNED_ROUTER_V2_IDENTITY_CONFLICT')
    } catch {
      conflict('value is not canonical JSON data')
    }
    const run = anchorOf(method, input)
    assertOwnScopes(input, run)
    const route = routeContext(input)
    assertUnmapped(route, input)
    checkHooks(method, hooks)
    const call = () => {
      // The call may have waited in the queue, and the binding may have changed meanwhile.
      assertUnmapped(route, input)
      const store = providerProcessRunsFor(route.binding.rootPath)
      return operationOf(store, method, 'missing v2 process method')(input, hooks)
    }
    const isStepped = isOneOf(method, STEPPED_METHODS)
    const output = await (isStepped ? runStepped(method, input, run, hooks) : withBoundRootTurn([route.binding], call))
    // The answer is held to the same run. This comes after the work, so a refusal here does not
    // undo what the store has written.
    assertOwnScopes(output, run)
    return deepFreeze(output)
  }

  return Object.freeze({
    facade: Object.freeze(
      Object.fromEntries(
        Object.keys(PROVIDER_METHODS).map((method) => [
          method,
          (input: unknown, hooks?: object) => routeV2(method, input, hooks),
        ]),
      ) as Record<ProviderMethod, Operation>,
    ),
    /** Records of the first protocol are mapped like every other; a versioned one among them is not. */
    async routeCompatible(method: string, input: UnknownRecord): Promise<unknown> {
      // Strict routing then applies even to a method that is not in `PROVIDER_METHODS`, and no
      // hooks are passed on.
      if (containsVersionedFacts(input)) return routeV2(method, input)
      const route = routeContext(input)
      const output = await withBoundRootTurn([route.binding], () => {
        const store = providerProcessRunsFor(route.binding.rootPath)
        return operationOf(store, method, 'missing process method')(route.toStored(input))
      })
      if (!containsVersionedFacts(output)) return route.toRequested(output)
      // Versioned records came back from a plain request. They are handed out unmapped, so the
      // route must not be an alias.
      assertUnmapped(route, input)
      assertOwnScopes(output, anchorOf(method, input))
      return deepFreeze(output)
    },
  })
}

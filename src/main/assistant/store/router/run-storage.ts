/*
 * Ties the work of a run to one folder by means of an `AsyncLocalStorage`. `capture` copies the
 * live binding and notes which physical folder it means; `run` makes that copy the context of an
 * operation and of everything it awaits, and `bindingFor` hands it to whoever looks for a binding
 * in there. Handles from one capture share a counted group, which goes away with the last release.
 * The helpers at the end do the same for callers whose runtime may have no such owners.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import { basename, resolve } from 'node:path'
import { canonicalJson, deepFreeze } from '#shared/kit/canonical-json.ts'
import { type CanvasScope, type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { canonicalObjectIdentity, type ObjectIdentity } from '#main/platform/files/file-gate.ts'
import type { CapturedRunStorageOwner, RunStorageOwner } from '../router-types.ts'
import { canvasScopeOf, threadScopeOf } from '../thread-of-run.ts'
import type { CapturedBinding, OwnedRuntimeBinding } from './bindings.ts'
import { exactScopeKind } from './exact-scopes.ts'
import type { RouterFail } from './failures.ts'

// Once a run has been accepted, its work stays in the folder that accepted it, also when the page goes away, and ends
// when that folder is replaced.

interface RunStorageGroup {
  /**
   * Handles not yet released. A group starts at 0 and `openHandle` adds one for each.
   */
  references: number
  readonly physical: ObjectIdentity
  /**
   * Canonical JSON, so scopes compare by content. The work may name its run, or that run's thread
   * or canvas.
   */
  readonly expected: { readonly canvas: string; readonly thread: string; readonly run: string }
  readonly binding: CapturedBinding
}

/** The handle through which the current work entered. */
interface OwnerContext {
  /**
   * Belongs to one handle: its release also ends work still going on in its context, while other
   * handles of the group stay usable.
   */
  isReleased: boolean
  readonly group: RunStorageGroup
}

export interface RunStorageNeeds {
  readonly findBinding: (scope: CanvasScope) => OwnedRuntimeBinding | undefined
  readonly fail: RouterFail
}

export function createAssistantOwnedRunStorageV1({ findBinding, fail }: RunStorageNeeds) {
  const contexts = new AsyncLocalStorage<OwnerContext>()
  const groups = new Set<RunStorageGroup>()

  function ensure(condition: unknown): asserts condition {
    if (!condition) fail('BINDING_STALE', 'Accepted run storage ownership is no longer available')
  }

  // Another run on the same canvas is refused, because a run scope is compared as a whole and not
  // by its canvas.
  function assertScope({ expected }: RunStorageGroup, scope: unknown): void {
    const kind = exactScopeKind(scope)
    ensure(kind && canonicalJson(scope) === expected[kind])
  }

  // The path alone would not notice a new folder put in the old one's place; that one differs in
  // its identity key.
  function assertFolder({ physical, binding }: RunStorageGroup): void {
    const { canonicalPath, identityKey } = canonicalObjectIdentity(binding.rootPath)
    ensure(canonicalPath === physical.canonicalPath && identityKey === physical.identityKey)
  }

  function createGroup(scope: RunScope): RunStorageGroup {
    const live = findBinding(canvasScopeOf(scope))
    ensure(live)
    const physical = canonicalObjectIdentity(live.rootPath)
    ensure(!physical.identityKey.startsWith('future:'))
    // The pages are left out, so their coming and going has no part in the captured binding.
    const { senderEpochs: _pages, ...fields } = live
    const group = {
      references: 0,
      physical,
      expected: {
        canvas: canonicalJson(canvasScopeOf(scope)),
        thread: canonicalJson(threadScopeOf(scope)),
        run: canonicalJson(scope),
      },
      binding: deepFreeze({
        ...fields,
        rootPath: resolve(live.rootPath),
        fixedStorageIdentity: physical.identityKey,
      }),
    }
    groups.add(group)
    return group
  }

  function openHandle(group: RunStorageGroup): CapturedRunStorageOwner {
    const context: OwnerContext = { isReleased: false, group }
    const { binding } = group
    group.references += 1
    return Object.freeze<CapturedRunStorageOwner>({
      describeLocation() {
        ensure(!context.isReleased)
        assertFolder(group)
        return Object.freeze({
          source: 'accepted-canvas-owner',
          storageKind: binding.storageKind ?? 'unknown',
          projectDirectory: binding.storageKind === 'project' ? basename(binding.ownerRootPath) : '',
          canvasFile: basename(binding.workflowFileName),
        })
      },
      run(operation) {
        ensure(!context.isReleased && typeof operation === 'function')
        return contexts.run(context, operation)
      },
      retain() {
        ensure(!context.isReleased)
        // A handle with a flag of its own on the same group, so the two may be released in either
        // order.
        return openHandle(group)
      },
      release() {
        // A second release must not count. After `capture` and `retain` there are 2 references;
        // releasing one handle twice has to leave 1, or the other would lose its group.
        if (context.isReleased) return
        context.isReleased = true
        group.references -= 1
        if (group.references === 0) groups.delete(group)
      },
    })
  }

  return Object.freeze({
    capture(given: RunScope): CapturedRunStorageOwner {
      const scope = runScope(given)
      const current = contexts.getStore()
      // Work already inside an owner joins that group and needs no live binding any more, so it
      // can capture again after its page has gone.
      if (!current) return openHandle(createGroup(scope))
      ensure(!current.isReleased)
      assertScope(current.group, scope)
      assertFolder(current.group)
      return openHandle(current.group)
    },
    /** Undefined outside of any owner: then the live binding counts. */
    bindingFor(scope: CanvasScope): CapturedBinding | undefined {
      const current = contexts.getStore()
      if (!current) return undefined
      ensure(!current.isReleased)
      assertScope(current.group, scope)
      // Looked at for every lookup, since the folder can be replaced between two calls of the same
      // run.
      assertFolder(current.group)
      return current.group.binding
    },
    diagnostics: () => ({
      activeRuns: groups.size,
      references: [...groups].reduce((sum, { references }) => sum + references, 0),
    }),
  })
}

export interface CapturingRuntime {
  readonly captureRunStorageOwner?: (scope: RunScope) => RunStorageOwner
}

/** For a runtime store that is reached without the router: there is one folder, and nothing to keep. */
const directOwner: RunStorageOwner = Object.freeze<RunStorageOwner>({
  run: (operation) => operation(),
  retain: () => directOwner,
  release: () => {},
})

/**
 * Falls back only when the runtime cannot capture at all; a refused capture throws.
 */
export const captureAssistantRunStorageV1 = (runtime: CapturingRuntime | undefined, scope: RunScope): RunStorageOwner =>
  runtime?.captureRunStorageOwner?.(scope) ?? directOwner

export async function withCapturedAssistantRunStorageV1<Result>(
  runtime: CapturingRuntime | undefined,
  scope: RunScope,
  operation: () => Promise<Result>,
  retained?: RunStorageOwner,
): Promise<Result> {
  // With a retained owner this takes a further handle, so the release below gives back only that
  // and the caller's stays open.
  const owner = retained?.retain() ?? captureAssistantRunStorageV1(runtime, scope)
  try {
    // The `await` is needed: without it the handle would be released while the operation still
    // runs, and its next store call would be refused.
    return await owner.run(operation)
  } finally {
    owner.release()
  }
}

/*
 * Runs the provider facade over stores made of plain functions, with real folders and real root
 * turns. `start` builds the route, whose two mappers swap the canvas part of scopes between the
 * requested and the stored name. The tests then check which calls reach the store, what is refused
 * before or after it, and what a folder swap does to a stepped method.
 */
import { mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN, THREAD } from '../../records/runs/testing.ts'
import type { VerifiedBinding } from './bindings.ts'
import { mapExactScopes } from './exact-scopes.ts'
import { failRouter } from './failures.ts'
import {
  containsVersionedFacts,
  createAssistantOwnedRuntimeProviderV2,
  type ProviderRunStore,
} from './provider-runs.ts'
import { createAssistantOwnedRuntimeRootTurnV1 } from './root-turns.ts'

/**
 * The thread without its thread id serves as the canvas scope.
 */
const { threadId: _threadId, ...CANVAS } = THREAD
const OTHER = { ...RUN, runId: 'other' }

/** A canvas whose data is stored under another name when `stored` says so. */
function start(store: Record<string, (input: unknown, hooks?: object) => unknown>, stored: CanvasScope = CANVAS) {
  const rootPath = join(temporaryFolder(), 'runtime')
  mkdirSync(rootPath)
  // Just the fields that these tests need; the other frozen fields read as undefined before and
  // after, so they compare equal.
  const binding = { rootPath, requestedCanvasScope: CANVAS, storedCanvasScope: stored } as VerifiedBinding
  const provider = createAssistantOwnedRuntimeProviderV2({
    routeContext: () => ({
      binding,
      toStored: (value) => mapExactScopes(value, () => stored),
      toRequested: (value) => mapExactScopes(value, () => CANVAS),
    }),
    withBoundRootTurn: createAssistantOwnedRuntimeRootTurnV1({ fail: failRouter }).withBoundRootTurn,
    providerProcessRunsFor: () => store as unknown as ProviderRunStore,
    // The empty step comes after the store's work, so the checks of `step` run once more when that
    // work has already had its effect.
    withStorageSteps: async ({ step }, operation) => {
      const answer = await operation()
      await step(async () => {})
      return answer
    },
  })
  return { ...provider, rootPath }
}

/**
 * Only the workflow key differs, which is enough to make the route an alias.
 */
const renamed = { ...CANVAS, workflowScopeKey: 'old-key' }

describe('the records of a cloud run', () => {
  it('are reached in their own folder, and name nothing but their run', async () => {
    const read = vi.fn(async () => ({ owner: RUN }))
    const { facade } = start({ readToolOwnerV2: read, readToolResultV2: async () => ({ owner: OTHER }) })
    expect(await facade.readToolOwnerV2({ scope: RUN, thread: THREAD })).toEqual({ owner: RUN })
    const foreign = 'nested scope belongs to another run, thread or Canvas'
    // A foreign scope under an unrelated field name is found too, and the store is not called.
    await expect(facade.readToolOwnerV2({ scope: RUN, also: OTHER })).rejects.toThrow(foreign)
    // Here the input passes, and it is the store's answer that names the other run.
    await expect(facade.readToolResultV2({ scope: RUN })).rejects.toThrow(foreign)
    await expect(facade.readToolOwnerV2({ scope: RUN, call: () => 1 })).rejects.toThrow('not canonical JSON data')
    await expect(facade.claimToolOwnerV2({ scope: RUN })).rejects.toThrow('missing v2 process method claimToolOwnerV2')
    // Just the first call got through; the foreign scope and the function value were stopped
    // earlier.
    expect(read).toHaveBeenCalledTimes(1)
  })

  it('are mapped under an old name only when they carry no digests', async () => {
    const versioned = { schema: 'assistant-provider-canvas-tool-owner-v2' }
    const read = vi.fn(async (input: unknown) => input)
    const { facade, routeCompatible } = start(
      { read, readToolOwnerV2: read, readVersioned: async () => versioned },
      renamed,
    )
    // The answer is what the store was given, mapped back to the requested name.
    expect(await routeCompatible('read', { scope: RUN })).toEqual({ scope: RUN })
    expect(read).toHaveBeenCalledWith({ scope: { ...RUN, ...renamed } })
    const alias = 'cannot be rewritten through a legacy stored-scope alias'
    await expect(facade.readToolOwnerV2({ scope: RUN })).rejects.toThrow(alias)
    await expect(routeCompatible('read', { scope: RUN, versioned })).rejects.toThrow(alias)
    // The input is plain, so the refusal can come only once the store has answered.
    await expect(routeCompatible('readVersioned', { scope: RUN })).rejects.toThrow(alias)
  })

  it.each<[string, 'recordToolPreclaimOutcomeV2' | 'readToolOwnerV2', object, boolean]>([
    ['one owner alone', 'recordToolPreclaimOutcomeV2', { preclaimOwner: {} }, true],
    ['both', 'recordToolPreclaimOutcomeV2', { preclaimOwner: {}, runtimeStore: {} }, true],
    ['a stranger', 'recordToolPreclaimOutcomeV2', { preclaimOwner: {}, other: {} }, false],
    ['any', 'readToolOwnerV2', { runtimeStore: {} }, false],
  ])('take %s of the other owners: %s', async (_name, method, hooks, isTaken) => {
    // Compares by reference: the hooks must arrive as the very object, not as a copy.
    const { facade } = start({ [method]: async (_input, given) => ({ isGiven: given === hooks }) })
    const answer = await facade[method]({ scope: RUN }, hooks).catch((refusal: Error) => refusal.message)
    expect(answer).toEqual(isTaken ? { isGiven: true } : expect.stringContaining('Main hooks'))
  })

  it('are not written into a folder that took the place of theirs while the page was asked', async () => {
    const { facade, rootPath } = start({
      async pageToolQueryV2() {
        // The new folder has the same path, so only its identity tells it from the old one.
        renameSync(rootPath, `${rootPath}-old`)
        mkdirSync(rootPath)
        return {}
      },
    })
    await expect(facade.pageToolQueryV2({ scope: RUN })).rejects.toThrow('owner was revoked or replaced')
  })
})

it('finds versioned facts without running anything that it looks at', () => {
  const getter = {
    get schema(): string {
      throw new Error('read')
    },
  }
  // The getter would throw if it were read, and 'v1' is not the version looked for.
  expect(containsVersionedFacts([getter, { toolCatalogVersion: 'v1' }])).toBe(false)
  expect(() => containsVersionedFacts({ a: new Proxy({}, {}) })).toThrow('proxy values are not routing evidence')
})

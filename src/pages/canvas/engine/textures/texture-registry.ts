import type { Texture } from 'pixi.js'
import { codedError } from '#shared/kit/errors.ts'
import { finiteOr } from '#shared/kit/values.ts'
import { createSlots } from '#shared/kit/waiting.ts'
import {
  DEFAULT_RELEASE_GRACE_MS,
  normalizeGeneration,
  PresentationResourceStore,
  type ResourceLimits,
} from './presentation-resource-store.ts'
import { createDefaultTextureLoader, normalizeMediaAddress } from './texture-loader.ts'
import {
  createTextureSourcePool,
  TEXTURE_KINDS,
  type SourceLease,
  type TextureHooks,
  type TextureKind,
} from './texture-source-pool.ts'

export interface PrepareRequest {
  /** The slot: one for each place that shows a picture. */
  readonly resourceId: string
  readonly generation: number
  readonly kind: TextureKind
  readonly sourceIdentity: string
  readonly sourceUrl: string
  readonly abortToken?: unknown
}

export interface PrepareResult {
  readonly status: 'ready' | 'already-ready' | 'stale-generation' | 'generation-conflict' | 'failed'
}

export interface PresentResult {
  readonly status: 'presented' | 'stale-generation' | 'missing' | 'not-ready'
  readonly generation: number
  readonly resourceSlot: string
  readonly visibleGapCount: number
}

export interface TextureRegistryNeeds {
  readonly resourceStore?: PresentationResourceStore<Texture>
  readonly hooks?: Partial<TextureHooks> & { readonly now?: () => number }
  readonly maxConcurrentPrepares?: number
  readonly releaseGraceMs?: number
}

export type TextureRegistry = ReturnType<typeof createTextureRegistry>

interface Entry extends PrepareRequest {
  readonly resourceKey: string
  /** Of its load; null for a picture that was there already. */
  abortController: AbortController | null
  state: 'pending' | 'ready' | 'presented' | 'retired' | 'failed' | 'destroyed'
  handle: Texture | null
  sourceLease: SourceLease | null
  preparePromise: Promise<PrepareResult> | null
  released: boolean
}

interface Slot {
  readonly entries: Map<number, Entry>
  released: boolean
}

const outcome = (status: PrepareResult['status']): PrepareResult => Object.freeze({ status })

const sameSource = (a: PrepareRequest, b: PrepareRequest) =>
  a.sourceIdentity === b.sourceIdentity && a.kind === b.kind && a.sourceUrl === b.sourceUrl

function checkedRequest(request: PrepareRequest): PrepareRequest {
  if (!request.resourceId.trim() || !request.sourceIdentity.trim())
    throw codedError('RENDERER_TEXTURE_IDENTITY_MISSING')
  if (!TEXTURE_KINDS.includes(request.kind)) throw codedError('RENDERER_TEXTURE_KIND_INVALID')
  return {
    ...request,
    generation: normalizeGeneration(request.generation),
    sourceUrl: normalizeMediaAddress(request.sourceUrl),
  }
}

function newEntry(request: PrepareRequest, resourceKey: string): Entry {
  return {
    ...request,
    resourceKey,
    abortController: null,
    state: 'pending',
    handle: null,
    sourceLease: null,
    preparePromise: null,
    released: false,
  }
}

function dropHandle(entry: Entry): void {
  entry.handle = null
  entry.sourceLease?.release()
  entry.sourceLease = null
}

/** Loads, shares, presents and frees the pictures of node sprites. */
export function createTextureRegistry(needs: TextureRegistryNeeds = {}) {
  const {
    loadTexture = createDefaultTextureLoader(),
    destroyTexture = (texture: Texture) => texture.destroy(true),
    now = () => performance.now(),
  } = needs.hooks ?? {}
  const releaseGraceMs = Math.max(0, finiteOr(needs.releaseGraceMs, DEFAULT_RELEASE_GRACE_MS))
  const store = needs.resourceStore ?? new PresentationResourceStore<Texture>({ releaseGraceMs })
  const pool = createTextureSourcePool({ loadTexture, destroyTexture })
  const gate = createSlots(Math.max(1, Math.trunc(finiteOr(needs.maxConcurrentPrepares, 6))))
  const slots = new Map<string, Slot>()
  const entriesByKey = new Map<string, Entry>()
  const running = new Set<Promise<PrepareResult>>()
  let disposal: Promise<void> | null = null

  function assertLive(): void {
    if (disposal) throw codedError('RENDERER_TEXTURE_REGISTRY_DISPOSED')
  }

  /** Answers at once where it can, above all when another slot has loaded the same source. */
  function prepare(request: PrepareRequest): PrepareResult | Promise<PrepareResult> {
    try {
      assertLive()
      return admit(checkedRequest(request))
    } catch (error) {
      return Promise.reject(error)
    }
  }

  function admit(request: PrepareRequest): PrepareResult | Promise<PrepareResult> {
    const slot: Slot = slots.get(request.resourceId) ?? { entries: new Map(), released: false }
    if (slot.released) return outcome('stale-generation')
    const known = slot.entries.get(request.generation)
    if (known && !sameSource(known, request)) return outcome('generation-conflict')
    if (known?.state === 'ready' || known?.state === 'presented') return outcome('already-ready')
    if (known?.preparePromise) return known.preparePromise

    const requested = store.requestResource({ ...request, now: now() })
    if (requested.status === 'stale-generation' || requested.status === 'generation-conflict') {
      return outcome(requested.status)
    }
    const entry = known ?? newEntry(request, requested.resourceKey)
    entry.state = 'pending'
    slots.set(entry.resourceId, slot)
    slot.entries.set(entry.generation, entry)
    entriesByKey.set(entry.resourceKey, entry)

    const lease = pool.retain(entry.sourceIdentity, entry.sourceUrl, entry.kind)
    entry.sourceLease = lease
    const loaded = lease.getLoaded()
    if (loaded) return keep(entry, loaded, request.abortToken)
    const preparation = runPreparation(entry, lease, request.abortToken).finally(() => {
      entry.preparePromise = null
      running.delete(preparation)
    })
    entry.preparePromise = preparation
    running.add(preparation)
    return preparation
  }

  async function runPreparation(entry: Entry, lease: SourceLease, abortToken: unknown): Promise<PrepareResult> {
    entry.abortController ??= new AbortController()
    const granted = await gate.acquire(entry.abortController.signal)
    try {
      if (!granted || entry.released) throw codedError('RENDERER_TEXTURE_ENTRY_RELEASED')
      const texture = await lease.prepare()
      if (entry.released) throw codedError('RENDERER_TEXTURE_ENTRY_RELEASED')
      return keep(entry, texture, abortToken)
    } catch {
      return fail(entry)
    } finally {
      if (granted) gate.release()
    }
  }

  function keep(entry: Entry, texture: Texture, abortToken: unknown): PrepareResult {
    const { resourceId, generation } = entry
    const { status } = store.markResourceReady({
      resourceId,
      generation,
      abortToken,
      presentationHandle: texture,
      now: now(),
    })
    if (status === 'ready') {
      entry.handle = texture
      entry.state = 'ready'
      return outcome('ready')
    }
    dropHandle(entry)
    entry.state = status === 'stale-generation' ? 'retired' : 'failed'
    store.retireGeneration(resourceId, generation, now())
    return outcome(status === 'stale-generation' ? status : 'failed')
  }

  function fail(entry: Entry): PrepareResult {
    const { resourceId, generation } = entry
    dropHandle(entry)
    if (!entry.released) {
      entry.state = 'failed'
      const { status } = store.failResource({ resourceId, generation, reason: 'prepare-failed', now: now() })
      if (status === 'stale-generation') store.retireGeneration(resourceId, generation, now())
    }
    return outcome('failed')
  }

  function setState(resourceKey: string | null | undefined, state: Entry['state']): void {
    const entry = entriesByKey.get(resourceKey ?? '')
    if (entry) entry.state = state
  }

  function present(request: {
    readonly resourceId: string
    readonly generation: number
    readonly frameId: number
  }): PresentResult {
    assertLive()
    const answer = store.presentResource({ ...request, now: now() })
    if (answer.status === 'presented') {
      setState(answer.presentedResourceKey, 'presented')
      setState(answer.retiredResourceKey, 'retired')
    }
    return Object.freeze({
      status: answer.status,
      generation: normalizeGeneration(request.generation),
      resourceSlot: request.resourceId,
      visibleGapCount: answer.status === 'presented' ? answer.visibleGapCount : 0,
    })
  }

  function release(entry: Entry, state: 'retired' | 'destroyed'): void {
    entry.released = true
    entry.state = state
    entry.abortController?.abort()
  }

  function forgetEmptySlot(resourceId: string): void {
    const slot = slots.get(resourceId)
    if (slot?.released && slot.entries.size === 0 && store.forgetReleasedResource({ resourceId }))
      slots.delete(resourceId)
  }

  function destroy(entry: Entry): void {
    if (entry.state === 'destroyed') return
    release(entry, 'destroyed')
    dropHandle(entry)
    if (!store.forgetGeneration(entry.resourceId, entry.generation)) return
    entriesByKey.delete(entry.resourceKey)
    slots.get(entry.resourceId)?.entries.delete(entry.generation)
    forgetEmptySlot(entry.resourceId)
  }

  function releaseResource(resourceId: string): void {
    const slot = slots.get(resourceId)
    if (!slot || slot.released) return
    slot.released = true
    store.retireResource({ resourceId, now: now() })
    for (const entry of slot.entries.values()) {
      release(entry, 'retired')
      if (!entry.handle) destroy(entry)
    }
    forgetEmptySlot(resourceId)
  }

  /** When nothing needs the entry any more; null while it is loading, shown or referenced. */
  function releaseTimeOf(entry: Entry): number | null {
    if (entry.preparePromise || entry.state === 'presented' || entry.state === 'destroyed') return null
    const record = store.getResource(entry.resourceId, entry.generation)
    if (!record || record.referenceCount > 0 || record.state === 'presented' || record.state === 'requested')
      return null
    return record.releaseAfter ?? record.updatedAt + releaseGraceMs
  }

  async function enforceBudgets(limits: ResourceLimits) {
    assertLive()
    const time = now()
    const releasedKeys = new Set(store.enforceBudgets({ limits, now: time }).releasedResourceKeys)
    for (const entry of entriesByKey.values()) {
      const expired = !entry.handle && (releaseTimeOf(entry) ?? Infinity) <= time
      if (expired || releasedKeys.has(entry.resourceKey)) destroy(entry)
    }
    await pool.drainCleanup()
    return Object.freeze({ releasedCount: releasedKeys.size, status: 'enforced' as const })
  }

  function getCleanupDelayMs(): number | null {
    let earliest = Infinity
    for (const entry of entriesByKey.values()) earliest = Math.min(earliest, releaseTimeOf(entry) ?? Infinity)
    return earliest === Infinity ? null : Math.max(0, earliest - now())
  }

  function getSnapshot() {
    const entries = [...entriesByKey.values()]
    const count = (state: Entry['state']) => entries.filter((entry) => entry.state === state).length
    const { resourceCount, identityCount } = store.getSnapshot()
    return Object.freeze({
      entryCount: entries.length,
      resourceCount,
      resourceSlotCount: identityCount,
      failedCount: count('failed'),
      pendingCount: count('pending'),
      presentedCount: count('presented'),
      readyCount: count('ready'),
      residentCount: entries.filter((entry) => entry.handle).length,
      sharedSourceCount: pool.getSnapshot().sharedSourceCount,
    })
  }

  async function releaseEverything(): Promise<void> {
    for (const resourceId of slots.keys()) store.retireResource({ resourceId, now: now() })
    for (const entry of entriesByKey.values()) destroy(entry)
    await Promise.allSettled(running)
    await pool.dispose()
    for (const resourceId of slots.keys()) store.forgetReleasedResource({ resourceId, force: true })
    slots.clear()
    entriesByKey.clear()
  }

  return Object.freeze({
    prepare,
    prepareBatch: async (requests: readonly PrepareRequest[]) =>
      Object.freeze(await Promise.all(requests.map(async (request) => prepare(request)))),
    present,
    getPresentedTexture: (resourceId: string) => store.getPresentedResource(resourceId)?.presentationHandle ?? null,
    releaseResource,
    enforceBudgets,
    getCleanupDelayMs,
    /** Cheap enough for every frame, which `getSnapshot` is not. */
    getPendingCount: () => running.size,
    getSnapshot,
    dispose: () => (disposal ??= releaseEverything()),
  })
}

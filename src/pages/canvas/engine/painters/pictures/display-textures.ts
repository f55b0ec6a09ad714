/*
 * Loads pictures through one texture registry and puts them on node sprites, with a limited number
 * of attempts for each source. `requestTexture` can be called at every paint, since it starts a
 * load only for a new key or when another attempt is due. An answer that takes time is checked in
 * `follow` against the newest request before it is shown, reported or left for a retry. Retries
 * have no path of their own: they empty the requested key and call `onVisualReady`, so the owner
 * must answer that call with a paint that requests the texture again.
 */
import { createTimer, type Timer } from '../../frame/timer.ts'
import { createTextureRegistry, type PrepareResult, type TextureRegistry } from '../../textures/texture-registry.ts'
import type { TextureHooks, TextureKind } from '../../textures/texture-source-pool.ts'
import type { PictureSprite } from './picture-sprite.ts'

export const TEXTURE_RETRY_DELAY_MS = 800
const RELEASE_GRACE_MS = 2000
const SWEEP_DELAY_MS = 3000

export type MediaStatus = 'loading' | 'ready' | 'failed'

export interface ProductionTextureStatus {
  readonly kind: TextureKind
  readonly nodeId: string
  readonly sourceIdentity: string
  readonly status: MediaStatus | 'retrying'
}

/** The members of a node's display state that only the texture manager writes. */
export const createTextureFields = () => ({
  /** The request in flight or on show; empty when the next paint may ask again. */
  requestedTextureKey: '',
  textureAttemptKey: '',
  textureAttemptSourceIdentity: '',
  textureAttemptCount: 0,
  textureGeneration: 0,
  textureLoadFailed: false,
  presentedTextureIdentity: '',
  textureRetryTimer: null as Timer | null,
})

export interface TexturedState extends ReturnType<typeof createTextureFields> {
  /**
   * The owner sets `disposed`; the manager reads it after each wait, so that late answers and
   * timers leave a removed node alone.
   */
  readonly nodeId: string
  readonly sprite: Pick<PictureSprite, 'getTexture' | 'setTexture'>
  readonly disposed: boolean
}

/**
 * Key, identity and kind together decide whether a request is new. The address is not compared, so
 * a caller whose address changes must change the key or identity with it.
 */
export interface TextureRequest {
  readonly sourceUrl: string
  readonly sourceIdentity: string
  readonly sourceKey: string
  readonly kind: TextureKind
  /** The result of a generation node. */
  readonly production?: boolean
}

export interface DisplayTextureNeeds {
  /** Attempts for each source. */
  readonly retryLimit: number
  /** Asks the owner to paint the node again. */
  readonly onVisualReady: (nodeId: string) => void
  /**
   * Called for production requests as well, in addition to the event below.
   */
  readonly onMaterialTextureStatus?: (nodeId: string, kind: TextureKind, status: MediaStatus) => void
  readonly onProductionTextureStatus?: (event: ProductionTextureStatus) => void
  readonly loadTexture: TextureHooks['loadTexture']
}

export interface DisplayTextureManager {
  readonly requestTexture: (state: TexturedState, request: TextureRequest) => void
  readonly releaseDisplayState: (state: TexturedState) => void
  /** True when a failed source gets a new series of attempts. */
  readonly retryNodeTexture: (state: TexturedState) => boolean
  readonly textureRegistry: TextureRegistry
  readonly dispose: () => Promise<void>
}

const isReady = ({ status }: PrepareResult): boolean => status === 'ready' || status === 'already-ready'

/**
 * What the registry knows a node by: the slot name stays the same until release, while the
 * generation rises with each change of key.
 */
interface SlotRecord {
  readonly slot: string
  textureKey: string
  generation: number
}

/** Puts pictures on node sprites: only the answer to the newest request counts, and a failed load is tried again. */
export function createDisplayTextureManager(needs: DisplayTextureNeeds): DisplayTextureManager {
  const { retryLimit, onVisualReady, loadTexture } = needs
  const registry = createTextureRegistry({
    maxConcurrentPrepares: 6,
    releaseGraceMs: RELEASE_GRACE_MS,
    hooks: { loadTexture },
  })
  // Held weakly, so this map alone does not keep a dropped state in memory.
  const slots = new WeakMap<TexturedState, SlotRecord>()
  const sweepTimer = createTimer()
  let slotCount = 0
  let frameId = 0
  let disposed = false

  function scheduleSweep(delayMs = SWEEP_DELAY_MS): void {
    // One sweep waits at a time; a call made meanwhile does not move it.
    if (!disposed && !sweepTimer.isRunning()) sweepTimer.start(() => void sweep(), delayMs)
  }

  async function sweep(): Promise<void> {
    await registry.enforceBudgets({ 'image-texture': 0, 'video-poster': 0 }).catch(() => undefined)
    const delayMs = disposed ? null : registry.getCleanupDelayMs()
    // Null ends the chain. Otherwise the next sweep comes a second after the registry's own delay,
    // but no later than the usual one: 500 gives 1500 ms, 5000 gives 3000 ms.
    if (delayMs !== null) scheduleSweep(Math.min(SWEEP_DELAY_MS, delayMs + 1000))
  }

  function reportProduction(state: TexturedState, kind: TextureKind, status: ProductionTextureStatus['status']): void {
    const { nodeId, textureAttemptSourceIdentity: sourceIdentity } = state
    needs.onProductionTextureStatus?.({ kind, nodeId, sourceIdentity, status })
  }

  function conclude(state: TexturedState, { kind, production }: TextureRequest, status: 'ready' | 'failed'): void {
    state.textureLoadFailed = status === 'failed'
    needs.onMaterialTextureStatus?.(state.nodeId, kind, status)
    if (production) reportProduction(state, kind, status)
  }

  function beginSource(state: TexturedState, key: string, { kind, sourceIdentity, production }: TextureRequest): void {
    // Read before the reset below. The new identity must also be stored before `reportProduction`,
    // which takes it from the state.
    const hadFailed = state.textureLoadFailed
    state.textureRetryTimer?.stop()
    state.textureAttemptCount = 0
    state.textureAttemptKey = key
    state.textureAttemptSourceIdentity = sourceIdentity
    state.textureLoadFailed = false
    needs.onMaterialTextureStatus?.(state.nodeId, kind, 'loading')
    if (hadFailed && production) reportProduction(state, kind, 'retrying')
  }

  function waitForRetry(state: TexturedState): void {
    // With the key empty any paint may start the next attempt; the timer makes sure that one is
    // asked for. The attempt count is kept, so the limit still holds.
    state.requestedTextureKey = ''
    state.textureRetryTimer ??= createTimer()
    state.textureRetryTimer.start(() => {
      if (!disposed && !state.disposed) onVisualReady(state.nodeId)
    }, TEXTURE_RETRY_DELAY_MS)
  }

  function show(state: TexturedState, { slot, generation }: SlotRecord, request: TextureRequest): void {
    frameId += 1
    const presented = registry.present({ resourceId: slot, generation, frameId }).status === 'presented'
    const texture = presented && registry.getPresentedTexture(slot)
    // If the registry does not present the slot, the sprite keeps what it had and nothing is
    // reported.
    if (!texture) return
    state.sprite.setTexture(texture)
    state.presentedTextureIdentity = request.sourceIdentity
    conclude(state, request, 'ready')
  }

  /** A picture that is loaded already shows in the paint that asks for it. */
  function attempt(state: TexturedState, record: SlotRecord, request: TextureRequest): void {
    const { slot: resourceId, generation, textureKey } = record
    // Count, generation and key are set before the load begins, so that a paint during the load
    // finds the request in flight and does not start another.
    state.textureAttemptCount += 1
    state.textureGeneration = generation
    state.requestedTextureKey = textureKey
    const answer = registry.prepare({ ...request, resourceId, generation })
    // An answer that is ready at once is shown here without `onVisualReady`, since the paint that
    // asked is still running.
    if (answer instanceof Promise || !isReady(answer)) return void follow(state, record, request, answer)
    scheduleSweep()
    show(state, record, request)
  }

  async function follow(
    state: TexturedState,
    record: SlotRecord,
    request: TextureRequest,
    answer: PrepareResult | Promise<PrepareResult>,
  ): Promise<void> {
    // Copied before the wait, because `requestTexture` changes the same record when the node asks
    // for another source.
    const { generation } = record
    const result = await Promise.resolve(answer).catch((): PrepareResult => ({ status: 'failed' }))
    scheduleSweep()
    // Drops an answer that nobody waits for: the manager or node is gone, the slot was released,
    // or a newer request has raised the generation.
    if (disposed || state.disposed || slots.get(state) !== record || state.textureGeneration !== generation) return
    // With a limit of 2, the first failure has a count of 1 and waits for a retry; the second has
    // 2 and is reported as failed.
    if (!isReady(result) && state.textureAttemptCount < retryLimit) return waitForRetry(state)
    if (isReady(result)) show(state, record, request)
    else conclude(state, request, 'failed')
    // The picture came outside a paint, so the owner has to paint again for the rest of the card
    // to follow the result.
    onVisualReady(state.nodeId)
  }

  function requestTexture(state: TexturedState, request: TextureRequest): void {
    const { sourceKey, sourceIdentity, sourceUrl, kind, production } = request
    if (!sourceUrl || state.disposed || disposed) return
    const key = [sourceKey, sourceIdentity, kind].join(':')
    const record = slots.get(state) ?? { slot: `v3-display-texture:${++slotCount}`, textureKey: '', generation: 0 }
    slots.set(state, record)
    // Going from A to B and back to A gives generations 1, 2 and 3, so the first answer for A no
    // longer counts.
    if (record.textureKey !== key) [record.textureKey, record.generation] = [key, record.generation + 1]
    if (state.textureAttemptKey !== key) beginSource(state, key, request)
    // After the last failure the requested key stays set, so repaints do not load the source
    // again. Only a new key, a release or `retryNodeTexture` opens a new series.
    if (state.requestedTextureKey !== key && state.textureAttemptCount < retryLimit) {
      attempt(state, record, request)
    } else if (production && state.presentedTextureIdentity === sourceIdentity && state.sprite.getTexture()) {
      reportProduction(state, kind, 'ready')
    }
  }

  function retryNodeTexture(state: TexturedState): boolean {
    if (state.disposed || !state.textureLoadFailed || !state.textureAttemptKey) return false
    // No request is at hand here, so the kind is read back from the end of the key that
    // `requestTexture` built.
    const kind = state.textureAttemptKey.endsWith(':video-poster') ? 'video-poster' : 'image-texture'
    state.requestedTextureKey = ''
    state.textureAttemptCount = 0
    state.textureLoadFailed = false
    needs.onMaterialTextureStatus?.(state.nodeId, kind, 'loading')
    reportProduction(state, kind, 'retrying')
    // Comes after the resets, since the owner may paint within this call and must then find a
    // fresh series of attempts.
    onVisualReady(state.nodeId)
    return true
  }

  function releaseDisplayState(state: TexturedState): void {
    // Stopped before the fields are replaced, because the reset drops the only reference to the
    // timer.
    state.textureRetryTimer?.stop()
    const record = slots.get(state)
    if (!record) return
    // Without its record a load still under way fails the check in `follow`, and a later request
    // starts with a new slot.
    slots.delete(state)
    Object.assign(state, createTextureFields())
    // The sprite lets go before the registry does, so it never holds a texture that the registry
    // may destroy.
    state.sprite.setTexture(null)
    registry.releaseResource(record.slot)
    scheduleSweep()
  }

  function dispose(): Promise<void> {
    // Set first, so that a sweep already under way does not schedule another one.
    disposed = true
    sweepTimer.stop()
    return registry.dispose()
  }

  return Object.freeze({ requestTexture, releaseDisplayState, retryNodeTexture, textureRegistry: registry, dispose })
}

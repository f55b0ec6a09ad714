/*
 * Publishes a string that stands for the state of the scene, so that readers compare one value in
 * place of a snapshot. Each store change recomputes the facts, which then go out in the same call
 * or are left to the idle scheduler, depending on which of them changed. While disabled, a fixed
 * word is published, yet the facts are still tracked, so enabling can publish the current ones
 * straight away.
 */
import type { SceneSnapshot, SceneStore, SceneViewport } from '#shared/canvas/scene/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { createIdleScheduler, type IdleScheduler, type IdleSchedulerNeeds } from './idle-scheduler.ts'

export const DISABLED_SCENE_SIGNATURE = 'disabled'

interface SceneSignatureFacts {
  readonly contentRevision: number
  readonly nodeCount: number
  readonly selectionRevision: number
  readonly geometryRevision: number
  readonly viewportSignature: string
}

export interface SceneSignatureStoreNeeds extends Omit<IdleSchedulerNeeds, 'isInteractionActive' | 'onIdle'> {
  readonly sceneStore: Pick<SceneStore, 'getSnapshot' | 'subscribe'>
}

/** Changes at once with content, node count and selection, but with geometry and view only when input is quiet. */
export interface SceneSignatureStore extends ReadableStore<string> {
  readonly setEnabled: (enabled: boolean) => void
  readonly refreshNow: () => void
  /** Something has changed that is published only when input is quiet. */
  readonly isHeldBack: () => boolean
  readonly bindInputBoundaries: IdleScheduler['bindInputBoundaries']
  readonly dispose: () => void
}

export function viewportSignature({ x, y, zoom, width, height, deviceScaleFactor }: SceneViewport): string {
  return [x, y, zoom, width, height, deviceScaleFactor].join(',')
}

function factsOf(scene: SceneSnapshot): SceneSignatureFacts {
  return {
    contentRevision: scene.contentRevision,
    nodeCount: scene.nodesById.size,
    selectionRevision: scene.selection.selectionRevision,
    geometryRevision: scene.geometryRevision,
    viewportSignature: viewportSignature(scene.viewport),
  }
}

/**
 * The values are joined in the order in which `factsOf` writes its keys. Content revision 3, 2
 * nodes, selection revision 1 and geometry revision 5 give "3|2|1|5|0,0,1,800,600,1" for an
 * unmoved 800 by 600 view.
 */
const signatureOf = (facts: SceneSignatureFacts) => Object.values(facts).join('|')
const URGENT_FACTS = ['contentRevision', 'nodeCount', 'selectionRevision'] as const
const PATIENT_FACTS = ['geometryRevision', 'viewportSignature'] as const

export function createSceneSignatureStore({ sceneStore, ...timing }: SceneSignatureStoreNeeds): SceneSignatureStore {
  const published = createStore(DISABLED_SCENE_SIGNATURE)
  let facts = factsOf(sceneStore.getSnapshot())
  let enabled = false
  let disposed = false

  const idle = createIdleScheduler({
    ...timing,
    isInteractionActive: () => sceneStore.getSnapshot().interaction.kind !== 'idle',
    onIdle: publish,
  })

  function publish(): void {
    // The signature is built from the latest facts, not from the one passed along with the
    // request, so several held-back changes come out as a single value.
    if (!disposed) published.set(enabled ? signatureOf(facts) : DISABLED_SCENE_SIGNATURE)
  }

  function publishNow(): void {
    // What is published next includes geometry and view as well, so the scheduler has nothing left
    // to bring.
    idle.suspend()
    publish()
  }

  const unsubscribe = sceneStore.subscribe(() => {
    const previous = facts
    facts = factsOf(sceneStore.getSnapshot())
    if (!enabled) return
    // When both kinds of facts changed, the urgent path covers both and returns before a request
    // is made.
    if (URGENT_FACTS.some((name) => facts[name] !== previous[name])) return publishNow()
    if (PATIENT_FACTS.some((name) => facts[name] !== previous[name])) idle.request(signatureOf(facts))
    // Reached even when no fact changed, because an interaction can start or end without touching
    // any of them.
    idle.syncInteraction()
  })

  return Object.freeze<SceneSignatureStore>({
    subscribe: published.subscribe,
    getSnapshot: published.getSnapshot,
    setEnabled(flag) {
      if (flag === enabled) return
      enabled = flag
      publishNow()
    },
    refreshNow() {
      if (enabled) publishNow()
    },
    // While disabled nothing counts as held back, although the published word then differs from
    // the signature.
    isHeldBack: () => enabled && published.getSnapshot() !== signatureOf(facts),
    bindInputBoundaries: idle.bindInputBoundaries,
    dispose() {
      // Set first, so that a publish set off by the rest of the disposal does nothing.
      disposed = true
      unsubscribe()
      idle.dispose()
    },
  })
}

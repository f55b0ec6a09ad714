import { buildMediaConfigurationBundle } from '#shared/assistant/catalogue/bundle.ts'
import type { MediaCatalogFacts, MediaConfigurationBundle } from '#shared/assistant/catalogue/types.ts'
import { assistantRuntimeHostIdentity } from '#shared/assistant/scopes/canvas-scope.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { copyPlainData } from '#shared/kit/plain-copy.ts'
import { orNull, refuseBare } from '#shared/kit/records.ts'
import type { AssistantCanvasCapture, AssistantCanvasHost, CanvasContextSource } from '../types.ts'

const UNAVAILABLE = 'CANVAS_CONTEXT_SOURCE_UNAVAILABLE'
const MODEL_BOUNDS = { maxValues: 1_000_000, maxDepth: 128, maxKeys: 20_000, maxItems: 20_000, asSaved: true }
const fail = refuseBare(UNAVAILABLE)

/** Undefined for every way in which a canvas can be out of reach; other faults are passed on. */
function whileAvailable<Value>(read: () => Value): Value | undefined {
  try {
    return read()
  } catch (error) {
    if (errorCode(error) === UNAVAILABLE) return undefined
    throw error
  }
}

interface Catalogue {
  readonly facts: MediaCatalogFacts
  readonly bundle: MediaConfigurationBundle
}

const LISTS = ['audioModelOptions', 'imageModelOptions', 'videoModelOptions'] as const

export type CanvasCapture = (host: AssistantCanvasHost, workflowScopeKey: string) => AssistantCanvasCapture | null

/**
 * Takes a canvas at one moment. The session's drafts and scenes are frozen all the way down and are passed on as they
 * are. The catalogue is worked out again only when the page has other models.
 */
export function createCanvasCapture(): CanvasCapture {
  let known: { readonly lists: readonly unknown[]; readonly catalogue: Catalogue } | undefined

  function catalogueOf(host: AssistantCanvasHost): Catalogue {
    const lists = LISTS.map((name) => host[name])
    if (known && lists.every((list, index) => list === known!.lists[index])) return known.catalogue
    const { audioModelOptions, imageModelOptions, videoModelOptions } = host
    const facts = copyPlainData({ audioModelOptions, imageModelOptions, videoModelOptions }, MODEL_BOUNDS, fail)
    known = { lists, catalogue: { facts, bundle: buildMediaConfigurationBundle(facts) } }
    return known.catalogue
  }

  function readScene(host: AssistantCanvasHost, workflowScopeKey: string) {
    if (host.getAssistantContextSource) {
      const source: CanvasContextSource | null | undefined = whileAvailable(host.getAssistantContextSource)
      // The page's own key may be a path; scopes and requests carry its public form.
      if (!source || assistantRuntimeHostIdentity('workflow', source.workflowScopeKey) !== workflowScopeKey) return null
      return { source, projection: source.projection, draft: source.draft, runtime: source.snapshot }
    }
    const [projection, draft] = [host.getAssistantContextProjection?.(), host.getDraft()]
    const runtime = orNull(() => sceneFromDraft(draft))
    return projection && runtime ? { projection, draft, runtime } : null
  }

  return (host, workflowScopeKey) => {
    const scope = host.getAssistantCanvasScope?.()
    const scene = scope?.workflowScopeKey === workflowScopeKey ? readScene(host, workflowScopeKey) : null
    const catalogue = scene ? whileAvailable(() => catalogueOf(host)) : undefined
    if (!scope || !scene || !catalogue) return null
    return Object.freeze<AssistantCanvasCapture>({
      ...scene,
      scope: Object.freeze({ ...scope }),
      mediaCatalogFacts: catalogue.facts,
      mediaBundle: catalogue.bundle,
      geometry: Object.freeze({
        canvasSize: Object.freeze({ ...(host.getCanvasSize?.() ?? host.canvasSize) }),
        focusInsets: Object.freeze({ ...host.focusInsets }),
      }),
      workflowScopeKey,
    })
  }
}

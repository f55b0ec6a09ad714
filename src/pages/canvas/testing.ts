import type { ReferenceModel } from '#shared/canvas/connections/model-needs.ts'
import type { SceneViewport } from '#shared/canvas/scene/types.ts'
import type { LinkCatalog } from './features/connections/link-rules.ts'

// Fixtures for the workspace's tests.

export const testViewport = (fields: Partial<SceneViewport> = {}): SceneViewport => ({
  x: 0,
  y: 0,
  zoom: 1,
  width: 1000,
  height: 600,
  deviceScaleFactor: 1,
  ...fields,
})

const modelOf = (id: string, specIds: readonly string[]): ReferenceModel => ({
  id,
  defaultSpecId: specIds[0],
  specs: specIds.map((specId) => ({
    id: specId,
    label: specId,
    description: '',
    billingMode: 'per_call',
    salePoints: 1,
  })),
  inputCapabilities: { image: { supported: true, maxCount: 2 } },
})

/** Image models that take pictures; no video or audio model. */
export const TEST_CATALOG: LinkCatalog = {
  imageModelOptions: [modelOf('first', ['1k']), modelOf('second', ['1k', '4k'])],
  videoModelOptions: [],
  audioModelOptions: [],
}

/** An element whose box on screen is the given one. */
export function boxedElement(className: string, x: number, y: number, width: number, height: number): HTMLDivElement {
  const getBoundingClientRect = () => new DOMRect(x, y, width, height)
  return Object.assign(document.createElement('div'), { className, getBoundingClientRect })
}

/*
 * Derives the lists of image, video and audio models from the desktop settings and offers them as
 * a store. Nothing is computed until a snapshot is read; the result is then kept for as long as
 * the settings object stays the same.
 */
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { modelSettingsForCloudRuntime } from '#shared/models/cloud/model-choice.ts'
import { listPageCatalogModels, type PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import type { PublicDesktopSettings } from '#shared/settings/desktop-settings.ts'
import type { ReadableStore } from '#shared/kit/store.ts'

/**
 * The keys follow MediaKind, so a new kind there stops catalogOf from compiling until it has a
 * list.
 */
export type ModelCatalog<Model = PageCatalogModel> = Readonly<Record<`${MediaKind}ModelOptions`, readonly Model[]>>

function catalogOf({ model, cloud }: PublicDesktopSettings): ModelCatalog {
  const offered = modelSettingsForCloudRuntime(model, cloud)
  return Object.freeze({
    imageModelOptions: listPageCatalogModels(offered, 'image'),
    videoModelOptions: listPageCatalogModels(offered, 'video'),
    audioModelOptions: listPageCatalogModels(offered, 'audio'),
  })
}

/** The models that nodes can use. It stays the same object while other settings change. */
export function createModelCatalog(settings: ReadableStore<PublicDesktopSettings>): ReadableStore<ModelCatalog> {
  let last: { readonly settings: PublicDesktopSettings; readonly catalog: ModelCatalog } | undefined
  return Object.freeze({
    subscribe: settings.subscribe,
    getSnapshot() {
      const current = settings.getSnapshot()
      if (last?.settings !== current) {
        const catalog = catalogOf(current)
        // New settings often give an equal catalog, and then the former object is kept so that
        // readers comparing by identity see no change. The new settings are stored either way,
        // which spares the comparison on the next read.
        last = { settings: current, catalog: last && equalValues(last.catalog, catalog) ? last.catalog : catalog }
      }
      return last.catalog
    },
  })
}

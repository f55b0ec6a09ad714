/*
 * Keeps the user's marks on resources in a store keyed by item id and exchanges them with the
 * desktop bridge. read fetches marks for items not asked about before, update saves a patch and
 * stores the answer, and take accepts marks that came with another request. withMarks then lays
 * stored marks over an item. Each change sets a new Map, so subscribers can tell by identity.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { CanvasResourceEntry, ResourceMetadata, ResourceMetadataPatch } from '#shared/bridge/resource-metadata.ts'
import { choice } from '#shared/canvas/draft/fields.ts'
import { isAbsolutePath } from '#shared/canvas/draft/media-paths.ts'
import { RESOURCE_CONTENT_CATEGORIES } from '#shared/canvas/resources/classifiers.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'

export type MarksBridge = Pick<DesktopBridge, 'syncCanvasResourceMetadata' | 'updateCanvasResourceMetadata'>
type MarksById = ReadonlyMap<string, ResourceMetadata | undefined>

/** The title, category, tags and note that the user gave resources. They are kept beside the canvas, not in it. */
export interface ResourceMarks extends ReadableStore<MarksById> {
  /** Asks for those that have not been read; after a failure the next call asks again. */
  readonly read: (items: readonly CanvasResourceEntry[]) => Promise<void>
  /** Answers the sentence of a failure, or "". */
  readonly update: (item: CanvasResourceEntry, patch: ResourceMetadataPatch) => Promise<string>
  /** After another request has changed them. */
  readonly take: (itemId: string, marks: ResourceMetadata | undefined) => void
}

/**
 * Limits one request; items beyond it are not noted as asked, so a later read picks them up.
 */
const MOST_AT_ONCE = 20_000

/**
 * A path that is missing or not absolute is left out, and the item goes by its id alone.
 */
const requestEntry = ({ id, sourcePath = '' }: CanvasResourceEntry) =>
  isAbsolutePath(sourcePath) ? { id, sourcePath } : { id }

/**
 * A title replaces the item's own only if it is manual and not empty. Category and label fall back
 * to the item's, while tags, note and favorite come from the marks as they are.
 */
export function withMarks<Item extends CanvasResourceItem>(
  item: Item,
  marks: ResourceMetadata | undefined,
): Item & { readonly favorite?: boolean } {
  // Returns the same object, so an item without marks keeps its identity.
  if (!marks) return item
  return {
    ...item,
    title: (marks.titleSource === 'manual' && marks.title) || item.title,
    resourceContentCategory: choice(marks.contentCategory, RESOURCE_CONTENT_CATEGORIES) ?? item.resourceContentCategory,
    resourceContentCategoryLabel: marks.contentCategoryLabel ?? item.resourceContentCategoryLabel,
    resourceTags: marks.tags,
    resourceNote: marks.note,
    favorite: marks.favorite,
  }
}

export function createResourceMarks(bridge: MarksBridge): ResourceMarks {
  const { getSnapshot, subscribe, set } = createStore<MarksById>(new Map())
  // Ids that were requested, whether or not the answer has arrived or held anything for them.
  const asked = new Set<string>()
  return Object.freeze<ResourceMarks>({
    getSnapshot,
    subscribe,
    async read(all) {
      const items = all
        .filter(({ id }) => !asked.has(id))
        .slice(0, MOST_AT_ONCE)
        .map(requestEntry)
      if (items.length === 0) return
      // Noted before the await, so a second read during the request does not ask for the same
      // items.
      for (const { id } of items) asked.add(id)
      const answer = await bridge.syncCanvasResourceMetadata({ items }).catch(() => null)
      // What the store already holds is spread last and wins, so an update finished during the
      // read is not undone by the older answer.
      if (answer?.ok) set(new Map([...Object.entries(answer.items), ...getSnapshot()]))
      else for (const { id } of items) asked.delete(id)
    },
    take: (itemId, marks) => set(new Map(getSnapshot()).set(itemId, marks)),
    async update(item, patch) {
      // A rejected call becomes null and is reported like an answer that is not ok; the store
      // changes only on success.
      const answer = await bridge.updateCanvasResourceMetadata({ item: requestEntry(item), patch }).catch(() => null)
      if (!answer?.ok) return userSentence(answer, '资源信息未保存。')
      set(new Map(getSnapshot()).set(item.id, answer.item))
      return ''
    },
  })
}

/*
 * Saves what is known of the resources on a canvas, such as category, title, note and tags, in the
 * library of its root. A request passes through `handler`, which takes the library write and the
 * gate of the root; its entries are then cleaned, mapped to item ids and merged with what is
 * stored. An update first runs the same sync for its one entry and then applies the patch. Any
 * error on the way becomes an answer with `ok: false`.
 */
import { createHash } from 'node:crypto'
import { isAbsolute, relative, resolve } from 'node:path'
import type { Result } from '#shared/bridge/channel.ts'
import {
  type CanvasResourceEntry,
  RESOURCE_METADATA_CHANNELS as CHANNELS,
  type ResourceMetadata,
} from '#shared/bridge/resource-metadata.ts'
import { asRecord, asText, isOneOf, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { sentenceOf } from '../projects/sentences.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { GrantedCanvas } from './work/granted-canvas.ts'

const MAX_ENTRIES = 20_000
const MAX_PATH_LENGTH = 4_096
const MAX_TITLE_LENGTH = 80
const ID_FORM = /^[^\u0000-\u001f]{1,512}$/
/**
 * Ids become keys of objects, where these names already have a meaning.
 */
const RESERVED_IDS = ['__proto__', 'constructor', 'prototype']
/**
 * Any other key of a patch is dropped without an error, `itemId` and `contentCategorySource` among
 * them.
 */
const PATCH_KEYS = ['contentCategory', 'contentCategoryLabel', 'title', 'titleSource', 'note', 'tags']
const NOT_SAVED = '资源信息未保存。'

const GATE_TERMS = {
  label: 'resource-metadata',
  wait: true,
  whenBusy: '资源信息正在保存，请稍后重试。',
  whenSwitched: '当前画布已切换，请重新操作。',
}

export interface ResourceLibrary {
  readonly items: Readonly<Record<string, ResourceMetadata>>
}

/** The resource library of a root. It normalises what it is given, and answers what it wrote. */
export interface ResourceLibraryPort {
  readonly contentCategories: readonly string[]
  readonly readProjectResourceLibrary: (root: string) => ResourceLibrary
  readonly writeProjectResourceLibrary: (root: string, library: ResourceLibrary) => ResourceLibrary
  readonly updateProjectResourceItem: (
    root: string,
    change: UnknownRecord & { readonly itemId: string },
  ) => { readonly ok: boolean; readonly library: ResourceLibrary }
  readonly withResourceLibraryWrite: <Answer>(root: string, write: () => Promise<Answer>) => Promise<Answer>
}

/** Resources without a file are told apart by the canvas that they lie on. */
export interface MetadataPlace {
  readonly root: string
  readonly workflowKey: string
}

function isResourcePath(path: string): boolean {
  const slashed = path.replaceAll('\\', '/')
  // Only a whole segment `..` counts: `.tessary/artifacts/../project.json` is refused,
  // `.tessary/artifacts/a..b.png` is not.
  const isArtifact = slashed.startsWith('.tessary/artifacts/') && !slashed.split('/').includes('..')
  return (isAbsolute(path) || isArtifact) && path.length <= MAX_PATH_LENGTH && !path.includes('\0')
}

function cleanItem(value: unknown): Required<CanvasResourceEntry> {
  const sent = asRecord(value)
  const id = trimmedText(sent.id)
  const sourcePath = trimmedText(sent.sourcePath)
  // The form is tested on the text as sent, because trimming would hide a tab or line break at its
  // ends; the reserved names are compared after trimming, so ` __proto__ ` is caught as well.
  if (id === '' || !ID_FORM.test(asText(sent.id)) || RESERVED_IDS.includes(id)) throw new Error('资源标识无效。')
  if (sourcePath !== '' && !isResourcePath(sourcePath)) throw new Error('资源路径无效。')
  return { id, sourcePath }
}

function cleanPatch(value: unknown, categories: readonly string[]): UnknownRecord {
  const patch = asRecord(value)
  const { contentCategory, title } = patch
  if (contentCategory !== undefined && !isOneOf(contentCategory, categories)) throw new Error('资源分类无效。')
  // The length counts surrounding spaces too: 80 letters and one space are 81 and fail. A patch
  // without a title passes.
  if (title !== undefined && (trimmedText(title) === '' || asText(title).length > MAX_TITLE_LENGTH)) {
    throw new Error('资源名称无效。')
  }
  return Object.fromEntries(Object.entries(patch).filter(([key]) => PATCH_KEYS.includes(key)))
}

const shortDigest = (text: string, digits: number) => createHash('sha1').update(text).digest('hex').slice(0, digits)

/** The id of a file in the project's resource index. */
export function stableResourceId(root: string, path: string): string {
  // Relative and absolute spellings meet here: with root `/p`, both `/p/.tessary/artifacts/A.png`
  // and `.tessary\artifacts\a.png` end as `.tessary/artifacts/a.png` once lowercased. Changing any
  // of these steps gives stored files new ids and so parts them from their items.
  const inRoot = relative(root, resolve(root, path)).replaceAll('\\', '/').replace(/^\/+/, '')
  return shortDigest(inRoot.trim().toLowerCase(), 20)
}

/** A file has the same marks whichever node shows it. */
export function metadataId({ root, workflowKey }: MetadataPlace, { id, sourcePath }: CanvasResourceEntry): string {
  // Two canvases may both have a resource `n1`; the digest of the workflow key keeps their items
  // apart. Without a key the bare id serves.
  if (!sourcePath) return workflowKey ? `canvas:${shortDigest(workflowKey, 16)}:${id}` : id
  return `project:${stableResourceId(root, sourcePath)}`
}

/** What the user once said under the bare resource id, and the item does not have yet. */
function inheritedFields(legacy: ResourceMetadata, saved: ResourceMetadata): ResourceMetadata {
  const { contentCategory, contentCategoryLabel, title, note, tags } = legacy
  // A category or title moves over only if the user set it and the item has none that the user
  // set. Notes and tags have no source mark, so they move whenever the item's own are empty.
  const lacksManual = (source: 'contentCategorySource' | 'titleSource') =>
    legacy[source] === 'manual' && saved[source] !== 'manual'
  // Category and label move as a pair, even if the label is undefined; otherwise the item's former
  // label would stay beside the new category.
  return {
    ...(lacksManual('contentCategorySource') && {
      contentCategory,
      contentCategoryLabel,
      contentCategorySource: 'manual',
    }),
    ...(lacksManual('titleSource') && { title, titleSource: 'manual' }),
    ...(note && !saved.note ? { note } : {}),
    ...(tags?.length && !saved.tags?.length ? { tags } : {}),
  }
}

/** Gives every entry an item, and answers the items by resource id. */
export function syncMetadata(
  library: ResourceLibraryPort,
  place: MetadataPlace,
  entries: readonly CanvasResourceEntry[],
  time: number,
): Record<string, ResourceMetadata | undefined> {
  const stored = library.readProjectResourceLibrary(place.root)
  // Entries are merged into this one map in turn, so a later entry for the same file sees what an
  // earlier one added.
  const items = new Map(Object.entries(stored.items))
  let hasChanged = false
  for (const entry of entries) {
    const itemId = metadataId(place, entry)
    const saved = items.get(itemId) ?? {}
    const legacy = items.get(entry.id) ?? {}
    const inherited = inheritedFields(legacy, saved)
    // An item that has been seen and has nothing to inherit stays untouched, which is what makes a
    // repeated sync free of writes.
    if (Number(saved.firstSeenAt) > 0 && Object.keys(inherited).length === 0) continue
    const sourcePath = entry.sourcePath ? resolve(place.root, entry.sourcePath) : saved.sourcePath
    // Zero counts as missing: a saved 0 and a legacy 500 give 500, and `time` is used only if both
    // are missing.
    const firstSeenAt = saved.firstSeenAt || legacy.firstSeenAt || time
    // The order decides who wins: saved fields over legacy ones, and inherited ones over both,
    // since the item may already hold a category that the user did not choose.
    items.set(itemId, { ...legacy, ...saved, ...inherited, itemId, sourcePath, firstSeenAt })
    hasChanged = true
  }
  const written = hasChanged
    ? library.writeProjectResourceLibrary(place.root, { ...stored, items: Object.fromEntries(items) })
    : stored
  // Answers come from the written library, because the port may have normalised the items. Entries
  // that share a file get the same item.
  const answered = entries.map((entry) => [entry.id, written.items[metadataId(place, entry)]] as const)
  // Without a prototype, looking up an id such as `toString` that was not sent finds nothing.
  return Object.setPrototypeOf(Object.fromEntries(answered), null)
}

export interface ResourceMetadataNeeds {
  readonly registrar: Registrar
  readonly storage: Pick<GrantedCanvas, 'resolveGrantedCanvasContext' | 'withGrantedRoot'>
  readonly library: ResourceLibraryPort
}

export function registerCanvasResourceMetadataIpc({ registrar, storage, library }: ResourceMetadataNeeds): void {
  function handler<Fields extends object>(operation: (place: MetadataPlace, request: UnknownRecord) => Fields) {
    return async (event: PageEvent, sent: unknown): Promise<Result<Fields>> => {
      const request = asRecord(sent)
      // The library write is the outer hold and the gate of the root the inner one. The root
      // resolved below only names the library to hold; the operation works with the place that the
      // gate hands it.
      const underGate = () =>
        storage.withGrantedRoot(request, event, GATE_TERMS, ({ rootPath, workflowFileName, canvasId }) =>
          operation({ root: rootPath, workflowKey: workflowFileName || canvasId }, request),
        )
      try {
        const { rootPath } = storage.resolveGrantedCanvasContext(request, event)
        return { ok: true, ...(await library.withResourceLibraryWrite(rootPath, underGate)) }
      } catch (error) {
        return { ok: false, error: sentenceOf(error, NOT_SAVED) }
      }
    }
  }

  function sync(place: MetadataPlace, { items }: UnknownRecord) {
    if (!Array.isArray(items) || items.length > MAX_ENTRIES) throw new Error('资源信息请求无效。')
    // Every entry is cleaned before the library is read, so one invalid entry fails the whole
    // request and nothing is written.
    return { items: syncMetadata(library, place, items.map(cleanItem), Date.now()) }
  }

  function update(place: MetadataPlace, request: UnknownRecord) {
    const entry = cleanItem(request.item)
    const patch = cleanPatch(request.patch, library.contentCategories)
    const itemId = metadataId(place, entry)
    // This makes sure that the item exists, with its first time and inherited marks, before the
    // patch is laid over it. In the other order an old manual title could not be told from one the
    // user has just sent.
    syncMetadata(library, place, [entry], Date.now())
    // `itemId` comes last, so no field of the patch can point the change at another item.
    const updated = library.updateProjectResourceItem(place.root, { ...patch, itemId })
    if (!updated.ok) throw new Error(NOT_SAVED)
    return { item: updated.library.items[itemId] }
  }

  registrar.handle(CHANNELS.syncCanvasResourceMetadata, handler(sync))
  registrar.handle(CHANNELS.updateCanvasResourceMetadata, handler(update))
}

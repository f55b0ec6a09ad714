/*
 * Finds managed canvases by looking at the folders on the disk and writes the index file from what
 * it finds. The folders are the source and the index is derived: nothing here takes a canvas from
 * the index, which is read back only to confirm that a deleted one is gone. The lists share one
 * scan, run either with the strict reader or with the marker alone, and canvases of blocked
 * creations are taken out before the index is compacted.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { ManagedCanvasRecord } from '../../../shared/bridge/personal-canvases.ts'
import { orNull } from '../../../shared/records.ts'
import { asRecord, compareCodeUnits } from '../../../shared/values.ts'
import {
  readManagedCanvasMarker,
  readManagedCanvasMarkerMetadata,
} from '../../canvas-storage/identity/personal-marker.ts'
import { demand } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import { blockedCreateCanvasIds } from '../journal/staging-recovery.ts'
import {
  LIFECYCLE_FOLDER,
  readOrdinaryFileStrict,
  writePersonalLifecycleJsonDurable,
} from '../journal/verified-folders.ts'
import { expectedDeleteRoot, type PersonalStore } from '../store.ts'
import { managedCanvasRecordFromVerifiedRoot } from './canvas-record.ts'

const INDEX_FILE = 'managed-canvas-index.json'
export const INDEX_RELATIVE_PATH = join(LIFECYCLE_FOLDER, INDEX_FILE)

/**
 * What an index entry needs. Both a full record and a bare marker fit, which lets one scan serve
 * both.
 */
type Listed = Omit<ManagedCanvasRecord, 'formatVersion' | 'rootPath'>

/** Throws unless marker, project record and canvas file agree. */
export const recordFromRoot = (rootPath: string): ManagedCanvasRecord =>
  managedCanvasRecordFromVerifiedRoot(readManagedCanvasMarker(rootPath))

/** Also finds a canvas that an open transaction keeps out of the list. */
export function getCanvas(store: Pick<PersonalStore, 'personalParentPath'>, id: unknown): ManagedCanvasRecord | null {
  // No root for this id and a root that does not read strictly both answer null.
  const rootPath = expectedDeleteRoot(store, id)
  return rootPath === null ? null : orNull(() => recordFromRoot(rootPath))
}

/** The folders that may be canvases: names that begin with a full stop never are. */
export function candidateRoots(parent: string): string[] {
  return (isPresent(parent) ? readdirSync(parent, { withFileTypes: true }) : [])
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => join(parent, name))
}

function scan<Canvas extends Listed>(parent: string, read: (rootPath: string) => Canvas): Canvas[] {
  // A folder that fails to read drops out without stopping the scan. The newest comes first and
  // equal times are settled by canvasId, so the order does not depend on the folder listing: times
  // 5, 9, 5 for b, c, a give c, a, b.
  return candidateRoots(parent)
    .flatMap((rootPath) => orNull(() => [read(rootPath)]) ?? [])
    .sort((a, b) => b.updatedAt - a.updatedAt || compareCodeUnits(a.canvasId, b.canvasId))
}

function withoutBlocked<Canvas extends Listed>(store: PersonalStore, canvases: Canvas[]): Canvas[] {
  const blocked = blockedCreateCanvasIds(store.userDataPath)
  return canvases.filter(({ canvasId }) => !blocked.has(canvasId))
}

/** Every root that reads strictly, the newest first. It parses every canvas. */
export const scanManagedCanvasRoots = (parent: string): ManagedCanvasRecord[] => scan(parent, recordFromRoot)

export const scanVisibleManagedCanvasRoots = (store: PersonalStore): ManagedCanvasRecord[] =>
  withoutBlocked(store, scanManagedCanvasRoots(store.personalParentPath))

/**
 * Writes the list as it is given; leaving out blocked canvases is the caller's part.
 */
export function writeIndex(store: Omit<PersonalStore, 'userDataPath'>, listed: readonly Listed[]): void {
  // Picks the fields one by one, because a full record fits the type yet also brings formatVersion
  // and rootPath, which would otherwise land in the file.
  const canvases = listed.map(({ canvasId, primaryDigest, workflowFileName, title, createdAt, updatedAt }) => {
    return { canvasId, primaryDigest, workflowFileName, title, createdAt, updatedAt }
  })
  const index = { version: 1, updatedAt: store.now(), canvases }
  writePersonalLifecycleJsonDurable(store.personalParentPath, INDEX_FILE, index)
}

export const compactManagedIndex = (store: PersonalStore): void =>
  writeIndex(store, scanVisibleManagedCanvasRoots(store))

/** For a page's saves, which come every few seconds and must not parse the user's other canvases. */
export function compactManagedIndexFromMarkers(store: PersonalStore): void {
  const markers = scan(store.personalParentPath, (rootPath) => readManagedCanvasMarkerMetadata(rootPath).marker)
  writeIndex(store, withoutBlocked(store, markers))
}

/** The one question that the index is ever asked. */
export function verifyDeleteIndexRepaired(store: PersonalStore, canvasId: string): void {
  const { raw } = readOrdinaryFileStrict(join(store.personalParentPath, INDEX_RELATIVE_PATH), '个人画布索引')
  const { version, canvases } = asRecord(JSON.parse(raw))
  // An empty list passes, a missing one does not.
  const isWithout = Array.isArray(canvases) && canvases.every((entry) => asRecord(entry).canvasId !== canvasId)
  demand(version === 1 && isWithout, '个人画布索引仍包含已回收画布。')
}

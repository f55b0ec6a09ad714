/*
 * Resolves a locator to a verified record of where a canvas lives and what digest it has, and from
 * there to a snapshot. Personal canvases are proved by their marker, project canvases by their
 * verified root and the canvas file itself. An answer from `ports.observation` comes first where
 * there is one; otherwise a remembered strict read stands in while the file is unchanged, and the
 * file is read as the last resort. All paths share one memory per resolver, which reads, finds
 * from another thread and saves feed.
 */
import { readdirSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { orNull } from '#shared/kit/records.ts'
import { asText } from '#shared/kit/values.ts'
import { isSingleName, samePath } from '#main/platform/files/paths.ts'
import { strictReadWorkflowFile, type StrictWorkflowFile } from '../../projects/canvases/canvas-file.ts'
import { getProjectMemoryLayout } from '../../projects/layout.ts'
import type { FoundCanvas } from '../../projects/storage-needs.ts'
import type { Ports } from '../ports.ts'
import type { CanvasStorageLocator, CanvasStorageSnapshot, VerifiedStorageRecord } from '../types.ts'
import { readManagedCanvasMarkerMetadata, readManagedPrimary, UUID_V4_SHAPE } from './personal-marker.ts'
import { createReadMemory } from './read-memory.ts'
import { locatorKey, storageSnapshot } from './snapshot.ts'

/**
 * At the 257th path the entry remembered longest ago is dropped. Remembering a path again makes it
 * the newest; recalling it does not.
 */
const REMEMBERED_READS = 256
const PERSONAL_ROOT_MISMATCH = '个人画布根身份不匹配。'

export interface StorageIdentityNeeds {
  readonly assertVerifiedProjectRoot: (folderPath: unknown) => string
  readonly ports: Pick<Ports, 'personal' | 'observation'>
}

export interface StorageReading {
  readonly record: VerifiedStorageRecord
  /** There when the canvas file had to be read for this answer. */
  readonly primary?: StrictWorkflowFile
}

export interface StorageIdentityResolver {
  /** `found` is a strict read of the file that another thread has just made. */
  readonly read: (locator: CanvasStorageLocator, found?: FoundCanvas) => StorageReading
  readonly resolveStorageIdentity: (locator: CanvasStorageLocator) => VerifiedStorageRecord
  readonly snapshot: (record: VerifiedStorageRecord) => CanvasStorageSnapshot
  /** A fresh snapshot of what the locator resolves to. */
  readonly snapshotOf: (locator: CanvasStorageLocator) => CanvasStorageSnapshot
  /** Takes a save's own read-back as the last strict read of its file. */
  readonly rememberSaved: (saved: CanvasStorageSnapshot) => void
}

export function createStorageIdentityResolver(needs: StorageIdentityNeeds): StorageIdentityResolver {
  const { ports } = needs
  // Nearly every request checks its grant.
  const memory = createReadMemory<VerifiedStorageRecord>(REMEMBERED_READS)

  function readPersonalRoot(root: string, found?: FoundCanvas): StorageReading {
    // Marker and project record are read on each call; what the memory spares is the reading of
    // the canvas file.
    const metadata = readManagedCanvasMarkerMetadata(root)
    const { canvasId, workflowFileName, primaryDigest } = metadata.marker
    const record = Object.freeze<VerifiedStorageRecord>({
      storageKind: 'personal',
      canvasId,
      locatorKey: locatorKey({ storageKind: 'personal', canvasId }),
      rootPath: metadata.rootPath,
      markerPath: metadata.markerFile,
      primaryPath: join(metadata.rootPath, workflowFileName),
      primaryDigest,
      workflowFileName,
    })
    // A find counts only if it agrees with the marker in digest and name. Otherwise it is passed
    // over without an error, and the memory or a strict read decides.
    if (found?.digest === primaryDigest && found.header.fileName === workflowFileName) {
      memory.remember(record.primaryPath, found.identity, record)
    }
    const known = memory.recall(record.primaryPath)
    // The digest is compared because the marker can be rewritten while the canvas file stays
    // untouched: the remembered read then no longer proves what the marker says. The kind is
    // compared because project records lie in the same memory.
    if (known?.storageKind === 'personal' && known.primaryDigest === primaryDigest) return { record }
    const primary = readManagedPrimary(metadata)
    memory.remember(record.primaryPath, primary.identity, record)
    return { record, primary }
  }

  // Without a root path the parent folder is searched for the canvas id, ignoring case, and the
  // name is returned as spelled on disk; nothing found gives undefined. A given root path must be
  // a direct child of the parent and bear the id as its name, or this throws.
  function personalRootOf({ canvasId = '', rootPath }: CanvasStorageLocator): string | undefined {
    const parent = ports.personal.personalParentPath()
    const isItsName = (name: string) => UUID_V4_SHAPE.test(canvasId) && name.toLowerCase() === canvasId.toLowerCase()
    if (!rootPath) {
      const name = parent ? orNull(() => readdirSync(parent))?.find(isItsName) : undefined
      return name && join(parent, name)
    }
    const root = resolve(rootPath)
    if (!parent || !samePath(dirname(root), parent) || !isItsName(basename(root)))
      throw new Error(PERSONAL_ROOT_MISMATCH)
    return root
  }

  function readPersonal(locator: CanvasStorageLocator, found?: FoundCanvas): StorageReading {
    const root = personalRootOf(locator)
    const observed = locator.rootPath ? ports.observation.verified(locator) : undefined
    // Any failure of the read becomes null here, so a damaged marker, a missing folder and an
    // unreadable file all end in the same error below.
    const reading = observed ? { record: observed } : root && orNull(() => readPersonalRoot(root, found))
    // This comparison is exact, unlike the one of the folder name: an id that differs from the
    // marker's in case alone finds its folder and is still refused.
    if (!root || !reading || reading.record.canvasId !== locator.canvasId) {
      throw new Error('个人画布存储身份尚未完成主进程登记。')
    }
    // An observed record has not passed through `readPersonalRoot`, so its root is held against
    // the one derived from the locator.
    if (!samePath(reading.record.rootPath, root)) throw new Error(PERSONAL_ROOT_MISMATCH)
    return reading
  }

  function readProject(locator: CanvasStorageLocator, found?: FoundCanvas): StorageReading {
    const rootPath = needs.assertVerifiedProjectRoot(locator.rootPath || locator.projectFolderPath)
    const { workflowFileName = '' } = locator
    // The name is about to be joined to the verified root; anything but a single name could point
    // outside it.
    if (!isSingleName(workflowFileName)) throw new Error('项目画布文件身份无效。')
    const primaryPath = join(rootPath, workflowFileName)
    // The canvas id comes from the file's own header here, whereas a personal canvas takes it from
    // the marker.
    function remember({ digest, identity, header }: Omit<FoundCanvas, 'payload'>): VerifiedStorageRecord {
      const record = Object.freeze<VerifiedStorageRecord>({
        storageKind: 'project',
        canvasId: asText(header.id),
        locatorKey: locatorKey({ storageKind: 'project', rootPath, workflowFileName }),
        rootPath,
        markerPath: getProjectMemoryLayout(rootPath).projectFilePath,
        primaryPath,
        primaryDigest: digest,
        workflowFileName,
      })
      memory.remember(primaryPath, identity, record)
      return record
    }
    // The find is not returned directly but goes through the memory. If the file was replaced
    // after the other thread read it, the identities differ, nothing is kept, and the strict read
    // below takes over.
    if (found) remember(found)
    // The locator is passed on with the verified root, so one that gave just `projectFolderPath`
    // is looked up by the same folder.
    const known = ports.observation.verified({ ...locator, rootPath }) ?? memory.recall(primaryPath)
    if (known?.storageKind === 'project') return { record: known }
    const primary = strictReadWorkflowFile(primaryPath)
    return { record: remember({ ...primary, header: primary.payload.workflow }), primary }
  }

  function read(locator: CanvasStorageLocator, found?: FoundCanvas): StorageReading {
    if (locator.storageKind === 'personal') return readPersonal(locator, found)
    if (locator.storageKind === 'project') return readProject(locator, found)
    throw new Error('画布存储归属无效。')
  }

  // A snapshot held by the observation is used as it is; without one the three paths are proved at
  // this moment, which throws if one has gone.
  const snapshot = (record: VerifiedStorageRecord) => ports.observation.snapshot(record) ?? storageSnapshot(record)

  return Object.freeze<StorageIdentityResolver>({
    read,
    resolveStorageIdentity: (locator) => read(locator).record,
    snapshot,
    snapshotOf: (locator) => snapshot(read(locator).record),
    // The snapshot itself is stored as the record. For a project it is what the next recall
    // returns; for a personal canvas its kind and digest merely confirm the record built from the
    // marker. If the file no longer has the saved identity, the entry for its path is dropped
    // instead.
    rememberSaved: (saved) => memory.remember(saved.primaryPath, saved.primaryIdentity, saved),
  })
}

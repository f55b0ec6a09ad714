import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, compareCodeUnits } from '#shared/kit/values.ts'
import {
  type ManagedCanvasMetadata,
  readManagedCanvasMarkerMetadata,
  readManagedPrimary,
} from '../../grants/identity/personal-marker.ts'
import { linkStatus } from '#main/platform/files/paths.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { replaceTextResponsive } from '#main/platform/files/staged-replacement.ts'
import type { CanvasEvidence } from '../../projects/canvases/canvas-jobs.ts'
import type { CanvasWorker } from '../../projects/canvases/canvas-worker.ts'
import { demand } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import { ledgersOfCanvas } from '../journal/ledger.ts'
import { MUTATION_KINDS } from '../journal/record-shapes.ts'
import { blockedCreateCanvasIds } from '../journal/staging-recovery.ts'
import {
  LIFECYCLE_FOLDER,
  readOrdinaryFileStrict,
  writePersonalLifecycleJsonDurable,
} from '../journal/verified-folders.ts'
import { expectedDeleteRoot, type PersonalStore, withRootLease } from '../store.ts'
import { managedCanvasRecordFromVerifiedRoot } from './canvas-record.ts'

const INDEX_FILE = 'managed-canvas-index.json'
export const INDEX_RELATIVE_PATH = join(LIFECYCLE_FOLDER, INDEX_FILE)

type Listed = Omit<ManagedCanvasRecord, 'formatVersion' | 'rootPath'>

/** Takes a strict read for as long as its file stays unchanged. Only the header is kept. */
export function rememberStrictRead(store: PersonalStore, primaryPath: string, read: CanvasEvidence): void {
  const { digest, identity, payload } = read
  store.strictReads.remember(primaryPath, identity, { digest, identity, payload: { workflow: payload.workflow } })
}

const primaryPathOf = ({ rootPath, marker }: ManagedCanvasMetadata) => join(rootPath, marker.workflowFileName)

/** The earlier strict read that still vouches for the canvas file which this marker names. */
export function standingRead(store: PersonalStore, metadata: ManagedCanvasMetadata): CanvasEvidence | undefined {
  const { primaryDigest, workflowFileName } = metadata.marker
  const read = store.strictReads.recall(primaryPathOf(metadata))
  return read?.digest === primaryDigest && read.payload.workflow.fileName === workflowFileName ? read : undefined
}

export function recordFromMetadata(store: PersonalStore, metadata: ManagedCanvasMetadata): ManagedCanvasRecord {
  let primary = standingRead(store, metadata)
  if (!primary) {
    primary = readManagedPrimary(metadata)
    rememberStrictRead(store, primaryPathOf(metadata), primary)
  }
  return managedCanvasRecordFromVerifiedRoot({ ...metadata, primary })
}

/** Throws unless marker, project record and canvas file agree. */
export const recordFromRoot = (store: PersonalStore, rootPath: string): ManagedCanvasRecord =>
  recordFromMetadata(store, readManagedCanvasMarkerMetadata(rootPath))

/** Also finds a canvas that an open transaction keeps out of the list. */
export function getCanvas(store: PersonalStore, id: unknown): ManagedCanvasRecord | null {
  const rootPath = expectedDeleteRoot(store, id)
  return rootPath === null ? null : orNull(() => recordFromRoot(store, rootPath))
}

/** The folders that may be canvases: names that begin with a full stop never are. */
export function candidateRoots(parent: string): string[] {
  return (isPresent(parent) ? readdirSync(parent, { withFileTypes: true }) : [])
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => join(parent, name))
}

/** So that the blocking reads after it parse nothing. */
export async function readAhead(store: PersonalStore, worker: CanvasWorker, rootPath: string): Promise<void> {
  const metadata = readManagedCanvasMarkerMetadata(rootPath)
  if (standingRead(store, metadata)) return
  const primaryPath = primaryPathOf(metadata)
  const run = worker.jobsFor(Number(linkStatus(primaryPath).size))
  rememberStrictRead(store, primaryPath, await run('verifyCanvas', primaryPath))
}

/**
 * Reads every new or changed canvas beside the event loop, so that the blocking scans after it parse nothing. False when
 * a canvas cannot be used because its folder was moved and takes no change.
 */
export async function readChangedCanvases(
  store: PersonalStore,
  worker: CanvasWorker,
  settleMoved: (rootPath: string) => Promise<boolean>,
): Promise<boolean> {
  let isComplete = true
  for (const rootPath of candidateRoots(store.personalParentPath)) {
    const isRead = () =>
      readAhead(store, worker, rootPath).then(
        () => true,
        () => false,
      )
    // The scans judge a canvas that cannot be read.
    if (!(await isRead())) {
      const isSettled = await settleMoved(rootPath).catch(() => null)
      if (isSettled) await isRead()
      isComplete &&= isSettled !== null
    }
    await nextTurn()
  }
  return isComplete
}

/** Halfway through a save or rename, canvas file and marker disagree. The canvas must not drop out of the list for that. */
function listedRecord(store: PersonalStore, rootPath: string): ManagedCanvasRecord {
  const metadata = readManagedCanvasMarkerMetadata(rootPath)
  const { canvasId, primaryDigest, title } = metadata.marker
  const isBeingSaved =
    !standingRead(store, metadata) &&
    ledgersOfCanvas(store.userDataPath, canvasId, MUTATION_KINDS).length > 0 &&
    withRootLease(rootPath, undefined, true, () => false)
  if (!isBeingSaved) return recordFromMetadata(store, metadata)
  return managedCanvasRecordFromVerifiedRoot({
    ...metadata,
    primary: { digest: primaryDigest, payload: { workflow: { title } } },
  })
}

function scan<Canvas extends Listed>(parent: string, read: (rootPath: string) => Canvas): Canvas[] {
  return candidateRoots(parent)
    .flatMap((rootPath) => orNull(() => [read(rootPath)]) ?? [])
    .sort((a, b) => b.updatedAt - a.updatedAt || compareCodeUnits(a.canvasId, b.canvasId))
}

function withoutBlocked<Canvas extends Listed>(store: PersonalStore, canvases: Canvas[]): Canvas[] {
  const blocked = blockedCreateCanvasIds(store.userDataPath)
  return canvases.filter(({ canvasId }) => !blocked.has(canvasId))
}

/** Every root that reads strictly and that no open transaction hides, the newest first. */
export const scanVisibleManagedCanvasRoots = (store: PersonalStore): ManagedCanvasRecord[] =>
  withoutBlocked(
    store,
    scan(store.personalParentPath, (rootPath) => listedRecord(store, rootPath)),
  )

function indexOf(listed: readonly Listed[], now: number) {
  const canvases = listed.map(({ canvasId, primaryDigest, workflowFileName, title, createdAt, updatedAt }) => {
    return { canvasId, primaryDigest, workflowFileName, title, createdAt, updatedAt }
  })
  return { version: 1, updatedAt: now, canvases }
}

export function writeIndex(store: Pick<PersonalStore, 'personalParentPath' | 'now'>, listed: readonly Listed[]): void {
  writePersonalLifecycleJsonDurable(store.personalParentPath, INDEX_FILE, indexOf(listed, store.now()))
}

export const compactManagedIndex = (store: PersonalStore): void =>
  writeIndex(store, scanVisibleManagedCanvasRoots(store))

/** What the index needs, without parsing the user's other canvases. */
function visibleMarkers(store: PersonalStore): Listed[] {
  const markers = scan(store.personalParentPath, (rootPath) => readManagedCanvasMarkerMetadata(rootPath).marker)
  return withoutBlocked(store, markers)
}

export const compactManagedIndexFromMarkers = (store: PersonalStore): void => writeIndex(store, visibleMarkers(store))

/** Flushes beside the event loop. It fails rather than replace an index that was written in the meantime. */
export async function compactManagedIndexResponsive(store: PersonalStore): Promise<void> {
  const parent = store.personalParentPath
  const text = prettyJson(indexOf(visibleMarkers(store), store.now()))
  await replaceTextResponsive(parent, join(parent, INDEX_RELATIVE_PATH), text)
}

/** The one question that the index is ever asked. */
export function verifyDeleteIndexRepaired(store: PersonalStore, canvasId: string): void {
  const { raw } = readOrdinaryFileStrict(join(store.personalParentPath, INDEX_RELATIVE_PATH), '个人画布索引')
  const { version, canvases } = asRecord(JSON.parse(raw))
  const isWithout = Array.isArray(canvases) && canvases.every((entry) => asRecord(entry).canvasId !== canvasId)
  demand(version === 1 && isWithout, '个人画布索引仍包含已回收画布。')
}

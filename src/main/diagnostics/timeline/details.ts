/*
 * Keeps one JSON file per run with the ids its turns had, and takes them away again. An observed
 * call goes through detailIdentity to get its ids, and recordDeveloperDetails later appends such
 * entries to the run's file. Every write is cut to a size that the next read accepts, and is
 * followed by pruning of the folder. Files are replaced, deleted or listed by the owner written
 * inside them, not by their name alone.
 */
import { readdirSync, statSync, unlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { diagnosticsFailure } from '#shared/diagnostics/failures.ts'
import { matches, orNull } from '#shared/kit/records.ts'
import { asRecord, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import { linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import {
  assertSameDirectories,
  type DirectoryEvidence,
  ensureScopedDirectory,
} from '#main/platform/files/scoped-directories.ts'
import { writeScopedTextDurable } from '#main/platform/files/scoped-files.ts'
import { stableReadFile } from '#main/platform/files/stable-reads.ts'
import { METADATA_FOLDER } from '#main/storage/projects/layout.ts'
import type { AssistantStoreObservation } from './observers.ts'
import type { TimelineStage } from './types.ts'

// For developers: which turns of the service belong to a run. These files hold real ids, stay on this machine, and no
// export takes them.

const OWNER = 'assistant-diagnostics-v1'
/**
 * The limit for writing and for reading alike: a larger file could be written but no longer read,
 * and the run could not be continued.
 */
const MAX_BYTES = 131_072
const MAX_ENTRIES = 256
const IDENTITY = /^[A-Za-z0-9._:-]{1,160}$/
const RUN_REF = /^run_[0-9a-f]{32}$/
/**
 * The folder may hold other things; whatever has another name is neither listed, counted nor
 * deleted.
 */
const DETAILS_FILE = /^run_[0-9a-f]{32}\.json$/

export interface DetailIdentity {
  readonly localTurnId?: string
  readonly taskId?: string
  readonly turnId?: string
  readonly clientTurnId?: string
}

export interface DetailEntry extends DetailIdentity {
  readonly at: number
  readonly stages: readonly TimelineStage[]
}

interface AssistantRunDetails {
  readonly schemaVersion: 1
  readonly owner: typeof OWNER
  readonly runId: string
  readonly evidenceTruncated: boolean
  readonly entries: readonly DetailEntry[]
  /** The canvas that the file is deleted with. */
  readonly workflowId: string
}

const folderOf = (rootPath: string): string => join(rootPath, METADATA_FOLDER, 'diagnostics', 'assistant-details')
const refuse = (reason: 'INVALID' | 'CHANGED') => diagnosticsFailure(`SAFE_ASSISTANT_DETAILS_${reason}`)
const parsed = (value: unknown): UnknownRecord => asRecord(JSON.parse(String(value)))
/**
 * The first value that is given decides, even when it is malformed: (undefined, 'task') gives
 * 'task', but ('has a space', 'task') gives undefined. Ids from two places are thus not used to
 * repair each other.
 */
const identity = (...values: unknown[]): string | undefined => {
  const value = values.find((given) => given !== undefined)
  return matches(value, IDENTITY) ? value : undefined
}

/** The ids in an observed call of the stores. */
export function detailIdentity({ method, input }: Pick<AssistantStoreObservation, 'method' | 'input'>): DetailIdentity {
  const given = asRecord(input)
  if (method === 'prepareHarnessModelTurn' || method === 'acceptHarnessModelTurn') {
    const data = parsed(given.dataJson)
    // The turn's own ids are in the input when there is one, else in the result; localTurnId is
    // beside them, not inside.
    const turn = asRecord(data.input ?? data.result)
    return withoutAbsent({
      localTurnId: identity(data.localTurnId),
      taskId: identity(turn.taskId),
      turnId: identity(turn.turnId),
      clientTurnId: identity(turn.clientTurnId),
    })
  }
  if (method !== 'appendHarnessModelSession') return {}
  const event = parsed(given.eventJson)
  const [ack, status] = [asRecord(event.ack), asRecord(event.status)]
  // The acknowledgement comes before the status; the status counts only where the acknowledgement
  // has no such id.
  return withoutAbsent({
    localTurnId: identity(event.localTurnId),
    taskId: identity(ack.taskId, status.taskId),
    turnId: identity(ack.turnId, status.turnId),
  })
}

interface FoundFile {
  readonly details: UnknownRecord
  readonly dev: string
  readonly ino: string
}

/**
 * Device and inode come from the same read as the content, so deleteDetails can tell whether the
 * path still leads to the file whose owner it saw. Only a failure to parse becomes an empty
 * record; a failed read is thrown.
 */
function readDetails(path: string): FoundFile {
  const { identity: file, bytes } = stableReadFile(path, { maxBytes: MAX_BYTES })
  // What cannot be understood has no owner, so it is nobody's to replace or delete.
  const details = orNull(() => parsed(bytes)) ?? {}
  return { details, dev: file.dev, ino: file.ino }
}

/** Deletes the very file that was read. Answers false for one that is not ours. */
function deleteDetails(folder: DirectoryEvidence, path: string): boolean {
  const { details, dev, ino } = readDetails(path)
  if (details.owner !== OWNER) return false
  // The path may lead elsewhere since the read. A different inode, something that is no plain
  // file, or another parent folder stops the deletion with an error instead of answering false.
  const stat = linkStatus(path)
  const isSame = stat.isFile() && String(stat.dev) === dev && String(stat.ino) === ino
  if (!isSame || dirname(path) !== folder.resolved) throw refuse('CHANGED')
  try {
    // Checked last, right before the unlink, because a folder replaced higher up would also change
    // what the path means.
    assertSameDirectories(folder)
  } catch {
    throw refuse('CHANGED')
  }
  unlinkSync(path)
  return true
}

const detailFiles = (folder: string): string[] =>
  readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile() && DETAILS_FILE.test(entry.name))
    .map(({ name }) => join(folder, name))

/**
 * Cuts by count first, then drops the oldest entry and serialises again until the text fits. The
 * size is measured in bytes, since characters outside ASCII take more than one. The flag is worked
 * out anew in each pass, and once a file carries it, it stays set through later writes.
 */
function fitting(details: AssistantRunDetails): string {
  const entries = details.entries.slice(-MAX_ENTRIES)
  for (;;) {
    const evidenceTruncated = details.evidenceTruncated || entries.length < details.entries.length
    const text = JSON.stringify({ ...details, evidenceTruncated, entries })
    if (Buffer.byteLength(text) <= MAX_BYTES) return text
    entries.shift()
  }
}

export interface DeveloperDetails {
  readonly rootPath: string
  readonly workflowId: string
  readonly runRef: string
  readonly runId: string
  /** Of one run, oldest first. */
  readonly entries: readonly DetailEntry[]
  /** How many runs have a file. */
  readonly retainCount: number
}

export function recordDeveloperDetails(given: DeveloperDetails): void {
  const { rootPath, workflowId, runRef, runId, entries, retainCount } = given
  // Returns silently and before the disk is touched. The reference becomes a file name, so its
  // pattern also keeps separators out of the path.
  if (!matches(runId, IDENTITY) || !matches(runRef, RUN_REF)) return
  const folder = ensureScopedDirectory(rootPath, folderOf(rootPath))
  const path = join(folder.resolved, `${runRef}.json`)
  const common = { schemaVersion: 1, owner: OWNER, runId } as const
  let known: AssistantRunDetails = { ...common, evidenceTruncated: false, entries: [], workflowId }
  if (linkStatusIfPresent(path)) {
    const { details } = readDetails(path)
    // A file that cannot be parsed has no owner and ends here too, so it is not overwritten.
    if (details.owner !== OWNER || details.runId !== runId || !Array.isArray(details.entries)) throw refuse('INVALID')
    // From here the file's own workflowId stands: a later call that names another canvas does not
    // move the run to it.
    known = details as unknown as AssistantRunDetails
  }
  // Written before the pruning below, so the run just recorded is among the newest when the files
  // are sorted.
  writeScopedTextDurable(rootPath, path, fitting({ ...known, entries: [...known.entries, ...entries] }))

  const files = detailFiles(folder.resolved).map((file) => ({ file, changedAt: statSync(file).mtimeMs }))
  files.sort((a, b) => b.changedAt - a.changedAt)
  // With retainCount 3 and files d, c, b, a from newest to oldest, only a goes to deleteDetails,
  // which still leaves it if the owner differs.
  for (const { file } of files.slice(retainCount)) deleteDetails(folder, file)
}

/** The files of one canvas's runs. */
export function detailsOf({ rootPath, workflowId }: Pick<DeveloperDetails, 'rootPath' | 'workflowId'>): string[] {
  const folder = folderOf(rootPath)
  if (!linkStatusIfPresent(folder)) return []
  return detailFiles(folder).filter((file) => {
    // A file that cannot be read is passed over, so that one bad file does not hide the others of
    // the canvas.
    const { owner, workflowId: its } = orNull(() => readDetails(file).details) ?? {}
    return owner === OWNER && its === workflowId
  })
}

/** Answers how many files it deleted. */
export function clearDeveloperAssistantDetails(rootPath: string): number {
  // Without this check ensureScopedDirectory would create the folder just to find it empty.
  if (!linkStatusIfPresent(folderOf(rootPath))) return 0
  const folder = ensureScopedDirectory(rootPath, folderOf(rootPath))
  // The filter deletes as it goes, and what remains in the list are the files for which
  // deleteDetails answered true. An error on one file ends the run and leaves those after it.
  return detailFiles(folder.resolved).filter((file) => deleteDetails(folder, file)).length
}

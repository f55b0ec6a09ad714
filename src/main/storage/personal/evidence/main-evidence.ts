/*
 * Judges from a canvas's own folders whether work is still running on it. Staged generation work
 * is looked at first, then the assistant's runtime folder, whose threads and runs are held against
 * what the scope reader accounts for. Errors and unexpected contents end as "contradictory",
 * except for the one error code that stands for active work.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { readGenerationWork } from '../../grants/work/generation-work.ts'
import { stagingFolderPath } from '../../grants/work/staging-paths.ts'
import type { RunState } from '../../references/run-preflight.ts'
import { METADATA_FOLDER } from '../../projects/layout.ts'
import { isOwnName } from '../journal/durable-json.ts'
import { ASSISTANT_RUNTIME_FOLDER } from '../relocation/assistant-business.ts'

const SCOPE_FOLDERS = ['threads', 'runs'] as const

/**
 * The scope digests of all threads and runs that the canvas's assistant owners account for. It throws for ambiguous
 * data, and with the code "ASSISTANT_OWNED_MIGRATION_ACTIVE_WORK" while a run is not settled.
 */
export type ReadSettledAssistantScopes = (
  canvas: ManagedCanvasRecord,
  runtimeFolder: string,
) => Promise<Readonly<Record<(typeof SCOPE_FOLDERS)[number], ReadonlySet<string>>>>

/**
 * With this default nothing is accounted for, so a thread or run entry that passes the name filter
 * makes the answer "contradictory".
 */
const NO_SCOPES: ReadSettledAssistantScopes = async () => ({ threads: new Set(), runs: new Set() })

function hasFolder(path: string): boolean {
  const stat = linkStatusIfPresent(path)
  // A file where a folder belongs must not count as an absent folder, because absence is what lets
  // a check be skipped.
  if (stat && !stat.isDirectory()) throw codedError('MANAGED_DELETE_STATE_INVALID')
  return stat !== null
}

function holdsExactly(folder: string, digests: ReadonlySet<string>): boolean {
  if (!hasFolder(folder)) return true
  const entries = readdirSync(folder, { withFileTypes: true }).filter(({ name }) => isOwnName(name))
  // Names in a folder are unique, so equal counts and membership together prove equal sets. For
  // digests a and b, a folder with only a fails by count, and one with a and c by membership.
  return entries.length === digests.size && entries.every((entry) => entry.isDirectory() && digests.has(entry.name))
}

/** What the canvas's own folders say about running work. It writes nothing. */
export async function inspectManagedCanvasMainRunEvidence(
  canvas: ManagedCanvasRecord,
  readScopes = NO_SCOPES,
): Promise<RunState> {
  try {
    const metadataFolder = join(canvas.rootPath, METADATA_FOLDER)
    if (!hasFolder(metadataFolder)) return 'contradictory'
    // Without a staging folder there is no generation work to read, which counts as settled.
    const generation = hasFolder(stagingFolderPath(canvas.rootPath)) ? readGenerationWork(canvas.rootPath) : 'settled'
    if (generation !== 'settled') return generation === 'active' ? 'active' : 'contradictory'
    const runtimeFolder = join(metadataFolder, ASSISTANT_RUNTIME_FOLDER)
    if (!hasFolder(runtimeFolder)) return 'terminal'
    const scopes = await readScopes(canvas, runtimeFolder)
    const isAccountedFor = SCOPE_FOLDERS.every((name) => holdsExactly(join(runtimeFolder, name), scopes[name]))
    return isAccountedFor ? 'terminal' : 'contradictory'
  } catch (error) {
    return errorCode(error) === 'ASSISTANT_OWNED_MIGRATION_ACTIVE_WORK' ? 'active' : 'contradictory'
  }
}

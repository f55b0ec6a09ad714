import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { canonicalJson, frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { openStableOwnedFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { writeScopedTextDurable } from '#main/platform/files/scoped-files.ts'
import { type DraftsByDigest, draftDigest } from '../records/generation/stored-drafts.ts'
import type { DerivedRunState } from '../records/runs/types.ts'

// The canvases of a run's generation plans, each one once, as a file named by its digest in the run's own folder.

const FILE_NAME = /^([0-9a-f]{64})\.json$/

const folderOf = (ownedRoot: string, scope: RunScope) => join(ownedRoot, 'runs', scopeDigest(scope), 'original-drafts')

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder)
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return []
    throw error
  }
}

/** Read before the run's journal is folded. A file that is not what its name says is left out. */
export function readOriginalDrafts(ownedRoot: string, scope: RunScope): DraftsByDigest {
  const folder = folderOf(ownedRoot, scope)
  const drafts = new Map<string, CanvasDraft>()
  for (const name of namesIn(folder)) {
    const digest = FILE_NAME.exec(name)?.[1]
    if (!digest) continue
    const text = readAndClose(openStableOwnedFile(ownedRoot, join(folder, name))).toString('utf8')
    const draft = frozenJsonClone(JSON.parse(text) as CanvasDraft)
    if (draftDigest(draft) === digest) drafts.set(digest, draft)
  }
  return drafts
}

/** Writes what the run does not hold yet, and answers the state with which an event that names it can be folded. */
export function holdOriginalDrafts(ownedRoot: string, state: DerivedRunState, drafts: DraftsByDigest): DerivedRunState {
  const held = state.originalDrafts ?? new Map()
  const missing = [...drafts].filter(([digest]) => !held.has(digest))
  if (missing.length === 0) return state
  for (const [digest, draft] of missing) {
    const path = join(folderOf(ownedRoot, state.record.scope), `${digest}.json`)
    writeScopedTextDurable(ownedRoot, path, canonicalJson(draft))
  }
  return Object.freeze({ ...state, originalDrafts: new Map([...held, ...missing]) })
}

/*
 * Keeps the approved and the verified project roots in memory and mirrors each in a JSON file.
 * Loading reads both files once; later calls work on the set and the map and write the whole list
 * back. Ordinary additions change memory first and ignore a failed write, while a relocation
 * writes both files first and changes memory last.
 */
import { realpathSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { orNull } from '#shared/kit/records.ts'
import { asList, asRecord, trimmedText, unique } from '#shared/kit/values.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { comparablePath } from '#main/platform/files/paths.ts'
import { writeScopedJsonDurable, writeScopedTextDurable } from '#main/platform/files/scoped-files.ts'
import { readJsonOrNull } from '#main/platform/files/text-files.ts'
import type { VerifiedProjectRoot } from './folder-identity.ts'

/** The two lists of project roots in the user-data folder. Both only grow. */
export interface RootRegistries {
  /** Each root in its resolved form and, where that differs, its real form. */
  readonly approved: ReadonlySet<string>
  /** By identity key, in insertion order. */
  readonly verified: ReadonlyMap<string, VerifiedProjectRoot>
  /**
   * Looks at the roots loaded at the start and those relocated since. A root merely approved
   * during this run does not count.
   */
  readonly wasApprovedEarlier: (folderPath: string) => boolean
  /** Additions hold for this run even when their file cannot be written. */
  readonly approve: (folderPath: string) => string
  readonly verify: (root: VerifiedProjectRoot) => VerifiedProjectRoot
  /** Throws, changing nothing in memory, unless both files were written. */
  readonly recordRelocation: (root: VerifiedProjectRoot) => void
}

export const isFilled = (value: unknown): value is string => trimmedText(value) !== ''

/** The real path, or the resolved one where there is none. */
export const realForm = (path: string): string => orNull(() => realpathSync.native(resolve(path))) ?? resolve(path)

/**
 * The real form comes last, which approve relies on. For a link /a to /b the result is /a, /b;
 * where both forms are equal there is one entry.
 */
export const bothForms = (path: string) => unique([resolve(path), realForm(path)])

/**
 * Copies just these three fields, so the extra ones of a wider object reach neither memory nor the
 * file.
 */
function rootRecord({ canonicalPath, identityFingerprint, identityKey }: VerifiedProjectRoot): VerifiedProjectRoot {
  return Object.freeze({ canonicalPath: resolve(canonicalPath), identityFingerprint, identityKey })
}

/**
 * One missing or blank field drops the whole entry.
 */
function isStoredRoot(entry: unknown): entry is VerifiedProjectRoot {
  const { canonicalPath, identityFingerprint, identityKey } = asRecord(entry)
  return [canonicalPath, identityFingerprint, identityKey].every(isFilled)
}

export function loadRootRegistries(userDataPath: string): RootRegistries {
  const folder = realForm(userDataPath)
  const approvedPath = join(folder, 'approved-project-roots.json')
  const verifiedPath = join(folder, 'verified-project-roots.json')
  const approved = new Set(asList(readJsonOrNull(approvedPath)).filter(isFilled).flatMap(bothForms))
  // A separate copy, in comparable form, so that later additions to the approved set do not show
  // up in it.
  const approvedEarlier = new Set([...approved].map(comparablePath))
  const storedRoots = asList(readJsonOrNull(verifiedPath)).filter(isStoredRoot)
  // If the file holds a key twice, the later record wins.
  const verified = new Map(storedRoots.map((root) => [root.identityKey, rootRecord(root)]))

  function tryToStore(filePath: string, entries: Iterable<unknown>): void {
    ignoringFailure(() => writeScopedTextDurable(folder, filePath, JSON.stringify([...entries])))
  }

  function approve(folderPath: string): string {
    const forms = bothForms(folderPath)
    // The file is rewritten only when a form is new; approving a known root again costs no write.
    if (forms.some((form) => !approved.has(form))) {
      for (const form of forms) approved.add(form)
      tryToStore(approvedPath, approved)
    }
    // The real form, or the resolved one where they are equal. There is always at least one form.
    return forms.at(-1)!
  }

  // Replaces an earlier record with the same key, and writes the file on each call, even when
  // nothing changed.
  function verify(root: VerifiedProjectRoot): VerifiedProjectRoot {
    const record = rootRecord(root)
    verified.set(record.identityKey, record)
    tryToStore(verifiedPath, verified.values())
    return record
  }

  function recordRelocation(root: VerifiedProjectRoot): void {
    const record = rootRecord(root)
    // Without this filter the file would hold two records for a key that was already known.
    const others = [...verified.values()].filter(({ identityKey }) => identityKey !== record.identityKey)
    // These writes may throw, unlike the ones above, and must stay ahead of the three changes to
    // memory.
    writeScopedJsonDurable(folder, approvedPath, unique([...approved, record.canonicalPath]))
    writeScopedJsonDurable(folder, verifiedPath, [...others, record])
    approved.add(record.canonicalPath)
    // Makes the new location count as approved earlier at once, without waiting for the next
    // start.
    approvedEarlier.add(comparablePath(record.canonicalPath))
    verified.set(record.identityKey, record)
  }

  const wasApprovedEarlier = (folderPath: string) => approvedEarlier.has(comparablePath(folderPath))
  return Object.freeze({ approved, verified, wasApprovedEarlier, approve, verify, recordRelocation })
}

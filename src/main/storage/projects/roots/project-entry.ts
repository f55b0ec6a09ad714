/*
 * Adds a folder to the project list in two steps. Selecting inspects the chosen folder and keeps
 * the result in memory under a random id; committing looks the result up by that id, inspects the
 * folder again inside the project's file gate, and registers it with the guard. A folder that is
 * not yet a project gets its first canvas written before it is registered. The map of candidates
 * is the state that both steps share, so a commit needs an earlier selection from the same
 * lifecycle object. Resolving an identity uses no candidate: it asks the guard directly and turns
 * a throw into an answer.
 */
import { randomUUID } from 'node:crypto'
import { basename, join } from 'node:path'
import type { FolderCommit, FolderResolution, FolderSelection } from '#shared/bridge/projects.ts'
import { orNull } from '#shared/kit/records.ts'
import { asList, asRecord, asText, withoutAbsent } from '#shared/kit/values.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { bootstrapProjectWorkflowInsideLock } from '../lifecycle/canvas-creation.ts'
import { runLockedProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { pathEntryExists } from '../managed-paths.ts'
import { PROJECT_BUSY } from '../sentences.ts'
import { identityKeyForPath } from './folder-identity.ts'
import {
  blockedVerdict,
  type FolderInspection,
  type InspectionOptions,
  inspectProjectFolder,
  projectEntryErrorMessage,
  projectSelectionRoot,
  REACHED_THROUGH_LINK,
} from './folder-inspection.ts'
import { isFilled } from './root-registries.ts'
import type { SafePathGuard } from './safe-path-guard.ts'

/**
 * Ten minutes. A candidate of exactly this age still counts, because only a greater age removes
 * it.
 */
export const PROJECT_CANDIDATE_TTL_MS = 600_000

export interface ProjectEntryNeeds extends Omit<InspectionOptions, 'allowLinkedDuplicate'> {
  readonly guard: Pick<SafePathGuard, 'addApprovedProjectRoot' | 'addVerifiedProjectRoot' | 'ensureVerifiedProjectRoot'>
  readonly now?: () => number
}

/** Shows the folder dialog; null when it was cancelled. */
export type ChooseFolder = (options: { readonly title: string }) => Promise<string | null>

/** Adding a folder takes two steps, so that nothing is written while the user is still deciding. */
export interface ProjectEntry {
  readonly selectProjectFolder: (chooseFolder: ChooseFolder, listedPaths: unknown) => Promise<FolderSelection>
  /** A failed commit keeps its candidate, so the page can try again. */
  readonly commitProjectFolderCandidate: (candidateId: unknown, options?: unknown) => Promise<FolderCommit>
  readonly resolveProjectFolderIdentity: (folderPath: unknown, expectedKey?: unknown) => FolderResolution
}

interface Candidate extends FolderInspection {
  readonly createdAt: number
  /** What the dialog answered. */
  readonly selectionPath: string
  /** The folder that owns it. */
  readonly selectedPath: string
  readonly duplicateFolderPath?: string | undefined
}

const blocked = (error: string): FolderCommit => ({ ok: false, status: 'blocked', error })

/**
 * Matches by identity key, so the spelling of a listed path does not matter, and answers with the
 * first match as the list spells it. A listed path whose identity cannot be read becomes null,
 * equals no key and is passed over.
 */
function listedPathOf(identityKey: string, listedPaths: unknown): string | undefined {
  return asList(listedPaths)
    .filter(isFilled)
    .find((path) => orNull(() => identityKeyForPath(path).identityKey) === identityKey)
}

/**
 * Runs before the second inspection, and is also handed to the canvas creation as its check. It
 * reads the disk anew each time, so a folder that was swapped for a link or for another folder
 * after the selection ends the commit with a throw.
 */
function assertSameFolder({ selectedPath, identityKey }: Candidate): void {
  const current = identityKeyForPath(selectedPath)
  if (current.rootIsLink || current.identityKey !== identityKey) {
    throw new Error('项目文件夹在确认期间发生变化，请重新选择。')
  }
}

/** An earlier commit of the same candidate wrote the first canvas and then failed. */
function isUnfinishedFirstCanvas(candidate: Candidate, bootstrap: unknown): boolean {
  // Only the last part of the name counts: "a/b.json" is looked for as "b.json" directly in the
  // project folder.
  const fileName = basename(asText(asRecord(asRecord(bootstrap).workflow).fileName))
  const wasNew = candidate.classification !== 'tessary-project'
  return wasNew && fileName !== '' && pathEntryExists(join(candidate.canonicalPath, fileName))
}

export function createProjectEntryLifecycle({ guard, now = Date.now, ...rules }: ProjectEntryNeeds): ProjectEntry {
  const candidates = new Map<string, Candidate>()

  // There is no timer: candidates expire only when a selection or a commit starts, so an old one
  // stays in the map until then.
  function cleanupExpiredCandidates(): void {
    for (const [id, { createdAt }] of candidates)
      if (now() - createdAt > PROJECT_CANDIDATE_TTL_MS) candidates.delete(id)
  }

  function inspectSelection(selectionPath: string): FolderInspection & { readonly selectedPath: string } {
    const inspect = (selectedPath: string) => ({
      ...inspectProjectFolder(selectedPath, { ...rules, allowLinkedDuplicate: true }),
      selectedPath,
    })
    try {
      return inspect(projectSelectionRoot(selectionPath))
    } catch (error) {
      // Reached when the owning folder cannot be determined or inspected. The selection itself is
      // inspected instead, and the verdict is spread last so that its fields replace the findings.
      // A second throw is not caught here and rejects the selection.
      return { ...inspect(selectionPath), canvasId: undefined, ...blockedVerdict(error) }
    }
  }

  function makeCandidate(selectionPath: string, listedPaths: unknown): Candidate {
    const found = inspectSelection(selectionPath)
    const isProject = found.classification === 'tessary-project'
    const duplicateFolderPath = isProject ? listedPathOf(found.identityKey, listedPaths) : undefined
    // A link may only lead to a project that the page lists already.
    const refusal = found.rootIsLink && !duplicateFolderPath ? blockedVerdict(REACHED_THROUGH_LINK) : undefined
    // The clock is read after the dialog has closed, so time spent choosing does not count towards
    // expiry. The refusal comes after the findings to override them; when undefined, it adds
    // nothing.
    return { ...found, ...refusal, createdAt: now(), selectionPath, duplicateFolderPath }
  }

  async function selectProjectFolder(chooseFolder: ChooseFolder, listedPaths: unknown): Promise<FolderSelection> {
    cleanupExpiredCandidates()
    const selectionPath = await chooseFolder({ title: '选择或新建项目文件夹' })
    if (!selectionPath) return { status: 'cancelled' }
    const candidateId = randomUUID()
    const candidate = makeCandidate(selectionPath, listedPaths)
    // Blocked and duplicate folders are stored too. The commit refuses them by the error or
    // duplicate path kept here.
    candidates.set(candidateId, candidate)
    const { classification, canonicalPath: folderPath, identityKey, workflowCount } = candidate
    const { duplicateFolderPath, error, canvasId } = candidate
    const details = withoutAbsent({ duplicateFolderPath, error, canvasId })
    return { status: 'selected', candidateId, classification, folderPath, identityKey, workflowCount, ...details }
  }

  // Stricter than the first inspection: it starts from the canonical path and does not pass the
  // option that tolerates a linked duplicate. Every mismatch throws, which the commit reports as
  // an unsafe path.
  function inspectAgain(candidate: Candidate): FolderInspection {
    if (!samePath(projectSelectionRoot(candidate.selectionPath), candidate.selectedPath)) {
      throw new Error('项目归属在确认期间发生变化，原文件保持不变。')
    }
    assertSameFolder(candidate)
    const current = inspectProjectFolder(candidate.canonicalPath, rules)
    if (current.error) throw new Error(current.error)
    // The folder may change between the check above and the end of the inspection, so the key is
    // compared once more.
    if (current.identityKey !== candidate.identityKey) throw new Error('项目文件夹身份已经变化，请重新选择。')
    return current
  }

  function admit(folder: FolderInspection): void {
    guard.addApprovedProjectRoot(folder.canonicalPath)
    guard.addVerifiedProjectRoot(folder)
  }

  // Has three outcomes besides refusal: a managed personal canvas is only named, an existing
  // project is admitted as it is, and a new folder gets its first canvas and is then admitted.
  function commitInsideGate(candidate: Candidate, bootstrap: unknown): FolderCommit {
    const current = inspectAgain(candidate)
    const { canonicalPath: folderPath, identityKey, canvasId } = current
    // Returns before anything is written or admitted, so the guard is told nothing about this
    // folder.
    if (canvasId !== undefined) return { ok: true, status: 'managed-personal', canvasId, folderPath }
    if (current.classification !== 'tessary-project') {
      if (!bootstrap) return blocked('首次加入项目需要先建立并保存“画布 1”。')
      // The key in the request is optional; it is compared only when one was sent.
      const expectedKey = asRecord(bootstrap).identityKey
      if (expectedKey && expectedKey !== identityKey) throw new Error('画布请求与所选项目身份不一致。')
    } else if (!isUnfinishedFirstCanvas(candidate, bootstrap)) {
      admit(current)
      return { ok: true, status: 'existing-project', folderPath, identityKey }
    }
    // Also reached on a retry: the candidate was no project when selected, the failed attempt left
    // the canvas file, and the folder now inspects as a project. The creation then runs again
    // instead of reporting an existing project.
    const creation = bootstrapProjectWorkflowInsideLock(folderPath, bootstrap, () => assertSameFolder(candidate))
    if (!creation.ok) return creation
    // Admitted only after the creation succeeded; a failed one has already returned, leaving the
    // guard unchanged.
    admit(current)
    return { ...creation, identityKey }
  }

  async function commitProjectFolderCandidate(candidateId: unknown, options?: unknown): Promise<FolderCommit> {
    cleanupExpiredCandidates()
    const id = asText(candidateId)
    const candidate = candidates.get(id)
    if (!candidate) return blocked('这次文件夹选择已经失效，请重新点击“添加项目”。')
    if (candidate.error) return blocked(candidate.error)
    if (candidate.duplicateFolderPath) return blocked('这个项目已经在列表中，请直接切换原项目。')
    try {
      const answer = await runLockedProjectFileOperation(
        candidate.canonicalPath,
        () => commitInsideGate(candidate, asRecord(options).bootstrap),
        () => ({ ok: false, status: 'busy', error: PROJECT_BUSY }) as const,
      )
      // Only success uses the candidate up. Blocked and busy answers, and throws, leave it for
      // another try until it expires.
      if (answer.ok) candidates.delete(id)
      return answer
    } catch (error) {
      return { ok: false, status: 'unsafe-path', error: projectEntryErrorMessage(error) }
    }
  }

  function resolveProjectFolderIdentity(folderPath: unknown, expectedKey?: unknown): FolderResolution {
    try {
      const { canonicalPath, identityKey, relocatedFrom } = guard.ensureVerifiedProjectRoot(
        folderPath,
        asText(expectedKey),
      )
      return { ok: true, folderPath: canonicalPath, identityKey, ...(relocatedFrom && { relocatedFrom }) }
    } catch (error) {
      return { ok: false, error: projectEntryErrorMessage(error) }
    }
  }

  return Object.freeze({ selectProjectFolder, commitProjectFolderCandidate, resolveProjectFolderIdentity })
}

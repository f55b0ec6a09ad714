/*
 * Enters a copied canvas in its project's own record and then proves the entry. Two root paths
 * must agree, then the canvas head must match the copy in digest and id, and after that the
 * project file is rewritten and read back. The checks before the write throw while the project
 * file is still as it was, each with its own code.
 */
import { resolve } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { readJsonOrNull } from '#main/platform/files/text-files.ts'
import { updateProjectFile } from '../../projects/metadata-folder.ts'
import type { PackageWork } from '../work/package-work.ts'

export interface CopiedWorkflow {
  readonly projectId: string
  readonly rootPath: string
  readonly workflowFileName: string
  readonly workflowId: string
  readonly primaryDigest: string
}

export interface RegistrationNeeds {
  readonly resolveProjectRoot: (projectId: string) => string
  /** Keeps the grants of the project's open canvases. */
  readonly duringOwnWrite: <Result>(root: string, write: () => Result | Promise<Result>) => Promise<Result>
}

/** Afterwards the project's own record names the copied canvas. */
export async function registerProjectWorkflow(
  { resolveProjectRoot, duringOwnWrite }: RegistrationNeeds,
  work: PackageWork,
  { projectId, rootPath, workflowFileName, workflowId, primaryDigest }: CopiedWorkflow,
): Promise<void> {
  const root = resolveProjectRoot(projectId)
  if (resolve(root) !== resolve(rootPath)) throw codedError('PORTABLE_COPY_PROJECT_REGISTRATION_ROOT_MISMATCH')
  // One name goes in, so one head is taken. If none comes back, the digest comparison fails as
  // well, which lets the id check below use head without a test.
  const [head] = await work.run('readCanvasHeads', root, [workflowFileName])
  if (head?.primaryDigest !== primaryDigest) throw codedError('PORTABLE_COPY_SOURCE_CHANGED')
  if (head.canvasId !== workflowId) throw codedError('PORTABLE_COPY_PROJECT_REGISTRATION_ID_MISMATCH')
  const { projectFilePath } = await duringOwnWrite(root, () => updateProjectFile(root))
  // The listing is judged by what can be read from the file after the update. A workflowFiles that
  // is not an array counts as not listed.
  const { workflowFiles } = asRecord(readJsonOrNull(projectFilePath))
  const isListed = Array.isArray(workflowFiles) && isOneOf(workflowFileName, workflowFiles)
  if (!isListed) throw codedError('PORTABLE_COPY_PROJECT_REGISTRATION_MISSING')
}

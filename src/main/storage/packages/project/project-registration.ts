/*
 * Enters an imported folder among the verified and the approved project roots, then asks for the
 * root back to prove that it was accepted. Failures are returned as an answer, which the recovery
 * code turns into an exception again.
 */
import { resolve } from 'node:path'
import { errorMessage } from '#shared/kit/errors.ts'
import { identityKeyForPath, type ProjectFolderIdentity } from '../../projects/roots/folder-identity.ts'

export interface ProjectRegistrationNeeds {
  readonly addVerifiedProjectRoot: (identity: ProjectFolderIdentity) => unknown
  readonly addApprovedProjectRoot: (folderPath: string) => unknown
  readonly assertVerifiedProjectRoot: (path: string) => string
}

/** From now on the imported folder is a project like any other. */
export function registerProject(
  { addVerifiedProjectRoot, addApprovedProjectRoot, assertVerifiedProjectRoot }: ProjectRegistrationNeeds,
  { projectId, rootPath }: { readonly projectId: string; readonly rootPath: string },
) {
  try {
    if (!projectId || !rootPath) throw new Error('项目主登记证据不完整。')
    const identity = identityKeyForPath(rootPath)
    addVerifiedProjectRoot(identity)
    addApprovedProjectRoot(identity.canonicalPath)
    // Both sides go through `resolve`, so a trailing separator makes no difference. An answer that
    // leads to another folder means that the registration is not about this project.
    if (resolve(assertVerifiedProjectRoot(rootPath)) !== resolve(rootPath)) throw new Error('项目主登记身份不匹配。')
    return { ok: true, status: 'main-registered', identityKey: identity.identityKey } as const
  } catch (error) {
    return { ok: false, error: errorMessage(error, '项目主登记失败。') } as const
  }
}

import { existsSync, realpathSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { asRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { assertOrdinaryOwnedFile, assertPathInsideRoot } from '#main/platform/files/owned-paths.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { buildCopyFileName } from './file-names.ts'
import { isAbsolutePath, type PathGuard } from './open-paths.ts'

export interface ArtifactSourceNeeds {
  readonly assertSafePath: PathGuard
  readonly assertTrustedFeedbackFrame: (event: PageEvent) => void
  /** The root folder of the canvas that the request's `rootGrantId` names; throws when the grant is not live. */
  readonly resolveCanvasRoot?: (request: UnknownRecord, event: PageEvent) => string | Promise<string>
}

export interface ArtifactSource {
  readonly path: string
  /** A safe name for its copy. */
  readonly copyName: string
  /** The same checks once more, for after the dialog. */
  readonly recheck: () => Promise<ArtifactSource>
}

/** Checks one item of a save request, and throws the sentence for the user when it cannot be copied. */
export type Preflight = (item: unknown) => Promise<ArtifactSource>

export function createPreflight(needs: ArtifactSourceNeeds, event: PageEvent, request: UnknownRecord): Preflight {
  /** Besides the generally allowed folders, the artifacts of the canvas that the page holds a grant for. */
  async function admit(path: string): Promise<string> {
    try {
      return needs.assertSafePath(path, 'sourceFilePath')
    } catch (refusal) {
      if (!request['rootGrantId'] || !needs.resolveCanvasRoot) throw refusal
      needs.assertTrustedFeedbackFrame(event)
      const root = await needs.resolveCanvasRoot(request, event)
      assertPathInsideRoot(join(root, '.tessary', 'artifacts'), path)
      return assertOrdinaryOwnedFile(root, path).canonicalPath
    }
  }

  async function preflight(requested: string, suggestion: unknown): Promise<ArtifactSource> {
    if (!isAbsolutePath(requested)) throw new Error('产物文件路径无效')
    const admitted = await admit(requested)
    if (!existsSync(admitted)) throw new Error('产物文件不存在')
    const path = await admit(realpathSync.native(admitted))
    if (!statSync(path).isFile()) throw new Error('只能另存为本地文件')
    return { path, copyName: buildCopyFileName(path, suggestion), recheck: () => preflight(path, suggestion) }
  }

  return (item) => preflight(trimmedText(asRecord(item)['sourceFilePath']), asRecord(item)['suggestedFileName'])
}

/*
 * Turns the `rootGrantId` in a page's request into the storage context that the authority keeps
 * for its sender, and refuses a request that names a different root. Confining a source path to
 * the root and running file work under the root's gate both start from that lookup. Reports about
 * running work and observations go through separate lookups of the authority. No context is kept
 * between calls, so a grant can be checked again after a wait.
 */
import { isAbsolute, relative, resolve } from 'node:path'
import { asText, type UnknownRecord } from '#shared/kit/values.ts'
import { samePath } from '#main/platform/files/paths.ts'
import {
  acquireCanonicalObjects,
  LONG_GATE_WAIT_MS,
  tryAcquireBehindStoreCalls,
} from '#main/platform/files/file-gate.ts'
import type { CanvasStorageAuthority, ResolveOptions } from '../grants/authority.ts'
import type { SenderEvent, StorageGrantContext } from '../types.ts'

export const ROOT_BUSY = '画布正在执行另一项文件操作。'

export interface RootGateTerms {
  readonly label: string
  /** Without it, a held root is busy at once. */
  readonly wait: boolean
  readonly whenBusy: string
  readonly whenSwitched: string
}

export type GrantedCanvas = ReturnType<typeof createGrantedCanvas>

/** The name test is wider than "..": it also refuses a name that merely begins with two dots. */
export function isStrictlyInside(root: string, path: string): boolean {
  // For root /a, the path /a/b gives "b" and passes, while /ab gives "../ab" and fails, though it
  // shares the text prefix. The root itself gives an empty step. On Windows a path on another
  // drive stays absolute.
  const step = relative(root, path)
  return step !== '' && !step.startsWith('..') && !isAbsolute(step)
}

/** What a request's `rootGrantId` entitles its page to. */
export function createGrantedCanvas(authority: CanvasStorageAuthority) {
  function resolveGrantedCanvasContext(request: UnknownRecord, { sender }: SenderEvent, options?: ResolveOptions) {
    const context = authority.resolve(sender, request.rootGrantId, options)
    const namedRoot = asText(request.projectFolderPath)
    if (namedRoot && !samePath(namedRoot, context.rootPath)) throw new Error('画布素材根与登记身份不匹配。')
    return context
  }

  function resolveOwnedSourcePath(sourcePath: unknown, request: UnknownRecord, event: SenderEvent): string {
    const { rootPath } = resolveGrantedCanvasContext(request, event)
    // An absolute source path replaces the root here and a relative one is joined to it, with ".."
    // already worked out, so the test below sees the final path.
    const path = resolve(rootPath, asText(sourcePath))
    if (!isStrictlyInside(rootPath, path)) throw new Error('素材不属于当前画布根。')
    return path
  }

  /** Runs file work under the gate of the granted root, with the grant checked before and after the wait. */
  async function withGrantedRoot<Result>(
    request: UnknownRecord,
    event: SenderEvent,
    { label, wait, whenBusy, whenSwitched }: RootGateTerms,
    work: (context: StorageGrantContext) => Result | Promise<Result>,
  ): Promise<Result> {
    const { rootPath } = resolveGrantedCanvasContext(request, event)
    const lease = await (wait
      ? acquireCanonicalObjects([rootPath], LONG_GATE_WAIT_MS, label)
      : tryAcquireBehindStoreCalls([rootPath], label))
    if (!lease) throw new Error(whenBusy)
    try {
      // The page may have switched canvas during the wait, so the work gets this second context,
      // not the first.
      const context = resolveGrantedCanvasContext(request, event, { holdsGate: true })
      if (!samePath(context.rootPath, rootPath)) throw new Error(whenSwitched)
      // Without `await` the gate would be released while asynchronous work is still running.
      return await work(context)
    } finally {
      lease.release()
    }
  }

  /** For a page's report about the work that runs on its personal canvas. */
  function resolveEvidenceContext({ sender }: SenderEvent, evidence: UnknownRecord) {
    const context = authority.resolveEvidenceLease(sender, evidence.rootGrantId)
    // A missing epoch becomes NaN, which equals nothing, so such a report is refused.
    const isItsOwn = context.canvasId === evidence.canvasId && context.epoch === Number(evidence.storageEpoch)
    if (context.storageKind !== 'personal' || !isItsOwn) throw new Error('画布运行状态不属于当前激活上下文。')
    return Object.freeze({
      activeEpoch: context.epoch,
      activeRootIdentityKey: context.rootIdentityKey,
      activeRootPath: context.rootPath,
      expectedPrimaryDigest: context.primaryDigest,
    })
  }

  return Object.freeze({
    resolveGrantedCanvasContext,
    resolveOwnedSourcePath,
    withGrantedRoot,
    resolveEvidenceContext,
    resolveCanvasObservationContext: (request: UnknownRecord, { sender }: SenderEvent) =>
      authority.resolveObservationContext(sender, request.rootGrantId),
  })
}

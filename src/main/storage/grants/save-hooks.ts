/*
 * Ties each save of a canvas to the grant of the page that asked for it. The assert functions
 * check the grant before and during the write, `observeSave` surrounds the whole request, and the
 * saved hooks move the grant on to the new version. Observers hear `pending` first, then either
 * `verified` from a refresh that succeeded or `UNCONFIRMED`. A personal save that fails half-way
 * ends the grant instead.
 */
import { samePath } from '#main/platform/files/paths.ts'
import type { CanvasStorageAuthority, RefreshInput, ResolveOptions } from './grants/authority.ts'
import type { Ports } from './ports.ts'
import { createSaveObservations, UNCONFIRMED } from './save-observations.ts'
import { publicationForSavedCanvas } from './saved-publication.ts'
import type { Owner, SavedCanvas, Sender, SenderEvent, StorageGrantContext } from './types.ts'

export interface GrantedRequest {
  readonly rootGrantId?: unknown
}

/** Inside `observeSave` the disk is looked at only with `holdsGate`: pass it before the first file is replaced. */
type SaveCheckOptions = Pick<ResolveOptions, 'holdsGate'>

/**
 * Roots are compared as paths, but the file name must be equal to the letter.
 */
function isProjectCanvas(context: StorageGrantContext, rootPath: string, workflowFileName: string): boolean {
  return (
    context.storageKind === 'project' &&
    samePath(context.rootPath, rootPath) &&
    context.workflowFileName === workflowFileName
  )
}

function assertPersonalCanvas(context: StorageGrantContext, canvasId: string): StorageGrantContext {
  if (context.storageKind === 'personal' && context.canvasId === canvasId) return context
  throw new Error('个人画布保存身份不属于当前激活上下文。')
}

type Published = Pick<SavedCanvas, 'rootPath' | 'primaryDigest'>

/** What a save asks of the page's grant before it writes, and tells it afterwards. */
export function createSaveHooks(authority: CanvasStorageAuthority, ports: Ports) {
  const observations = createSaveObservations()

  // Null if the page shows no canvas or one under another root, so that a save elsewhere is not
  // reported against the canvas on screen.
  function contextAt(sender: Owner, rootPath: string): StorageGrantContext | null {
    const context = authority.currentContextForSender(sender)
    return context && samePath(context.rootPath, rootPath) ? context : null
  }

  function refresh(sender: Owner, input: RefreshInput): boolean {
    const moved = authority.refreshAfterSave(sender, input)
    // The context is looked up again after the refresh, so the report goes to the one that is
    // current now, not to one read before the grant moved.
    observations.send(contextAt(sender, input.rootPath), moved ? { verified: true } : UNCONFIRMED)
    return moved
  }

  function refreshTo(sender: Owner, saved: Published): boolean {
    const publication = publicationForSavedCanvas(saved)
    // The digest tells the authority which version of the file to expect; the publication may be
    // missing here, since only the project hook insists on it.
    return refresh(sender, { rootPath: saved.rootPath, expectedPrimaryDigest: saved.primaryDigest, publication })
  }

  function assertProjectSaveContext(
    sender: Sender,
    rootPath: string,
    workflowFileName: string,
    grantId: unknown,
    options?: SaveCheckOptions,
  ): StorageGrantContext {
    const context = authority.resolve(sender, grantId, options)
    if (isProjectCanvas(context, rootPath, workflowFileName)) return context
    throw new Error('项目画布保存身份不属于当前激活上下文。')
  }

  function onProjectCanvasSaved(sender: Sender, saved: SavedCanvas, grantId: unknown): boolean {
    // The file has already been replaced at this point, so the lease is asked for, as in
    // `assertCanvasSavePermission`, and not the full `resolve` used before the write.
    const context = authority.resolveEvidenceLease(sender, grantId, { touch: false })
    // Stricter than the check before the save: the canvas id has to agree as well as the root and
    // the file name.
    const isItsOwn =
      isProjectCanvas(context, saved.rootPath, saved.workflowFileName) && context.canvasId === saved.canvasId
    if (!publicationForSavedCanvas(saved) || !isItsOwn) throw new Error('项目保存发布身份不属于当前激活上下文。')
    return refreshTo(sender, saved)
  }

  function onManagedCanvasSaved({ sender }: SenderEvent, saved: SavedCanvas): boolean {
    // Done before the refresh, so the old evidence is gone even if the refresh throws or answers
    // false.
    ports.personal.forgetRunEvidence(saved.canvasId)
    return refreshTo(sender, saved)
  }

  /** After a personal save has failed half-way, nobody knows which version the page's grant should name. */
  function onManagedCanvasSaveFailed({ sender }: SenderEvent, { rootGrantId }: GrantedRequest): void {
    const context = authority.currentContextForSender(sender)
    // The page may have moved to another canvas since the save began; its new grant must not be
    // revoked for the failure of the old one.
    if (!context || context.grantId !== rootGrantId) return
    // Observers are told while the grant still stands, and only then is it revoked.
    observations.send(context, UNCONFIRMED)
    authority.revokeSender(sender, 'save-unsettled')
  }

  /** Around a whole save request. An answer of exactly false counts as unconfirmed. */
  async function observeSave<Result>(sender: Sender, rootPath: string, save: () => Promise<Result>): Promise<Result> {
    // Taken once, before the save: if the page switches canvas meanwhile, a failure is still
    // reported for the canvas where the save began.
    const context = contextAt(sender, rootPath)
    observations.send(context, { status: 'pending' })
    // Waits until the pending notice is delivered before `save` may touch a file; otherwise an
    // observer could meet a half-written canvas unwarned.
    await observations.flush()
    // Stays false if the save throws, so the `finally` block covers an exception and an answer of
    // false alike. On success nothing is sent from here, because the refresh inside the save has
    // its own report.
    let isConfirmed = false
    try {
      const result = await authority.duringOwnWrite(rootPath, save)
      isConfirmed = result !== false
      return result
    } finally {
      if (!isConfirmed) observations.send(context, UNCONFIRMED)
      await observations.flush()
    }
  }

  return Object.freeze({
    assertProjectSaveContext,
    assertCanvasSaveContext: (event: SenderEvent, id: string, request: GrantedRequest, options?: SaveCheckOptions) =>
      assertPersonalCanvas(authority.resolve(event.sender, request.rootGrantId, options), id),
    /** The lease alone, for while the save is replacing files. */
    assertCanvasSavePermission: ({ sender }: SenderEvent, canvasId: string, { rootGrantId }: GrantedRequest) =>
      assertPersonalCanvas(authority.resolveEvidenceLease(sender, rootGrantId, { touch: false }), canvasId),
    noteSentVersion: authority.noteSentVersion,
    observeSave,
    onProjectCanvasSaved,
    onManagedCanvasSaved,
    onManagedCanvasSaveFailed,
    // With `saved` the grant moves to exactly that digest and publication; without it only the
    // root is known, and the refresh gets no version to expect.
    refreshAfterSave: ({ sender }: { readonly sender: Owner }, rootPath: string, saved?: Published) =>
      saved ? refreshTo(sender, saved) : refresh(sender, { rootPath }),
    registerSaveObservationListener: observations.listen,
    flushSaveObservations: observations.flush,
  })
}

import { readdirSync } from 'node:fs'
import { CANVAS_GRANT_LOST } from '#shared/bridge/assistant-runtime.ts'
import { orNull } from '#shared/kit/records.ts'
import { expectedScope } from '#shared/assistant/scopes/canvas-scope.ts'
import { CANVAS_KEYS, type CanvasScope, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { isCanvasFileName } from '#shared/bridge/workflow-payload.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { sameIdentity } from '#main/platform/files/owned-paths.ts'
import { identityKeyForPath } from '../../projects/roots/folder-identity.ts'
import type { CanvasPlace } from '../../projects/storage-needs.ts'
import type { CanvasStorageAuthority } from '../grants/authority.ts'
import { sameRootFolder, snapshotsMatch } from '../identity/snapshot.ts'
import type { StorageIdentityResolver } from '../identity/storage-identity.ts'
import { generationWorkflowScopeKey } from '../identity/workflow-identity.ts'
import type {
  CanvasStorageLocator,
  RootIdentityKey,
  SenderEvent,
  StorageGrantContext,
  StorageKind,
  VerifiedStorageRecord,
} from '../types.ts'

const MAX_SEARCHED_SIBLINGS = 4_096

/** Epoch, revision and key are those of the page's grant; the rest names the canvas that matched. */
export interface AssistantOwnedContext {
  readonly authorityEpoch: number
  readonly canvasId: string
  readonly identityRevision: number
  readonly rootIdentityKey: RootIdentityKey
  readonly rootPath: string
  readonly storageKind: StorageKind
  readonly workflowFileName: string
}

export function scopeOfPlace(canvas: CanvasPlace, withWorkflowId?: boolean): CanvasScope {
  const { storageKind, canvasId, rootPath } = canvas
  const projectIdentityKey = storageKind === 'personal' ? '' : identityKeyForPath(rootPath).identityKey
  const workflowScopeKey = generationWorkflowScopeKey(canvas)
  return expectedScope({ storageKind, canvasId, workflowScopeKey, projectIdentityKey }, withWorkflowId)
}

function isScopeOf(canvas: VerifiedStorageRecord, requested: CanvasScope): boolean {
  const expected = scopeOfPlace(canvas, Object.hasOwn(requested, 'workflowId'))
  const hasSameFields = Object.keys(requested).length === Object.keys(expected).length
  return hasSameFields && CANVAS_KEYS.every((key) => requested[key] === expected[key])
}

const grantLost = (text: string) => Object.assign(new Error(text), { code: CANVAS_GRANT_LOST })

/** The scope under which a page may use the assistant is never its own claim: it follows from its grant. */
export function createAssistantScopes(
  authority: CanvasStorageAuthority,
  { snapshotOf }: Pick<StorageIdentityResolver, 'snapshotOf'>,
) {
  function findSibling(context: StorageGrantContext, requested: CanvasScope): VerifiedStorageRecord | undefined {
    if (context.storageKind !== 'project') return undefined
    const { rootPath } = context
    const entries = readdirSync(rootPath, { withFileTypes: true })
      .filter((entry) => entry.isFile() && isCanvasFileName(entry.name.toLowerCase()))
      .slice(0, MAX_SEARCHED_SIBLINGS)
    for (const { name: workflowFileName } of entries) {
      if (workflowFileName === context.workflowFileName) continue
      const found = orNull(() => snapshotOf({ storageKind: 'project', rootPath, workflowFileName }))
      if (!found || !sameRootFolder(found, context)) continue
      if (sameIdentity(found.markerIdentity, context.markerIdentity) && isScopeOf(found, requested)) return found
    }
    return undefined
  }

  /** The page's own canvas, or another one of the same project. */
  function resolveAssistantOwnedContext({ sender }: SenderEvent, requested: CanvasScope): AssistantOwnedContext {
    const context = authority.currentContextForSender(sender)
    if (!context) throw grantLost('助手记录缺少当前画布存储授权。')
    if (!authority.isBeingWritten(context.rootPath)) {
      // Of a folder that was renamed there is no snapshot. The page finds it again when it hears that its grant is lost.
      const found = orNull(() => snapshotOf(context))
      if (!found || !snapshotsMatch(found, context)) throw grantLost('助手记录对应的画布存储身份已经变化。')
    }
    const canvas = isScopeOf(context, requested) ? context : findSibling(context, requested)
    if (!canvas) throw new Error('助手请求与当前画布身份不匹配。')
    return Object.freeze({
      authorityEpoch: context.epoch,
      canvasId: canvas.canvasId,
      identityRevision: context.identityRevision,
      rootIdentityKey: context.rootIdentityKey,
      rootPath: canvas.rootPath,
      storageKind: canvas.storageKind,
      workflowFileName: canvas.workflowFileName,
    })
  }

  /** The port through which the assistant's readers open the canvas file. */
  function resolveCurrentAssistantOwnedContext(event: SenderEvent, requested: CanvasScope): AssistantOwnedContext {
    const context = authority.currentContextForSender(event.sender)
    if (!context || !isScopeOf(context, requested)) throw new Error('助手现场读取仅限当前活动画布。')
    return resolveAssistantOwnedContext(event, requested)
  }

  function resolveAssistantGenerationExecutionContextV2(event: SenderEvent, thread: ThreadScope) {
    const { threadId: _threadId, ...canvas } = thread
    resolveCurrentAssistantOwnedContext(event, canvas)
    const context = authority.currentContextForSender(event.sender)
    if (!context) throw fileError('ASSISTANT_GENERATION_STORAGE_SCOPE_UNAVAILABLE')
    return Object.freeze({ rootGrantId: authority.resolve(event.sender, context.grantId, { touch: false }).grantId })
  }

  /**
   * Like `inspectCanvasScope`, with a `workflowId`: runs have to be recorded under the same form. A canvas whose folder
   * was renamed has no scope until the page has found it again.
   */
  function currentCanvasScope({ sender }: SenderEvent): CanvasScope | undefined {
    const context = authority.currentContextForSender(sender)
    return (context && orNull(() => scopeOfPlace(context))) ?? undefined
  }

  return Object.freeze({
    resolveAssistantOwnedContext,
    resolveCurrentAssistantOwnedContext,
    resolveAssistantGenerationExecutionContextV2,
    currentCanvasScope,
    inspectCanvasScope: (locator: CanvasStorageLocator) => scopeOfPlace(snapshotOf(locator)),
  })
}

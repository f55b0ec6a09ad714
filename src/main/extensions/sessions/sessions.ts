/*
 * Keeps the open extension sessions in memory and passes each operation of a page to the code that
 * carries it out. A request first finds its row by id and sender and proves that the page still
 * shows the same canvas; requests for the editor's services must also pass a gate on the session's
 * phase. Saving is left to the submitter, which shares the rows and changes their phase, and
 * commit completes what it saved. Sessions end by cancel, expiry or the loss of their page, and
 * ended rows are cleared when a later call prunes them.
 */
import type { ArtboardBatch, EditedResult } from '#shared/bridge/extensions.ts'
import { canonical } from '#shared/extensions/contract.ts'
import type { ClipboardAnswer, ExportReceipt, SelectedFile } from '#shared/extensions/editor/formats.ts'
import type { EditorJobResult } from '#shared/extensions/editor/jobs.ts'
import type { BrushLibrary } from '#shared/extensions/editor/parameters/types.ts'
import type { ExtensionSession } from '#shared/extensions/messages.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { ExtensionCanvasOwner } from '../canvas/canvas-owner.ts'
import type { Authorize, EditorServices } from '../canvas/editor-services.ts'
import type { BatchRecord, ResultRecord } from '../canvas/results.ts'
import { openSession } from './open-session.ts'
import { isImageEditor, refuse, type SessionNeeds, type SessionRow } from './session.ts'
import { createSubmitter, readRequestId } from './submissions.ts'

type Operation<Answer> = (event: PageEvent, request: UnknownRecord) => Promise<Answer>

/** Each takes the request as the page sent it, and rejects with a sentence for the user. */
export interface ExtensionSessions {
  readonly open: Operation<ExtensionSession>
  readonly submit: Operation<EditedResult>
  readonly submitBatch: Operation<ArtboardBatch>
  /**
   * Null means that nothing has been recorded for the session yet.
   */
  readonly inspect: Operation<ResultRecord | BatchRecord | null>
  readonly commit: Operation<EditedResult | ArtboardBatch>
  /**
   * Resolves even if the session is already gone or belongs to another page; it then changes
   * nothing.
   */
  readonly cancel: Operation<void>
  readonly processJob: Operation<EditorJobResult>
  readonly cancelJob: Operation<void>
  readonly advanceRevision: Operation<void>
  readonly selectFile: Operation<SelectedFile>
  readonly formatFile: Operation<unknown>
  readonly exportFile: Operation<ExportReceipt>
  readonly clipboard: Operation<ClipboardAnswer>
  readonly brushLibrary: Operation<BrushLibrary>
  /** Whether a session of the extension is open: it must not be replaced then. */
  readonly isActive: (extensionId: string) => boolean
}

/** What a session that resumes a batch may still do: draw the same artboards again. */
const RENDERING_ACTIONS = ['process', 'cancel-job', 'revision', 'cancel-format']
const RENDERING_JOBS = ['merge', 'mask', 'tone', 'warp']

/**
 * Keyed by the service names, so a service added to EditorServices does not compile until it has a
 * sentence here. Fonts are left out because they are not fetched through service.
 */
const MISSING_SERVICE: Readonly<Record<Exclude<keyof EditorServices, 'editorFonts'>, string>> = {
  editorJobs: '图片处理暂不可用。',
  editorFiles: '文件选择暂不可用。',
  editorFormats: '图像格式组件暂不可用。',
  editorExports: '图片导出暂不可用。',
  editorClipboard: '图片剪贴板暂不可用。',
  editorBrushes: '笔刷预设暂不可用。',
}

export function createExtensionSessions(options: Omit<SessionNeeds, 'now'> & Partial<SessionNeeds>): ExtensionSessions {
  // The options are spread last, so a clock given by the caller replaces Date.now.
  const needs: SessionNeeds = { now: Date.now, ...options }
  const { results, createOwner } = needs
  const rows = new Map<string, SessionRow>()
  const submitter = createSubmitter(needs, isLive)

  // Compares the row itself and not just its id, so a closed row that is still held by running
  // work counts as ended. At exactly expiresAt the session is over.
  function isLive(row: SessionRow): boolean {
    return rows.get(row.id) === row && needs.now() < row.expiresAt && !row.sender.isDestroyed()
  }

  function close(row: SessionRow): void {
    // Makes closing repeatable. The row leaves the map before anything is released, so a call that
    // comes back here during the release returns at once.
    if (rows.get(row.id) !== row) return
    rows.delete(row.id)
    needs.editorJobs?.close(row.id)
    needs.editorFormats?.close(row.id)
    row.release()
  }

  function prune(): void {
    // No timer runs here: an expired row keeps its resources until the next call that prunes.
    // Deleting from a Map while iterating over it is well defined.
    for (const row of rows.values()) if (!isLive(row)) close(row)
  }

  /** Every request proves anew that its page still shows the canvas for which the session was opened. */
  function sessionFor(event: PageEvent, request: UnknownRecord): { row: SessionRow; owner: ExtensionCanvasOwner } {
    prune()
    const row = rows.get(asText(request.sessionId))
    // A missing row gives undefined, which differs from the sender too, so an unknown id and
    // another page's session get the same answer.
    if (row?.sender !== event.sender) return refuse('扩展会话已结束，请重新打开。')
    const owner = createOwner(event, request)
    // The targets are separate objects, so their canonical text is compared instead of their
    // identity.
    if (canonical(owner.target) !== canonical(row.target)) refuse('画布已切换，原扩展不能修改新画布。')
    return { row, owner }
  }

  function editableSession(event: PageEvent, request: UnknownRecord): SessionRow {
    const { row } = sessionFor(event, request)
    const { action } = request
    const isReady = row.phase === 'ready' && (!row.resumeBatch || isOneOf(action, RENDERING_ACTIONS))
    // What could not be saved on the canvas can still be saved elsewhere.
    const isWayOut = action === 'export-file' && isOneOf(row.phase, ['failed', 'materialized', 'committed'])
    return isImageEditor(row) && (isReady || isWayOut) ? row : refuse('当前编辑会话暂不能处理图片。')
  }

  function service<Name extends keyof typeof MISSING_SERVICE>(name: Name): NonNullable<SessionNeeds[Name]> {
    return needs[name] ?? refuse(MISSING_SERVICE[name])
  }

  /** The gate before every request of the image editor, and the callback that asks it again. */
  function admitted(event: PageEvent, request: UnknownRecord) {
    const row = editableSession(event, request)
    // Repeats the whole gate, including expiry, canvas and phase, for services that go on after an
    // await. It throws when the session is no longer admitted, so its return value need not be
    // checked.
    const authorize: Authorize = () => editableSession(event, request) === row || refuse('图片编辑会话已变化。')
    return { row, authorize }
  }

  async function open(event: PageEvent, request: UnknownRecord): Promise<ExtensionSession> {
    prune()
    const { row, session } = await openSession(needs, event, request, { isLive, close })
    // Until this line isLive is false for the new row, because it looks the row up in the map.
    rows.set(row.id, row)
    return session
  }

  async function inspect(event: PageEvent, request: UnknownRecord) {
    const { row, owner } = sessionFor(event, request)
    // Reads without proving the source picture, so the outcome can still be looked up after that
    // picture has changed.
    return owner.withRoot(({ rootPath }) =>
      row.batch ? results.readBatch(rootPath, row) : results.readResult(rootPath, row),
    )
  }

  async function commit(event: PageEvent, request: UnknownRecord) {
    const { row, owner } = sessionFor(event, request)
    // Unlike inspect, this proves the source picture again before the canvas is touched.
    const result = await submitter.withSource<EditedResult | ArtboardBatch>(owner, row, (root) =>
      row.batch ? results.commitBatch(root, row) : results.commitResult(root, row),
    )
    // Reached when the commit has succeeded; a failure keeps the earlier phase, and commit can be
    // asked again.
    row.phase = 'committed'
    return result
  }

  async function processJob(event: PageEvent, request: UnknownRecord) {
    const { row, authorize } = admitted(event, request)
    const { job } = request
    // The gate has checked the action, and this checks the job inside it: for a resumed batch tone
    // passes and heal is refused.
    if (row.resumeBatch && !isOneOf(asRecord(job).operation, RENDERING_JOBS)) refuse('原批次只能继续渲染保存。')
    const { id: sessionId, extensionDigest, pkg } = row
    const { id: extensionId, hostApi } = pkg.manifest
    return service('editorJobs').run({ sessionId, extensionId, extensionDigest, hostApi }, job, authorize)
  }

  async function advanceRevision(event: PageEvent, request: UnknownRecord): Promise<void> {
    const { row } = admitted(event, request)
    const { revision } = request
    // Zero is accepted; negative numbers, fractions, NaN and numbers written as text are refused.
    if (!Number.isSafeInteger(revision) || (revision as number) < 0) refuse('编辑版本无效。')
    service('editorJobs').invalidate(row.id, revision as number)
  }

  return Object.freeze<ExtensionSessions>({
    open,
    inspect,
    commit,
    processJob,
    advanceRevision,
    async submit(event, request) {
      const { row, owner } = sessionFor(event, request)
      return submitter.submit(owner, row, request)
    },
    async submitBatch(event, request) {
      const { row, owner } = sessionFor(event, request)
      return submitter.submitBatch(owner, row, request)
    },
    async cancel({ sender }, request) {
      // Looks the row up directly, without comparing canvases, so a page can still close its
      // session after switching to another canvas.
      const row = rows.get(asText(request.sessionId))
      if (row?.sender === sender) close(row)
    },
    async cancelJob(event, request) {
      const { row } = admitted(event, request)
      service('editorJobs').cancel(row.id, readRequestId(request.requestId, '图片处理身份无效。'))
    },
    async selectFile(event, request) {
      const { row, authorize } = admitted(event, request)
      return service('editorFiles').select(row, request.purpose, authorize)
    },
    async formatFile(event, request) {
      const { row, authorize } = admitted(event, request)
      return service('editorFormats').perform(row, request, authorize)
    },
    async exportFile(event, request) {
      const { row, authorize } = admitted(event, request)
      return service('editorExports').perform(row, request, authorize)
    },
    async clipboard(event, request) {
      const { row, authorize } = admitted(event, request)
      return service('editorClipboard').perform(row, request, authorize)
    },
    async brushLibrary(event, request) {
      // The presets are asked for without the row, but the session still has to pass the gate.
      const { authorize } = admitted(event, request)
      return service('editorBrushes').perform(request, authorize)
    },
    isActive(extensionId) {
      // Without this, an expired session would still count as open and hold back a replacement of
      // its extension.
      prune()
      return [...rows.values()].some(({ pkg }) => pkg.manifest.id === extensionId)
    },
  })
}

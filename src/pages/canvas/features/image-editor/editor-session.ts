/*
 * Links an open editor surface with the canvas: requests go out under the session's id, and
 * finished pictures come back as nodes. A submit, a batch and a recovery share one path, which
 * checks that the source still stands, installs the nodes, saves the canvas and only then commits.
 * Jobs, formats, exports and the like pass through `forward` and leave the canvas alone. `isOpen`
 * ends the session's rights after closing, and `lastInstalledId` decides where the focus goes
 * then.
 */
import type { ArtboardBatch, EditedResult, SessionAction, SessionRequest } from '#shared/bridge/extensions.ts'
import { imageEditResultIds } from '#shared/canvas/derived/image-edit.ts'
import type { Point } from '#shared/canvas/types.ts'
import { orNull } from '#shared/kit/records.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { refuse, type EditorCanvas } from './editor-canvas.ts'
import { installEditedImageResult, installEditorArtboards } from './install-results.ts'
import type { EditorSurfaceProps, Relayed } from './ports.ts'

export interface SessionRecord extends Pick<EditorSurfaceProps, 'session' | 'displayContext'> {
  /** The image's source when the session opened; null for a blank design. */
  readonly before: string | null
  /**
   * Start of the row in which the artboards of a blank design are laid; a session opened from an
   * image carries 0, 0.
   */
  readonly anchor: Point
}

const FORWARDING_HOST_API = 3

/** What the editor surface may ask of the canvas while one session is open. */
export function createEditorSession(
  canvas: EditorCanvas,
  record: SessionRecord,
  onClosed: () => void,
): EditorSurfaceProps {
  const { session, displayContext, before, anchor } = record
  const { sessionId } = session
  let isOpen = true
  // Set only after a commit has succeeded, so a session that committed nothing gives the focus
  // back to the canvas.
  let lastInstalledId = ''

  const send = <Action extends SessionAction>(request: Relayed<Action>) =>
    canvas.send<Action>({ ...request, sessionId } as unknown as SessionRequest<Action>)

  function sourceStands(sourceNodeId: string | null): boolean {
    if (!isOpen || !canvas.isCurrent()) return false
    // A blank design accepts only results without a source: null against null stands, while null
    // against "photo", or a source text against null, does not.
    if (before === null || sourceNodeId === null) return before === sourceNodeId
    // Compares the source's content and not just its id: the same node with another file path no
    // longer stands.
    return canvas.canEditNode(sourceNodeId) && orNull(() => canvas.readSource(sourceNodeId)) === before
  }

  /** The main process refuses a commit whose nodes are not in the saved file. */
  async function saveAndCommit({ resultId }: EditedResult): Promise<void> {
    // If the save throws, no commit is sent but the nodes stay installed. `onRecover` can then
    // walk the same path again, because installing accepts a result that is already there.
    await canvas.saveFormally()
    await send({ action: 'commit' })
    lastInstalledId = imageEditResultIds(resultId).nodeId
    canvas.session.selectNode(lastInstalledId)
  }

  function acceptEditedResult(result: EditedResult): Promise<void> {
    // A single result always needs a source image; a blank design can only deliver a batch.
    if (before === null || !sourceStands(result.sourceNodeId)) refuse('原图或画布已变化，原提交已保留。')
    if (!installEditedImageResult(canvas.session, result, session.title))
      refuse('原结果尚未安装到画布，请核对保存结果。')
    return saveAndCommit(result)
  }

  function acceptArtboardBatch(batch: ArtboardBatch): Promise<void> {
    const [first] = batch.outputs
    // The first output speaks for the whole batch, since `installEditorArtboards` refuses outputs
    // with differing sources. It is also the one that gets committed, selected and later focused.
    if (!first || !sourceStands(first.sourceNodeId)) refuse('原图或画布已变化，画板结果已保留。')
    if (!installEditorArtboards(canvas.session, batch, anchor)) refuse('画板节点未能完整保存。')
    return saveAndCommit(first)
  }

  async function forward<Action extends SessionAction>(request: Relayed<Action>) {
    // Sessions with another host interface are refused only here; submitting, recovering and
    // closing use `send` directly and stay open to them.
    if (session.hostApi !== FORWARDING_HOST_API || !isOpen) refuse('图片编辑会话已变化。')
    return send<Action>(request)
  }

  return Object.freeze<EditorSurfaceProps>({
    session,
    displayContext,
    onUnsavedChange: canvas.onUnsavedChange,
    async onJob(request) {
      if (request.action === 'process') return (await forward(request)).job ?? refuse('图片处理没有返回结果。')
      await forward(request)
      return undefined
    },
    async onFormat(request) {
      if (request.action === 'format-convert') return (await forward(request)).format
      await forward(request)
      return undefined
    },
    onExport: async (request) => (await forward(request)).exported ?? refuse('导出没有返回回执。'),
    onFile: async (request) => (await forward(request)).file ?? refuse('文件读取没有返回结果。'),
    onBrushLibrary: async (request) => (await forward(request)).brushes ?? refuse('笔刷预设未返回结果。'),
    onClipboard: async (request) => (await forward(request)).clipboard ?? refuse('剪贴板未返回结果。'),
    async onSubmit({ requestId, bytes, state, document }) {
      // The first host interface has no document, and refuses even the member.
      const { result } = await send(withoutAbsent({ action: 'submit' as const, requestId, bytes, state, document }))
      await acceptEditedResult(result ?? refuse('未取得原图片结果。'))
    },
    async onSubmitBatch({ requestId, outputs, state, document }) {
      const { batch } = await send({ action: 'submit-batch', requestId, outputs, state, document })
      await acceptArtboardBatch(batch ?? refuse('画板结果未返回。'))
    },
    async onRecover() {
      const { record } = await send({ action: 'inspect' })
      // A staged record counts as no result, so nothing is installed for files that may not exist
      // yet.
      const result = record?.phase === 'staged' ? null : record?.result
      if (!result) return refuse('原保存结果尚未确认，请保留当前编辑数据。')
      await ('outputs' in result ? acceptArtboardBatch(result) : acceptEditedResult(result))
    },
    async onClose() {
      // Awaited before anything changes: when closing fails, `isOpen` stays true and the surface
      // stays up with its edits.
      await send({ action: 'close' })
      isOpen = false
      onClosed()
      if (lastInstalledId) canvas.focusAfterEdit(lastInstalledId)
      else canvas.focusCanvas()
    },
  })
}

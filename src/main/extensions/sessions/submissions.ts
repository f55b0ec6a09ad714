import { randomUUID } from 'node:crypto'
import type { ArtboardBatch, EditedResult } from '#shared/bridge/extensions.ts'
import { imageEditMatches } from '#shared/canvas/derived/image-edit.ts'
import { onlyWithId } from '#shared/canvas/derived/proofs.ts'
import { stateJson } from '#shared/extensions/contract.ts'
import { matches } from '#shared/kit/records.ts'
import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { sha256 } from '#primitives'
import { capturedBytes, type ExtensionCanvasOwner, sourceAsset } from '../canvas/canvas-owner.ts'
import { copyOfBytes, documentBytes, submissionDigest } from '../canvas/document-bytes.ts'
import { inspectAhead, MAX_IMAGE_BYTES } from '../canvas/image-bytes.ts'
import type { RootWork } from '../canvas/types.ts'
import { isImageEditor, refuse, type SessionNeeds, type SessionRow } from './session.ts'

const MAX_ARTBOARDS = 16
const REQUEST_ID = /^[A-Za-z0-9_-]{1,96}$/

export const readRequestId = (value: unknown, sentence: string): string =>
  matches(value, REQUEST_ID) ? value : refuse(sentence)

export interface Submitter {
  /** Runs while the root is held, once the source picture has been proven to be the one that was opened. */
  readonly withSource: <Value>(
    owner: ExtensionCanvasOwner,
    row: SessionRow,
    work: (root: RootWork) => Value,
  ) => Promise<Value>
  readonly submit: (owner: ExtensionCanvasOwner, row: SessionRow, request: UnknownRecord) => Promise<EditedResult>
  readonly submitBatch: (owner: ExtensionCanvasOwner, row: SessionRow, request: UnknownRecord) => Promise<ArtboardBatch>
}

/** A session ends in one submission. It may be repeated, with the same content, until its result is there. */
export function createSubmitter(
  { results, images }: Pick<SessionNeeds, 'results' | 'images'>,
  isLive: (row: SessionRow) => boolean,
): Submitter {
  const withSource: Submitter['withSource'] = (owner, row, work) => {
    const { nodeId, selection, sourceSha256 } = row
    const isPicture = nodeId !== null && selection !== null
    return owner.withRoot(
      (root, request) => {
        if (!isLive(row)) refuse('扩展会话已失效。')
        if (!isPicture) return work(root)
        const node = onlyWithId(root.readDraft().nodes, nodeId)
        if (!imageEditMatches(node, selection, sourceSha256)) refuse('原图片已变化，请核对后重新打开。')
        if (sha256(capturedBytes(request)) !== sourceSha256) refuse('原图片内容已变化。')
        return work(root)
      },
      isPicture ? [sourceAsset(nodeId, selection.path)] : undefined,
    )
  }

  /** Pictures that are finished can only be put on the canvas; the session can then make no other submission. */
  async function hasResult(owner: ExtensionCanvasOwner, row: SessionRow): Promise<boolean> {
    function read({ rootPath }: RootWork): boolean {
      if (!row.batch) return Boolean(results.readResult(rootPath, row)?.result)
      const record = results.readBatch(rootPath, row)
      return record !== null && record.phase !== 'staged'
    }
    return owner.withRoot(read).catch(() => true)
  }

  /** What failed without a result has not happened: the user can go on editing and save less, or elsewhere. */
  async function runSubmission<Result extends EditedResult | ArtboardBatch>(
    owner: ExtensionCanvasOwner,
    row: SessionRow,
    prepare: () => Promise<(root: RootWork) => Result>,
  ): Promise<Result> {
    let hasBegun = false
    const before = row.phase
    row.phase = 'submitting'
    try {
      const materialize = await prepare()
      const result = await withSource(owner, row, (root) => {
        hasBegun = true
        return materialize(root)
      })
      row.phase = 'materialized'
      return result
    } catch (failure) {
      // A repetition that fails takes nothing back of what the first attempt has left.
      if (before !== 'ready') row.phase = before
      else if (hasBegun && (await hasResult(owner, row))) row.phase = 'failed'
      else {
        // What was begun stays as it is, so another submission gets a place of its own.
        if (row.batch) row.replacementId ??= randomUUID()
        else row.resultId = randomUUID()
        Object.assign(row, { phase: 'ready', requestId: null, submissionDigest: null, batch: row.resumeBatch })
      }
      throw failure
    } finally {
      row.work = null
    }
  }

  async function submit(owner: ExtensionCanvasOwner, row: SessionRow, request: UnknownRecord): Promise<EditedResult> {
    const { hostApi } = row.pkg.manifest
    if (row.nodeId === null || row.batch) refuse('这份工程须沿画板批次保存。')
    if (hostApi === 1 && Object.hasOwn(request, 'document')) refuse('当前扩展接口不支持工程素材。')
    const document = documentBytes(request.document, hostApi)
    const requestId = readRequestId(request.requestId, '扩展提交身份无效。')
    const bytes = copyOfBytes(request.bytes) ?? refuse('扩展图片数据无效。')
    if (bytes.length === 0 || bytes.length > MAX_IMAGE_BYTES) refuse('扩展结果为空或超过32MB。')
    const { state } = request
    const digest = submissionDigest(bytes, stateJson(state), document)
    if (row.requestId !== null && (row.requestId !== requestId || row.submissionDigest !== digest)) {
      refuse('本次编辑已有提交，请先核对原结果。')
    }
    if (row.work) return row.work as Promise<EditedResult>

    Object.assign(row, { requestId, submissionDigest: digest })
    const work = runSubmission(owner, row, async () => {
      const inspectImage = await inspectAhead(images, [bytes])
      return (root) => results.materializeResult(root, row, { requestId, bytes, state, document, inspectImage })
    })
    row.work = work
    return work
  }

  async function submitBatch(
    owner: ExtensionCanvasOwner,
    row: SessionRow,
    { requestId, outputs, state, document }: UnknownRecord,
  ): Promise<ArtboardBatch> {
    if (!isImageEditor(row) || (row.requestId !== null && !row.batch)) refuse('当前会话不能批量保存。')
    if (row.work) refuse('画板正在保存。')
    if (row.requestId !== null && row.requestId !== requestId) refuse('已有画板提交，不能替换请求。')

    Object.assign(row, { batch: true, requestId })
    const work = runSubmission(owner, row, async () => {
      const pictures = asList(outputs)
        .slice(0, MAX_ARTBOARDS)
        .flatMap((output) => {
          const { bytes } = asRecord(output)
          return bytes instanceof ArrayBuffer ? new Uint8Array(bytes) : []
        })
      const inspectImage = await inspectAhead(images, pictures)
      return (root) => results.materializeBatch(root, row, { requestId, outputs, state, document }, inspectImage)
    })
    row.work = work
    const batch = await work
    // Artboards that are no longer the staged ones are saved under an id of their own.
    row.resultId = batch.batchId
    return batch
  }

  return Object.freeze({ withSource, submit, submitBatch })
}

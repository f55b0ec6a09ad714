/*
 * Saves a group of artboards as one unit, whose record moves from staged to materialized to
 * committed. A submission is checked and digested, its record is published as staged, then its
 * files and a pending pointer are written and read back before the record advances. Committing
 * also demands that the canvas draft holds every output. The pointer leads a later session on the
 * same picture to an unfinished batch. No state is kept in memory between calls: each one reads
 * the canvas folder again, and `guard` is called ahead of the writes.
 */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ArtboardBatch } from '#shared/bridge/extensions.ts'
import {
  cleanImageEditSource,
  imageEditResultIds,
  verifyEditedImageInstalled,
} from '#shared/canvas/derived/image-edit.ts'
import { canonical, IMAGE_EDITOR_ID, record, stateJson } from '#shared/extensions/contract.ts'
import { matches, orNull } from '#shared/kit/records.ts'
import { asList, asRecord, isOneOf } from '#shared/kit/values.ts'
import { sha256 } from '#primitives'
import { copyOfBytes, documentBytes } from '../canvas/document-bytes.ts'
import { MAX_IMAGE_BYTES } from '../canvas/image-bytes.ts'
import type { BatchRecord, BatchSubmission, ResultNeeds } from '../canvas/results.ts'
import type { CanvasTarget, EditedSession, InspectImage, RootWork } from '../canvas/types.ts'
import { atomicWrite } from '../packages/atomic-write.ts'
import {
  BASE_EXTENSIONS,
  editDocument,
  hasRoomFor,
  makeDocumentFolder,
  makeResultFolder,
  readBytes,
  readEditable,
  readRecord,
  resultPath,
  verifyFiles,
  writeRecord,
} from './result-files.ts'
import { isWholeOrAbsent } from './single-results.ts'

type Output = ArtboardBatch['outputs'][number]

/**
 * The content of `result.json`. `identity` ties the batch to its session, and `digest` tells a
 * repeated submission from a different one.
 */
interface StoredBatch extends BatchRecord {
  readonly schemaVersion: 1
  readonly identity: BatchRecord['identity'] & {
    readonly sourceNodeId: string | null
    readonly sourceSha256: string
    readonly target: CanvasTarget
  }
  readonly digest: string
}

interface CheckedArtboard extends Pick<Output, 'artboardId' | 'name' | 'contentSha256' | 'width' | 'height'> {
  readonly bytes: Buffer
}

/**
 * `totalBytes` leaves out the base picture, which `materializeBatch` adds when it checks the free
 * space.
 */
interface CheckedBatch {
  readonly requestId: string
  readonly stateText: string
  readonly document: Buffer
  readonly outputs: readonly CheckedArtboard[]
  readonly totalBytes: number
  readonly digest: string
}

/**
 * Also the limit by which `hasOutputs` judges stored records, so lowering it would make larger
 * batches already on disk unreadable.
 */
const MAX_ARTBOARDS = 16
/** State, document and artboards together. */
const MAX_TOTAL = 134_217_728
const MAX_RECORD_BYTES = 262_144
const MAX_POINTER_BYTES = 4_096
const REQUEST_ID = /^[A-Za-z0-9_-]{1,96}$/
const ARTBOARD_ID = /^[A-Za-z0-9-]{1,80}$/
/**
 * Refuses control characters, but lets a name of blanks through; `readArtboard` tests for that
 * separately.
 */
const NAME = /^[^\u0000-\u001f\u007f]{1,160}$/

/**
 * Typed `never`, so it can stand after `??` or in a `return` and still narrow the types.
 */
function refuse(sentence: string): never {
  throw new Error(sentence)
}

/** The same batch and artboard always have the same id. */
export function outputId(batchId: string, artboardId: string): string {
  // The zero bytes keep the parts apart: without them, batch `ab` with artboard `c` would hash
  // like `a` with `bc`.
  const hash = createHash('sha256').update(`image-editor-batch-v1\0${batchId}\0${artboardId}`).digest()
  // Sets the version and variant bits of a version 4 UUID. A seventh byte of 0xb7 becomes 0x47,
  // and a ninth of 0x1f becomes 0x9f.
  hash[6] = (hash[6]! & 0x0f) | 0x40
  hash[8] = (hash[8]! & 0x3f) | 0x80
  return hash.toString('hex', 0, 16).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

/**
 * `seen` is shared by the whole batch, so a second artboard with the same id is refused. Ids must
 * be unique because `outputId` derives the result id from them.
 */
function readArtboard(value: unknown, seen: Set<string>): Omit<CheckedArtboard, 'width' | 'height' | 'contentSha256'> {
  const { artboardId, name, bytes } = record(value, ['artboardId', 'name', 'bytes'])
  const isNamed = matches(name, NAME) && name.trim() !== ''
  if (!matches(artboardId, ARTBOARD_ID) || seen.has(artboardId) || !isNamed) return refuse('画板保存信息无效。')
  seen.add(artboardId)
  // A resizable buffer has no fixed length to check. The size is tested before copying, so an
  // oversized picture is never duplicated.
  const isFixed = bytes instanceof ArrayBuffer && !(bytes as { readonly resizable?: boolean }).resizable
  const copy = isFixed && bytes.byteLength > 0 && bytes.byteLength <= MAX_IMAGE_BYTES ? copyOfBytes(bytes) : null
  return { artboardId, name, bytes: copy ?? refuse('画板图片为空或超过32MB。') }
}

function checkBatch(request: BatchSubmission, inspectImage: InspectImage): CheckedBatch {
  const { requestId } = request
  const given = asList(request.outputs)
  if (!matches(requestId, REQUEST_ID) || given.length === 0 || given.length > MAX_ARTBOARDS) {
    return refuse('画板保存数量或身份无效。')
  }
  const stateText = stateJson(request.state)
  const document = documentBytes(request.document, 3)!
  // Counted in UTF-8 bytes, not characters, because that is what the state takes on disk.
  let totalBytes = Buffer.byteLength(stateText) + document.length
  const seen = new Set<string>()
  const outputs = given.map((value) => {
    const artboard = readArtboard(value, seen)
    totalBytes += artboard.bytes.length
    // Tested after each artboard, so a batch that grows too large stops before its remaining
    // pictures are copied and inspected.
    if (totalBytes > MAX_TOTAL) refuse('本组画板超过128MB，请减少导出画板。')
    const { width, height } = inspectImage(artboard.bytes, true)
    return { ...artboard, width, height, contentSha256: sha256(artboard.bytes) }
  })
  // Width and height are left out since they follow from the bytes. The list keeps its order, so
  // the same artboards in another order make another digest.
  const identified = outputs.map(({ artboardId, name, contentSha256 }) => ({ artboardId, name, contentSha256 }))
  const digest = sha256(
    canonical({ requestId, state: sha256(stateText), document: sha256(document), outputs: identified }),
  )
  return { requestId, stateText, document, outputs, totalBytes, digest }
}

export function createArtboardBatches({ readPackage }: ResultNeeds) {
  // The id may come from a pointer file and is therefore unknown. It must pass
  // `imageEditResultIds` before it is used as a folder name.
  function recordPath(rootPath: string, batchId: unknown): string {
    imageEditResultIds(batchId)
    return resultPath(rootPath, 'batches', batchId as string, 'result.json')
  }

  // One pointer for each picture and target. Blank designs have a null node, so all those of one
  // canvas share a single pointer.
  const pointerName = (nodeId: string | null, target: CanvasTarget) => `${sha256(canonical({ nodeId, target }))}.json`

  const identityOf = (session: EditedSession): StoredBatch['identity'] => ({
    batchId: session.resultId,
    extensionDigest: session.extensionDigest,
    sourceNodeId: session.nodeId,
    sourceSha256: session.sourceSha256,
    target: session.target,
  })

  // The record comes from disk, whatever its type claims, so its shape is read loosely and a
  // malformed one counts as having no outputs.
  function hasOutputs({ result }: StoredBatch): boolean {
    const { length } = asList(asRecord(result).outputs)
    return length > 0 && length <= MAX_ARTBOARDS
  }

  // Null means that nothing was saved under this id. A record that does not match the session
  // throws instead, so that no caller takes the place for free and overwrites it.
  function readBatch(rootPath: string, session: EditedSession): StoredBatch | null {
    const stored = readRecord(rootPath, recordPath(rootPath, session.resultId), MAX_RECORD_BYTES) as StoredBatch | null
    if (stored === null) return null
    const isOwn =
      stored.schemaVersion === 1 &&
      canonical(stored.identity) === canonical(identityOf(session)) &&
      ['staged', 'materialized', 'committed'].includes(stored.phase) &&
      asRecord(stored.result).batchId === session.resultId &&
      hasOutputs(stored)
    return isOwn ? stored : refuse('画板保存记录不一致，原文件已保留。')
  }

  // Callers that pass no `beforePublish` run `guard` directly before this call.
  function publish(rootPath: string, stored: StoredBatch, beforePublish?: () => void): StoredBatch {
    writeRecord(recordPath(rootPath, stored.identity.batchId), stored, beforePublish)
    return stored
  }

  function verifyOutputs(rootPath: string, { result }: StoredBatch): void {
    for (const output of result.outputs) verifyFiles(rootPath, output)
  }

  /** The batch to which the pointer of this picture, or of the canvas's blank designs, leads. */
  function readPending({ rootPath }: RootWork, target: CanvasTarget, nodeId: string | null): StoredBatch | null {
    const pointer = readRecord(
      rootPath,
      resultPath(rootPath, 'pending-batches', pointerName(nodeId, target)),
      MAX_POINTER_BYTES,
    )
    const batchId = pointer === null ? null : record(pointer, ['batchId']).batchId
    if (batchId === null) return null
    const stored = readRecord(rootPath, recordPath(rootPath, batchId), MAX_RECORD_BYTES) as StoredBatch | null
    // Pointers are not removed after a commit. One that leads to a committed batch, or to no
    // record at all, simply blocks nothing.
    if (!stored || stored.phase === 'committed') return null
    const { identity, phase } = stored
    // The extension digest is not compared here, unlike in `readBatch`: the pending batch may come
    // from another version of the extension.
    const isSound =
      stored.schemaVersion === 1 &&
      asRecord(identity).batchId === batchId &&
      asRecord(stored.result).batchId === batchId &&
      canonical(identity.target) === canonical(target) &&
      identity.sourceNodeId === nodeId &&
      hasOutputs(stored)
    if (!isSound) return refuse('原画板保存记录不一致。')
    return isOneOf(phase, ['staged', 'materialized']) ? stored : refuse('原画板保存状态无效。')
  }

  /** Throws when the batch cannot be finished any more: then it neither blocks another nor is it taken up. */
  function proveFinishable(root: RootWork, session: EditedSession, stored: StoredBatch): StoredBatch | null {
    const { rootPath, guard } = root
    // The picture has changed since the batch was drawn, so the batch no longer belongs to it.
    if (stored.identity.sourceSha256 !== session.sourceSha256) return null
    const { manifest } = readPackage(stored.identity.extensionDigest)
    // Checking the first output is enough for the editing data, because `planOf` gives all outputs
    // the same base and document files.
    readEditable(rootPath, stored.result.outputs[0]!.extensionSource, manifest)
    const isWritten = stored.result.outputs.every(({ filePath }) => existsSync(filePath))
    // Some pictures are missing, so the batch stays staged and has to be drawn again. If all are
    // there, the save stopped just before its last record; the files are verified and the record
    // is advanced below.
    if (stored.phase === 'staged' && !isWritten) return stored
    verifyOutputs(rootPath, stored)
    if (!isWholeOrAbsent(root, stored.result.outputs)) return null
    if (stored.phase === 'materialized') return stored
    guard()
    return publish(rootPath, { ...stored, phase: 'materialized' })
  }

  function findPendingBatch(root: RootWork, session: EditedSession): StoredBatch | null {
    const stored = readPending(root, session.target, session.nodeId)
    if (!stored) return null
    const finishable = orNull(() => proveFinishable(root, session, stored))
    // `orNull` also swallows a refusal by the guard inside `proveFinishable`. Calling the guard
    // again out here lets that refusal reach the caller.
    root.guard()
    return finishable
  }

  // Makes the folder but writes no file. The same session and batch give the same paths, ids and
  // digests, which lets `materializeBatch` compare a new plan with a stored one.
  function planOf(session: EditedSession, batch: CheckedBatch, rootPath: string): [StoredBatch, Buffer, string] {
    const { resultId: batchId, nodeId: sourceNodeId, pkg, baseBytes, baseMime } = session
    const extension = BASE_EXTENSIONS[baseMime] ?? refuse('工程底图格式无效。')
    const folder = makeDocumentFolder(rootPath, batchId)
    const document = editDocument(session, batch.stateText, batch.document)
    const { id: extensionId, version: extensionVersion, documentVersion } = pkg.manifest
    const shared = {
      extensionId,
      extensionVersion,
      documentVersion,
      sourceNodeId,
      baseImagePath: join(folder, `base.${extension}`),
      baseImageSha256: sha256(baseBytes),
      documentPath: join(folder, 'document.json'),
      documentSha256: sha256(document),
      documentBinaryPath: join(folder, 'document.bin'),
      documentBinarySha256: sha256(batch.document),
    }
    // Files are numbered from one in the order of submission: the first artboard becomes
    // `output-1.png`.
    const outputs = batch.outputs.map(({ bytes, ...artboard }, index): Output => {
      const resultId = outputId(batchId, artboard.artboardId)
      return {
        ...artboard,
        resultId,
        sourceNodeId,
        filePath: join(folder, `output-${index + 1}.png`),
        sizeBytes: bytes.length,
        extensionSource: cleanImageEditSource({ ...shared, resultId }),
      }
    })
    const { requestId, digest } = batch
    const identity = identityOf(session)
    return [
      { schemaVersion: 1, identity, requestId, digest, phase: 'staged', result: { batchId, outputs } },
      document,
      folder,
    ]
  }

  /** A file that is there already must be the very same; a missing one is written. */
  function put({ rootPath, guard }: RootWork, folder: string, destination: string, bytes: Buffer): void {
    guard()
    // This is what lets an interrupted save be repeated: files already written are checked by
    // digest and kept, and a different one throws instead of being replaced.
    if (existsSync(destination)) readBytes(rootPath, destination, bytes.length, sha256(bytes))
    else atomicWrite({ root: folder, destination, bytes, beforePublish: guard })
  }

  // The order matters. The base and document files come before the pointer, so whoever follows the
  // pointer can already read the editing data. The pictures come last: a save stopped among them
  // is found as staged, while one stopped before the pointer is not found and blocks nobody.
  function writeFiles(root: RootWork, session: EditedSession, batch: CheckedBatch, plan: ReturnType<typeof planOf>) {
    const [{ identity, result }, document, folder] = plan
    const { baseImagePath, documentPath, documentBinaryPath } = result.outputs[0]!.extensionSource
    put(root, folder, baseImagePath, session.baseBytes)
    put(root, folder, documentPath, document)
    put(root, folder, documentBinaryPath!, batch.document)
    const pointers = makeResultFolder(root.rootPath, 'pending-batches')
    const pointer = join(pointers, pointerName(identity.sourceNodeId, identity.target))
    // Replaces an earlier pointer for the same picture. `materializeBatch` has by then ruled out
    // that it leads to another unfinished batch.
    writeRecord(pointer, { batchId: identity.batchId }, root.guard)
    for (const [index, { filePath }] of result.outputs.entries()) {
      put(root, folder, filePath, batch.outputs[index]!.bytes)
    }
  }

  // Can be repeated with the same request: a staged batch is continued, and a later one is
  // verified and returned without writing. A different request under the same id is refused,
  // unless the batch is still staged and the session carries a replacement id.
  function materializeBatch(
    root: RootWork,
    given: EditedSession,
    request: BatchSubmission,
    inspectImage: InspectImage,
  ): ArtboardBatch {
    const { rootPath, guard } = root
    const { id, hostApi, documentVersion } = given.pkg.manifest
    if (id !== IMAGE_EDITOR_ID || hostApi !== 3 || documentVersion !== 2) refuse('当前编辑接口不支持批量保存。')
    const batch = checkBatch(request, inspectImage)
    const isSame = ({ requestId, digest }: StoredBatch) => requestId === batch.requestId && digest === batch.digest

    const staged = readBatch(rootPath, given)
    const mayReplace = staged?.phase === 'staged' && given.replacementId !== null
    if (staged && !isSame(staged) && !mayReplace) refuse('已有另一份画板提交，原结果已保留。')
    // Drawn again by a newer editor, the artboards may differ from the staged ones by a byte.
    const session = staged && !isSame(staged) ? { ...given, resultId: given.replacementId! } : given
    // The replacement id may itself have been used by an interrupted attempt, so its record is
    // read and compared too.
    const earlier = session === given ? staged : readBatch(rootPath, session)
    if (earlier && !isSame(earlier)) refuse('已有另一份画板提交，原结果已保留。')
    if (earlier && earlier.phase !== 'staged') {
      verifyOutputs(rootPath, earlier)
      return earlier.result
    }
    // The whole size is demanded even when a continued batch already has some of its files.
    if (!hasRoomFor(rootPath, batch.totalBytes + session.baseBytes.length)) refuse('磁盘空间不足，画板未保存。')

    makeResultFolder(rootPath, 'batches', session.resultId)
    const plan = planOf(session, batch, rootPath)
    const [planned] = plan
    // A continued save must lead to exactly the recorded files, since the staged record is not
    // written again.
    if (earlier && canonical(earlier.result) !== canonical(planned.result)) refuse('画板文件计划发生变化。')
    guard()
    const pending = findPendingBatch(root, session)
    // The pointer may lead to this very batch under its first id or its replacement id; neither
    // counts as another.
    const isOther = pending !== null && ![given.resultId, session.resultId].includes(pending.identity.batchId)
    // A staged batch whose session has ended can only be drawn again, which a new session offers first.
    if (isOther) refuse('原画板提交尚未确认，不能重复保存。')
    // The staged record goes to disk before any file, so that the pointer never leads to a missing
    // record.
    if (!earlier) publish(rootPath, planned, guard)
    writeFiles(root, session, batch, plan)
    verifyOutputs(rootPath, planned)
    guard()
    return publish(rootPath, { ...planned, phase: 'materialized' }).result
  }

  // Can be repeated: a committed batch is verified against its files and the draft again, but its
  // record is not rewritten.
  function commitBatch(root: RootWork, session: EditedSession): ArtboardBatch {
    const stored = readBatch(root.rootPath, session)
    if (!stored || stored.phase === 'staged') return refuse('画板文件尚未完整保存。')
    verifyOutputs(root.rootPath, stored)
    const draft = root.readDraft()
    if (!stored.result.outputs.every((output) => verifyEditedImageInstalled(draft, output))) {
      refuse('画板节点尚未完成保存。')
    }
    // The guard runs after the slow reading and directly before the record changes.
    root.guard()
    if (stored.phase !== 'committed') publish(root.rootPath, { ...stored, phase: 'committed' })
    return stored.result
  }

  return { readBatch, findPendingBatch, materializeBatch, commitBatch }
}

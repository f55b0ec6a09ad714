/*
 * Saves the picture of one edit session so that an interrupted save can be taken up later. A
 * submission is recorded as staged, pointed to from the pending folder, written out as files,
 * verified and then recorded as materialized. Committing comes last and needs the result on the
 * saved canvas. The functions share no memory between calls: the record, found by result id, and
 * the pointer, found by extension and picture, carry everything from one call to the next.
 */
import { join } from 'node:path'
import type { EditedResult } from '#shared/bridge/extensions.ts'
import {
  cleanImageEditSource,
  imageEditResultIds,
  type ImageEditSelection,
  verifyEditedImageInstalled,
} from '#shared/canvas/derived/image-edit.ts'
import { withId } from '#shared/canvas/derived/proofs.ts'
import { canonical, record, stateJson } from '#shared/extensions/contract.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, withoutAbsent } from '#shared/kit/values.ts'
import { writeImportedArtifactBuffer } from '#main/storage/projects/artifacts/artifact-writes.ts'
import { sha256 } from '#primitives'
import { submissionDigest } from '../canvas/document-bytes.ts'
import type { ResultNeeds, ResultRecord, Submission } from '../canvas/results.ts'
import type { EditedSession, RootWork } from '../canvas/types.ts'
import { atomicWrite } from '../packages/atomic-write.ts'
import {
  BASE_EXTENSIONS,
  editDocument,
  hasRoomFor,
  makeDocumentFolder,
  makeResultFolder,
  readRecord,
  resultPath,
  verifyFiles,
  writeRecord,
} from './result-files.ts'

/**
 * The source fields and the inherited digest tie a record to its session. `result` stays null
 * while the state is `staged` and is filled on the step to `materialized`; `committed` changes
 * nothing but the state.
 */
interface StoredResult extends ResultRecord {
  readonly schemaVersion: 1
  readonly sourceNodeId: string
  readonly sourceSelection: ImageEditSelection
  readonly sourceSha256: string
  readonly submissionDigest: string
}

const MAX_RECORD_BYTES = 65_536
const MAX_POINTER_BYTES = 4_096

/** Named by an id of the one form, so no record path leaves its folder. */
function recordPath(rootPath: string, resultId: unknown): string {
  // Called for its check alone, since the id may come straight out of a pointer file and is still
  // unknown when the cast below is made.
  imageEditResultIds(resultId)
  return resultPath(rootPath, resultId as string, 'result.json')
}

/**
 * The NUL keeps the two ids apart: `a` with `bc` and `ab` with `c` would otherwise hash alike.
 * Hashing also keeps the ids' own characters out of the file name.
 */
const pointerName = (extensionId: string, nodeId: string) => `${sha256(`${extensionId}\0${nodeId}`)}.json`

/** All of its nodes are on the saved canvas, or none is. What the user has taken apart cannot be finished. */
export function isWholeOrAbsent(root: RootWork, results: readonly EditedResult[]): boolean {
  // One draft serves both tests, so they cannot disagree about the canvas. Of three results, none
  // present gives true, two present gives false, and three present gives true only if each one
  // also verifies. An empty list counts as absent.
  const draft = root.readDraft()
  const present = results.filter(({ resultId }) => withId(draft.nodes, imageEditResultIds(resultId).nodeId).length > 0)
  return (
    present.length === 0 ||
    (present.length === results.length && results.every((result) => verifyEditedImageInstalled(draft, result)))
  )
}

export function createSingleResults({ readPackage }: ResultNeeds) {
  // Null means that nothing was submitted under this result id yet.
  function readResult(rootPath: string, session: EditedSession): StoredResult | null {
    const stored = readRecord(rootPath, recordPath(rootPath, session.resultId), MAX_RECORD_BYTES)
    if (stored === null) return null
    const { schemaVersion, resultId, extensionDigest, sourceNodeId, sourceSha256 } = asRecord(stored)
    const isOwn =
      schemaVersion === 1 &&
      resultId === session.resultId &&
      extensionDigest === session.extensionDigest &&
      sourceNodeId === session.nodeId &&
      sourceSha256 === session.sourceSha256
    // Throws instead of answering null, because null would let `materializeResult` stage a new
    // record over this one.
    if (!isOwn) throw new Error('原扩展提交记录身份冲突。')
    return stored as StoredResult
  }

  /** The unconfirmed record to which the pointer of this extension and picture leads. */
  function readPending(rootPath: string, extensionId: string, nodeId: string): StoredResult | null {
    const pointer = readRecord(
      rootPath,
      resultPath(rootPath, 'pending', pointerName(extensionId, nodeId)),
      MAX_POINTER_BYTES,
    )
    if (pointer === null) return null
    const { schemaVersion, resultId } = record(pointer, ['schemaVersion', 'resultId'])
    if (schemaVersion !== 1) throw new Error('原编辑提交指针无效，已保留记录。')
    // A pointer may hold null in place of an id and then leads to nothing.
    if (resultId === null) return null
    const stored = readRecord(rootPath, recordPath(rootPath, resultId), MAX_RECORD_BYTES) as StoredResult | null
    // The record is written before its pointer. One that is gone was taken away by somebody, and blocks nothing.
    if (!stored || stored.state === 'committed') return null
    // Null for a record that is only staged, as it has no result to name an extension. The check
    // below accepts that.
    const ownSource = stored.result && asRecord(stored.result.extensionSource).extensionId
    const isSound =
      stored.schemaVersion === 1 &&
      stored.resultId === resultId &&
      stored.sourceNodeId === nodeId &&
      (ownSource === null || ownSource === extensionId)
    if (!isSound) throw new Error('原编辑提交身份无效，记录已保留。')
    return stored
  }

  /** A staged record has no session left, and one whose picture, files or package have changed can never be finished. */
  function findPending(root: RootWork, session: EditedSession): StoredResult | null {
    if (session.nodeId === null) return null
    const stored = readPending(root.rootPath, session.pkg.manifest.id, session.nodeId)
    // Skips staged records, which have no files to take up, and the session's own record, which is
    // not an earlier result.
    if (!stored?.result || stored.resultId === session.resultId) return null
    const { result } = stored
    const isOfSamePicture =
      stored.sourceSha256 === session.sourceSha256 && canonical(stored.sourceSelection) === canonical(session.selection)
    const canBeFinished =
      isOfSamePicture &&
      orNull(() => {
        // Both calls matter here only for throwing. `orNull` turns a throw into null, so the
        // comparison with true rejects a failure and a half-present result alike.
        readPackage(stored.extensionDigest)
        verifyFiles(root.rootPath, result)
        return isWholeOrAbsent(root, [result])
      }) === true
    return canBeFinished ? stored : null
  }

  /** Writes the picture, its base and its editing files, and answers what describes them. */
  function writeFiles(
    { rootPath }: RootWork,
    session: EditedSession,
    { bytes, document, inspectImage }: Submission,
    stateText: string,
  ): EditedResult {
    const { resultId, nodeId, pkg, baseBytes, baseMime } = session
    const { id, version, documentVersion, title } = pkg.manifest
    const write = (content: Buffer, extension: string, suffix: string) =>
      writeImportedArtifactBuffer(
        { projectFolderPath: rootPath },
        content,
        'image',
        extension,
        `${title}-${suffix}.${extension}`,
      )
    // The base is stored beside the result as an artifact of its own. Its extension follows its
    // MIME type, while the result is always written as png.
    const baseImagePath = write(baseBytes, BASE_EXTENSIONS[baseMime]!, '底图')
    const filePath = write(bytes, 'png', '编辑结果')

    const folder = document ? makeDocumentFolder(rootPath, resultId) : makeResultFolder(rootPath, resultId)
    const put = (name: string, content: Buffer): string => {
      const destination = join(folder, name)
      atomicWrite({ root: folder, destination, bytes: content })
      return destination
    }
    // Without a document this path and its digest stay undefined, and `withoutAbsent` keeps them
    // out of the source description.
    const documentBinaryPath = document ? put('document.bin', document) : undefined
    // Held in a variable so that the digest below is taken from the very content put on disk.
    const written = editDocument(session, stateText, document)
    const documentPath = put('document.json', written)
    const { width, height } = inspectImage(bytes, true)
    return {
      resultId,
      sourceNodeId: nodeId,
      filePath,
      contentSha256: sha256(bytes),
      width,
      height,
      sizeBytes: bytes.length,
      extensionSource: cleanImageEditSource(
        withoutAbsent({
          resultId,
          extensionId: id,
          extensionVersion: version,
          documentVersion,
          sourceNodeId: nodeId,
          baseImagePath,
          baseImageSha256: sha256(baseBytes),
          documentPath,
          documentSha256: sha256(written),
          documentBinaryPath,
          documentBinarySha256: document ? sha256(document) : undefined,
        }),
      ),
    }
  }

  // Repeating a request is harmless: the same request id with the same digest gets the stored
  // result back once its files verify. If the earlier try got no further than staged, the files
  // are written anew under the same result id.
  function materializeResult(root: RootWork, session: EditedSession, submission: Submission): EditedResult {
    const { rootPath, guard } = root
    const { requestId, bytes, state, document, inspectImage } = submission
    const { resultId, extensionDigest, nodeId, selection, sourceSha256, baseBytes } = session
    const stateText = stateJson(state)
    const digest = submissionDigest(bytes, stateText, document)
    const earlier = readResult(rootPath, session)
    // A session has room for one submission. Another request id, or the same id with other bytes,
    // state or document, is refused before anything is written.
    if (earlier && (earlier.requestId !== requestId || earlier.submissionDigest !== digest)) {
      throw new Error('当前编辑会话已有另一份提交，请核对原结果。')
    }
    if (earlier?.result) {
      verifyFiles(rootPath, earlier.result)
      return earlier.result
    }
    // Must come before the pointer is written below, since both sessions would use the same
    // pointer file and the earlier result could no longer be found.
    if (findPending(root, session)) throw new Error('这张图片还有未确认的编辑结果，请先接回原结果。')
    inspectImage(bytes, true)
    // Counts the state in bytes, not characters: a Chinese character is one in `length` but three
    // in UTF-8. A picture of 3,000,000 bytes, a base of 2,000,000 and a state of 500 without a
    // document need 5,000,500.
    const needed = bytes.length + baseBytes.length + Buffer.byteLength(stateText) + (document?.length ?? 0)
    if (!hasRoomFor(rootPath, needed)) throw new Error('磁盘空间不足，扩展图片未保存。')

    makeResultFolder(rootPath, resultId)
    const pending = makeResultFolder(rootPath, 'pending')
    const staged: StoredResult = {
      schemaVersion: 1,
      resultId,
      extensionDigest,
      sourceNodeId: nodeId!,
      sourceSelection: selection!,
      sourceSha256,
      requestId,
      submissionDigest: digest,
      state: 'staged',
      result: null,
    }
    const file = recordPath(rootPath, resultId)
    writeRecord(file, staged)
    // A stop before this line leaves a staged record that no pointer leads to, so it does not
    // block a later session.
    writeRecord(join(pending, pointerName(session.pkg.manifest.id, nodeId!)), { schemaVersion: 1, resultId })
    guard()
    const result = writeFiles(root, session, submission, stateText)
    verifyFiles(rootPath, result)
    // If this or anything since staging throws, the record keeps its null result, and
    // `findPending` passes over it.
    guard()
    // Written only after the files verify, so a record with a result describes files that were
    // complete. Request id and digest are carried over, which lets a repeat be recognised.
    writeRecord(file, { ...staged, state: 'materialized', result })
    return result
  }

  function commitResult(root: RootWork, session: EditedSession): EditedResult {
    const stored = readResult(root.rootPath, session)
    if (!stored?.result) throw new Error('原扩展产物尚未确认。')
    const { result } = stored
    verifyFiles(root.rootPath, result)
    if (!verifyEditedImageInstalled(root.readDraft(), result)) {
      throw new Error('扩展产物尚未完成正式画布保存，请核对原结果。')
    }
    // A second commit verifies again but writes nothing. The pointer can stay where it is, because
    // `readPending` treats a committed record as nothing pending.
    if (stored.state !== 'committed') {
      writeRecord(recordPath(root.rootPath, session.resultId), { ...stored, state: 'committed' })
    }
    return result
  }

  return { readResult, findPending, materializeResult, commitResult }
}

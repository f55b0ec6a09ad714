import { randomBytes, randomUUID } from 'node:crypto'
import type { ImageEditSource } from '#shared/canvas/types.ts'
import { type ExtensionManifest, IMAGE_EDITOR_ID } from '#shared/extensions/contract.ts'
import type { Box } from '#shared/extensions/editor/jobs.ts'
import type { ExtensionInput, ExtensionSession } from '#shared/extensions/messages.ts'
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { orNull } from '#shared/kit/records.ts'
import { asText, type UnknownRecord } from '#shared/kit/values.ts'
import { detectImageMimeType } from '#main/media/types/generated-media-validation.ts'
import { sha256InTurns } from '#main/platform/files/large-bytes.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { ExtensionCanvasOwner } from '../canvas/canvas-owner.ts'
import { readImageHeader } from '../canvas/image-bytes.ts'
import type { BatchRecord, EditableDocument, ExtensionResults } from '../canvas/results.ts'
import type { EditedSession, RootWork } from '../canvas/types.ts'
import { entryUrlOf } from '../packages/resources.ts'
import { isSentence } from './answers.ts'
import { arrayBufferOf } from '#shared/extensions/byte-buffers.ts'
import { isImageEditor, refuse, type SessionNeeds, type SessionRow } from './session.ts'

/** By host interface. Use does not extend it. */
const LIFETIME_MS = { 1: 1_800_000, 2: 28_800_000, 3: 28_800_000 }
const EDITABLE_TYPES = ['image/png', 'image/jpeg', 'image/webp']

/** What is edited, before its session has a token, an end and a place in the table. */
interface Subject {
  readonly edited: EditedSession
  /** Of a blank design. */
  readonly bounds: Box | null
  /** What an earlier edit has left. */
  readonly editable: Pick<EditableDocument, 'state' | 'document'> | null
  /** An earlier result is finished and only has to be put on the canvas. */
  readonly recover: boolean
  /** Artboards whose saving was broken off. */
  readonly staged: BatchRecord | null
}

type Identity = Pick<EditedSession, 'resultId' | 'pkg' | 'extensionDigest' | 'target' | 'replacementId'>

function editableType(bytes: Buffer): string {
  const mimeType = detectImageMimeType(bytes)
  const isFit = EDITABLE_TYPES.includes(mimeType) && orNull(() => readImageHeader(bytes))
  return isFit ? mimeType : refuse('这张图片的格式或尺寸暂不支持编辑。')
}

/** Damaged files refuse the opening: the flat picture instead would lose the user's layers without a word. */
function readEditable(
  results: ExtensionResults,
  rootPath: string,
  source: ImageEditSource,
  manifest: ExtensionManifest,
): EditableDocument {
  try {
    return results.readEditable(rootPath, source, manifest)
  } catch (failure) {
    throw isSentence(failure) ? failure : new Error('扩展产物文件已变化。')
  }
}

/** The edit of another extension opens as its flat picture, and so does one in the editor's first format. */
function isOwnEdit(edit: ImageEditSource | null, { id }: ExtensionManifest): edit is ImageEditSource {
  return edit?.extensionId === id && !(id === IMAGE_EDITOR_ID && edit.documentVersion === 1)
}

async function readPicture(
  { results }: SessionNeeds,
  owner: ExtensionCanvasOwner,
  identity: Identity,
  nodeId: string,
): Promise<Subject> {
  const { bytes, selection } = await owner.readImage(nodeId)
  editableType(bytes)
  const sourceSha256 = await sha256InTurns(bytes)
  // Found out at saving only, it would cost the user the whole edit.
  if (!['', sourceSha256].includes(selection.expectedSha256)) refuse('原图片已变化，请核对后重新打开。')
  const { edit } = selection
  const { manifest } = identity.pkg
  const editable = isOwnEdit(edit, manifest)
    ? await owner.withRoot(({ rootPath }) => readEditable(results, rootPath, edit, manifest))
    : null
  // A second edit goes on from what the first began with, or the first one's changes would be applied twice.
  const baseBytes = editable?.bytes ?? bytes
  const edited = { ...identity, nodeId, selection, sourceSha256, baseBytes, baseMime: editableType(baseBytes) }
  return { edited, editable, bounds: null, recover: false, staged: null }
}

async function startBlank({ results }: SessionNeeds, identity: Identity, dimensions: unknown): Promise<Subject> {
  if (!isImageEditor(identity)) refuse('空白设计暂未就绪。')
  const { bytes, bounds } = results.blankInput(dimensions)
  const base = { baseBytes: bytes, baseMime: 'image/png', sourceSha256: await sha256InTurns(bytes) }
  const edited = { ...identity, ...base, nodeId: null, selection: null }
  return { edited, bounds, editable: null, recover: false, staged: null }
}

/**
 * An earlier result that is not on the canvas yet is taken up, never replaced. One that the saved canvas shows was only
 * never confirmed, which is done now.
 */
function takeUpEarlier(needs: SessionNeeds, root: RootWork, fresh: Subject): Subject {
  const { results, getStore } = needs
  const { edited } = fresh
  const result = edited.nodeId === null ? null : results.findPending(root, edited)
  if (result) {
    const { resultId, extensionDigest } = result
    const earlier = { ...edited, resultId, extensionDigest, pkg: getStore().readPackage(extensionDigest) }
    if (!orNull(() => results.commitResult(root, earlier))) return { ...fresh, edited: earlier, recover: true }
  }
  const batch = isImageEditor(edited) ? results.findPendingBatch(root, edited) : null
  if (!batch) return fresh
  const { batchId: resultId, extensionDigest } = batch.identity
  const pkg = getStore().readPackage(extensionDigest)
  const editable = readEditable(results, root.rootPath, batch.result.outputs[0]!.extensionSource, pkg.manifest)
  const base = { baseBytes: editable.bytes, baseMime: detectImageMimeType(editable.bytes) }
  const earlier = { ...edited, ...base, resultId, pkg, extensionDigest, replacementId: randomUUID() }
  if (batch.phase === 'staged') return { ...fresh, edited: earlier, editable, staged: batch }
  return orNull(() => results.commitBatch(root, earlier))
    ? fresh
    : { ...fresh, edited: earlier, editable, recover: true }
}

async function findSubject(
  needs: SessionNeeds,
  owner: ExtensionCanvasOwner,
  { action, extensionId, nodeId, dimensions }: UnknownRecord,
): Promise<Subject> {
  const { pkg, enabled } = needs.getStore().current(asText(extensionId))
  if (!enabled) refuse('扩展已停用。')
  const identity: Identity = {
    resultId: randomUUID(),
    pkg,
    extensionDigest: pkg.digest,
    target: owner.target,
    replacementId: null,
  }
  const fresh = await (action === 'create'
    ? startBlank(needs, identity, dimensions)
    : readPicture(needs, owner, identity, asText(nodeId)))
  return owner.withRoot((root) => takeUpEarlier(needs, root, fresh))
}

/** Without the list, texts can still be set in the generic families. */
const listFonts = async ({ editorFonts }: SessionNeeds): Promise<readonly string[]> =>
  (await editorFonts?.().catch(() => [])) ?? []

function inputOf({ edited, bounds, editable, staged }: Subject, fonts: readonly string[]): ExtensionInput {
  const input: ExtensionInput = {
    image: { bytes: arrayBufferOf(edited.baseBytes), mimeType: edited.baseMime },
    bounds,
    state: editable?.state ?? null,
    document: editable?.document ? arrayBufferOf(editable.document) : null,
  }
  if (!isImageEditor(edited)) return input
  const resume = staged && {
    requestId: staged.requestId,
    artboards: staged.result.outputs.map(({ artboardId, name }) => ({ artboardId, name })),
  }
  return { ...input, fonts, hasSource: edited.nodeId !== null, resume }
}

/** The row is not in the table yet. */
export async function openSession(
  needs: SessionNeeds,
  event: PageEvent,
  request: UnknownRecord,
  table: { readonly isLive: (row: SessionRow) => boolean; readonly close: (row: SessionRow) => void },
): Promise<{ readonly row: SessionRow; readonly session: ExtensionSession }> {
  const { sender, frame } = event
  const owner = needs.createOwner(event, request)
  // Asking the system takes a while, so the picture is read meanwhile.
  const fonts = request.extensionId === IMAGE_EDITOR_ID ? listFonts(needs) : []
  const subject = await findSubject(needs, owner, request)
  const input = inputOf(subject, await fonts)
  if (sender.isDestroyed() || frame.isDetached()) refuse('扩展会话已失效。')

  const { edited } = subject
  const { pkg, extensionDigest } = edited
  const { id: extensionId, hostApi, title } = pkg.manifest
  const [id, token] = [randomBytes(24).toString('hex'), randomBytes(24).toString('hex')] as const
  const expiresAt = needs.now() + LIFETIME_MS[hostApi]
  if (isImageEditor(edited)) needs.editorJobs?.open({ sessionId: id, extensionId, extensionDigest, hostApi })

  const resumeBatch = edited.replacementId !== null
  const owned = createDisposalStore()
  const row: SessionRow = {
    ...edited,
    id,
    sender,
    expiresAt,
    resumeBatch,
    batch: resumeBatch,
    phase: 'ready',
    requestId: null,
    submissionDigest: null,
    work: null,
    release: owned.dispose,
  }
  owned.add(needs.resources.registerSession(token, pkg, () => table.isLive(row)))
  owned.add(sender.on('destroyed', () => table.close(row)))
  owned.add(
    // A reloaded page knows nothing of its sessions.
    sender.on('navigation', ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame && !isSameDocument) table.close(row)
    }),
  )
  const entryUrl = entryUrlOf(token, pkg)
  return { row, session: { sessionId: id, hostApi, title, entryUrl, expiresAt, recover: subject.recover, input } }
}

/*
 * Gives an extension's file work access to one canvas, bound once to the page event and the root
 * grant. Work goes through withRoot, which holds the root, runs a synchronous callback between two
 * guards, and turns a failed outcome into a thrown error. Reading an image builds on it with two
 * holds, one to learn the picture's path and one to take its bytes. Nothing read in one hold is
 * reused in the next without being compared.
 */
import { resolve } from 'node:path'
import { resolveImageEditSource } from '#shared/canvas/derived/image-edit.ts'
import { isLocked, onlyWithId } from '#shared/canvas/derived/proofs.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import { canonical } from '#shared/extensions/contract.ts'
import { pause } from '#shared/kit/waiting.ts'
import { findCanvas } from '#main/generation/delivery/results/saved-canvas.ts'
import { originalMediaBytes } from '#main/media/inputs/original-media-bytes.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import {
  bindShownCanvas,
  type CanvasRefusal,
  type HeldCanvas,
  type HeldOutcome,
  type ShownCanvasNeeds,
} from '#main/storage/grants/shown-canvas.ts'
import type { OwnedRequest } from '#main/storage/grants/sources/references.ts'
import { MAX_IMAGE_BYTES } from './image-bytes.ts'
import type { CanvasTarget, RootWork, SourceRecord } from './types.ts'

export interface SourceImage extends SourceRecord {
  readonly bytes: Buffer
}

/** A picture of the canvas that is read into memory while the root is held. */
export interface SourceAsset {
  readonly type: 'image'
  readonly sourceNodeId: string
  readonly path: string
}

export interface ExtensionCanvasOwner {
  readonly target: CanvasTarget
  /** The callback never waits, and what it throws is thrown here. */
  readonly withRoot: <Value>(
    callback: (root: RootWork, request: OwnedRequest) => Value,
    referenceAssets?: readonly SourceAsset[],
  ) => Promise<Value>
  readonly readImage: (nodeId: string) => Promise<SourceImage>
}

const ROOT_ATTEMPTS = 3
const BUSY_PAUSE_MS = 100

const REFUSALS: Readonly<Record<CanvasRefusal, string>> = {
  'foreign-frame': '扩展请求来源无效。',
  'not-ready': '当前画布尚未就绪。',
  switched: '画布已切换，请回到原画布处理。',
  moved: '画布身份已变化。',
  waits: '扩展文件操作必须在当前存储锁内完成。',
}

function refuse(sentence: string): never {
  throw new Error(sentence)
}

/** Only a root that nobody got to work on is tried again. */
export async function waitForKnownBusyRoot<Value>(
  attempt: () => Promise<HeldOutcome<Value>>,
): Promise<HeldOutcome<Value>> {
  for (let count = 1; ; count += 1) {
    const outcome = await attempt()
    // Any outcome but a busy root goes back at once. With a root that stays busy there are three
    // attempts and two pauses, so 200 ms of waiting, and the last outcome is returned, not thrown.
    if (outcome.ok || outcome.code !== 'STORAGE_ROOT_BUSY' || count === ROOT_ATTEMPTS) return outcome
    await pause(BUSY_PAUSE_MS)
  }
}

export const sourceAsset = (nodeId: string, path: string): SourceAsset => ({
  type: 'image',
  sourceNodeId: nodeId,
  path,
})

/** The one picture that was asked for. */
export function capturedBytes({ referenceAssets: [asset, another] }: OwnedRequest): Buffer {
  // Exactly one asset may have been captured, and one that carries a url is refused too.
  if (!asset || another || asset.url) refuse('图片尚未保存到当前画布。')
  return originalMediaBytes(asset, MAX_IMAGE_BYTES)
}

function readSource(draft: CanvasDraft, nodeId: string): SourceRecord {
  const node = onlyWithId(draft.nodes, nodeId) ?? refuse('图片已移除或尚未保存。')
  // A lock on the group counts as well as one on the picture itself.
  if (isLocked(draft, node)) refuse('请先解锁图片及其编组。')
  return { node: node as unknown as CanvasDraftNode, selection: resolveImageEditSource(node), draft }
}

/**
 * Made anew for each hold, so the draft is read on first use, shared by later reads in that hold,
 * and never carried into another.
 */
function rootWorkOf(rootPath: string, { guard, read }: HeldCanvas): RootWork {
  let draft: CanvasDraft | undefined
  // Nothing can write the canvas while its root is held and this thread is busy, and a large one takes long to read.
  const readDraft = () => (draft ??= findCanvas(read()) as unknown as CanvasDraft)
  return Object.freeze({ rootPath, guard, readDraft, readSource: (nodeId: string) => readSource(readDraft(), nodeId) })
}

/** Binds an extension's file work to the canvas that the page shows under this grant. */
export function createExtensionCanvasOwner(
  needs: ShownCanvasNeeds,
  event: PageEvent,
  rootGrantId: string,
): ExtensionCanvasOwner {
  // A refusal is thrown as its sentence from REFUSALS, so the caller sees text that can be shown
  // and not the reason's code.
  const canvas = bindShownCanvas(needs, event, rootGrantId, (reason) => refuse(REFUSALS[reason]))
  const target = Object.freeze<CanvasTarget>({ ...canvas.identity, rootPath: resolve(canvas.rootPath) })

  const withRoot: ExtensionCanvasOwner['withRoot'] = async (callback, referenceAssets) => {
    // The assets are copied before the first attempt, so a caller that changes its list during a
    // pause can't alter what a later attempt asks for.
    const options = {
      referenceAssets: referenceAssets?.map((asset) => ({ ...asset })),
      maxReferenceBytes: MAX_IMAGE_BYTES,
    }
    const outcome = await waitForKnownBusyRoot(() =>
      canvas.hold((held) => {
        const root = rootWorkOf(target.rootPath, held)
        // The root may have been waited for, so the canvas is checked before the callback touches
        // anything, and again below before its value is handed out.
        root.guard()
        const value = callback(root, held.request)
        root.guard()
        return value
      }, options),
    )
    if (outcome.ok) return outcome.value
    // An error from the callback is passed on unchanged, and isn't tried again unless its outcome
    // has the busy code.
    if (outcome.thrown !== undefined) throw outcome.thrown
    return refuse(
      outcome.code === 'STORAGE_ROOT_BUSY' ? '画布仍在保存，请稍后打开图片编辑。' : '当前画布无法读取或保存扩展结果。',
    )
  }

  async function readImage(nodeId: string): Promise<SourceImage> {
    // The path has to be known before a hold that captures the picture can be asked for, hence a
    // first hold only for the selection.
    const { selection } = await withRoot((root) => root.readSource(nodeId))
    // A picture that is still a web address has no file to capture, so it is refused before the
    // second hold.
    if (/^https?:/i.test(selection.path)) refuse('请先将图片保存到当前画布，再使用扩展编辑。')
    return withRoot(
      (root, request) => {
        const source = root.readSource(nodeId)
        // The root was free between the two holds, so the node may show another picture by now.
        // Both selections come from separate reads, so they are compared by canonical text and not
        // by identity.
        if (canonical(source.selection) !== canonical(selection)) refuse('图片来源已变化。')
        return { ...source, bytes: capturedBytes(request) }
      },
      [sourceAsset(nodeId, selection.path)],
    )
  }

  return Object.freeze({ target, withRoot, readImage })
}

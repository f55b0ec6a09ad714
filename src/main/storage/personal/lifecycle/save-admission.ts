import { setTimeout as sleep } from 'node:timers/promises'
import { errorMessage } from '#shared/kit/errors.ts'
import { HEX64_PATTERN } from '#shared/kit/records.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { samePath } from '#main/platform/files/paths.ts'
import type { CanvasWorker } from '../../projects/canvases/canvas-worker.ts'
import { explainSaveFailure } from '../../projects/sentences.ts'
import {
  acquireCanonicalObjects,
  LONG_GATE_WAIT_MS,
  type ProjectFileGateLease,
  tryAcquireCanonicalObjects,
} from '#main/platform/files/file-gate.ts'
import { type Answer, busy, orRecoveryRequired, type Refusal, refusal } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import { ledgersOfCanvas } from '../journal/ledger.ts'
import { MUTATION_KINDS } from '../journal/record-shapes.ts'
import { assertCanvasMutationSafe } from '../recovery/copy-links.ts'
import { expectedDeleteRoot, type PersonalStore, withRootLease } from '../store.ts'
import { located, type LocatedCanvas, managedCanvasTitle } from './canvas-record.ts'
import { getCanvas, readAhead, recordFromRoot } from './canvas-roots.ts'
import { repairPersonalMutationLedger } from '../recovery/mutation-repair.ts'
import { assertPriorSaveSettled, saveCanvasUnderLease, type SavePayload } from './mutation.ts'
import { renamedVersion, type SaveCallbacks, saveCanvasResponsive, versionOfPage } from './responsive-save.ts'

// Every write of a personal canvas holds its root's lease from start to end, and none is ever tried twice.

/** A "conflict" carries the digest that the canvas has now. */
export type SaveAnswer = Answer<'saved', LocatedCanvas> | (Refusal & { readonly primaryDigest: string })

const SAVE_FAILED = '画布保存失败。'

/** For a change that no page's own version is behind. */
const NO_PAGE: Omit<SaveCallbacks, 'publishSaved'> = {
  assertCurrent() {},
  assertPermission() {},
  noteSentVersion() {},
  onUnsafeFailure() {},
}

function existingRoot(store: PersonalStore, canvasId: string): string | null {
  const rootPath = expectedDeleteRoot(store, canvasId)
  return rootPath !== null && isPresent(rootPath) ? rootPath : null
}

/** For the main process's own writers: it never waits. An empty digest is no condition. */
export function saveCanvasIfDigest(
  store: PersonalStore,
  canvasId: string,
  expectedDigest: string,
  payload: SavePayload,
): SaveAnswer {
  if (expectedDigest && !HEX64_PATTERN.test(expectedDigest)) return refusal('blocked', '画布预期摘要无效。')
  const rootPath = existingRoot(store, canvasId)
  if (!rootPath) return refusal('blocked', '画布不存在。')
  return withRootLease(rootPath, undefined, busy(), () =>
    orRecoveryRequired(SAVE_FAILED, '', (): SaveAnswer => {
      assertPriorSaveSettled(store, canvasId)
      const canvas = recordFromRoot(store, rootPath)
      const { primaryDigest } = canvas
      if (canvas.canvasId !== canvasId || !samePath(canvas.rootPath, rootPath)) {
        return refusal('blocked', '画布磁盘身份不匹配。')
      }
      if (expectedDigest && primaryDigest !== expectedDigest) {
        return { ...refusal('conflict', '画布已被更新，旧摘要不能覆盖当前内容。'), primaryDigest }
      }
      return { ok: true, status: 'saved', ...located(saveCanvasUnderLease(store, canvas, payload)) }
    }),
  )
}

/** A failed disk may have kept a save or rename from taking its records back. Either it is better now, or this fails. */
function settlePriorSave(store: PersonalStore, canvasId: string): void {
  assertCanvasMutationSafe(store, canvasId)
  for (const record of ledgersOfCanvas(store.userDataPath, canvasId, MUTATION_KINDS))
    ignoringFailure(() => repairPersonalMutationLedger(store, record))
  assertPriorSaveSettled(store, canvasId)
}

/** A page's save. What was verified before the wait is verified again after it. */
export async function saveCanvasQueued(
  store: PersonalStore,
  worker: CanvasWorker,
  canvasId: string,
  payloadPieces: readonly string[],
  callbacks: SaveCallbacks,
): Promise<SaveAnswer> {
  const rootPath = existingRoot(store, canvasId)
  if (!rootPath) return refusal('blocked', '画布不存在。')
  let lease: ProjectFileGateLease | null = null
  try {
    lease = await acquireCanonicalObjects([rootPath], LONG_GATE_WAIT_MS, 'managed-canvas-save')
    if (!lease) return busy()
    // A timer, not an immediate: it lets the messages that pages have queued come in.
    await sleep(1)
    callbacks.assertCurrent()
    settlePriorSave(store, canvasId)
    const next = versionOfPage(store, worker, payloadPieces)
    const change = { canvasId, rootPath, kind: 'personal-save', next, ...callbacks } as const
    const saved = await saveCanvasResponsive(store, worker, change)
    return { ok: true, status: 'saved', ...located(saved) }
  } catch (error) {
    return refusal('recovery-required', errorMessage(explainSaveFailure(error), SAVE_FAILED))
  } finally {
    lease?.release()
  }
}

/** `publishSaved` runs while the lease is still held, so that a grant moves before anyone else sees the new file. */
export async function renameCanvas(
  store: PersonalStore,
  worker: CanvasWorker,
  canvasId: string,
  requestedTitle: unknown,
  publishSaved: SaveCallbacks['publishSaved'] = () => {},
): Promise<Answer<'opened', LocatedCanvas>> {
  const rootPath = existingRoot(store, canvasId)
  if (rootPath) await readAhead(store, worker, rootPath).catch(() => {})
  const canvas = getCanvas(store, canvasId)
  if (!rootPath || !canvas) return refusal('blocked', '画布不存在。')
  const lease = tryAcquireCanonicalObjects([rootPath], 'managed-canvas-rename')
  if (!lease) return busy()
  try {
    assertPriorSaveSettled(store, canvasId)
    const next = renamedVersion(store, worker, managedCanvasTitle(requestedTitle, canvas.title))
    const change = { canvasId, rootPath, kind: 'personal-rename', next, ...NO_PAGE, publishSaved } as const
    return { ok: true, status: 'opened', ...located(await saveCanvasResponsive(store, worker, change)) }
  } catch (error) {
    return refusal('recovery-required', errorMessage(explainSaveFailure(error), '画布重命名失败。'))
  } finally {
    lease.release()
  }
}

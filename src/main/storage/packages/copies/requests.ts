/*
 * Answers the page's requests about copies of a canvas between a project and personal storage: one
 * for each direction, one that confirms a copy, and one that lists those still open. The copy and
 * confirm handlers check the shape of a request first, hand the work to copies, and turn whatever
 * is thrown into a refusal. A scan for interrupted copies starts at registration, and its result
 * waits in the startup promise for a listing. Copies into personal storage also have recoveries in
 * the personal lifecycle, so a listing merges both sources.
 */
import { type CopyRecovery, PACKAGE_CHANNELS as CHANNELS } from '#shared/bridge/packages.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord } from '#shared/kit/records.ts'
import { asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '../../grants/runtime.ts'
import { refusal, type RefusalStatus } from '../../personal/answers.ts'
import { CREATE_KIND } from '../../personal/journal/record-shapes.ts'
import type { ManagedCanvasRuntime } from '../../personal/register.ts'
import { readCanvasLocator } from '../canvas/canvas-locator.ts'
import { packageSentence } from '../sentences.ts'
import type { CanvasCopies } from './canvas-copies.ts'

export interface CopyRequestNeeds {
  readonly registrar: Registrar
  readonly personal: Pick<ManagedCanvasRuntime, 'managedCanvasLifecycle' | 'ensurePersonalStorage' | 'handOver'>
  readonly storage: Pick<CanvasStorageRuntime, 'finalizeExternalCanvasSwitch'>
  readonly copies: CanvasCopies
}

const FAILED = '跨归属复制失败。'
const MAX_RECOVERIES = 50

/** A missing key is found by whoever reads its value. */
function readRequest(value: unknown, keys: readonly string[], sentence: string): UnknownRecord {
  const fail = (): never => {
    throw new Error(sentence)
  }
  // The request may lack a key at this point. An absent source then reaches readCanvasLocator as
  // undefined, and an absent target project is caught by its own check in the handler.
  return exactRecord(value, [], fail, keys)
}

function readSource(value: unknown, kind: 'personal' | 'project') {
  const locator = readCanvasLocator(value)
  // The kind fixes the direction of the copy, so a personal locator sent on the project channel is
  // refused before any copying begins.
  if (locator.storageKind !== kind) throw codedError('PORTABLE_COPY_SOURCE_LOCATOR_INVALID')
  return locator
}

export function registerPortableCrossOwnershipCopyIpc({
  registrar,
  personal,
  storage,
  copies,
}: CopyRequestNeeds): void {
  const { managedCanvasLifecycle: lifecycle } = personal
  // Lets a handler resolve with a refusal of status blocked where it would otherwise reject, so
  // the page gets a sentence and no raw exception.
  const blocked = (error: unknown) => refusal('blocked', packageSentence(error, FAILED))
  // What a failed scan would have found is found by the first listing.
  let startup = copies.recoverTransactions().catch(() => [])

  /** A personal canvas that waits for its page, whichever request made it. */
  function personalRecoveries(): CopyRecovery[] {
    // The order of these tests matters: blocked evidence is reported before the phase is looked
    // at, and a canvas is looked up after its main registration is certain. Entries of another
    // kind, or without both ids, give an empty array, which flatMap drops.
    return lifecycle.recoverTransactions().flatMap(({ kind, recoveryId, status, phase, canvasId, error }) => {
      if (kind !== CREATE_KIND || !recoveryId || !canvasId) return []
      const locator = { storageKind: 'personal', canvasId, projectId: null } as const
      const refuse = (refused: RefusalStatus, sentence: string) => ({
        ...refusal(refused, sentence, recoveryId),
        locator,
      })
      if (status === 'blocked-evidence') return refuse(status, packageSentence(error, FAILED))
      if (phase !== 'main-registered') return refuse('recovery-required', '个人画布复制尚未完成主进程登记。')
      const canvas = lifecycle.getCanvas(canvasId)
      if (!canvas) return refuse('blocked-evidence', '个人画布复制登记无法严格复读。')
      return { ok: true, status: 'renderer-ack-required', recoveryId, canvas, locator } as const
    })
  }

  registrar.handle(CHANNELS.copyProjectCanvasToPersonal, async (event, sent) => {
    try {
      const request = readRequest(sent, ['source'], '项目画布复制请求格式无效。')
      const source = readSource(request.source, 'project')
      // Personal storage has to be settled before the copy has a place to go. A refusal from this
      // step is the answer to the whole request.
      const location = await personal.ensurePersonalStorage(event)
      if (!location.ok) return location
      const answer = await copies.copyProjectToPersonal(event.sender, source)
      // A failed copy has no canvas to hand over, so its answer goes back as it is.
      return answer.ok ? await personal.handOver(event, answer) : answer
    } catch (error) {
      return blocked(error)
    }
  })
  registrar.handle(CHANNELS.copyPersonalCanvasToProject, async ({ sender }, sent) => {
    try {
      const request = readRequest(sent, ['source', 'targetProjectId'], '个人画布复制请求格式无效。')
      const source = readSource(request.source, 'personal')
      const targetProjectId = asText(request.targetProjectId)
      if (!targetProjectId) throw codedError('PORTABLE_COPY_TARGET_UNVERIFIED')
      return await copies.copyPersonalToProject(sender, source, targetProjectId)
    } catch (error) {
      return blocked(error)
    }
  })
  registrar.handle(CHANNELS.finalizeCanvasCopy, async (event, switchId, sent) => {
    try {
      if (!asText(switchId)) return refusal('blocked', '画布存储切换身份无效。')
      const keys = ['transactionId', 'workflowId', 'primaryDigest']
      const { transactionId, workflowId, primaryDigest } = readRequest(sent, keys, '复制确认格式无效。')
      const receipt = {
        transactionId: asText(transactionId),
        workflowId: asText(workflowId),
        primaryDigest: asText(primaryDigest),
      }
      // The acknowledgement is passed as a function and does not run here:
      // finalizeExternalCanvasSwitch decides when to call it.
      return await storage.finalizeExternalCanvasSwitch(event, asText(switchId), () => copies.acknowledgeCopy(receipt))
    } catch (error) {
      return blocked(error)
    }
  })
  registrar.handle(CHANNELS.listCopyRecoveries, async () => {
    const earlier = await startup
    // The startup result is replaced after it has been awaited. Listings that were already waiting
    // for the same scan still receive it, while later ones start from an empty list.
    startup = Promise.resolve([])
    const found = [...earlier, ...(await copies.recoverTransactions()), ...personalRecoveries()]
    // The later word about a transaction counts, in the place of the earlier one.
    const latest = new Map(found.map((each) => [each.recoveryId, each]))
    // The cut comes after the merge, so repeated words about one transaction take a single place.
    // With 53 different ids the last 3 are left out of this answer.
    const recoveries = [...latest.values()].slice(0, MAX_RECOVERIES)
    return {
      ok: true as const,
      recoveries: recoveries.map((each) =>
        each.ok ? each : { ...each, error: packageSentence(each.error, each.error) },
      ),
    }
  })
}

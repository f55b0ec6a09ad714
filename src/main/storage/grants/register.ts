/*
 * Connects the requests of pages to the storage runtime and answers that runtime to its caller.
 * Switch requests go straight to the runtime's switches, while dropped sources and the keeping of
 * an original turn each failure into an answer with `ok: false` and a sentence for the user. In
 * the other direction, a revoked grant is pushed to the page that held it.
 */
import {
  CANVAS_STORAGE_CHANNELS as CHANNELS,
  type DroppedSourceAnswer,
  GRANTED_CANVAS_CHANNELS,
} from '#shared/bridge/canvas-storage.ts'
import type { HostPage } from '#desktop/host.ts'
import type { Result } from '#shared/bridge/channel.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText, isOneOf } from '#shared/kit/values.ts'
import { PROJECT_BUSY, sentenceOf } from '../projects/sentences.ts'
import { pushEvent, type Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { GRANT_LOSSES } from './grants/authority.ts'
import { keepCanvasOriginal } from './kept-original.ts'
import { type CanvasStorageRuntime, createCanvasStorageRuntime, type RuntimeNeeds } from './runtime.ts'
import { createSourceAttestations } from './sources/attestation.ts'

export interface CanvasStorageNeeds extends RuntimeNeeds {
  readonly registrar: Registrar
}

const KEEPING_ORIGINAL = {
  label: 'canvas-keep-original',
  wait: true,
  whenBusy: PROJECT_BUSY,
  whenSwitched: '当前画布已切换，请重新操作。',
}

const CANVAS_NOT_FOUND = '画布不在原处，它的文件夹可能已移动或改名，请稍后重试。'

function registerSwitches(registrar: Registrar, storage: CanvasStorageRuntime): void {
  const { switches, authority } = storage
  // A revocation names its owner by id alone, but an event needs the page itself, so each
  // activation records it here.
  const pages = new Map<number, HostPage>()
  const switchIdOf = (request: unknown) => asText(asRecord(request).switchId)
  registrar.handle(CHANNELS.activate, ({ sender }, request) => {
    pages.set(sender.id, sender)
    return switches.activate(sender, asRecord(request))
  })
  registrar.handle(CHANNELS.commit, ({ sender }, request) => switches.commit(sender, switchIdOf(request)))
  registrar.handle(CHANNELS.rollback, ({ sender }, request) => switches.rollback(sender, switchIdOf(request)))
  registrar.handle(CHANNELS.finalize, ({ sender }, request) => switches.finalize(sender, asRecord(request)))
  registrar.handle(CHANNELS.complete, ({ sender }, request) => switches.complete(sender, asRecord(request)))
  registrar.handle(
    GRANTED_CANVAS_CHANNELS.holdsCanvasGrant,
    ({ sender }, request) =>
      orNull(() => authority.resolve(sender, asRecord(request).rootGrantId, { touch: false })) !== null,
  )
  storage.registerContextRevocationListener(({ ownerId }, reason) => {
    const page = pages.get(ownerId)
    // An owner that never activated a canvas has no entry and hears nothing, and so does a page
    // whose grant ended for a reason outside `GRANT_LOSSES`.
    if (page && isOneOf(reason, GRANT_LOSSES)) pushEvent(page, GRANTED_CANVAS_CHANNELS.onCanvasGrantLost, undefined)
    // Without this the map would hold on to every page that was ever closed.
    if (reason === 'destroyed') pages.delete(ownerId)
  })
}

function registerDroppedSources(
  { registrar, now = Date.now }: CanvasStorageNeeds,
  { authority }: CanvasStorageRuntime,
) {
  // Both handlers below share this one instance, so a source is verified by the same object that
  // issued the page its key.
  const attestations = createSourceAttestations(now)
  /** A folder that was moved or renamed ends no grant: the page has to look for its canvas, and goes on there. */
  function grantOf(sender: HostPage, grantId: string) {
    try {
      return authority.resolve(sender, grantId)
    } catch (error) {
      // The event goes out before the throw; the caller's catch then turns the error into the
      // answer to the request itself.
      pushEvent(sender, GRANTED_CANVAS_CHANNELS.onCanvasGrantLost, undefined)
      throw new Error(sentenceOf(error, CANVAS_NOT_FOUND), { cause: error })
    }
  }
  registrar.handleSync(CHANNELS.sourceAttestationKey, ({ sender }) => attestations.issueKey(sender))
  registrar.handle(CHANNELS.registerDroppedSource, ({ sender }, request): DroppedSourceAnswer => {
    try {
      // The grant id is taken from what `verify` answers, not from the raw request, so nothing is
      // resolved for a request that fails here.
      const { sourceFilePath, purpose, rootGrantId } = attestations.verify(sender, asRecord(request))
      const grant = grantOf(sender, rootGrantId)
      return { ok: true, ...authority.sources.issueSourceCapability(grant, sourceFilePath, purpose) }
    } catch (error) {
      return { ok: false, error: sentenceOf(error, '素材来源无法确认。') }
    }
  })
}

export function registerCanvasStorage(needs: CanvasStorageNeeds): CanvasStorageRuntime {
  const { registrar } = needs
  const storage = createCanvasStorageRuntime(needs)
  registerSwitches(registrar, storage)
  registerDroppedSources(needs, storage)
  registrar.handle(GRANTED_CANVAS_CHANNELS.keepCanvasOriginal, async (event, request): Promise<Result> => {
    try {
      // `keepCanvasOriginal` relies on its caller to hold the gate of the root, which is why it is
      // passed in here and not called directly.
      await storage.withGrantedRoot(asRecord(request), event, KEEPING_ORIGINAL, keepCanvasOriginal)
      return { ok: true }
    } catch (error) {
      return { ok: false, error: sentenceOf(error, '画布原始文件未能保留，画布没有打开。') }
    }
  })
  return storage
}

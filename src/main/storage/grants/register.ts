import {
  CANVAS_STORAGE_CHANNELS as CHANNELS,
  type DroppedSourceAnswer,
  GRANTED_CANVAS_CHANNELS,
} from '#shared/bridge/canvas-storage.ts'
import type { Result } from '#shared/bridge/channel.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { PROJECT_BUSY, sentenceOf } from '../projects/sentences.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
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

function registerSwitches(registrar: Registrar, { switches }: CanvasStorageRuntime): void {
  const switchIdOf = (request: unknown) => asText(asRecord(request).switchId)
  registrar.handle(CHANNELS.activate, ({ sender }, request) => switches.activate(sender, asRecord(request)))
  registrar.handle(CHANNELS.commit, ({ sender }, request) => switches.commit(sender, switchIdOf(request)))
  registrar.handle(CHANNELS.rollback, ({ sender }, request) => switches.rollback(sender, switchIdOf(request)))
  registrar.handle(CHANNELS.finalize, ({ sender }, request) => switches.finalize(sender, asRecord(request)))
  registrar.handle(CHANNELS.complete, ({ sender }, request) => switches.complete(sender, asRecord(request)))
}

function registerDroppedSources(
  { registrar, now = Date.now }: CanvasStorageNeeds,
  { authority }: CanvasStorageRuntime,
) {
  const attestations = createSourceAttestations(now)
  registrar.handleSync(CHANNELS.sourceAttestationKey, ({ sender }) => attestations.issueKey(sender))
  registrar.handle(CHANNELS.registerDroppedSource, ({ sender }, request): DroppedSourceAnswer => {
    try {
      const { sourceFilePath, purpose, rootGrantId } = attestations.verify(sender, asRecord(request))
      const grant = authority.resolve(sender, rootGrantId)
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
      await storage.withGrantedRoot(asRecord(request), event, KEEPING_ORIGINAL, keepCanvasOriginal)
      return { ok: true }
    } catch (error) {
      return { ok: false, error: sentenceOf(error, '画布原始文件未能保留，画布没有打开。') }
    }
  })
  return storage
}

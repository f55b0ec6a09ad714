/*
 * Connects the material channels to the functions that do the work. Every handler goes through
 * `answer`, which turns the event and its fields into a `MaterialRequest`, runs the work and packs
 * the outcome as a result with `ok`. The import budget and the thumbnail worker are created once
 * per registration and serve all later requests.
 */
import type { RequestChannel, Result } from '#shared/bridge/channel.ts'
import { MATERIAL_CHANNELS as CHANNELS } from '#shared/bridge/materials.ts'
import { asRecord } from '#shared/kit/values.ts'
import { sentenceOf } from '../projects/sentences.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { readAudioBytes, WAVEFORM_FAILED } from './audio-bytes.ts'
import { type MaterialRequest, materialRequest, type MaterialStorage } from './canvas-root.ts'
import { saveCapturedFrame } from './captured-frame.ts'
import { createImageThumbnails, THUMBNAIL_FAILED, type ThumbnailNeeds } from './image-thumbnail.ts'
import { type BudgetOptions, createImportBudget } from './import-budget.ts'
import { importMaterial } from './material-import.ts'
import { ensureOwnedMaterialVideoThumbnail, POSTER_FAILED, type PosterNeeds, posterOrderOf } from './video-poster.ts'

export interface MaterialNeeds extends BudgetOptions, PosterNeeds, ThumbnailNeeds {
  readonly registrar: Registrar
  readonly storage: MaterialStorage
}

export function registerMaterials(needs: MaterialNeeds): void {
  // Needs to be shared: with a budget for each request, session totals and running copies would
  // not be seen by the next import.
  const budget = createImportBudget(needs)

  // `NoInfer` leaves the channel alone to fix `Fields`, so work that returns the wrong fields does
  // not compile.
  function answer<Fields extends object>(
    channel: RequestChannel<never, Result<Fields>>,
    fallback: string,
    work: (request: MaterialRequest) => Promise<NoInfer<Fields>>,
  ): void {
    needs.registrar.handle(channel, async (event, fields): Promise<Result<Fields>> => {
      try {
        // The request is built inside the `try`, so an error thrown while building it also becomes
        // an answer instead of a rejected call.
        return { ok: true, ...(await work(materialRequest(needs.storage, event, asRecord(fields)))) }
      } catch (error) {
        return { ok: false, error: sentenceOf(error, fallback) }
      }
    })
  }

  answer(CHANNELS.importMaterialFile, '素材导入失败。', (request) => importMaterial(request, budget))
  answer(CHANNELS.ensureMaterialVideoThumbnail, POSTER_FAILED, (request) =>
    ensureOwnedMaterialVideoThumbnail(needs, posterOrderOf(request)),
  )
  answer(CHANNELS.ensureCanvasImageThumbnail, THUMBNAIL_FAILED, createImageThumbnails(needs))
  answer(CHANNELS.readMaterialAudioBytes, WAVEFORM_FAILED, readAudioBytes)
  answer(CHANNELS.saveCapturedVideoFrame, '视频截帧保存失败。', saveCapturedFrame)
}

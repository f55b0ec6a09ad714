/*
 * Turns a package the user chose into a new personal canvas. The capability is consumed first; a
 * worker then judges the opened file, free disk space is checked, and the staged creation uses the
 * same worker to copy the contents and prove them. A failure on the way becomes an answer with a
 * sentence for the user. The worker is ended in either case, and a consumed capability is
 * completed after it.
 */
import { join } from 'node:path'
import type { HostPage } from '#desktop/host.ts'
import type { CreateAnswer } from '../../personal/lifecycle/create.ts'
import type { CapabilityStore } from '../capabilities.ts'
import { assertFreeSpace, FRAME_PREFIX_BYTES } from '../container/package-size.ts'
import { packageSentence } from '../sentences.ts'
import type { StartPackageWork } from '../work/package-work.ts'
import { reportTo } from './canvas-export.ts'
import { safePackageTitle } from './package-title.ts'
import { createStagedCanvas, type StagingLifecycle } from './staged-creation.ts'

export interface CanvasImportNeeds {
  readonly capabilities: CapabilityStore
  readonly lifecycle: StagingLifecycle
  readonly startWork: StartPackageWork
}

const FAILED = '画布没有导入，请重试。'
/** For the canvas file, its backup and their folders. */
const SPARE_BYTES = 4_194_304

/** Makes a new personal canvas of a package. It still waits for the page that will show it. */
export async function importCanvas(
  { capabilities, lifecycle, startWork }: CanvasImportNeeds,
  page: HostPage | undefined,
  sourceCapabilityId: unknown,
): Promise<CreateAnswer | { readonly ok: false; readonly status: 'invalid-package'; readonly error: string }> {
  const work = startWork(reportTo(page))
  let source: ReturnType<CapabilityStore['consume']> | undefined
  try {
    const chosen = capabilities.consume(sourceCapabilityId, 'package-source')
    source = chosen
    const file = { path: chosen.canonicalPath, descriptor: chosen.descriptor! }
    work.enter('reading', 0)
    const judged = await work.run('judgeCanvasPackage', file)
    // Each entry costs a frame prefix on top of its contents. A package judged at 1,000,000 bytes
    // in 10 entries needs 5,194,304 bytes plus ten prefixes.
    const required = judged.totalBytes + SPARE_BYTES + FRAME_PREFIX_BYTES * judged.entryCount
    assertFreeSpace(join(lifecycle.personalParentPath, 'new'), String(required))
    work.enter('copying', judged.totalBytes)
    return await createStagedCanvas(lifecycle, {
      work,
      title: judged.title,
      fallback: FAILED,
      async stage(place) {
        const { manifestDigest } = judged
        const title = safePackageTitle(judged.title)
        const staged = await work.run('stageCanvasPackage', { source: file, manifestDigest, title, ...place })
        // The worker has read the file for some time by now, so the descriptor is compared again;
        // a change during the copy fails this step.
        capabilities.verifyConsumed(chosen)
        return staged
      },
    })
  } catch (error) {
    return { ok: false, status: 'invalid-package', error: packageSentence(error, FAILED) } as const
  } finally {
    // The worker reads through the descriptor, so it has to end first.
    await work.end()
    // `source` stays unset when consuming threw, and then there is nothing to complete.
    if (source) capabilities.complete(source)
  }
}

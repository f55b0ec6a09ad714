// Runs as a process of its own: takes one job, answers it and is ended by its parent.

import { join } from 'node:path'
import type { CleanedEditorJob } from '#shared/extensions/editor/jobs.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { RUNTIME_FILES } from '../runtime-files.ts'
import { loadOpenCv } from './opencv.ts'
import { segment } from './segment.ts'

interface Order {
  readonly job: CleanedEditorJob<'cutout'>
  readonly runtimeRoot: string
}

/** The picture with the cut in its alpha. */
async function cutOut({ job, runtimeRoot }: Order): Promise<ArrayBuffer> {
  const { width, height, inputs, parameters } = job
  const { cv } = await loadOpenCv(join(runtimeRoot, RUNTIME_FILES.openCv.name))
  const data = new Uint8Array(inputs.pixels)
  const marks = inputs.marks && { width, height, data: new Uint8Array(inputs.marks) }
  const coverage = segment(cv, { width, height, data }, parameters.box, marks)
  for (const [pixel, value] of coverage.entries()) data[pixel * 4 + 3] = value
  return inputs.pixels
}

async function answer(order: Order): Promise<void> {
  const { requestId, revision, width, height } = order.job
  try {
    const bytes = await cutOut(order)
    process.send!({ ok: true, requestId, revision, width, height, bytes })
  } catch (failure) {
    process.send!({ ok: false, requestId, revision, code: errorCode(failure) })
  }
}

export function serveCutout(): void {
  // Listening on keeps this process until its parent has read the whole answer.
  process.on('message', (order: Order) => void answer(order))
}

import { createRequire } from 'node:module'
import { codedError } from '#shared/kit/errors.ts'

/** A matrix in the library's own memory: it stays until it is deleted. */
export interface Matrix {
  readonly data: Uint8Array
  delete(): void
}

/** The part of the library that the cutout uses. */
export interface OpenCv {
  readonly Mat: { new (): Matrix; new (rows: number, columns: number, type: number): Matrix }
  readonly Rect: new (x: number, y: number, width: number, height: number) => object
  readonly CV_8UC1: number
  readonly CV_8UC3: number
  readonly GC_INIT_WITH_MASK: number
  readonly GC_EVAL: number
  grabCut(
    image: Matrix,
    mask: Matrix,
    box: object,
    background: Matrix,
    foreground: Matrix,
    rounds: number,
    mode: number,
  ): void
}

const LOAD_LIMIT_MS = 30_000

/** In a record, because the library itself has a `then` that never ends an `await`. */
export async function loadOpenCv(path: string): Promise<{ readonly cv: OpenCv }> {
  try {
    const cv = createRequire(import.meta.url)(path) as OpenCv & { onRuntimeInitialized?: () => void }
    await new Promise<void>((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error('the library does not start')), LOAD_LIMIT_MS)
      cv.onRuntimeInitialized = () => {
        clearTimeout(timer)
        resolve()
      }
    })
    return { cv }
  } catch (cause) {
    throw codedError('EDITOR_JOB_RUNTIME_UNAVAILABLE', 'the segmentation library cannot be loaded', { cause })
  }
}

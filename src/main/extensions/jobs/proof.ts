import { readFile } from 'node:fs/promises'
import * as lcms from 'lcms-wasm'
import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { codedError } from '#shared/kit/errors.ts'

const BAND_BYTES = 1024 * 1024
const FLAGS = lcms.cmsFLAGS_SOFTPROOFING | lcms.cmsFLAGS_BLACKPOINTCOMPENSATION | lcms.cmsFLAGS_COPY_ALPHA

async function loadColors(path: string) {
  try {
    return await lcms.instantiate({ wasmBinary: await readFile(path) })
  } catch (cause) {
    throw codedError('EDITOR_JOB_RUNTIME_UNAVAILABLE', 'the colour library cannot be loaded', { cause })
  }
}

/**
 * Turns the pixels into what a print with this CMYK profile would look like. The library's memory is not given back: it
 * ends with the worker.
 */
export async function proof({ data, ...size }: Pixels, profile: Uint8Array, libraryPath: string): Promise<Pixels> {
  const colors = await loadColors(libraryPath)
  // Not the library's own wrappers: they put a whole profile on its small stack.
  const call = (name: string, ...values: readonly number[]) =>
    colors.ccall(
      name,
      'number',
      values.map(() => 'number'),
      values,
    )
  const need = (handle: number) => {
    if (!handle) throw new Error('this is no profile of a printing press')
    return handle
  }
  const place = colors._malloc(profile.length)
  colors.HEAPU8.set(profile, place)
  const press = need(call('cmsOpenProfileFromMem', place, profile.length))
  need(Number(call('cmsGetColorSpace', press) === lcms.cmsSigCmykData))
  const screen = need(call('cmsCreate_sRGBProfile'))
  const format = lcms.TYPE_RGBA_8
  // Colours that ink cannot reach keep their differences, and the print is seen as it is.
  const intents = [lcms.INTENT_PERCEPTUAL, lcms.INTENT_RELATIVE_COLORIMETRIC]
  const transform = need(call('cmsCreateProofingTransform', screen, format, screen, format, press, ...intents, FLAGS))
  const band = colors._malloc(BAND_BYTES)
  for (let from = 0; from < data.length; from += BAND_BYTES) {
    const part = data.subarray(from, from + BAND_BYTES)
    colors.HEAPU8.set(part, band)
    call('cmsDoTransform', transform, band, band, part.length / 4)
    part.set(colors.HEAPU8.subarray(band, band + part.length))
  }
  return { ...size, data }
}

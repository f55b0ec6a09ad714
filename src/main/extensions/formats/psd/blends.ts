import type { BlendMode as PsdBlend } from 'ag-psd'
import type { PsdLayer } from '#shared/extensions/editor/formats.ts'
import { PSD_BLENDS } from '#shared/extensions/editor/clean-format.ts'

type Blend = PsdLayer['blend']

/** All other names differ only in their hyphens. */
export const psdBlendOf = (blend: Blend): PsdBlend =>
  (blend === 'source-over' ? 'normal' : blend.replace('-', ' ')) as PsdBlend

const BLENDS: ReadonlyMap<string, Blend> = new Map(PSD_BLENDS.map((blend) => [psdBlendOf(blend), blend]))

/** Null for a mode that only the other program knows. */
export const blendOfPsd = (blend: PsdBlend = 'normal'): Blend | null => BLENDS.get(blend) ?? null

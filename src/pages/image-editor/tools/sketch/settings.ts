import type { SketchParameters } from '#shared/extensions/editor/parameters/types.ts'
import type { Size } from '../../document/types.ts'

export type SketchMode = SketchParameters['kind']

export interface SketchSettings {
  readonly mode: SketchMode
  readonly radius: number
  readonly strength: number
  readonly threshold: number
  readonly gain: number
  readonly colorMode: 'original' | 'black' | 'custom'
  readonly color: string
  /** The artboard becomes as large as the straightened sheet. */
  readonly crops: boolean
  /** Shows on the stage what cleaning would do. */
  readonly isShown: boolean
}

export const FIRST_SETTINGS: SketchSettings = {
  mode: 'rectify',
  radius: 24,
  strength: 1,
  threshold: 0.1,
  gain: 2,
  colorMode: 'original',
  color: '#1d2126',
  crops: true,
  isShown: true,
}

/** For a picture of this size, which may be a copy smaller by `factor`. */
export function cleaningParameters(settings: SketchSettings, { width, height }: Size, factor = 1): SketchParameters {
  const { mode, strength, threshold, gain, colorMode, color } = settings
  const radius = Math.max(1, Math.round(settings.radius / factor))
  const cleaning = { width, height, radius, strength }
  if (mode !== 'lineart') return { kind: 'clean', ...cleaning }
  const line = { kind: mode, ...cleaning, threshold, gain } as const
  return colorMode === 'custom' ? { ...line, colorMode, color } : { ...line, colorMode }
}

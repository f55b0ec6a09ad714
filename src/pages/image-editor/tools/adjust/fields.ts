import type { ToneKind, ToneParameters } from '#shared/extensions/editor/parameters/types.ts'
import type { Histogram } from './histogram.ts'

/** What the controls of one kind of adjustment work with. */
export interface FieldsProps<Kind extends ToneKind> {
  /** As they were when nothing was being moved. */
  readonly parameters: ToneParameters[Kind]
  /** As they are on the stage. */
  readonly shown: ToneParameters[Kind]
  readonly histogram: Histogram | null
  readonly show: (parameters: ToneParameters[Kind]) => void
  readonly change: (parameters: ToneParameters[Kind]) => void
}

export const isSame = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b)

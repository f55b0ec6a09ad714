import type { Fail } from '#shared/kit/records.ts'

/** Of every reader of saved designs. */
export const damaged: Fail = () => {
  throw new Error('编辑工程已损坏，无法打开。')
}

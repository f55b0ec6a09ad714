/**
 * Counts what became of journal entries, and lets the counts of several steps be added into one.
 */
export interface GenerationReconcileSummary {
  readonly discarded: number
  readonly finalized: number
  readonly retained: number
}

/**
 * Frozen, because the same object is handed to many callers.
 */
export const NOTHING_PENDING: GenerationReconcileSummary = Object.freeze({ discarded: 0, finalized: 0, retained: 0 })

/** Also stands for a root that could not be examined at all. */
export const ONE_RETAINED: GenerationReconcileSummary = Object.freeze({ ...NOTHING_PENDING, retained: 1 })

/**
 * For the fates finalized, retained, finalized this gives 0 discarded, 2 finalized and 1 retained;
 * an empty list gives zeros.
 */
export function summaryOf(fates: readonly (keyof GenerationReconcileSummary)[]): GenerationReconcileSummary {
  const count = (fate: keyof GenerationReconcileSummary) => fates.filter((each) => each === fate).length
  return { discarded: count('discarded'), finalized: count('finalized'), retained: count('retained') }
}

export function addSummaries(left: GenerationReconcileSummary, right: GenerationReconcileSummary) {
  return {
    discarded: left.discarded + right.discarded,
    finalized: left.finalized + right.finalized,
    retained: left.retained + right.retained,
  }
}

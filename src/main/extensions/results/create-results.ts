import type { ExtensionResults, ResultNeeds } from '../canvas/results.ts'
import { createArtboardBatches } from './artboard-batches.ts'
import { blankInput } from './blank-input.ts'
import { readEditable } from './result-files.ts'
import { createSingleResults } from './single-results.ts'

/** The records of what extensions have saved. All of it runs while the canvas's folder is held. */
export function createExtensionResults(needs: ResultNeeds): ExtensionResults {
  return Object.freeze({ ...createSingleResults(needs), ...createArtboardBatches(needs), readEditable, blankInput })
}

/*
 * Moves the test files known to be long to the front of a run.
 */
import { BaseSequencer, type TestSpecification } from 'vitest/node'

const isLong = ({ moduleId }: TestSpecification) =>
  /(journeys\/([\w-]+-faults|generation|personal-canvases)|locations\/moves|personal\/crash)\.test\.ts$/.test(moduleId)

/** Started last, these would keep the whole run waiting. */
export class LongFilesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files)
    // Filtering twice keeps the base sequencer's order within both groups: a, LONG1, b, LONG2
    // becomes LONG1, LONG2, a, b.
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))]
  }
}

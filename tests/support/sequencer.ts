import { BaseSequencer, type TestSpecification } from 'vitest/node'

const isLong = ({ moduleId }: TestSpecification) =>
  /journeys\/([\w-]+-faults|generation|personal-canvases)\.test\.ts$/.test(moduleId)

/** These journeys take minutes: started last, they would keep the whole run waiting. */
export class LongJourneysFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files)
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))]
  }
}

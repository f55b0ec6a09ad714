import { BaseSequencer, type TestSpecification } from 'vitest/node'

const isFaultTable = ({ moduleId }: TestSpecification) => /journeys\/[\w-]+-faults\.test\.ts$/.test(moduleId)

/** The journeys through tables of faults take minutes: started last, they would keep the whole run waiting. */
export class FaultTablesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files)
    return [...sorted.filter(isFaultTable), ...sorted.filter((file) => !isFaultTable(file))]
  }
}

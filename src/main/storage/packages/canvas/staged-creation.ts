import type { CreateAnswer } from '../../personal/lifecycle/create.ts'
import type { StagedCanvas } from '../../personal/lifecycle/create.ts'
import type { ManagedCanvasLifecycle } from '../../personal/lifecycle/lifecycle.ts'
import { packageSentence } from '../sentences.ts'
import type { StagedPackage } from '../work/canvas-staging.ts'
import type { PackageWork } from '../work/package-work.ts'

export type StagingLifecycle = Pick<ManagedCanvasLifecycle, 'createCanvasWaiting' | 'personalParentPath'>

export interface StagedCreation {
  readonly work: PackageWork
  readonly title: string | undefined
  /** Lays the files and the canvas file below the staging root. */
  readonly stage: (place: StagedCanvas) => Promise<StagedPackage>
  /** For a failure that the user knows no name of. */
  readonly fallback: string
}

/** Makes a personal canvas of files that take their time, and proves them again at their final place. */
export async function createStagedCanvas(
  lifecycle: StagingLifecycle,
  { work, title, stage, fallback }: StagedCreation,
): Promise<CreateAnswer> {
  let staged: StagedPackage | undefined
  let failure: unknown
  async function noting(step: () => Promise<unknown>): Promise<void> {
    try {
      await step()
    } catch (error) {
      failure = error
      throw error
    }
  }
  const answer = await lifecycle.createCanvasWaiting({
    title,
    prepareStaging: (place) => noting(async () => (staged = await stage(place))),
    validateStaging: ({ workflowFileName, transactionId }) => ({
      verifyCommitted(finalRoot) {
        work.enter('checking', 0)
        return noting(() => work.run('verifyStagedPackage', { finalRoot, workflowFileName, transactionId, ...staged! }))
      },
    }),
  })
  return answer.ok || !failure ? answer : { ...answer, error: packageSentence(failure, fallback) }
}

import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import type { NodeExecutionResult } from '#shared/generation/requests/answers.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { RuntimeItem, RuntimeRequest } from './runtime-request.ts'
import type { PreparedSubmission } from './submission/preparation.ts'

/** How far a run came. */
export interface RunSteps {
  prepared?: PreparedSubmission
  /** The service's first answer. */
  answer?: UnknownRecord
  /** The answer of the completed task. */
  finished?: UnknownRecord
  /** What ended it, with all that the service said. */
  failure?: unknown
}

export interface EndedRun extends Readonly<RunSteps> {
  readonly startedAt: number
  readonly cloud: CloudSettings
  readonly item: RuntimeItem
  readonly request: RuntimeRequest
  readonly result: NodeExecutionResult
}

/** Hears of each run when it has ended, well or badly. Whatever it throws changes nothing. */
export type RunObserver = (run: EndedRun) => void

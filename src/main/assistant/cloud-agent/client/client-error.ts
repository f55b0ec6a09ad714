import type { InputLimitFailure } from '#shared/bridge/assistant-projection.ts'
import { assistantInputLimitFailureFromProviderResultV1 } from '../../records/failures/input-limit.ts'

/** Of the refusal in a stream's own event, which holds no numbers, only the first three are known. */
export type PublicInputLimit = Pick<InputLimitFailure, 'code' | 'retryable' | 'stage'> & Partial<InputLimitFailure>

interface FailureDetails extends ErrorOptions {
  readonly publicFailure?: PublicInputLimit
}

/** The message is the code alone: no text of the service, no address and no credential goes on from here. */
export class ProcessStreamClientError extends Error {
  override readonly name = 'ProcessStreamClientError'
  readonly code: string
  readonly publicFailure?: PublicInputLimit

  constructor(code: string, { publicFailure, ...options }: FailureDetails = {}) {
    super(code, options)
    this.code = code
    if (publicFailure) this.publicFailure = publicFailure
  }
}

export function failClient(code: string, details?: FailureDetails): never {
  throw new ProcessStreamClientError(code, details)
}

/** For the strict readers. */
export const refuseClient = (code: string) => (): never => failClient(code)

export const CONFIG_INVALID = 'PROVIDER_STREAM_CLIENT_CONFIG_INVALID'

export type InputLimitStage = InputLimitFailure['stage']

/** Null for anything but a whole record of the service. */
export const publicInputLimitFailure = (value: object, stage: InputLimitStage): InputLimitFailure | null =>
  assistantInputLimitFailureFromProviderResultV1({ ...value, stage })

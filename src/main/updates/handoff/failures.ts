/** The message is a sentence for the user. */
export class AppUpdateInstallerError extends Error {
  override readonly name = 'AppUpdateInstallerError'
  readonly code: string
  readonly retryable: boolean

  constructor(code: string, message: string, terms: { readonly retryable?: boolean; readonly cause?: unknown } = {}) {
    const { retryable = true, cause } = terms
    super(message, cause === undefined ? {} : { cause })
    this.code = code
    this.retryable = retryable
  }
}

export class AppUpdatePathBoundaryError extends Error {
  override readonly name = 'AppUpdatePathBoundaryError'
  readonly code = 'UPDATE_USER_DATA_BOUNDARY'
}

/** A failure that trying again would only repeat. */
export const finalFailure = (code: string, message: string, cause?: unknown): AppUpdateInstallerError =>
  new AppUpdateInstallerError(code, message, { retryable: false, cause })

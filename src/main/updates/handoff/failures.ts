/** The message is a sentence for the user. */
export class AppUpdateInstallerError extends Error {
  override readonly name = 'AppUpdateInstallerError'
  readonly code: string
  readonly retryable: boolean

  constructor(code: string, message: string, options: ErrorOptions & { readonly retryable?: boolean } = {}) {
    super(message, options)
    this.code = code
    this.retryable = options.retryable ?? true
  }
}

export class AppUpdatePathBoundaryError extends Error {
  override readonly name = 'AppUpdatePathBoundaryError'
  readonly code = 'UPDATE_USER_DATA_BOUNDARY'
}

/** A failure that trying again would only repeat. */
export const finalFailure = (code: string, message: string, cause?: unknown): AppUpdateInstallerError =>
  new AppUpdateInstallerError(code, message, { retryable: false, cause })

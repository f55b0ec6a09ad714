/**
 * Gives each way in which a measured canvas can be refused a code and a fixed message. Code that
 * finds a defect itself calls `failSource`, and a step that may throw for its own reasons runs
 * inside `orFailSource`; both end in the same error class, so callers can tell failures apart by
 * `code`.
 */
const MESSAGES = {
  INVALID_SOURCE_PATH: 'The local performance source must be an absolute .kelpflow.json file.',
  SOURCE_UNREADABLE: 'The local performance source is missing or unreadable.',
  SOURCE_NOT_FILE: 'The local performance source must be a regular file.',
  SOURCE_SIZE: 'The local performance source is empty or exceeds the permitted size.',
  SOURCE_JSON: 'The local performance source is not valid JSON.',
  INVALID_V2_DRAFT: 'The workflow does not contain a supported V2 canvas draft.',
  TOO_FEW_NODES: 'The workflow does not contain enough V2 nodes for this performance scenario.',
  INVALID_REFERENCE: 'The workflow contains an invalid local media reference.',
  NO_REAL_REFERENCES: 'The workflow does not contain local real-media references.',
  TOO_MANY_REFERENCES: 'The workflow contains too many local references for this performance scenario.',
  REFERENCE_MISSING: 'A local workflow reference is missing or unreadable.',
  INVALID_SNAPSHOT: 'The local workflow integrity snapshot is invalid.',
} as const

/** Its message names no file. */
export class LocalWorkflowPerformanceError extends Error {
  override readonly name = 'LocalWorkflowPerformanceError'
  readonly code: keyof typeof MESSAGES

  constructor(code: keyof typeof MESSAGES, message: string = MESSAGES[code]) {
    super(message)
    this.code = code
  }
}

/**
 * An omitted message arrives as undefined, which makes the constructor fall back to the fixed text
 * of the code.
 */
export function failSource(code: keyof typeof MESSAGES, message?: string): never {
  throw new LocalWorkflowPerformanceError(code, message)
}

/** Whatever goes wrong in this step is this failure. */
export async function orFailSource<Value>(
  code: keyof typeof MESSAGES,
  step: () => Value | Promise<Value>,
): Promise<Value> {
  try {
    // The `await` must stay inside the `try`: a promise returned without it would reject past the
    // `catch`.
    return await step()
  } catch {
    // The caught error is dropped, since messages of the file system usually quote the path. A
    // coded failure thrown inside the step is replaced by this code as well.
    return failSource(code)
  }
}

import type { CodedError } from '#shared/kit/errors.ts'

/** A refusal whose message is the text alone (or the code), because callers show it to the user as it stands. */
export function fileError<Code extends string>(code: Code, text: string = code): CodedError<Code> {
  return Object.assign(new Error(text), { code })
}

/** Clean-up whose own failure must not hide the outcome of the work before it. */
export function ignoringFailure(step: () => unknown): void {
  try {
    step()
  } catch {
    // The caller's outcome stands.
  }
}

/** Called before each risky step; throwing stops the operation there. */
export type StageHook<Stage extends string, Detail> = (stage: Stage, detail: Detail) => void

import type { CleanedEditorJob, EditorJobResult, Size } from '#shared/extensions/editor/jobs.ts'
import { asRecord } from '#shared/kit/values.ts'

export interface JobAnswer {
  readonly isOfJob: boolean
  /** What the program reports in place of a result; undefined when it has one. */
  readonly reported: unknown
  /** Null unless it is whole. */
  readonly result: EditorJobResult | null
}

/** What a worker or a child process says about its job. */
export function readAnswer(answer: unknown, job: CleanedEditorJob, expected: Size): JobAnswer {
  const { ok, requestId, revision, width, height, bytes, code } = asRecord(answer)
  const isOfJob = requestId === job.requestId && revision === job.revision
  const isWhole =
    ok === true &&
    isOfJob &&
    width === expected.width &&
    height === expected.height &&
    bytes instanceof ArrayBuffer &&
    !(bytes as { resizable?: boolean }).resizable &&
    bytes.byteLength === expected.width * expected.height * 4
  const { requestId: id, revision: of } = job
  return {
    isOfJob,
    reported: ok === false ? (code ?? null) : undefined,
    result: isWhole ? { requestId: id, revision: of, width: expected.width, height: expected.height, bytes } : null,
  }
}

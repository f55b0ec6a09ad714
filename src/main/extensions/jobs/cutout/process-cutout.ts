/*
 * Runs one cutout job in a child process and turns whatever happens into one result or one coded
 * failure. The job is sent once the child has spawned; after that an answer, the time limit, an
 * abort, an error or the exit may come first. The first of them fixes the outcome in decide, which
 * also kills the child, and settle passes that outcome on afterwards.
 */
import type { ChildProcess } from 'node:child_process'
import { join } from 'node:path'
import { startChildProgram } from '#desktop/child-programs.ts'
import type { CleanedEditorJob, EditorJobResult } from '#shared/extensions/editor/jobs.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { ProcessJob } from '../editor-jobs.ts'
import { jobFailure } from '../failures.ts'
import { readAnswer } from '../outcomes.ts'

const TIME_LIMIT_MS = 60_000
/** What the child may report as its own reason. */
const REPORTED = [
  'EDITOR_JOB_MODEL_MISSING',
  'EDITOR_JOB_MODEL_INVALID',
  'EDITOR_JOB_RUNTIME_UNAVAILABLE',
  'EDITOR_JOB_SEGMENTATION_FAILED',
]

const unfinished = (code: string) => jobFailure(code, '本地抠图未完成。')

export interface CutoutTerms {
  /** The folder of the libraries that the child loads. */
  readonly runtimeRoot: string
  readonly timeoutMs?: number
  readonly spawn?: () => ChildProcess
}

/** It sees of its surroundings only where the system lies. */
export function spawnCutout(entry?: string): ChildProcess {
  // With `||` an empty variable falls back as well, not just an absent one.
  const system = process.env['SystemRoot'] || 'C:\\Windows'
  const env = { SystemRoot: system, WINDIR: system, PATH: join(system, 'System32') }
  return startChildProgram('cutout', { env, stdio: 'messages', entry })
}

/**
 * An answer that belongs to another job, or holds neither a result nor a reported code, is
 * invalid. A code outside REPORTED is replaced by the general segmentation failure.
 */
function judge(answer: unknown, job: CleanedEditorJob): EditorJobResult | Error {
  const { isOfJob, reported, result } = readAnswer(answer, job, { width: job.width, height: job.height })
  if (!isOfJob || (reported === undefined && !result)) return unfinished('EDITOR_JOB_RESULT_INVALID')
  if (result) return result
  return unfinished(isOneOf(reported, REPORTED) ? reported : 'EDITOR_JOB_SEGMENTATION_FAILED')
}

/** A process of its own for the job. The outcome is told when the process is gone, and its memory with it. */
export const createCutoutProcess =
  ({ runtimeRoot, timeoutMs = TIME_LIMIT_MS, spawn = spawnCutout }: CutoutTerms): ProcessJob =>
  async (job, { signal }) => {
    // A signal that is already aborted fires no further event, so the listener below would miss
    // it.
    if (signal.aborted) throw unfinished('EDITOR_JOB_CANCELED')
    let child: ChildProcess
    try {
      child = spawn()
    } catch {
      throw unfinished('EDITOR_JOB_RUNTIME_UNAVAILABLE')
    }
    return new Promise<EditorJobResult>((resolve, reject) => {
      let outcome: EditorJobResult | Error | null = null
      // The first call wins and later ones change nothing. The kill follows success too, because
      // the child goes on listening after its answer.
      const decide = (decided: EditorJobResult | Error) => {
        if (outcome) return
        outcome = decided
        clearTimeout(timer)
        signal.removeEventListener('abort', onAbort)
        child.kill('SIGKILL')
      }
      // On exit the failure given here counts only if nothing was decided before; otherwise the
      // earlier outcome stands.
      const settle = () => {
        decide(unfinished('EDITOR_JOB_PROCESSING_FAILED'))
        if (outcome instanceof Error) reject(outcome)
        else resolve(outcome!)
      }
      const onAbort = () => decide(unfinished('EDITOR_JOB_CANCELED'))
      // The limit includes the child's start. As decide clears this timer, it must not be called
      // before this line.
      const timer = setTimeout(() => decide(unfinished('EDITOR_JOB_TIMEOUT')), timeoutMs)
      signal.addEventListener('abort', onAbort)
      child.on('error', () => {
        // Without a pid no 'exit' will follow, so the promise is settled at once; otherwise it
        // waits for the exit.
        const hasStarted = child.pid !== undefined
        decide(unfinished(hasStarted ? 'EDITOR_JOB_PROCESSING_FAILED' : 'EDITOR_JOB_RUNTIME_UNAVAILABLE'))
        if (!hasStarted) settle()
      })
      child.once('exit', settle)
      child.once('message', (answer) => decide(judge(answer, job)))
      child.once('spawn', () => {
        // An abort or timeout may come before the child has spawned, and then the job is not sent.
        if (outcome) return
        child.send({ job, runtimeRoot }, (failure) => {
          if (failure) decide(unfinished('EDITOR_JOB_PROCESSING_FAILED'))
        })
      })
    })
  }

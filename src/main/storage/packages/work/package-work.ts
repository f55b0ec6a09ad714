import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { PackageProgress } from '#shared/bridge/packages.ts'
import { codedError } from '#shared/kit/errors.ts'
import { createJobThread } from '#main/platform/threads/job-thread.ts'
import { type PackageJobMessage, type PackageJobName, performPackageJob, type RunPackageJob } from './package-jobs.ts'

export const BUILT_PACKAGE_WORKER_PATH = join(dirname(fileURLToPath(import.meta.url)), 'package-jobs.worker.js')

export interface PackageWork {
  readonly run: RunPackageJob
  /** From now on the bytes of the jobs count for this phase; 0 in all while that is not known. */
  readonly enter: (phase: PackageProgress['phase'], bytesTotal: number) => void
  readonly end: () => Promise<void>
}

export type StartPackageWork = (onProgress?: (progress: PackageProgress) => void) => PackageWork

/**
 * Each operation gets a thread of its own, without a time limit: a short step never waits behind another operation's
 * gigabytes. Without a `workerPath` the jobs run in this process.
 */
export function createPackageWork({ workerPath }: { readonly workerPath?: string } = {}): StartPackageWork {
  return (onProgress) => {
    const endFailure = (cause?: Error) => codedError('PORTABLE_WORKER_FAILED', cause?.message)
    const thread = workerPath ? createJobThread<PackageJobMessage>({ workerPath, endFailure }) : undefined
    let progress: PackageProgress = { phase: 'reading', bytesDone: 0, bytesTotal: 0 }

    function run(name: PackageJobName, ...args: unknown[]): Promise<unknown> {
      const before = progress.bytesDone
      function report(bytes: number): void {
        progress = { ...progress, bytesDone: before + bytes }
        onProgress?.(progress)
      }
      if (!thread) {
        let bytes = 0
        return Promise.resolve().then(() => performPackageJob(name, (count) => report((bytes += count)), args))
      }
      return thread.run<unknown>({
        request: { name, args },
        receive(message, job) {
          if ('bytes' in message) report(message.bytes)
          else if ('value' in message) job.resolve(message.value)
          else job.reject(Object.assign(new Error(message.failure.message), message.failure))
        },
      })
    }

    return Object.freeze<PackageWork>({
      run: run as RunPackageJob,
      enter(phase, bytesTotal) {
        progress = { phase, bytesDone: 0, bytesTotal }
        onProgress?.(progress)
      },
      end: async () => thread?.stop(),
    })
  }
}

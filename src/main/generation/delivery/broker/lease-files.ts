/*
 * Answers what a lease may still do with its files and carries out that work. inspect combines the
 * storage grant with the canvas the owner's page shows now; the guards and the commit observation
 * build on its answer. Commit observation and staging calls take the root gate themselves,
 * materializing relies on a gate the caller already holds, and inspect and read take none. Worker
 * jobs receive a guard that repeats the authority check while they run.
 */
import { randomUUID } from 'node:crypto'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { GenerationLeaseContext, LeaseInspection } from '#main/storage/grants/types.ts'
import { fileError } from '#main/platform/files/failures.ts'
import {
  getWorkflowFilePath,
  strictReadWorkflowFile,
  type StrictWorkflowFile,
} from '#main/storage/projects/canvases/canvas-file.ts'
import { LONG_GATE_WAIT_MS, runLockedProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { authorityMatches } from '../../records/results/lease-checks.ts'
import { pick } from '../../records/results/plain-data.ts'
import { isFileOfLease } from '../results/saved-canvas.ts'
import type { GenerationFileJobs } from '../worker/file-jobs.ts'
import { type StagingCall, stagingCalls } from '../worker/file-store.ts'
import type { MaterializeInput } from '../worker/job-table.ts'
import { storageChanged } from '../worker/observation-read.ts'
import type { CommitState } from './types.ts'

type Lease = GenerationLeaseContext

export interface LeaseFileNeeds {
  readonly storage: Pick<CanvasStorageRuntime, 'inspectGenerationLeaseAuthority' | 'shownContextOf'>
  readonly jobs: GenerationFileJobs
}

export type LeaseFiles = ReturnType<typeof createLeaseFiles>

/**
 * Waits for the gate up to LONG_GATE_WAIT_MS and then throws an error with the caller's busyCode,
 * so that a refused commit read can be told from a refused staging call.
 */
export function underRootGate<Value>(rootPath: string, busyCode: string, work: () => Promise<Value>): Promise<Value> {
  function whenBusy(): never {
    throw codedError(busyCode)
  }
  return runLockedProjectFileOperation(rootPath, work, whenBusy, { wait: true, waitTimeoutMs: LONG_GATE_WAIT_MS })
}

/** The file work of a lease: done in the worker, allowed at each boundary by the main thread. */
export function createLeaseFiles({ storage, jobs }: LeaseFileNeeds) {
  /**
   * A page that has come back to the canvas under a new grant owns its file too, and one that has lost its grant is
   * about to take another: nothing may be written beneath them.
   */
  function inspect(lease: Lease): LeaseInspection {
    const authority = storage.inspectGenerationLeaseAuthority(lease)
    const shown = orNull(() => storage.shownContextOf({ id: Number(lease.ownerId) }))
    // Only a current grant is raised to active. If a detached lease has the same locatorKey as the
    // canvas its page shows again, the settlement sees active and waits for the page's save
    // instead of writing the file itself.
    return authority.current && shown?.locatorKey === lease.locatorKey ? { ...authority, state: 'active' } : authority
  }

  function assertAuthority(lease: Lease): void {
    if (!authorityMatches(lease, inspect(lease))) throw storageChanged()
  }

  function readFile(filePath: string): StrictWorkflowFile {
    // An observation that is already open is verified before its content is used, then closed;
    // only its plain fields are handed on. Without one, the file is read directly.
    const observed = jobs.scope.openWorkflow(filePath)
    if (!observed) return strictReadWorkflowFile(filePath)
    observed.verify()
    observed.close()
    return pick(observed, ['digest', 'identity', 'payload', 'raw'])
  }

  function read(lease: Lease): StrictWorkflowFile {
    const latest = readFile(getWorkflowFilePath(lease.rootPath, lease.workflowIdentity.fileName))
    // For a personal canvas the content must still belong to this lease, otherwise the read
    // throws. A project file is returned without that check here, and the settlement validates its
    // target later.
    if (lease.kind === 'personal' && !isFileOfLease(latest.payload, lease))
      throw new Error('个人画布生成提交身份已经变化。')
    return latest
  }

  function observeCommitState(lease: Lease): Promise<CommitState> {
    // Authority and content are taken in one step under the gate. When the authority no longer
    // matches, latest is left out, and the settlement answers stale without looking at the file.
    function stateNow(): CommitState {
      const authority = inspect(lease)
      return authorityMatches(lease, authority) ? { authority, latest: read(lease) } : { authority }
    }
    // Runs when the observation failed. A lost grant explains the failure and is a normal answer;
    // if the grant still holds, the file could not be read, and that is thrown rather than passed
    // off as a state.
    function stateOfLostRoot(): CommitState {
      const authority = inspect(lease)
      if (!authorityMatches(lease, authority)) return { authority }
      throw fileError('GENERATION_COMMIT_READ_UNAVAILABLE', 'Generation commit read is unavailable.')
    }
    return underRootGate(lease.rootPath, 'GENERATION_COMMIT_READ_BUSY', () =>
      jobs.observe(lease, stateNow).catch(stateOfLostRoot),
    )
  }

  /** Takes the gate for the one call. */
  function stageForLease(lease: Lease): StagingCall {
    const request = { projectFolderPath: lease.rootPath, expectedStorageIdentity: lease.storageIdentity }
    // The guard inspects afresh each time it runs, so a grant lost while the call waits for the
    // gate is still noticed.
    const call = stagingCalls(jobs, request, { observationContext: lease, guard: () => assertAuthority(lease) })
    return (method, ...args) => underRootGate(lease.rootPath, 'GENERATION_FILE_ROOT_BUSY', () => call(method, ...args))
  }

  /** The caller holds the gate. */
  function materializeAssets(lease: Lease, input: MaterializeInput, assertLeaseLive: () => void) {
    // Both checks are needed: the first sees a lease revoked or released in the ledger, the second
    // a grant lost in storage, and neither shows in the other.
    function guard(): void {
      assertLeaseLive()
      assertAuthority(lease)
    }
    return jobs.run('materialize', input, { guard, createId: () => randomUUID() })
  }

  return Object.freeze({ inspect, read, observeCommitState, stageForLease, materializeAssets })
}

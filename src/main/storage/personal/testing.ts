/*
 * Gives tests a real canvas lifecycle on a temporary folder, and ways to stop it in the middle of
 * its work on disk. The storage helpers create, save and open canvases as a page would. The
 * interception helpers replace functions of `node:fs` for the whole process, name each change as a
 * step and can refuse every change after a given number. As that state is shared, work that runs
 * at the same time is affected too, and the originals have to be put back.
 */
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { basename, dirname, join } from 'node:path'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { workflowJsonPieces } from '#shared/bridge/workflow-payload.ts'
import { createCanvasWorker } from '../projects/canvases/canvas-worker.ts'
import { jsonOf, testCanvas } from '../projects/testing.ts'
import { COMPLETION_PROOF_KIND, type RecycleBin } from './deletion/recycle.ts'
import { getCentralLedgerDirectory } from './journal/ledger.ts'
import { createManagedCanvasLifecycle, type LifecycleNeeds } from './lifecycle/lifecycle.ts'
import type { SaveCallbacks } from './lifecycle/responsive-save.ts'

export type TestStorage = ReturnType<typeof createTestStorage>

/**
 * Narrows an answer to its successful form; a refusal fails the test with the whole answer as the
 * message.
 */
export function succeeded<Outcome extends { readonly ok: boolean }>(answer: Outcome) {
  if (!answer.ok) throw new Error(JSON.stringify(answer))
  return answer as Extract<Outcome, { readonly ok: true }>
}

/**
 * A folder that was never made counts as empty.
 */
export const namesIn = (folder: string): string[] => (fs.existsSync(folder) ? fs.readdirSync(folder) : [])
export const primaryOf = (canvas: ManagedCanvasRecord): string => join(canvas.rootPath, canvas.workflowFileName)
export const noteOf = (canvas: ManagedCanvasRecord): unknown =>
  (jsonOf(primaryOf(canvas)) as { draft: { note?: string } }).draft.note
export const draftWith = (note: string) => ({ nodes: [], edges: [], note })

/**
 * Accepts everything and records nothing. Tests override single callbacks.
 */
export const QUIET_PAGE: SaveCallbacks = {
  assertCurrent() {},
  assertPermission() {},
  noteSentVersion() {},
  publishSaved() {},
  onUnsafeFailure() {},
}

/** No move to the recycle bin is ever under way. */
export const proveComplete: NonNullable<RecycleBin['proveComplete']> = async (evidence) => ({
  ...evidence,
  kind: COMPLETION_PROOF_KIND,
  operationComplete: true,
})

/** A real lifecycle over `folder`, with a recycle bin that is a folder in it. */
export function createTestStorage(folder: string, needs: Partial<LifecycleNeeds> = {}) {
  // The bin lies beside the canvases in the same folder, so a plain rename can move a canvas into
  // it.
  const [parent, userDataPath, bin] = [join(folder, 'canvases'), join(folder, 'user-data'), join(folder, 'bin')]
  for (const path of [parent, userDataPath, bin]) fs.mkdirSync(path, { recursive: true })
  const lifecycle = createManagedCanvasLifecycle({
    personalParentPath: parent,
    personalRootMode: 'configured',
    userDataPath,
    worker: createCanvasWorker(),
    runPreflight: () => ({ ok: true, status: 'terminal' }),
    recycleBin: {
      // Keeps the folder name, so a deleted canvas is found in the bin under its id.
      trashItem: async (path) => fs.renameSync(path, join(bin, basename(path))),
      proveComplete,
    },
    ...needs,
  })

  /** What a page does with a canvas whose transaction is open. */
  function takeOver(transactionId: string, { canvasId, primaryDigest }: ManagedCanvasRecord): void {
    succeeded(lifecycle.acknowledgeTransaction({ transactionId, canvasId, primaryDigest }))
  }

  // Goes through the whole handover in order: create, register, acknowledge. The canvas that a
  // test receives has therefore been taken over already, and its create transaction is not left
  // waiting for a page.
  function create(note = 'old'): ManagedCanvasRecord {
    const { canvas, recoveryId } = succeeded(lifecycle.createCanvas({ draft: draftWith(note) }))
    succeeded(lifecycle.registerTransaction(recoveryId, canvas.canvasId, canvas.primaryDigest))
    takeOver(recoveryId, canvas)
    return canvas
  }

  return {
    lifecycle,
    parent: lifecycle.personalParentPath,
    userDataPath,
    bin,
    create,
    takeOver,
    ledgerFolder: getCentralLedgerDirectory(userDataPath),
    // Names the JSON records that are now in the central ledger, leaving out temporary files and
    // the like.
    openRecords: () => namesIn(getCentralLedgerDirectory(userDataPath)).filter((name) => name.endsWith('.json')),
    // `page` comes after the quiet callbacks, so it replaces just those that a test names.
    saveAsPage: ({ canvasId, title }: ManagedCanvasRecord, draft: object, page: Partial<SaveCallbacks> = {}) =>
      lifecycle.saveCanvasQueued(canvasId, workflowJsonPieces(testCanvas('a', draft, { title })), {
        ...QUIET_PAGE,
        ...page,
      }),
    open: (canvasId: string, allowedRecoveryId = '') =>
      lifecycle.activateCanvasWhenAvailable(
        { canvasId, allowedRecoveryId },
        { prepareActivation: () => ({ payload: testCanvas(), storageActivationId: 'candidate', isOwnVersion: false }) },
      ),
  }
}

/** Only a loss of power loses unflushed writes, so tables of stops need not wait for the disk. Answers the undoing. */
export async function withoutFlushes(): Promise<() => void> {
  // Node does not export the class of file handles. A handle is opened on the running executable,
  // a file that surely exists, just to reach the prototype whose `sync` all handles share.
  const file = await fs.promises.open(process.execPath)
  const handles = Object.getPrototypeOf(file) as typeof file
  await file.close()
  const [{ fsyncSync }, { sync }] = [fs, handles]
  function install(blocking: typeof fsyncSync, waiting: typeof sync): void {
    fs.fsyncSync = blocking
    handles.sync = waiting
    // Without this, modules that import `fsyncSync` by name would keep calling the original.
    syncBuiltinESMExports()
  }
  install(
    () => {},
    async () => {},
  )
  return () => install(fsyncSync, sync)
}

const DURABLE_OPERATIONS = ['renameSync', 'linkSync', 'unlinkSync', 'rmSync', 'rmdirSync', 'mkdirSync'] as const

/**
 * Names a step by the last two parts of its path. The first matching pattern wins, so order
 * counts: `managed-canvas-transactions-v1/x` would also match the `anchor` pattern and must meet
 * `central` first. The single dot before `[^.]` stands for the path separator, and `[^.]` passes
 * over names that begin with a dot: `transactions/a.json` is `anchor`, but `transactions/.a.tmp`
 * is `temporary`.
 */
function describeStep(operation: string, path: string): string {
  const name = basename(path)
  const files: [RegExp, string][] = [
    [/managed-canvas-transactions-v1.[^.]/, 'central'],
    [/transactions.[^.]/, 'anchor'],
    [/delete-tombstones.[^.]/, 'tombstone'],
    [/index\.json$/, 'index'],
    [/managed-canvas\.json$/, 'marker'],
    [/project\.json$/, 'project'],
    [/verified\.json$/, 'verification'],
    [/\.bak$/, 'backup'],
    [/\.kelpflow\.json$/, 'primary'],
    [/\.damaged$|commit-claim/, 'evidence'],
    [/\.tmp$/, 'temporary'],
    [/\.staging$/, 'staging'],
    [/(?:canvases|bin).[0-9a-f-]{36}$/, 'root'],
  ]
  const file = files.find(([pattern]) => pattern.test(join(basename(dirname(path)), name)))?.[1] ?? 'file'
  // The minus sign keeps the removal of a file apart from its arrival: unlinking a marker gives
  // `-marker`.
  return operation === 'unlinkSync' ? `-${file}` : file
}

/** `step` is null for the making of an inner folder, which decides nothing. */
type ChangeInterceptor = (step: string | null, change: () => unknown) => unknown

/** Runs `work` with every change of a folder's entries passing through `intercept`. */
export async function interceptingChanges(intercept: ChangeInterceptor, work: () => unknown): Promise<void> {
  // Taken before anything is replaced, both for the calls below and for putting the functions
  // back.
  const originals = Object.fromEntries(DURABLE_OPERATIONS.map((name) => [name, fs[name]]))
  const intercepted = (operation: (typeof DURABLE_OPERATIONS)[number]) => {
    return (...args: unknown[]): unknown => {
      // For a rename or a link the last string is the destination, so a step is named by what
      // appears and not by where it came from. The other operations have one path, and an options
      // object after it is passed over.
      const step = describeStep(operation, String(args.findLast((argument) => typeof argument === 'string')))
      // Making a folder counts only for a staging folder made without options. Other folders are
      // still intercepted, but with a null step.
      const counts = operation !== 'mkdirSync' || (step === 'staging' && args.length === 1)
      return intercept(counts ? step : null, () => Reflect.apply(originals[operation]!, fs, args))
    }
  }
  Object.assign(fs, Object.fromEntries(DURABLE_OPERATIONS.map((name) => [name, intercepted(name)])))
  syncBuiltinESMExports()
  try {
    await work()
  } finally {
    // Runs even when `work` throws, as it does after a stop; otherwise later tests would run on
    // the replaced functions.
    Object.assign(fs, originals)
    syncBuiltinESMExports()
  }
}

/**
 * Runs `work` on a disk that takes `allowed` steps and then no change at all: not even its own clean-up gets through.
 * Answers the steps that were done.
 */
export async function stopAfter(allowed: number, work: () => unknown): Promise<string[]> {
  const steps: string[] = []
  const refuseBeyondAllowed: ChangeInterceptor = (step, change) => {
    // Checked before the change and for null steps too, so once the limit is reached not even an
    // inner folder is made. With `allowed` 2, two named steps go through and the next change
    // throws; with 0, the first one does.
    if (steps.length >= allowed) throw new Error('stopped')
    const outcome = change()
    // Noted only after the change has succeeded, so a change that fails by itself is not counted
    // as done.
    if (step) steps.push(step)
    return outcome
  }
  await interceptingChanges(refuseBeyondAllowed, work).catch((error: unknown) => {
    // Once the limit is reached, an error is taken as the result of the stop. An earlier one is a
    // real failure of `work` and is passed on.
    if (steps.length < allowed) throw error
  })
  return steps
}

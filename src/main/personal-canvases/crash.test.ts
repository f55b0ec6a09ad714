/*
 * Stops the listed canvas operations after each of their durable steps and checks that the next
 * start ends in the old state or the new one, never between. OPERATIONS holds for an operation its
 * steps, the deciding step and both outcomes. A case makes one canvas, applies the optional
 * preparation, runs the operation until the stop, plays the restart with startAgain, then compares
 * what is listed and looks for leftovers. The step lists are exact, so a changed order of writes
 * fails here too.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, expect, it } from 'vitest'
import type { ManagedCanvasRecord } from '../../shared/bridge/personal-canvases.ts'
import { temporaryFolder } from '../files/testing.ts'
import { getRootAnchorDirectory } from './journal/ledger.ts'
import { getDeleteTombstoneDirectory } from './journal/tombstone-format.ts'
import {
  createTestStorage,
  draftWith,
  namesIn,
  noteOf,
  primaryOf,
  stopAfter,
  succeeded,
  type TestStorage,
  withoutFlushes,
} from './testing.ts'

interface Operation {
  /** Its durable steps in order; a minus is a removal. */
  readonly steps: string
  /** The number of the step from which on the new state stands. */
  readonly decidedAt: number
  /**
   * Runs before the counting begins, so its own writes are no steps.
   */
  readonly before?: (storage: TestStorage, canvas: ManagedCanvasRecord) => unknown
  readonly run: (storage: TestStorage, canvas: ManagedCanvasRecord) => unknown
  readonly old: readonly string[]
  readonly next: readonly string[]
}

/**
 * With decidedAt 5, a stop after the fourth step, verification, still ends in the old state, and
 * one after the fifth, primary, in the new.
 */
const MUTATION = 'anchor central backup verification primary central marker central index -anchor -central'
const ACKNOWLEDGEMENT = 'anchor central central anchor -anchor -central'
const OLD = ['画布 1: old']

/**
 * Saving 'lost' first leaves 'old' as the version that a restore brings back; the primary is then
 * cut to text that does not parse as JSON.
 */
function damage({ lifecycle }: TestStorage, canvas: ManagedCanvasRecord): void {
  succeeded(lifecycle.saveCanvasIfDigest(canvas.canvasId, '', { draft: draftWith('lost') }))
  writeFileSync(primaryOf(canvas), '{"version"')
}

const damagedId = ({ lifecycle }: TestStorage) =>
  lifecycle.recoverTransactions().find(({ kind }) => kind === 'personal-primary-recovery')!.recoveryId!

function choose(storage: TestStorage, choice: 'restore-verified-backup' | 'save-copy'): void {
  // Both the run under test and the restart come through here. A restored canvas only needs to be
  // taken over, while a copy with a recoveryId must be registered before that.
  const recoveryId = damagedId(storage)
  const resolution = succeeded(storage.lifecycle.resolvePrimaryRecovery(recoveryId, choice))
  if (resolution.status === 'main-registered') storage.takeOver(recoveryId, resolution.canvas)
  if (resolution.status === 'copy-created' && resolution.recoveryId)
    finishCreate(storage, resolution.recoveryId, resolution.canvas)
}

function finishCreate(storage: TestStorage, transactionId: string, canvas: ManagedCanvasRecord): void {
  succeeded(storage.lifecycle.registerTransaction(transactionId, canvas.canvasId, canvas.primaryDigest))
  storage.takeOver(transactionId, canvas)
}

const OPERATIONS: Record<string, Operation> = {
  create: {
    steps: `staging central backup verification primary marker project anchor central root central index central central ${ACKNOWLEDGEMENT}`,
    decidedAt: 10,
    // The canvas that the case made beforehand is number 1, so this one gets the title with 2.
    run: (storage) => storage.create('new'),
    old: OLD,
    next: [...OLD, '画布 2: new'],
  },
  'save by the main process': {
    steps: MUTATION,
    decidedAt: 5,
    run: ({ lifecycle }, { canvasId }) => lifecycle.saveCanvasIfDigest(canvasId, '', { draft: draftWith('new') }),
    old: OLD,
    next: ['画布 1: new'],
  },
  'save by a page': {
    steps: MUTATION,
    decidedAt: 5,
    run: (storage, canvas) => storage.saveAsPage(canvas, draftWith('new')),
    old: OLD,
    next: ['画布 1: new'],
  },
  rename: {
    steps: MUTATION,
    decidedAt: 5,
    run: ({ lifecycle }, { canvasId }) => lifecycle.renameCanvas(canvasId, '海港'),
    old: OLD,
    next: ['海港: old'],
  },
  delete: {
    steps: 'tombstone -temporary root tombstone index tombstone -tombstone',
    decidedAt: 3,
    async run({ lifecycle }, { canvasId }) {
      const { recoveryId } = succeeded(await lifecycle.deleteCanvas(canvasId, { confirmed: true }))
      lifecycle.acknowledgeTransaction({ transactionId: recoveryId, canvasId })
    },
    old: OLD,
    next: [],
  },
  'restore from the backup': {
    steps: `central anchor evidence evidence primary marker anchor central ${ACKNOWLEDGEMENT}`,
    decidedAt: 5,
    before: damage,
    // Both outcomes read the same: a recovery still open after the stop is settled by startAgain
    // with this same choice.
    run: (storage) => choose(storage, 'restore-verified-backup'),
    old: OLD,
    next: OLD,
  },
  'copy of the backup': {
    steps: `central anchor staging central backup verification primary marker project anchor central root anchor central anchor index anchor central central central ${ACKNOWLEDGEMENT}`,
    // Its commit counts only with the anchor that proves it.
    decidedAt: 13,
    before: damage,
    run: (storage) => choose(storage, 'save-copy'),
    old: OLD,
    next: [...OLD, '画布 1（恢复副本）: old'],
  },
}

/** The next start, with a user who keeps whatever there is to keep. */
async function startAgain(storage: TestStorage): Promise<void> {
  const { lifecycle } = storage
  // Asks anew at each call, so that primary recoveries are looked up after the creations have been
  // finished.
  const open = (wanted: string) =>
    lifecycle.recoverTransactions().filter(({ kind, status }) => kind === wanted && status !== 'recovered')
  expect(lifecycle.recoverTransactions().filter(({ status }) => status === 'blocked-evidence')).toEqual([])
  for (const { recoveryId, canvasId } of open('personal-create')) {
    finishCreate(storage, recoveryId!, lifecycle.getCanvas(canvasId)!)
  }
  if (open('personal-primary-recovery').length > 0) choose(storage, 'restore-verified-backup')
  // A deletion that waits for the user is cancelled, which gives the old state back; the others
  // are acknowledged.
  for (const { status, recoveryId = '', canvasId } of lifecycle.recoverDeleteTransactions()) {
    if (status === 'user-decision-required')
      succeeded(await lifecycle.resolveDeleteTransaction(recoveryId, 'cancel-delete'))
    else succeeded(lifecycle.acknowledgeTransaction({ transactionId: recoveryId, canvasId }))
  }
}

describe.each(Object.entries(OPERATIONS))('%s', (name, operation) => {
  beforeEach(withoutFlushes)
  const steps = operation.steps.split(' ')

  it.each(steps.map((step, index) => [index + 1, step]))('can be stopped after step %i (%s)', async (count) => {
    const storage = createTestStorage(temporaryFolder())
    const original = storage.create()
    operation.before?.(storage, original)
    // The last case runs without a limit: a step more than the list names then shows up in the
    // comparison, where a stop at that count would hide it.
    const allowed = count < steps.length ? count : Infinity
    expect(await stopAfter(allowed, () => operation.run(storage, original))).toEqual(steps.slice(0, count))

    await startAgain(storage)
    const canvases = storage.lifecycle.listCanvases()
    const isDecided = count >= operation.decidedAt
    const shown = canvases.map((canvas) => `${canvas.title}: ${String(noteOf(canvas))}`)
    expect(shown.toSorted()).toEqual((isDecided ? operation.next : operation.old).toSorted())

    expect(storage.openRecords()).toEqual([])
    expect(namesIn(storage.parent).filter((entry) => entry.endsWith('.staging'))).toEqual([])
    expect(namesIn(getDeleteTombstoneDirectory(storage.parent))).toEqual([])
    // A canvas that is still listed must also work: no anchor remains, it opens, and a page can
    // save to it.
    for (const canvas of canvases) {
      expect(namesIn(getRootAnchorDirectory(canvas.rootPath))).toEqual([])
      succeeded(await storage.open(canvas.canvasId))
      succeeded(await storage.saveAsPage(canvas, draftWith('later')))
    }
    // A decided deletion moves the folder to the bin and does not erase it.
    if (name === 'delete' && isDecided) expect(namesIn(join(storage.bin, original.canvasId))).toContain('.tessary')
  })
})

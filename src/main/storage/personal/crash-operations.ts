import { writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { sha256 } from '#primitives'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { managedMarkerPath } from '../grants/identity/personal-marker.ts'
import { getProjectMemoryLayout } from '../projects/layout.ts'
import { jsonOf, putFile } from '../projects/testing.ts'
import { draftWith, primaryOf, succeeded, type TestStorage } from './testing.ts'

// The durable steps of every operation. crash.test.ts stops each operation at each of them.

export interface Operation {
  /** Its durable steps in order; a minus is a removal. */
  readonly steps: string
  /** The number of the step from which on the new state stands. */
  readonly decidedAt: number
  readonly before?: (storage: TestStorage, canvas: ManagedCanvasRecord) => unknown
  readonly run: (storage: TestStorage, canvas: ManagedCanvasRecord) => unknown
  readonly old: readonly string[]
  readonly next: readonly string[]
}

const MUTATION = 'anchor central backup verification primary central marker central index -anchor -central'
const ACKNOWLEDGEMENT = 'anchor central central anchor -anchor -central'
const OLD = ['画布 1: old']

function damage({ lifecycle }: TestStorage, canvas: ManagedCanvasRecord): void {
  succeeded(lifecycle.saveCanvasIfDigest(canvas.canvasId, '', { draft: draftWith('lost') }))
  writeFileSync(primaryOf(canvas), '{"version"')
}

/** As if the folder had been at another place until now. */
function moveHere({ parent }: TestStorage, canvas: ManagedCanvasRecord): void {
  const earlier = join(dirname(parent), 'earlier', canvas.canvasId)
  const { projectFilePath } = getProjectMemoryLayout(canvas.rootPath)
  const { draft, ...rest } = jsonOf(primaryOf(canvas)) as WorkflowPayload
  const text = JSON.stringify({ ...rest, draft: { ...draft, projectRoot: earlier } })
  writeFileSync(primaryOf(canvas), text)
  putFile(managedMarkerPath(canvas.rootPath), {
    ...(jsonOf(managedMarkerPath(canvas.rootPath)) as object),
    primaryDigest: sha256(text),
  })
  putFile(projectFilePath, { ...(jsonOf(projectFilePath) as object), projectPath: earlier })
}

const damagedId = ({ lifecycle }: TestStorage) =>
  lifecycle.recoverTransactions().find(({ kind }) => kind === 'personal-primary-recovery')!.recoveryId!

export function choose(storage: TestStorage, choice: 'restore-verified-backup' | 'save-copy'): void {
  const recoveryId = damagedId(storage)
  const resolution = succeeded(storage.lifecycle.resolvePrimaryRecovery(recoveryId, choice))
  if (resolution.status === 'main-registered') storage.takeOver(recoveryId, resolution.canvas)
  if (resolution.status === 'copy-created' && resolution.recoveryId)
    finishCreate(storage, resolution.recoveryId, resolution.canvas)
}

export function finishCreate(storage: TestStorage, transactionId: string, canvas: ManagedCanvasRecord): void {
  succeeded(storage.lifecycle.registerTransaction(transactionId, canvas.canvasId, canvas.primaryDigest))
  storage.takeOver(transactionId, canvas)
}

export const OPERATIONS: Record<string, Operation> = {
  create: {
    steps: `staging central backup verification primary marker project anchor central root central index central central ${ACKNOWLEDGEMENT}`,
    decidedAt: 10,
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
    run: (storage) => choose(storage, 'restore-verified-backup'),
    old: OLD,
    next: OLD,
  },
  'listing a canvas whose folder was moved': {
    steps: 'backup verification primary marker project',
    decidedAt: 0,
    before: moveHere,
    run: ({ lifecycle }) => lifecycle.readChangedCanvases(),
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

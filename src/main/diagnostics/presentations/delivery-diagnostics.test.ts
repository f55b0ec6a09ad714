/*
 * Runs whole deliveries on a project folder and reads back what they leave: the stages of each
 * attempt in the ledger, and the codes in the ring of notes. watchedProject supplies the
 * diagnostics, and a case then opens the project, runs or resumes the picture, saves the canvas
 * and commits, with the page's reports in between. The later cases damage, stall or exhaust the
 * diagnostics and hold that the picture is committed all the same.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { GENERATION_CHANNELS as CHANNELS } from '#shared/bridge/generation.ts'
import { finishedCanvas, projectWaitingFor, TASK, waitingCanvas } from '#main/generation/delivery/testing.ts'
import type { DeliveryDiagnostics } from '#main/generation/delivery/diagnostics.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { succeeded } from '#main/storage/grants/testing.ts'
import { createLedgerAccess } from '../ledger/safe-ledger.ts'
import { createGenerationDiagnostics } from '../writes/code-ring.ts'
import { createGenerationDiagnosticTurns } from '../writes/write-turns.ts'
import { createDeliveryDiagnostics } from './delivery-diagnostics.ts'

const CANVAS = { workflowId: 'a' }

/** Everything but the ring is new at each launch. */
function watchedProject(kind: 'image' | 'video' = 'image', { tokensTaken = 0 } = {}) {
  const notes = createGenerationDiagnostics()
  function diagnosticsOf(storage: CanvasStorageRuntime): DeliveryDiagnostics {
    const turns = createGenerationDiagnosticTurns()
    const watching = createDeliveryDiagnostics({ storage, openLedger: createLedgerAccess(), turns, notes })
    const { issuePresentation } = watching.presentation
    // Uses up tokensTaken tokens of the same page before the real one. With 64 the picture asks
    // for the 65th; with 0 nothing changes.
    const issueLate: typeof issuePresentation = (...picture) => {
      for (let count = 0; count < tokensTaken; count += 1) issuePresentation(...picture)
      return issuePresentation(...picture)
    }
    return { ...watching, presentation: { ...watching.presentation, issuePresentation: issueLate } }
  }
  const project = projectWaitingFor(kind, { diagnosticsOf })
  // Opens the ledger afresh from the folder, so it shows what was written and not what the running
  // app remembers. There is one inner list for each attempt.
  const stagesIn = (root: string) =>
    createLedgerAccess()(root)
      .readLedger(CANVAS)
      .attempts.map(({ events }) => events.map(({ stage }) => stage))
  return { ...project, notes, stagesIn }
}

const APPLIED = { stage: 'runtime-applied', contentChanged: true }

it('a picture leaves its whole way in the ledger of its project, up to its being shown', async () => {
  const { opened, notes, stagesIn } = watchedProject()
  const app = await opened()
  const result = await app.run()
  const { generationPresentationToken: token } = succeeded(result)
  const report = (fields: object) => app.page.request(CHANNELS.reportGenerationPresentation, token, fields)
  expect(await report(APPLIED)).toMatchObject({ ok: true })
  app.save(finishedCanvas('image', result))
  expect((await app.commit(result)).status).toBe('disk-committed')
  // The page confirms after the commit, so this stage stands last in the ledger.
  expect(await report({ stage: 'presentation-confirmed', sourceIdentityMatched: true })).toMatchObject({ ok: true })
  // A single inner list: the steps of the delivery and the reports of the page land in the same
  // attempt.
  expect(stagesIn(app.root)).toEqual([
    [
      'accepted',
      'submitted',
      'task-bound',
      'materialized',
      'staged',
      'sealed',
      'runtime-applied',
      'commit-ack',
      'durable-committed',
      'presentation-confirmed',
    ],
  ])
  // The commit's disk-committed reaches the ring in capitals and with an underscore. A list of one
  // also shows that no failure was noted.
  expect(notes.read()).toMatchObject([{ code: 'DISK_COMMITTED', stage: 'commit' }])
})

it('a picture that is read back after a restart is still known as the same attempt', async () => {
  const { launch, opened, stagesIn } = watchedProject()
  const first = await opened()
  await first.run()
  // The saved canvas carries the task id across the restart.
  first.save(waitingCanvas('image', { runAsyncTaskId: TASK }))
  const next = launch()
  await next.open()
  const result = await next.resume()
  const { generationPresentationToken: token } = succeeded(result)
  expect(await next.page.request(CHANNELS.reportGenerationPresentation, token, APPLIED)).toMatchObject({ ok: true })
  next.save(finishedCanvas('image', result))
  await next.commit(result)
  expect(stagesIn(next.root)[0]?.slice(-3)).toEqual(['runtime-applied', 'commit-ack', 'durable-committed'])
  // One attempt and not two, although the result is delivered under a new lease: the lease and
  // request ids are left empty when a report is recorded.
  expect(stagesIn(next.root)).toHaveLength(1)
})

it('a page that has gone on to another canvas reports nothing', async () => {
  const { opened } = watchedProject()
  const app = await opened()
  const { generationPresentationToken: token } = succeeded(await app.run())
  // The token was issued for the first canvas, and isAuthorityCurrent compares its epoch and
  // locatorKey with what the page has open now. Only ok is checked, so the code of the refusal is
  // left open.
  await app.open('b')
  expect(await app.page.request(CHANNELS.reportGenerationPresentation, token, APPLIED)).toMatchObject({ ok: false })
})

it('a video leaves no ledger', async () => {
  const { opened } = watchedProject('video')
  const app = await opened()
  expect(succeeded(await app.run())).not.toHaveProperty('generationPresentationToken')
  // For anything but an image, recordGenerationEvents returns before it opens a ledger, so not
  // even the folder is made.
  expect(existsSync(join(app.root, '.tessary', 'diagnostics', 'safe'))).toBe(false)
})

const safeFolder = (root: string) => join(root, '.tessary', 'diagnostics', 'safe')

// The damage is done after the project is opened and before the picture is run. writeFileSync
// makes no folders, so the first two rows need the folder of the ledger to be there by then.
it.each<[string, (root: string) => void]>([
  ['a damaged key', (root) => writeFileSync(createLedgerAccess()(root).secretPath, 'damaged')],
  ['a damaged ledger', (root) => writeFileSync(createLedgerAccess()(root).getPartitionPath(CANVAS), '{')],
  [
    'a file in the place of its folder',
    (root) => {
      // The parent must exist for the file to be written, and force lets the removal pass when
      // there is no folder yet.
      mkdirSync(dirname(safeFolder(root)), { recursive: true })
      rmSync(safeFolder(root), { recursive: true, force: true })
      writeFileSync(safeFolder(root), '')
    },
  ],
])('with %s a picture is still paid once, delivered and saved', async (_what, damage) => {
  const { opened, notes } = watchedProject()
  const app = await opened()
  damage(app.root)
  const result = await app.run()
  app.save(finishedCanvas('image', result))
  expect((await app.commit(result)).status).toBe('disk-committed')
  expect(app.service.paidRequests).toBe(1)
  // Asks for at least one such note, since several writes may fail on the way.
  expect(notes.read()).toContainEqual(expect.objectContaining({ code: 'SAFE_DIAGNOSTICS_EVENT_FAILED' }))
})

it('a write that does not end holds up no picture', async () => {
  const project = projectWaitingFor('image', {
    // This promise never settles, so a delivery that awaited it would hang until the test timed
    // out.
    diagnosticsOf: () => ({ recordGenerationEvents: () => new Promise(() => {}) }),
  })
  const app = await project.opened()
  const result = await app.run()
  app.save(finishedCanvas('image', result))
  expect((await app.commit(result)).status).toBe('disk-committed')
})

it('the 65th picture of a page within ten minutes is delivered without a token', async () => {
  const { opened, notes } = watchedProject('image', { tokensTaken: 64 })
  const app = await opened()
  const result = await app.run()
  // issuePresentation catches the refusal and returns undefined, so the result lacks only this
  // property and the ring gets one note.
  expect(succeeded(result)).not.toHaveProperty('generationPresentationToken')
  expect(notes.read()).toMatchObject([{ code: 'PRESENTATION_TOKEN_UNAVAILABLE' }])
  app.save(finishedCanvas('image', result))
  expect((await app.commit(result)).status).toBe('disk-committed')
})

import { linkSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { evidencePathOf } from '../../projects/canvases/damaged-recovery.ts'
import { jsonOf, putFile, textOf } from '../../projects/testing.ts'
import { createTestStorage, draftWith, noteOf, primaryOf, succeeded } from '../testing.ts'
import { recoveryCopyIdentity } from './copy-identity.ts'

const PICTURE = join('.tessary', 'artifacts', 'images', 'a.png')

function withDamagedCanvas() {
  const storage = createTestStorage(temporaryFolder())
  const canvas = storage.create()
  const asset = { path: join(canvas.rootPath, PICTURE), thumbnailPath: '/gone.png', url: 'https://example.test/a' }
  putFile(asset.path, 'picture')
  for (const note of ['backed up', 'lost']) {
    succeeded(storage.lifecycle.saveCanvasIfDigest(canvas.canvasId, '', { draft: { ...draftWith(note), asset } }))
  }
  writeFileSync(primaryOf(canvas), 'half')
  const [item] = storage.lifecycle.recoverTransactions()
  return { ...storage, canvas, recoveryId: item!.recoveryId! }
}

it('derives the ids of a copy from its recovery', () => {
  expect(recoveryCopyIdentity('11111111-1111-4111-8111-111111111111')).toEqual({
    transactionId: '6edffb27-56a1-4d02-b36d-30340fdc23f5',
    canvasId: 'b172d415-9a1d-47fa-b224-cd8062365e0f',
    workflowId: '60e1a04b-5302-4c20-9b03-6ddca919683b',
  })
})

it.each<[string, (canvas: ManagedCanvasRecord) => void]>([
  ['cannot be read just now', (canvas) => linkSync(primaryOf(canvas), join(canvas.rootPath, 'held'))],
  ['is missing', (canvas) => rmSync(primaryOf(canvas))],
  [
    'is damaged without a verified backup',
    (canvas) => {
      writeFileSync(primaryOf(canvas), 'half')
      rmSync(join(canvas.rootPath, '.tessary', 'backups'), { recursive: true })
    },
  ],
])('offers nothing for a canvas file that %s', (_name, arrange) => {
  const { lifecycle, create } = createTestStorage(temporaryFolder())
  arrange(create())
  expect(lifecycle.recoverTransactions()).toEqual([])
})

it('locks a damaged canvas, keeps its bytes, and does not restore over bytes that came later', () => {
  const { lifecycle, canvas, recoveryId } = withDamagedCanvas()
  expect(lifecycle.saveCanvasIfDigest(canvas.canvasId, '', { draft: draftWith('') })).toMatchObject({
    error: '原画布恢复事务尚未完成确认，不能修改或删除。',
  })
  succeeded(lifecycle.resolvePrimaryRecovery(recoveryId, 'preserve-primary'))
  expect(textOf(evidencePathOf(canvas.rootPath, canvas.workflowFileName, recoveryId))).toBe('half')
  writeFileSync(primaryOf(canvas), 'later')
  expect(lifecycle.resolvePrimaryRecovery(recoveryId, 'restore-verified-backup')).toMatchObject({
    error: '损坏主文件在恢复期间发生变化。',
  })
  expect(textOf(primaryOf(canvas))).toBe('later')
})

it('makes one copy with files of its own, and restores the original after the copy was worked on', () => {
  const { lifecycle, canvas, recoveryId, takeOver, openRecords } = withDamagedCanvas()
  const saveCopy = () => succeeded(lifecycle.resolvePrimaryRecovery(recoveryId, 'save-copy'))
  saveCopy()
  saveCopy()
  const [copy, ...others] = lifecycle.listCanvases()
  const path = join(copy!.rootPath, 'files', PICTURE)
  expect([copy!.title, others, textOf(path)]).toEqual(['画布 1（恢复副本）', [], 'picture'])
  expect(jsonOf(primaryOf(copy!))).toHaveProperty('draft.asset', { path, url: 'https://example.test/a' })

  takeOver(recoveryCopyIdentity(recoveryId).transactionId, copy!)
  succeeded(lifecycle.saveCanvasIfDigest(copy!.canvasId, '', { draft: draftWith('worked on') }))
  succeeded(lifecycle.resolvePrimaryRecovery(recoveryId, 'restore-verified-backup'))
  takeOver(recoveryId, lifecycle.getCanvas(canvas.canvasId)!)
  expect([noteOf(canvas), noteOf(copy!), openRecords()]).toEqual(['backed up', 'worked on', []])
})

import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, test } from 'vitest'
import { IS_WINDOWS } from '#main/platform/files/paths.ts'
import { leftUnflushed, temporaryFolder } from '#main/platform/files/testing.ts'
import type { AppUpdateTransaction } from '../types.ts'
import { compactTerminalPayload } from './compaction.ts'
import { atomicWriteJson, readJsonFile, resolveInside } from './file-kit.ts'
import { installerFileName } from './installer-names.ts'
import { assertAttemptId, createAppUpdateJournal, createAttemptId } from './journal.ts'
import { updateTransaction } from './testing.ts'

const DAY_MS = 86_400_000
const daysAgo = (days: number) => new Date(Date.now() - days * DAY_MS).toISOString()

function fill(folder: string, ...names: string[]): void {
  mkdirSync(folder, { recursive: true })
  for (const name of names) writeFileSync(join(folder, name), 'content')
}

test('a path never leaves its folder', () => {
  const root = temporaryFolder()
  expect(resolveInside(root)).toBe(root)
  expect(resolveInside(root, 'a', 'b')).toBe(join(root, 'a', 'b'))
  for (const segments of [['..'], ['a', '../../b'], ['/etc'], ['..hidden']]) {
    expect(() => resolveInside(root, ...segments)).toThrow('更新事务路径越界，已拒绝访问。')
  }
  for (const unusable of ['/', 'relative/folder']) expect(() => resolveInside(unusable)).toThrow('更新事务目录无效。')
})

describe('a JSON file of an update', () => {
  it('is on the disk with its new folders once the write has ended', async () => {
    const path = join(temporaryFolder(), 'updates', 'one', 'record.json')
    expect(await leftUnflushed(() => atomicWriteJson(path, { a: 1, b: undefined }))).toEqual([])
    expect(readFileSync(path, 'utf8')).toBe('{\n  "a": 1\n}\n')
    expect(statSync(path).mode & 0o777).toBe(IS_WINDOWS ? 0o666 : 0o600)
  })

  it('stays as it was when it cannot be replaced, and nothing is left beside it', async () => {
    const folder = temporaryFolder()
    fill(join(folder, 'record.json'), 'inner')
    await expect(atomicWriteJson(join(folder, 'record.json'), {})).rejects.toThrow()
    expect(readdirSync(folder)).toEqual(['record.json'])
  })

  it('is refused when it is empty or too large, and told apart when it is missing', async () => {
    const folder = temporaryFolder()
    const path = (name: string) => join(folder, name)
    writeFileSync(path('empty'), '')
    writeFileSync(path('large'), `"${'x'.repeat(262_143)}"`)
    writeFileSync(path('full'), `"${'x'.repeat(262_142)}"`)
    for (const name of ['empty', 'large']) {
      await expect(readJsonFile(path(name))).rejects.toThrow('更新事务文件无效。')
    }
    expect(await readJsonFile(path('full'))).toHaveLength(262_142)
    await expect(readJsonFile(path('full'), { maxBytes: 100 })).rejects.toThrow('更新事务文件无效。')
    await expect(readJsonFile(path('missing'))).rejects.toMatchObject({ code: 'ENOENT' })
  })

  it('is never read through a link', async () => {
    const folder = temporaryFolder()
    fill(folder, 'record.json')
    symlinkSync(join(folder, 'record.json'), join(folder, 'link'))
    await expect(readJsonFile(join(folder, 'link'))).rejects.toThrow('更新事务文件无效。')
  })
})

test('an attempt is named by an id that is safe as a folder', () => {
  expect(assertAttemptId(` ${createAttemptId()} `)).toMatch(/^[\da-f-]{36}$/)
  for (const id of ['a'.repeat(65), '_a', '-a', '.', '..', 'a/b', 'a\\b', '', 7]) {
    expect(() => assertAttemptId(id)).toThrow('更新事务标识无效。')
  }
})

test.each([
  ['1.2.3', 'tessary-corvelune-1.2.3-setup.exe'],
  ['', 'tessary-corvelune-latest-setup.exe'],
  ['1.2.3 beta/x', 'tessary-corvelune-1.2.3-beta-x-setup.exe'],
  ['1'.repeat(60), `tessary-corvelune-${'1'.repeat(48)}-setup.exe`],
])('the installer of version "%s" is %s', (version, name) => {
  expect(installerFileName(version)).toBe(name)
})

describe('the journal of attempts', () => {
  it('gives back what was written, and lists the latest first without damaged records', async () => {
    const rootPath = join(temporaryFolder(), 'transactions')
    const journal = createAppUpdateJournal({ rootPath })
    expect(await journal.list()).toEqual([])
    const older = updateTransaction({ attemptId: 'older', updatedAt: daysAgo(2) })
    const newer = updateTransaction({ attemptId: 'newer', phase: 'failed', updatedAt: daysAgo(1) })
    for (const record of [older, newer]) await journal.write(record)
    fill(join(rootPath, 'empty'))
    fill(join(rootPath, 'damaged'), 'transaction.json')
    expect(await journal.read('older')).toEqual(older)
    expect(await journal.list()).toEqual([newer, older])
    await expect(journal.read('empty')).rejects.toMatchObject({ code: 'ENOENT' })
  })

  it.each<[string, unknown]>([
    ['更新事务内容无效。', []],
    ['更新事务版本不受支持。', { ...updateTransaction(), schemaVersion: 2 }],
    ['更新事务标识无效。', updateTransaction({ attemptId: '..' })],
    ['更新事务标识与目录不一致。', updateTransaction({ attemptId: 'another' })],
    ['更新事务阶段无效。', { ...updateTransaction(), phase: '' }],
  ])('refuses a foreign record: %s', async (message, record) => {
    const journal = createAppUpdateJournal({ rootPath: temporaryFolder() })
    await atomicWriteJson(join(journal.transactionDirectory('attempt-1'), 'transaction.json'), record)
    await expect(journal.read('attempt-1')).rejects.toThrow(message)
  })

  it('keeps five finished attempts of the last thirty days, and every unfinished one', async () => {
    const rootPath = temporaryFolder()
    const journal = createAppUpdateJournal({ rootPath })
    const write = (attemptId: string, phase: AppUpdateTransaction['phase'], days: number) =>
      journal.write(updateTransaction({ attemptId, phase, updatedAt: daysAgo(days) }))
    await write('unfinished', 'paused', 100)
    await write('outdated', 'committed', 31)
    await journal.prune()
    expect(readdirSync(rootPath)).toEqual(['unfinished'])
    for (const days of [1, 2, 3, 4, 5, 6]) await write(`day-${days}`, 'cancelled', days)
    await journal.prune()
    expect(readdirSync(rootPath).toSorted()).toEqual(['day-1', 'day-2', 'day-3', 'day-4', 'day-5', 'unfinished'])
  })

  it('keeps a whole installer for a week', async () => {
    const journal = createAppUpdateJournal({ rootPath: temporaryFolder() })
    const candidate = { ...updateTransaction().candidate, sizeBytes: 'content'.length }
    const cases = [
      { attemptId: 'recent', updatedAt: daysAgo(6) },
      { attemptId: 'old', updatedAt: daysAgo(8) },
      { attemptId: 'cut', candidate: { ...candidate, sizeBytes: 8 } },
    ]
    for (const changes of cases) {
      await journal.write(updateTransaction({ phase: 'committed', candidate, ...changes }))
      fill(journal.transactionDirectory(changes.attemptId), installerFileName('1.2.3'))
    }
    await journal.prune()
    const kept = cases.filter(({ attemptId }) =>
      existsSync(join(journal.transactionDirectory(attemptId), installerFileName('1.2.3'))),
    )
    expect(kept.map(({ attemptId }) => attemptId)).toEqual(['recent'])
  })
})

it('hands the installer of a finished attempt on to the next one for the same build', async () => {
  const journal = createAppUpdateJournal({ rootPath: temporaryFolder() })
  const installerOf = (attemptId: string) => join(journal.transactionDirectory(attemptId), installerFileName('1.2.3'))
  const { candidate } = updateTransaction()
  const next = updateTransaction({ attemptId: 'next' })
  const cases = [
    { attemptId: 'another-build', phase: 'failed', candidate: { ...candidate, sha256: 'b'.repeat(64) } },
    { attemptId: 'last-whole-version', phase: 'recovery_failed' },
    { attemptId: 'unfinished', phase: 'paused' },
    { attemptId: 'unsaved', phase: 'failed', updatedAt: daysAgo(1) },
  ] as const
  for (const changes of cases) {
    await journal.write(updateTransaction(changes))
    fill(journal.transactionDirectory(changes.attemptId), installerFileName('1.2.3'))
  }
  await journal.write(next)
  await journal.takeKeptInstaller(next)
  const holders = [...cases, next].map(({ attemptId }) => attemptId).filter((id) => existsSync(installerOf(id)))
  expect(holders).toEqual(['another-build', 'last-whole-version', 'unfinished', 'next'])
})

describe('a finished attempt', () => {
  const INSTALLER = 'Tessary-Corvelune-1.2.3-setup.exe'
  const OTHERS = ['.partial', '.partial.json', '.download', '.replace-12-ab'].map((ending) => INSTALLER + ending)
  const SMALL = ['helper-manifest.json', 'helper-outcome.json', 'ready-ack.json', 'transaction.json']

  function attempt(): string {
    const folder = temporaryFolder()
    const installers = [INSTALLER, installerFileName('1.2.2'), ...OTHERS]
    fill(folder, ...SMALL, 'tessary-updater-helper.exe', ...installers)
    fill(join(folder, 'backup-program', 'main'), 'main.js')
    return folder
  }

  it('keeps its records, and its own installer if asked to', async () => {
    const folder = attempt()
    const result = await compactTerminalPayload(updateTransaction({ phase: 'committed' }), folder, {
      keepInstaller: true,
    })
    expect(result).toEqual({ backupRemoved: true, installerRetained: true, removedFiles: 6 })
    expect(readdirSync(folder).toSorted()).toEqual([INSTALLER, ...SMALL])
  })

  it('loses nothing while it runs or after a failed recovery, unless that is asked for', async () => {
    const folder = attempt()
    const before = readdirSync(folder)
    for (const phase of ['installing', 'recovery_failed'] as const) {
      await compactTerminalPayload(updateTransaction({ phase }), folder)
      expect(readdirSync(folder)).toEqual(before)
    }
    const failed = updateTransaction({ phase: 'recovery_failed' })
    await compactTerminalPayload(failed, folder, { allowRecoveryFailedCompaction: true })
    expect(readdirSync(folder).toSorted()).toEqual(SMALL)
  })

  it('does not follow a link that stands for its backup', async () => {
    const folder = temporaryFolder()
    const elsewhere = temporaryFolder()
    fill(elsewhere, 'kept')
    symlinkSync(elsewhere, join(folder, 'backup-program'))
    const result = await compactTerminalPayload(updateTransaction({ phase: 'failed' }), folder)
    expect(result.backupRemoved).toBe(false)
    expect(readdirSync(elsewhere)).toEqual(['kept'])
  })
})

/*
 * Exercises the capability store on real files in temporary folders, with a clock that the tests
 * set by hand. The cases follow a record from issue to completion and change the files in between,
 * to show which changes are noticed and which are tolerated. Each test makes its own store, so the
 * limits and counts start from zero.
 */
import { appendFileSync, fstatSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { orNull } from '#shared/kit/records.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createCapabilityStore } from './capabilities.ts'

function withStore() {
  const folder = temporaryFolder()
  const path = join(folder, 'a.kelpflow')
  writeFileSync(path, 'package')
  // Only `now` is replaced. The store's expiry timer runs on real time, so it is the comparison in
  // `consume` that refuses late ids here.
  let time = 0
  const store = createCapabilityStore({ now: () => time })
  const issue = (kind: Parameters<typeof store.issue>[0]['kind'], target = path, ownerKey = 'page') =>
    store.issue({ kind, canonicalPath: target, ownerKey })
  return { folder, path, store, issue, setTime: (value: number) => void (time = value) }
}

it('is good for one use, of its kind, within five minutes', () => {
  const { store, issue, setTime } = withStore()
  const id = issue('package-source')
  // Asking for the wrong kind does not use the id up: it is consumed below.
  expect(() => store.consume(id, 'export-target')).toThrow('路径能力无效。')
  // Issued at 0, the id expires at 300,000, and that last millisecond still counts. The later one
  // is issued at 300,000, so 600,001 is one too many.
  setTime(300_000)
  const record = store.consume(id, 'package-source')
  expect(() => store.consume(id, 'package-source')).toThrow('路径能力已经使用。')
  expect(store.release(id, ['package-source'])).toBe(false)
  expect([store.complete(record), store.complete(record)]).toEqual([true, false])

  const late = issue('package-source')
  setTime(600_001)
  expect(() => store.consume(late, 'package-source')).toThrow('路径能力已经过期。')
  // The failed attempt has already removed the record, so now the id is simply unknown.
  expect(() => store.consume(late, 'package-source')).toThrow('路径能力无效。')
})

it('holds the package that was chosen, and refuses one that changed before it was used', () => {
  const { path, store, issue } = withStore()
  const changed = issue('package-source')
  appendFileSync(path, 'more')
  expect(() => store.consume(changed, 'package-source')).toThrow('路径身份已经变化。')

  const record = store.consume(issue('package-source'), 'package-source')
  // The open descriptor follows the renamed file. A new file under the old name therefore changes
  // nothing, while writing to the renamed one does.
  renameSync(path, `${path}.old`)
  writeFileSync(path, 'another')
  expect(store.verifyConsumed(record)).toBe(true)
  appendFileSync(`${path}.old`, 'more')
  expect(() => store.verifyConsumed(record)).toThrow('长流操作期间包源身份已经变化。')
  // Releasing the owner removes the record but leaves a consumed package open until `complete`.
  store.releaseOwner('page')
  expect(() => store.verifyConsumed(record)).toThrow('路径能力尚未使用。')
  // Whoever reads it still does: the number must not become another file's.
  const heldFile = () => orNull(() => fstatSync(record.descriptor!).ino)
  const held = heldFile()
  expect(held).not.toBeNull()
  store.complete(record)
  // Another test may have its number by now.
  expect(heldFile()).not.toBe(held)
})

it('notices what another program puts at an export target', () => {
  const { folder, store, issue } = withStore()
  const target = join(folder, 'new.kelpflow')
  const record = store.consume(issue('export-target', target), 'export-target')
  mkdirSync(join(folder, 'a new subfolder does not matter'))
  expect(store.verifyConsumed(record)).toBe(true)
  // The target was absent when issued, so even an empty file counts as a change, unless the caller
  // says that its own export put it there.
  writeFileSync(target, '')
  expect(() => store.verifyConsumed(record)).toThrow('导出前目标身份已经变化。')
  expect(store.verifyConsumed(record, { committedTarget: true })).toBe(true)
  rmSync(target)
  expect(() => store.verifyConsumed(record, { committedTarget: true })).toThrow('导出提交结果不是单链接普通文件。')
})

it('follows no links and gives a page no more than eight', () => {
  const { folder, path, store, issue } = withStore()
  symlinkSync(path, join(folder, 'link.kelpflow'))
  expect(() => issue('package-source', join(folder, 'link.kelpflow'))).toThrow('路径包含链接或联接点。')
  expect(() => issue('package-source', folder)).toThrow('包源必须是单链接普通文件。')
  expect(() => issue('project-source', path)).toThrow('目标父目录无效。')
  for (let count = 0; count < 8; count += 1) issue('package-source')
  expect(() => issue('package-source')).toThrow('当前窗口的路径能力数量已达安全上限。')
  issue('package-source', path, 'another page')
  // The eight and the one account for all records, so the refused requests above have left none
  // behind.
  expect([store.releaseOwner('page'), store.releaseOwner('another page'), store.records.size]).toEqual([8, 1, 0])
})

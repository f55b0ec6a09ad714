/*
 * Runs one rollback per case on real files and compares both the reported problems and the
 * complete folder afterwards, so a file wrongly deleted or left behind fails the test.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { putFile, textOf } from '../testing.ts'
import { rollBackMigration } from './archive-rollback.ts'

it.each([
  ['nothing changed', {}, { source: 'old' }, []],
  ['the copy changed', { copy: 'edited' }, { copy: 'edited', source: 'old' }, ['copy已被外部修改，未删除该文件']],
  [
    'the source came back with other bytes',
    { source: 'foreign' },
    { copy: 'new', source: 'foreign' },
    ['source已被外部修改，未覆盖现有文件', '源文件未能完整复原，恢复副本已保留以避免内容丢失'],
  ],
])('loses no content when %s', (_name, changes, expected, problems) => {
  const root = temporaryFolder()
  const recorded = (label: string, text: string) => [{ path: join(root, label), text, label }]
  // The copy starts as the trail recorded it unless the case overrides it. The source is absent
  // unless a case puts it there, since the trail says it was removed.
  for (const [name, text] of Object.entries({ copy: 'new', ...changes })) putFile(join(root, name), text)
  const trail = { removedSources: recorded('source', 'old'), writtenTargets: recorded('copy', 'new') }
  expect(rollBackMigration(root, trail)).toEqual(problems)
  expect(Object.fromEntries(readdirSync(root).map((name) => [name, textOf(join(root, name))]))).toEqual(expected)
})

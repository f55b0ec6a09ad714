/*
 * Checks on a real disk that nested metadata folders are made on demand, while a missing project
 * folder stays missing.
 */
import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { makeFolder } from './folders.ts'
import { temporaryFolder } from './testing.ts'

it('never brings back a project folder that was renamed', () => {
  const project = join(temporaryFolder(), '短片')
  const runs = join(project, '.tessary', 'assistant', 'runs')
  mkdirSync(project)
  makeFolder(runs)
  // Repeating the call must succeed quietly when the folder exists.
  makeFolder(runs)
  expect(existsSync(runs)).toBe(true)
  renameSync(project, `${project}-新`)
  expect(() => makeFolder(runs)).toThrow('ENOENT')
  expect(existsSync(project)).toBe(false)
})

/*
 * Checks which path spellings count as leading to another machine; the platform is an argument, so
 * the Windows cases run on any system.
 */
import { expect, it } from 'vitest'
import { isNetworkPath } from './paths.ts'

it.each([
  ['\\\\machine\\share\\a.png', true],
  ['//machine/share/a.png', true],
  ['\\\\?\\UNC\\machine\\share\\a.png', true],
  ['\\\\.\\UNC\\machine\\share\\a.png', true],
  ['\\\\?\\C:\\a.png', false],
  ['C:\\a.png', false],
  ['\\a.png', false],
])('%s leads to another machine: %s', (path, isElsewhere) => {
  expect([isNetworkPath(path, true), isNetworkPath(path, false)]).toEqual([isElsewhere, false])
})

import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { defer } from '#shared/kit/waiting.ts'
import { claimSingleInstance } from './single-instance.ts'

test('one process has a user-data folder at a time and hears of later launches', async () => {
  const folder = `/profiles/${randomUUID()}`
  const heard = defer<readonly string[]>()
  const claim = (path: string) => claimSingleInstance(path, ['--open', '画布 1'], heard.resolve)

  const releaseFirst = await claim(folder)
  expect(await claim(folder)).toBeNull()
  expect(await heard.promise).toEqual(['--open', '画布 1'])
  const releaseOther = await claim(`${folder}-other`)
  releaseFirst?.()
  const releaseNext = await claim(folder)

  expect([releaseFirst, releaseOther, releaseNext]).not.toContain(null)
  releaseOther?.()
  releaseNext?.()
})

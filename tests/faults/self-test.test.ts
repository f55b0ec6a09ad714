/*
 * Runs the self-test on a headless application and checks what it reports for a save that wrote
 * nothing and for a missing sign-in.
 */
import { expect, it } from 'vitest'
import { runSelfTest } from '#pages/app/self-test/self-test.ts'
import { startHeadless } from '../support/headless/application.ts'

it('a self-test believes only the saved file', async () => {
  const app = await startHeadless({ launchArguments: ['--self-test=local'] })
  const { bridge, storage } = app.page
  // The replaced save answers true without writing, so the second case would pass if that answer
  // were believed.
  expect(await runSelfTest({ ...bridge, saveProjectCanvas: async () => true }, storage, 'local')).toMatchObject({
    failed: 1,
    cases: [{ status: 'passed' }, { status: 'failed', detail: '保存的文件里没有这次修改的凭证。' }],
  })
})

it('a self-test of the model says that nobody is signed in', async () => {
  const { page } = await startHeadless({ launchArguments: ['--self-test=local'] })
  const { cases } = await runSelfTest(page.bridge, page.storage, 'model')
  expect(cases.at(-1)).toEqual({
    status: 'failed',
    title: '连接账号',
    detail: '没有登录账号，请先在应用中登录。',
  })
})

/*
 * Runs the self-test of the application in its states one after another: signed out, beside a
 * running instance, signed in, and with the service gone. Each run is judged by its exit status
 * and report.
 */
import { readdirSync } from 'node:fs'
import { expect, it } from 'vitest'
import { startApplication } from '../support/application.ts'
import { controlOf } from '../support/generation.ts'
import { addProject, signIn } from '../support/user.ts'

it('the application tests the assistant by itself, beside a running one, and with the signed-in model', async () => {
  const app = await startApplication()
  // The page is still loading, and has nothing to save.
  await app.quit()
  // Nobody has signed in yet, so the run with the model stops short at its sixth item.
  expect(await app.selfTest('model')).toMatchObject({ status: 1, report: { summary: '7 项中第 6 项没有通过。' } })
  await app.launch()
  expect(await app.selfTest('local')).toMatchObject({ status: 0, report: { failed: 0, summary: '全部 5 项通过。' } })
  // The account belongs to the application that runs.
  expect(await app.selfTest('model')).toMatchObject({ status: 1, report: { cases: [{ title: '应用没有在运行' }] } })
  await signIn(app)
  const folder = await addProject(app)
  await app.quit()

  const before = readdirSync(folder, { recursive: true })
  // Forces the run to renew the session before it can use the model.
  await controlOf(app).expireAccessTokens()
  expect(await app.selfTest('model')).toMatchObject({ status: 0, report: { failed: 0, summary: '全部 7 项通过。' } })
  // The run must leave the user's project without a new or missing file.
  expect(readdirSync(folder, { recursive: true })).toEqual(before)
  // The test renewed the session, and the user still has one.
  const page = await app.launch()
  expect(await page.evaluate('tessaryDesktop.refreshSession().then(({ ok }) => ok)')).toBe(true)
  await app.kill()
  await app.service.stop('SIGKILL')
  expect(await app.selfTest('model')).toMatchObject({ status: 1, report: { failed: 1 } })
  // Holds after failed runs too, as the last one was.
  expect(readdirSync(app.temporaryFolder).filter((name) => name.startsWith('tessary-self-test'))).toEqual([])
})

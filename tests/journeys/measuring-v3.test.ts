/*
 * Runs two of the v3 measuring tests, each in an application of its own, and checks what their
 * reports say. Both go through one helper, which tolerates errors about time and hands the report
 * back for closer checks.
 */
import { expect, it } from 'vitest'
import { asList } from '#shared/kit/values.ts'
import { type Application, startApplication } from '../support/application.ts'
import { makePrivateCanvas } from '../support/measuring.ts'

/** A software GPU on a busy machine is slow, and a report says so. */
const isAboutTime = (error: unknown) =>
  /\d ?ms$|long(Frames|Samples)\d+ must be zero$|finalizationMs must not exceed/.test(String(error))

async function measure(app: Application, switches: Readonly<Record<string, string>>) {
  const { status, report } = await app.measure({ runs: '1', ...switches })
  const errors = asList(report?.['errors'])
  // Time errors leave the list but still decide the status: with one slow frame the list is empty
  // and the status must be 2, with no error at all it must be 0.
  expect([errors.filter((error) => !isAboutTime(error)), status]).toEqual([[], errors.length === 0 ? 0 : 2])
  return report
}

it('measures a large canvas of pictures, clips and sounds while it is used', async () => {
  const report = await measure(await startApplication(), { test: 'v3-media-130-v1', minimap: 'on' })
  expect(report).toMatchObject({
    runs: [{ miniMapVisible: true, focusCueMetrics: { issued: 3 }, mediaVisualMetrics: { failed: 0, imageReady: 20 } }],
  })
})

it("measures a user's own canvas in the same way, with its nodes on the grid", async () => {
  const app = await startApplication()
  const { workflow, secrets } = await makePrivateCanvas(app)
  const switches = { test: 'v3-local-workflow-readonly-v1', workflow, grid: 'on' }
  const written = JSON.stringify(await measure(app, switches))
  // Searching the whole report as text finds a secret at any depth, also in the middle of a longer
  // string.
  expect(secrets.filter((secret) => written.includes(secret))).toEqual([])
})

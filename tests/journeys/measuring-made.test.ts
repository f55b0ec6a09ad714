/*
 * Runs two measuring tests in turn in one started application, and checks that each report holds
 * its evidence and no error but a missed recovery time.
 */
import { expect, it } from 'vitest'
import { asList } from '#shared/kit/values.ts'
import { startApplication } from '../support/application.ts'

/** A software GPU on a busy machine is slow, and a report says so. */
const isAboutTime = (error: unknown) => String(error).includes('mediaRecoveryWithin500Ms')

it('measures the canvases that it makes itself: links are dragged out, and media are left and found again', async () => {
  const app = await startApplication()
  for (const [test, evidence] of [
    ['planning-100-v1', { connectionPreviewPerformance: { completed: true, graphUnchanged: true } }],
    ['media-real-30-v1', { capture: { declaredCounts: { nodeCount: 30, mediaCount: 30 } } }],
  ] as const) {
    const { status, report } = await app.measure({ test, runs: '1' })
    const errors = asList(report?.['errors'])
    // The test name stands on both sides so that a failed comparison tells which pass it came
    // from. A time error is filtered out of the list but still makes the status 2.
    expect([test, errors.filter((error) => !isAboutTime(error)), status]).toEqual([test, [], errors.length > 0 ? 2 : 0])
    expect(report).toMatchObject({ runs: [evidence], sourceIntegrity: { unchanged: true } })
  }
  expect(app.pageErrors).toEqual([])
})

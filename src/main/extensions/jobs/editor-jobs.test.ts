/*
 * Drives the job service through a mocked process whose runs normally end when a test calls end or
 * when their signal aborts, so that the states between request and result can be held and looked
 * at. Every setUp makes a service of its own with one session already open. A job starts only in a
 * later turn of the event loop, so a test waits for started before it calls end.
 */
import { describe, expect, it, vi } from 'vitest'
import { IMAGE_EDITOR_ID } from '#shared/extensions/contract.ts'
import { createEditorJobs, type ProcessJob } from './editor-jobs.ts'

const authorize = () => true as const
const ownerOf = (id: string | number) => ({
  sessionId: String(id).padStart(48, '0'),
  extensionId: IMAGE_EDITOR_ID,
  extensionDigest: 'a'.repeat(64),
  hostApi: 3,
})
const owner = ownerOf(1)
/**
 * Another fill changes one pixel byte, and with it the digest, while id and revision stay the
 * same.
 */
const jobOf = (requestId: string, revision = 0, fill = 0) => ({
  protocol: 'tessary-image-editor-job-v1',
  requestId,
  revision,
  operation: 'mask',
  width: 1,
  height: 1,
  parameters: { inverted: false },
  inputs: { pixels: new Uint8Array([fill, 0, 0, 0]).buffer, mask: new ArrayBuffer(1) },
})

/** Jobs end when the test says so, or with their signal. */
function setUp(options: { readonly maxMemoryBytes?: number } = {}) {
  const ends: (() => void)[] = []
  const process = vi.fn<ProcessJob>(
    ({ requestId, revision, width, height }, { signal }) =>
      new Promise((resolve, reject) => {
        // The service only aborts the signal; the rejection that a caller sees as canceled has to
        // come from process.
        signal.addEventListener('abort', () => reject(Object.assign(new Error(), { code: 'EDITOR_JOB_CANCELED' })))
        ends.push(() => resolve({ requestId, revision, width, height, bytes: new ArrayBuffer(4) }))
      }),
  )
  const jobs = createEditorJobs({ process, ...options })
  jobs.open(owner)
  const run = (job: object) => jobs.run(owner, job, authorize)
  const started = (count: number) => vi.waitFor(() => expect(process).toHaveBeenCalledTimes(count))
  // Ends the oldest run first, and throws if none has begun.
  return { jobs, process, run, started, end: () => ends.shift()!() }
}
const code = (suffix: string) => ({ code: `EDITOR_JOB_${suffix}` })

describe('a job', () => {
  it('is joined by its repetition while it runs, and runs once', async () => {
    const { run, end, started, process, jobs } = setUp()
    const both = [run(jobOf('a')), run(jobOf('a'))]
    await started(1)
    // Joining reserves nothing more: 9 bytes for both requests, not 18.
    expect(jobs.reservedBytes()).toBe(9)
    // The receipt holds the digest of the first job, so the same id with other bytes is refused
    // before it could join.
    await expect(run(jobOf('a', 0, 1))).rejects.toMatchObject(code('IDENTITY'))
    await expect(run(jobOf('b'))).rejects.toMatchObject(code('BUSY'))
    end()
    expect(await Promise.all(both)).toMatchObject([{ requestId: 'a' }, { requestId: 'a' }])
    expect(jobs.reservedBytes()).toBe(0)
    // The receipt outlives the job, so a late repetition is refused and not computed again.
    await expect(run(jobOf('a'))).rejects.toMatchObject(code('FINISHED'))
    expect(process).toHaveBeenCalledTimes(1)
  })

  it('ends when the picture was edited further', async () => {
    const { run, started, jobs } = setUp()
    const running = run(jobOf('a', 4))
    await started(1)
    // Revision 4 is the one that runs, so this changes nothing; only 5 aborts the job.
    jobs.invalidate(owner.sessionId, 4)
    jobs.invalidate(owner.sessionId, 5)
    await expect(running).rejects.toMatchObject(code('CANCELED'))
    await expect(run(jobOf('b', 4))).rejects.toMatchObject(code('STALE'))
    expect(() => jobs.invalidate(owner.sessionId, 4)).toThrow('编辑状态已变化。')
  })

  it('is dropped when its session ends', async () => {
    const { run, started, end, jobs, process } = setUp()
    // This run closes the session and delivers all the same, so the result has to be dropped by
    // the check that follows process.
    process.mockImplementationOnce(async (job) => {
      jobs.close(owner.sessionId)
      return { ...job, bytes: new ArrayBuffer(4) }
    })
    await expect(run(jobOf('a'))).rejects.toMatchObject({ message: '编辑状态已变化，旧结果未应用。' })
    await expect(run(jobOf('b'))).rejects.toMatchObject(code('OWNER'))
    jobs.open(owner)
    const next = run(jobOf('b'))
    // The replaced run counts as the first call, but only the second has put an entry into ends.
    await started(2)
    end()
    expect(await next).toMatchObject({ requestId: 'b' })
  })

  it('can be cancelled', async () => {
    const { run, jobs, started } = setUp()
    const running = run(jobOf('a'))
    await started(1)
    jobs.cancel(owner.sessionId, 'b')
    jobs.cancel(owner.sessionId, 'a')
    await expect(running).rejects.toMatchObject(code('CANCELED'))
  })

  it('waits until it is allowed, and can be cancelled then', async () => {
    const { jobs, process } = setUp()
    // The service calls asked before run first waits, so allow belongs to the newest request as
    // soon as run returns.
    let allow = (_isAllowed: boolean) => {}
    const asked = () => new Promise<boolean>((resolve) => (allow = resolve))
    const canceled = jobs.run(owner, jobOf('a'), asked)
    jobs.cancel(owner.sessionId, 'a')
    allow(true)
    await expect(canceled).rejects.toMatchObject(code('CANCELED'))
    const refused = jobs.run(owner, jobOf('a'), asked)
    allow(false)
    await expect(refused).rejects.toMatchObject(code('OWNER'))
    const replaced = jobs.run(owner, jobOf('a'), asked)
    // The reopened session has the same id and digest but is a new object, which the old request
    // must not enter.
    jobs.close(owner.sessionId)
    jobs.open(owner)
    allow(true)
    await expect(replaced).rejects.toMatchObject(code('OWNER'))
    const waiting = Array.from({ length: 16 }, (_, id) => jobs.run(owner, jobOf(`a${id}`), asked).catch(() => {}))
    await expect(jobs.run(owner, jobOf('b'), asked)).rejects.toMatchObject({ message: '图片处理请求过多。' })
    jobs.close(owner.sessionId)
    expect([waiting.length, process.mock.calls.length]).toEqual([16, 0])
  })

  it('needs room in the common budget', async () => {
    await expect(setUp({ maxMemoryBytes: 8 }).run(jobOf('a'))).rejects.toMatchObject(code('MEMORY_LIMIT'))
  })
})

it('serves 16 sessions', () => {
  // Session 1 is open already, so 2 to 16 fill all places.
  const { jobs } = setUp()
  for (let id = 2; id <= 16; id += 1) jobs.open(ownerOf(id))
  expect(() => jobs.open(ownerOf(17))).toThrow('打开的编辑会话过多。')
  jobs.close(owner.sessionId)
  jobs.open(ownerOf(17))
  expect(() => jobs.open({ ...ownerOf(17), extensionDigest: 'b'.repeat(64) })).toThrow('图片编辑会话不一致。')
})

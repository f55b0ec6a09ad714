import fs, { cpSync, mkdirSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { mapBounded } from '#shared/kit/waiting.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { THREAD } from '../records/runs/testing.ts'
import { CANVAS_SCOPE as canvasScope, startMainRuntime } from './testing.ts'

/** What a process that is killed leaves on the disk. */
interface Remains {
  readonly rootPath: string
  /** The messages that it had answered for. */
  readonly accepted: readonly string[]
}

/** Three messages: the first is answered, the second queued behind it, and the third comes with the last words. */
async function converse(rootPath: string, accepted: string[]): Promise<void> {
  const { answer, ask, say } = startMainRuntime(rootPath)
  async function send(messageId: string, body: string): Promise<void> {
    if ((await say(messageId, body)).ok) accepted.push(messageId)
  }
  const context = { scope: THREAD, safeCanvasSummary: {} }
  await ask({ type: 'open-canvas', canvasScope })
  await send('m1', '画海')
  await send('m2', '再亮一点')
  await ask({ type: 'choose-submission', submissionId: 'm2', choice: 'queued-task', ...context })
  await send('m3', '谢谢，画得很好')
  await answer('海画好了。')
  await ask({ type: 'start-next', ...context })
}

/**
 * The disk as it is when a journal's manifest takes its place: in turn right before that, with a line that the manifest
 * does not know yet, and right after.
 */
async function remainsOfEachStep(folder: string): Promise<readonly Remains[]> {
  const [remains, accepted]: [Remains[], string[]] = [[], []]
  const living = join(folder, 'living')
  mkdirSync(living)
  const { rename } = fs.promises
  fs.promises.rename = async (source, target) => {
    const isManifest = String(target).endsWith('manifest.json')
    const rootPath = join(folder, `killed-${remains.length}`)
    const isEarly = remains.length % 2 === 0
    const die = () => cpSync(living, rootPath, { recursive: true })
    if (isManifest) remains.push({ rootPath, accepted: [...accepted] })
    if (isManifest && isEarly) die()
    await rename(source, target)
    if (isManifest && !isEarly) die()
  }
  syncBuiltinESMExports()
  try {
    await converse(living, accepted)
  } finally {
    fs.promises.rename = rename
    syncBuiltinESMExports()
  }
  return remains
}

async function goOn({ rootPath, accepted }: Remains): Promise<void> {
  const later = { clock: () => 9_000, newRunId: () => 'run-after-restart' }
  const { ask, say } = startMainRuntime(rootPath, later)
  const opened = await ask({ type: 'open-canvas', canvasScope })
  expect(opened).toMatchObject({ ok: true, projection: { canvas: { unreadableThreadCount: 0 } } })
  async function read() {
    const answer = await ask({ type: 'read-thread', scope: THREAD })
    if (!answer.ok || answer.projection.readFailed) throw new Error('The thread cannot be read.')
    const { thread, runs = {} } = answer.projection
    const run = runs[thread?.activeRunId ?? '']
    const messages = thread?.messages.filter(({ role }) => role === 'user').map(({ messageId }) => messageId) ?? []
    return { thread, messages, run: run && !run.readFailed ? run.projection : undefined }
  }

  // What the start itself does not end, the user can.
  await vi.waitFor(async () => {
    const { thread, run } = await read()
    if (run?.interrupted) await ask({ type: 'cancel-run', scope: { ...THREAD, runId: run.runId } })
    expect({ rootPath, activeRunId: thread?.activeRunId ?? null }).toEqual({ rootPath, activeRunId: null })
  })

  expect({ rootPath, said: (await read()).messages }).toEqual({ rootPath, said: expect.arrayContaining([...accepted]) })
  // What names a run that never came to be can be sent again.
  const { thread: held } = await read()
  const runIds = held?.messages.flatMap(({ runId }) => runId ?? []) ?? []
  expect(held?.runIds ?? []).toEqual(expect.arrayContaining(runIds))
  // The page sends again what it got no answer for.
  expect(await say('m1', '画海')).toMatchObject({ ok: true })
  const { messages, thread } = await read()
  expect(new Set(messages).size).toBe(messages.length)
  if (!thread!.queueOrder.length || thread!.activeRunId) return
  const next = await ask({ type: 'start-next', scope: THREAD, safeCanvasSummary: {} })
  expect({ rootPath, ...next }).toMatchObject({ rootPath, ok: true, status: 'started' })
}

it('loses and doubles nothing that was said, and leaves no run without a way on, whenever it is killed', async () => {
  const remains = await remainsOfEachStep(temporaryFolder())
  expect(remains.length).toBeGreaterThan(20)
  await mapBounded(remains, 4, goOn)
})

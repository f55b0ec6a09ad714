/*
 * Drives the main runtime with the commands a page sends and checks the answers, the notices and
 * the diagnostic lines that come back. Each case starts a runtime on a temporary folder of its own
 * and compares only the parts of an answer that matter to it. The folder is what outlives a
 * runtime: the restart case disposes the first one and starts a second on the same rootPath.
 */
import { describe, expect, it, vi } from 'vitest'
import type { RuntimeCommand } from '#shared/bridge/assistant-runtime.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN, THREAD } from '../records/runs/testing.ts'
import { CANVAS_SCOPE as canvasScope, startMainRuntime } from './testing.ts'

const start = (rootPath = temporaryFolder()) => startMainRuntime(rootPath)

describe('a page', () => {
  it('starts a thread with its first message, and is told what changes', async () => {
    const { ask, subscribe, say, notices } = start()
    // Refused because no canvas is open yet; the same call succeeds once open-canvas has been
    // answered.
    expect(await subscribe()).toEqual({ ok: false })
    expect(await ask({ type: 'open-canvas', canvasScope })).toMatchObject({
      ok: true,
      projection: { canvas: { threads: [], routesNewTasks: true, migrationRequired: false } },
    })
    expect(await subscribe()).toEqual({ ok: true })
    const started = await say('m1', '画海')
    expect(started).toMatchObject({
      status: 'started',
      projection: {
        thread: { activeRunId: RUN.runId, messages: [{ messageId: 'm1', body: '画海', runId: RUN.runId }] },
        runs: { [RUN.runId]: { projection: { interrupted: false, status: 'preparing-context' } } },
      },
    })
    expect(notices()).toMatchObject([{ canvasScopeDigest: scopeDigest(canvasScope), runId: RUN.runId, reason: 'run' }])
    // The same message again: its first answer was lost.
    expect(await say('m1', '画海')).toMatchObject({ status: 'started' })

    // The run of m1 is still active, so m2 starts nothing. It is held as a submission under its
    // own message id until the user chooses.
    expect(await say('m2', '再亮一点')).toMatchObject({
      status: 'waiting-choice',
      projection: { thread: { submissions: [{ submissionId: 'm2', state: 'waiting-choice' }] } },
    })
    expect(await say('m2', '再亮一点')).toMatchObject({ status: 'waiting-choice' })
    const read = await ask({ type: 'read-thread', scope: THREAD })
    // Four sends leave two messages, because a repeated message id adds nothing to the thread.
    expect(read).toMatchObject({ projection: { thread: { messages: [{}, {}], hasEarlier: false } } })
  })

  // Both messages are sent at 100_000. In the first row the answer comes at 101_000, and m2 is
  // queued and can start; in the second it comes at 160_000, the queue stays empty and start-next
  // finds nothing.
  it.each([
    { said: 'to the answer', before: 1_000, queueOrder: ['m2'], next: 'started' },
    { said: 'long before it', before: 60_000, queueOrder: [], next: 'empty' },
  ])('has a message $said as its next task: $next', async ({ before, queueOrder, next }) => {
    // The runtime gets a function that reads this variable, so adding to it moves the runtime's
    // time.
    let time = 100_000
    const { answer, ask, say } = startMainRuntime(temporaryFolder(), { clock: () => time })
    await say('m1', '画海')
    expect(await say('m2', '谢谢，再画一座山')).toMatchObject({ status: 'waiting-choice' })
    time += before
    await answer('海画好了。')
    const read = await ask({ type: 'read-thread', scope: THREAD })
    expect(read).toMatchObject({ projection: { thread: { activeRunId: null, queueOrder } } })
    expect(await ask({ type: 'start-next', scope: THREAD, safeCanvasSummary: {} })).toMatchObject({ status: next })
  })

  it('reads a code for each failure, and leaves a line for a message that was not sent', async () => {
    const { ask, say } = start()
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
    // Typed as unknown because some of these are deliberately not valid commands. Nothing has been
    // started in this runtime, so the cancel and the rename name a run and a thread that do not
    // exist.
    const cases: [unknown, object][] = [
      [{ type: 'nothing' }, { status: 'invalid', reasonClass: 'ASSISTANT_RUNTIME_IPC_REQUEST_INVALID' }],
      [{ type: 'read-thread', scope: { ...THREAD, canvasId: '' } }, { status: 'scope-mismatch' }],
      [{ type: 'read-run', scope: RUN, limit: 201 }, { status: 'invalid' }],
      [{ type: 'cancel-run', scope: RUN }, { status: 'conflict' }],
      [{ type: 'request-undo', scope: RUN }, { status: 'invalid' }],
      [{ type: 'rename-thread', scope: THREAD, title: '海' }, { status: 'conflict' }],
    ]
    for (const [command, failure] of cases) expect(await ask(command as RuntimeCommand)).toMatchObject(failure)
    // Must come before the failing message below, which leaves the first warning.
    expect(warn).not.toHaveBeenCalled()
    expect(await say('a/b', '画海')).toMatchObject({ ok: false, status: 'invalid' })
    expect(warn.mock.calls[0]?.[0]).toContain('"phase":"task-start"')
    // The line tells in which phase the send failed, but must not carry the user's words.
    expect(warn.mock.calls[0]?.[0]).not.toContain('画海')
    warn.mockRestore()
  })

  it('finds after a restart what was said, and the run that nobody drives any more', async () => {
    const first = start()
    await first.say('m1', '画海')
    // The run of m1 was never answered, so it is still open in the folder when the second runtime
    // starts.
    first.dispose()
    const { ask, notices, subscribe } = start(first.rootPath)
    await ask({ type: 'open-canvas', canvasScope })
    await subscribe()
    // The recovery notice may come after subscribe has been answered, so it is waited for.
    await vi.waitFor(() => expect(notices()).toMatchObject([{ reason: 'recovery', runId: RUN.runId }]))
    expect(await ask({ type: 'read-run', scope: RUN, limit: 10 })).toMatchObject({
      projection: { runs: { [RUN.runId]: { projection: { interrupted: true } } } },
    })
    // With no runtime driving the run, a cancel cannot simply be carried out and reports
    // recovery-required. Deleting the thread still works, and the canvas then lists none.
    expect(await ask({ type: 'cancel-run', scope: RUN })).toMatchObject({ status: 'recovery-required' })
    expect(await ask({ type: 'delete-thread', scope: THREAD })).toMatchObject({ status: 'updated' })
    const { projection } = (await ask({ type: 'open-canvas', canvasScope })) as { projection: unknown }
    expect(projection).toMatchObject({ canvas: { threads: [] } })
  })
})

import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { ASSISTANT_CHANNELS, ASSISTANT_OWN_CHANNELS } from '#shared/bridge/assistant.ts'
import type { RuntimeAnswer, RuntimeCommand, RuntimeCommandType } from '#shared/bridge/assistant-runtime.ts'
import type { RequestChannel } from '#shared/bridge/channel.ts'
import { codedError } from '#shared/kit/errors.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import type { Handler, PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { RUN, THREAD } from '../records/runs/testing.ts'
import type { OwnedRuntimeRouter } from '../store/router-types.ts'
import { createAssistantOwnedRuntimeRouterV1 } from '../store/router/router.ts'
import type { ModelTaskRuntime } from '../tasks/model-task-runtime.ts'
import { prepareAssistantTaskRunV1 } from '../tasks/start/task-run-lifecycle.ts'
import { createVerifiedExecutions } from './actions/verified-executions.ts'
import { registerAssistantRuntimeMainV1 } from './main-runtime.ts'

const { threadId: _threadId, ...canvasScope } = THREAD
const canvas = { safeCanvasSummary: {} }

/** Only binds runs, and owns them until it is told otherwise. */
function createRuntime(router: OwnedRuntimeRouter, owned: Set<string>): ModelTaskRuntime {
  const startTask: ModelTaskRuntime['runComplexReadonly'] = async (task, lifecycle) => {
    const runId = lifecycle.runId ?? RUN.runId
    await prepareAssistantTaskRunV1({
      ...task,
      runtimeStore: router,
      lifecycle,
      threadIdentity: task.scope,
      runIdentity: { ...task.scope, runId },
      createdAt: 2_000,
      runtimeProtocol: 'main-harness-v1',
      sourceRunLink: true,
      onUnavailable: (text) => {
        throw codedError('TEST_UNAVAILABLE', text)
      },
    })
    owned.add(runId)
    return { runId }
  }
  return {
    startTask,
    runComplexReadonly: startTask,
    routesNewTasks: true,
    cancelRun: async () => ({ ok: false, status: 'unavailable' }),
    ownsRun: ({ scope }) => owned.has(scope.runId),
  }
}

/** The application's own control over real folders; `rootPath` again is a restart. */
function start(rootPath = temporaryFolder()) {
  const handlers = new Map<string, Handler<unknown>>()
  const owned = new Set<string>()
  const notices: unknown[] = []
  const page = {
    id: 1,
    on: () => () => {},
    isDestroyed: () => false,
    send: (_: string, notice: unknown) => notices.push(notice) > 0,
  }
  const event = { sender: page } as unknown as PageEvent
  const router = createAssistantOwnedRuntimeRouterV1({
    legacyRoot: join(rootPath, 'central'),
    resolveContext: (_event, { canvasId }) => ({
      authorityEpoch: 1,
      canvasId,
      identityRevision: 0,
      rootIdentityKey: '1:2:3:4',
      rootPath,
      storageKind: 'project',
      workflowFileName: `${canvasId}.kelpflow.json`,
    }),
  })
  const { dispose } = registerAssistantRuntimeMainV1({
    registrar: {
      handle(channel: RequestChannel<never>, handler: Handler<unknown>) {
        handlers.set(channel.name, handler)
        return () => {}
      },
    } as never,
    router,
    executions: createVerifiedExecutions(),
    canvasStorageRuntime: undefined,
    createModelTaskRuntime: (given) => createRuntime(given, owned),
    clock: () => 3_000,
  })
  const ask = async <Type extends RuntimeCommandType>(command: RuntimeCommand<Type>) =>
    (await handlers.get(ASSISTANT_OWN_CHANNELS.runtimeCommand.name)!(event, command)) as RuntimeAnswer<Type>
  const subscribe = () => handlers.get(ASSISTANT_CHANNELS.subscribeAssistantRuntime.name)!(event, { canvasScope })
  const say = (sourceMessageId: string, body: string) =>
    ask({ type: 'submit', scope: THREAD, sourceMessageId, body, attachmentRefs: [], ...canvas })
  return { rootPath, router, owned, notices, dispose, ask, subscribe, say }
}

describe('a page', () => {
  it('starts a thread with its first message, and is told what changes', async () => {
    const { ask, subscribe, say, notices } = start()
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
    expect(notices).toMatchObject([{ canvasScopeDigest: scopeDigest(canvasScope), runId: RUN.runId, reason: 'run' }])
    // The same message again: its first answer was lost.
    expect(await say('m1', '画海')).toMatchObject({ status: 'started' })

    expect(await say('m2', '再亮一点')).toMatchObject({
      status: 'waiting-choice',
      projection: { thread: { submissions: [{ submissionId: 'm2', state: 'waiting-choice' }] } },
    })
    expect(await say('m2', '再亮一点')).toMatchObject({ status: 'waiting-choice' })
    const read = await ask({ type: 'read-thread', scope: THREAD })
    expect(read).toMatchObject({ projection: { thread: { messages: [{}, {}], hasEarlier: false } } })
  })

  it('reads a code for each failure, and leaves a line for a message that was not sent', async () => {
    const { ask, say } = start()
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
    const cases: [unknown, object][] = [
      [{ type: 'nothing' }, { status: 'invalid', reasonClass: 'ASSISTANT_RUNTIME_IPC_REQUEST_INVALID' }],
      [{ type: 'read-thread', scope: { ...THREAD, canvasId: '' } }, { status: 'scope-mismatch' }],
      [{ type: 'read-run', scope: RUN, limit: 201 }, { status: 'invalid' }],
      [{ type: 'cancel-run', scope: RUN }, { status: 'conflict' }],
      [{ type: 'request-undo', scope: RUN }, { status: 'invalid' }],
      [{ type: 'rename-thread', scope: THREAD, title: '海' }, { status: 'conflict' }],
    ]
    for (const [command, failure] of cases) expect(await ask(command as RuntimeCommand)).toMatchObject(failure)
    expect(warn).not.toHaveBeenCalled()
    expect(await say('a/b', '画海')).toMatchObject({ ok: false, status: 'invalid' })
    expect(warn.mock.calls[0]?.[0]).toContain('"phase":"task-start"')
    expect(warn.mock.calls[0]?.[0]).not.toContain('画海')
    warn.mockRestore()
  })

  it('finds after a restart what was said, and the run that nobody drives any more', async () => {
    const first = start()
    await first.say('m1', '画海')
    first.dispose()
    const { ask, notices, subscribe } = start(first.rootPath)
    await ask({ type: 'open-canvas', canvasScope })
    await subscribe()
    await vi.waitFor(() => expect(notices).toMatchObject([{ reason: 'recovery', runId: RUN.runId }]))
    expect(await ask({ type: 'read-run', scope: RUN, limit: 10 })).toMatchObject({
      projection: { runs: { [RUN.runId]: { projection: { interrupted: true } } } },
    })
    expect(await ask({ type: 'cancel-run', scope: RUN })).toMatchObject({ status: 'recovery-required' })
    expect(await ask({ type: 'delete-thread', scope: THREAD })).toMatchObject({ status: 'updated' })
    const { projection } = (await ask({ type: 'open-canvas', canvasScope })) as { projection: unknown }
    expect(projection).toMatchObject({ canvas: { threads: [] } })
  })
})

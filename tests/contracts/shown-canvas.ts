import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { sha256 } from '#primitives'
import { registerHarnessCanvasApp } from '#main/assistant/loop/canvas-tools/canvas-app.ts'
import type { RunToolsInput } from '#main/assistant/loop/canvas-tools/types.ts'
import { createVerifiedExecutions } from '#main/assistant/control/actions/verified-executions.ts'
import type { OwnedRuntimeRouter } from '#main/assistant/store/router-types.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { storageSnapshot } from '#main/storage/grants/identity/snapshot.ts'
import { createCanvasOperations } from '#pages/assistant/gateway/requests/canvas-operations.ts'
import { createMainCanvasRequestHandler } from '#pages/assistant/gateway/requests/request-handler.ts'
import { testCanvasHost } from '#pages/assistant/gateway/testing.ts'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import type { ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { connectRuntime } from './assistant-tasks.ts'

const FILE = 'film.kelpflow.json'

/** A canvas in a folder, and the page that shows it and carries out what the main process asks. */
export function showCanvas(draft: Partial<CanvasDraft> = {}, imageModels: readonly PageCatalogModel[] = []) {
  const rootPath = temporaryFolder()
  const [primaryPath, markerPath] = [join(rootPath, FILE), join(rootPath, 'meta', 'project.json')]
  const page = testCanvasHost(draft, imageModels)
  const { canvasId, workflowScopeKey } = page.scope
  let primaryDigest = ''
  const saves: CanvasDraft[] = []
  async function save(): Promise<boolean> {
    const v2Canvas = page.session.readDraft()
    saves.push(v2Canvas)
    const payload = {
      version: 1,
      workflow: { id: canvasId, fileName: FILE },
      draft: { nodes: [], edges: [], v2Canvas },
    }
    const text = prettyJson(payload)
    primaryDigest = sha256(text)
    writeFileSync(primaryPath, text)
    return true
  }
  mkdirSync(join(rootPath, 'meta'))
  writeFileSync(markerPath, '{}')
  void save()

  const bridge = createTestBridge()
  const tab = bridge.page
  const handler = createMainCanvasRequestHandler({
    isCurrent: (scope) => scope.canvasId === canvasId && scope.workflowScopeKey === workflowScopeKey,
    claim: (claim) => tab.request(ASSISTANT_CHANNELS.claimAssistantMainCanvasRequest, claim),
    settleBeforeWrite: async () => {},
    operations: createCanvasOperations({
      gateway: page.gateway,
      host: page.host,
      isCurrent: () => true,
      getController: () => null,
      assertCurrent: () => {},
      readDraft: page.session.readDraft,
      save,
    }),
  })
  const { sender } = tab.event()
  const heard: string[] = []
  Object.assign(sender, {
    send(_name: string, value: unknown) {
      const request = JSON.parse(JSON.stringify(value))
      heard.push(request.operation)
      void handler.handle(request).then((answer) => {
        const response = JSON.parse(JSON.stringify(answer)) as unknown
        return tab.request(ASSISTANT_CHANNELS.answerAssistantMainCanvasRequest, response)
      })
      return true
    },
  })

  const context = { storageKind: 'project', rootPath, canvasId, workflowFileName: FILE } as const
  const record = () => ({
    ...context,
    locatorKey: `project:${rootPath}:${FILE}`,
    markerPath,
    primaryPath,
    primaryDigest,
  })
  const storage = {
    resolveCurrentAssistantOwnedContext: () => context,
    resolveStorageIdentity: record,
    storageSnapshot,
    authority: { isBeingWritten: () => false },
  }
  const thread: ThreadScope = { ...page.scope, threadId: 't' }
  return { ...page, ...bridge, tab, thread, storage, saves, heard }
}

/** The loop at work on a shown canvas. */
export async function connectCanvas(...canvas: Parameters<typeof showCanvas>) {
  const shown = showCanvas(...canvas)
  const runtime = await connectRuntime(undefined, shown.thread)
  const executions = createVerifiedExecutions()
  const { store, settings } = runtime
  const app = registerHarnessCanvasApp({
    registrar: shown.registrar,
    runtimeStore: {
      ...store,
      hasSenderBinding: () => true,
      captureRunStorageOwner: runtime.captureRunStorageOwner,
    } as unknown as OwnedRuntimeRouter,
    storage: shown.storage as never,
    readSettings: settings.readSettingsFromDisk,
    noteVerified: executions.note,
  })
  onTestFinished(app.dispose)
  app.attachVisible(shown.tab.event(), shown.scope, 1)
  const { start } = runtime.startProcess((run: RunToolsInput) => app.createRunTools(run))
  return { ...runtime, ...shown, start }
}

export type ConnectedCanvas = Awaited<ReturnType<typeof connectCanvas>>

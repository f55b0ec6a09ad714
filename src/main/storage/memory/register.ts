import { dirname, resolve } from 'node:path'
import { MEMORY_CHANNELS as CHANNELS } from '#shared/bridge/memory.ts'
import { ASSISTANT_WORKSPACE_ID } from '#shared/assistant/scopes/canvas-scope.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { runExclusiveProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { IS_WINDOWS } from '#main/platform/files/paths.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { ProjectMemoryLayout } from '../projects/layout.ts'
import { assertLifecycleManagedLayout } from '../projects/managed-paths.ts'
import { ensureProjectMemory } from '../projects/metadata-folder.ts'
import type { SafePathGuard } from '../projects/roots/safe-path-guard.ts'
import { PROJECT_BUSY } from '../projects/sentences.ts'
import type { CanvasStorageNeeds } from '../projects/storage-needs.ts'
import { createPersonalMemory } from './personal-memory.ts'
import {
  appendMemoryCandidates,
  deleteConfirmedMemoryItem,
  mutateProjectMemoryPromotionV2,
  readProjectMemoryBundle,
  resolveMemoryCandidate,
} from './project-memory.ts'

const GATE_WAIT_MS = 2_000
const NOT_PROJECT = { ok: false, error: '我的画布不启用项目长期记忆。', status: 'not-project-scope' } as const
const OTHER_PROJECT = {
  ok: false,
  error: '项目记忆作用域与当前项目不一致。',
  status: 'project-scope-mismatch',
} as const
const BUSY = { ok: false, error: PROJECT_BUSY } as const

export interface MemoryNeeds {
  readonly registrar: Registrar
  readonly userDataPath: string
  readonly guard: Pick<SafePathGuard, 'assertVerifiedProjectRoot' | 'assertSafeFolder'>
  readonly storage: Pick<CanvasStorageNeeds, 'storageKindForRoot'>
}

function projectMemoryPromotionRequestMatchesRoot({ metaPath }: ProjectMemoryLayout, request: UnknownRecord): boolean {
  const { projectId, workspaceId } = request
  const comparable = (path: string) => (IS_WINDOWS ? resolve(path).toLocaleLowerCase('en-US') : resolve(path))
  return (
    typeof projectId === 'string' &&
    workspaceId === ASSISTANT_WORKSPACE_ID &&
    comparable(projectId) === comparable(dirname(metaPath))
  )
}

function registerProjectMemoryIpc({ registrar, guard, storage }: MemoryNeeds): void {
  /** Empty for whatever is no project. */
  function projectScope(sent: unknown): string {
    try {
      const verified = guard.assertVerifiedProjectRoot(typeof sent === 'string' ? sent : asRecord(sent).folderPath)
      const folder = guard.assertSafeFolder(verified, 'folderPath')
      return storage.storageKindForRoot(folder, { verifiedProjectRoot: true }) === 'project' ? folder : ''
    } catch {
      return ''
    }
  }

  interface Refusals<OutOfScope, Busy> {
    readonly outOfScope: OutOfScope
    /** Absent where the request itself fails. */
    readonly busy?: Busy
  }

  async function inProject<Answer, OutOfScope, Busy = never>(
    sent: unknown,
    { outOfScope, busy }: Refusals<OutOfScope, Busy>,
    work: (layout: ProjectMemoryLayout) => Answer,
  ): Promise<Answer | OutOfScope | Busy> {
    const folder = projectScope(sent)
    if (!folder) return outOfScope
    const run = () => {
      if (projectScope(sent) !== folder) return outOfScope
      assertLifecycleManagedLayout(folder)
      return work(ensureProjectMemory(folder))
    }
    const outcome = await runExclusiveProjectFileOperation(folder, run, { wait: true, waitTimeoutMs: GATE_WAIT_MS })
    if (outcome.acquired) return outcome.value
    if (busy) return busy
    throw new Error(PROJECT_BUSY)
  }

  const refusals = { outOfScope: NOT_PROJECT, busy: BUSY }
  const savingNothing = { outOfScope: { ...NOT_PROJECT, savedCount: 0 }, busy: { ...BUSY, savedCount: 0 } }

  registrar.handle(CHANNELS.ensureProjectMemory, (_event, folder) =>
    inProject(folder, { outOfScope: NOT_PROJECT }, (layout) => layout),
  )
  registrar.handle(CHANNELS.loadProjectMemory, (_event, folder, workflowId) =>
    inProject(folder, { outOfScope: { ...NOT_PROJECT, bundle: null } }, (layout) =>
      readProjectMemoryBundle(layout, workflowId),
    ),
  )
  registrar.handle(CHANNELS.saveProjectMemoryCandidates, (_event, folder, batch) =>
    inProject(folder, savingNothing, (layout) => appendMemoryCandidates(layout, asRecord(batch))),
  )
  registrar.handle(CHANNELS.resolveProjectMemoryCandidate, (_event, folder, request) =>
    inProject(folder, refusals, (layout) => resolveMemoryCandidate(layout, asRecord(request))),
  )
  registrar.handle(CHANNELS.deleteProjectMemoryItem, (_event, folder, request) =>
    inProject(folder, refusals, (layout) => deleteConfirmedMemoryItem(layout, asRecord(request))),
  )
  registrar.handle(CHANNELS.changeProjectMemoryPromotion, (_event, folder, request) =>
    inProject(folder, { outOfScope: NOT_PROJECT, busy: { ...BUSY, status: 'busy' } }, (layout) =>
      projectMemoryPromotionRequestMatchesRoot(layout, asRecord(request))
        ? mutateProjectMemoryPromotionV2(layout, request)
        : OTHER_PROJECT,
    ),
  )
}

function registerCoreAssistantMemoryIpc({ registrar, userDataPath }: MemoryNeeds): void {
  const memory = createPersonalMemory(userDataPath)
  registrar.handle(CHANNELS.loadPersonalMemory, () => memory.load())
  registrar.handle(CHANNELS.savePersonalMemoryCandidates, (_event, batch) => memory.appendCandidates(asRecord(batch)))
  registrar.handle(CHANNELS.resolvePersonalMemoryCandidate, (_event, sent) => memory.resolveCandidate(asRecord(sent)))
  registrar.handle(CHANNELS.deletePersonalMemoryItem, (_event, sent) => memory.deleteItem(asRecord(sent)))
  registrar.handle(CHANNELS.updatePersonalMemoryItem, (_event, sent) => memory.updateItem(asRecord(sent)))
}

export function registerMemory(needs: MemoryNeeds): void {
  registerProjectMemoryIpc(needs)
  registerCoreAssistantMemoryIpc(needs)
}

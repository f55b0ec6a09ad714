/*
 * Connects the memory channels of the page to the stores of project memory and personal memory. A
 * project request goes through one shared path: its folder is resolved, the folder's gate is
 * awaited, the folder is resolved again, and only then does the store function run on the ensured
 * layout. Refusals are shaped for each channel, so a page finds the fields it expects even when
 * nothing was done. Personal requests skip that path and share a single store made from the user
 * data path.
 */
import { dirname, resolve } from 'node:path'
import { MEMORY_CHANNELS as CHANNELS } from '#shared/bridge/memory.ts'
import { ASSISTANT_WORKSPACE_ID } from '#shared/assistant/scopes/canvas-scope.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { runExclusiveProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { IS_WINDOWS } from '#main/platform/files/paths.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { ProjectMemoryLayout } from '../projects/layout.ts'
import { assertLifecycleManagedLayout } from '../projects/managed-paths.ts'
import { ensureProjectMemory } from '../projects/metadata-folder.ts'
import { createProjectScope, type ProjectScopeNeeds } from '../projects/lifecycle/project-scope.ts'
import { PROJECT_BUSY } from '../projects/sentences.ts'
import { createPersonalMemory } from './personal-memory.ts'
import {
  appendMemoryCandidates,
  deleteConfirmedMemoryItem,
  mutateProjectMemoryPromotionV2,
  readProjectMemoryBundle,
  resolveMemoryCandidate,
} from './project-memory.ts'

/**
 * Waiting ends after two seconds, and the request is then answered as busy or fails.
 */
const GATE_WAIT_MS = 2_000
const OTHER_PROJECT = {
  ok: false,
  error: '项目记忆作用域与当前项目不一致。',
  status: 'project-scope-mismatch',
} as const
const BUSY = { ok: false, error: PROJECT_BUSY } as const

export interface MemoryNeeds extends ProjectScopeNeeds {
  readonly registrar: Registrar
  readonly userDataPath: string
}

/**
 * Here the project id is a folder path, and it must name the folder that holds the metadata
 * folder. On Windows case is ignored, so 'C:\Work\Sea' equals 'c:\work\sea'; elsewhere the two
 * differ. The workspace must match exactly.
 */
function projectMemoryPromotionRequestMatchesRoot({ metaPath }: ProjectMemoryLayout, request: UnknownRecord): boolean {
  const { projectId, workspaceId } = request
  const comparable = (path: string) => (IS_WINDOWS ? resolve(path).toLocaleLowerCase('en-US') : resolve(path))
  return (
    typeof projectId === 'string' &&
    workspaceId === ASSISTANT_WORKSPACE_ID &&
    comparable(projectId) === comparable(dirname(metaPath))
  )
}

function registerProjectMemoryIpc({ registrar, ...needs }: MemoryNeeds): void {
  const scope = createProjectScope(needs, '我的画布不启用项目长期记忆。')

  // Lets each channel add its own fields to a refusal, with the types of both carried into the
  // answer.
  interface Refusals<OutOfScope, Busy> {
    /** Beside what every such refusal says. */
    readonly outOfScope: OutOfScope
    /** Absent where the request itself fails. */
    readonly busy?: Busy
  }

  // Runs the work while holding the folder's gate. A request outside the scope gets a refusal as
  // its answer; a gate that stays taken gives the busy answer, or an error where the channel has
  // none.
  async function inProject<Answer, OutOfScope extends object, Busy = never>(
    event: PageEvent,
    sent: unknown,
    { outOfScope, busy }: Refusals<OutOfScope, Busy>,
    work: (layout: ProjectMemoryLayout) => Answer,
  ): Promise<Answer | (ReturnType<typeof scope.refusal> & OutOfScope) | Busy> {
    const refuse = () => ({ ...scope.refusal(event, sent), ...outOfScope })
    const folder = scope.folderOf(sent)
    if (!folder) return refuse()
    const run = () => {
      // The scope may have changed during the wait, so work goes on only if the request still
      // resolves to the same folder.
      if (scope.folderOf(sent) !== folder) return refuse()
      // Checked inside the gate and before ensureProjectMemory, so a layout that fails the check
      // never reaches the work.
      assertLifecycleManagedLayout(folder)
      return work(ensureProjectMemory(folder))
    }
    const outcome = await runExclusiveProjectFileOperation(folder, run, { wait: true, waitTimeoutMs: GATE_WAIT_MS })
    if (outcome.acquired) return outcome.value
    if (busy) return busy
    throw new Error(PROJECT_BUSY)
  }

  const refusals = { outOfScope: {}, busy: BUSY }
  // Both refusals carry a count of zero, so the page can read savedCount without first asking why
  // nothing was saved.
  const savingNothing = { outOfScope: { savedCount: 0 }, busy: { ...BUSY, savedCount: 0 } }

  // Without a busy answer, this channel and the loading one below reject when the gate is not
  // acquired in time.
  registrar.handle(CHANNELS.ensureProjectMemory, (event, folder) =>
    inProject(event, folder, { outOfScope: {} }, (layout) => layout),
  )
  registrar.handle(CHANNELS.loadProjectMemory, (event, folder, workflowId) =>
    inProject(event, folder, { outOfScope: { bundle: null } }, (layout) => readProjectMemoryBundle(layout, workflowId)),
  )
  registrar.handle(CHANNELS.saveProjectMemoryCandidates, (event, folder, batch) =>
    inProject(event, folder, savingNothing, (layout) => appendMemoryCandidates(layout, asRecord(batch))),
  )
  registrar.handle(CHANNELS.resolveProjectMemoryCandidate, (event, folder, request) =>
    inProject(event, folder, refusals, (layout) => resolveMemoryCandidate(layout, asRecord(request))),
  )
  registrar.handle(CHANNELS.deleteProjectMemoryItem, (event, folder, request) =>
    inProject(event, folder, refusals, (layout) => deleteConfirmedMemoryItem(layout, asRecord(request))),
  )
  // The request names its project a second time, beside the folder argument. Both must agree
  // before anything is changed, so a statement meant for one project cannot land in another that
  // is open.
  registrar.handle(CHANNELS.changeProjectMemoryPromotion, (event, folder, request) =>
    inProject(event, folder, { outOfScope: {}, busy: { ...BUSY, status: 'busy' } }, (layout) =>
      projectMemoryPromotionRequestMatchesRoot(layout, asRecord(request))
        ? mutateProjectMemoryPromotionV2(layout, request)
        : OTHER_PROJECT,
    ),
  )
}

function registerCoreAssistantMemoryIpc({ registrar, userDataPath }: MemoryNeeds): void {
  // Created once at registration; the five handlers below close over this same object.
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

/*
 * Creates, opens, renames, deletes and restores the canvases kept in a project's folder, and hands
 * an opened one on in the shape the stage takes. Requests such as rename and remove first let the
 * library look the project up again, then call the bridge with the folder path that came back,
 * then refresh the listing. Opening goes through readIfPresent, which answers null for an absent
 * file; read turns that null into an error, and load turns a damaged file into a toast and null.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { CanvasCreationRequest, CanvasMutation, ProjectLocation, SelectedFolder } from '#shared/bridge/projects.ts'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { errorCode } from '#shared/kit/errors.ts'
import {
  CANVAS_FILE_DAMAGED,
  WORKFLOW_FILE_SUFFIX,
  type WorkflowPayload,
  type WorkflowSummary,
} from '#shared/bridge/workflow-payload.ts'
import type { CanvasIdentity } from '#pages/canvas/core/workspace-host.ts'
import type { Toasts } from '#pages/ui/toasts.tsx'
import type { HandedCanvas } from '../stage/shown-canvas.ts'
import { succeeded } from '../state/succeeded.ts'
import type { Library, Project } from './library.ts'
import type { WaitingCopies } from './waiting-copies.ts'

/**
 * Has the form that nextCanvasTitle counts, so the next canvas after it becomes 画布 2.
 */
export const FIRST_CANVAS_TITLE = '画布 1'

/**
 * The key type covers each status but committed, so a status added to the bridge does not compile
 * until it has a sentence here. restoreArchived uses the busy sentence as well.
 */
const RENAME_FAILURES: Record<Exclude<CanvasMutation['status'], 'committed'>, string> = {
  busy: '项目正在处理另一项文件操作，请稍后重试。',
  'target-missing': '画布文件已不存在。',
  'identity-conflict': '画布文件已被替换，请重新打开画布后再试。',
  'recovery-required': '重命名结果无法确认，请重新打开画布核对。',
  unavailable: '画布重命名失败。',
}

/** After any other failure the file may be sound, and putting its backup in its place would lose work. */
const isDamaged = (failure: unknown) => errorCode(failure) === CANVAS_FILE_DAMAGED

/**
 * The file is named after the random id, not the title, so two canvases with the same title still
 * get different files.
 */
function blankCanvas(title: string): CanvasCreationRequest {
  const id = `workflow-${crypto.randomUUID()}`
  return {
    workflow: { id, title, fileName: `${id}${WORKFLOW_FILE_SUFFIX}`, updatedAt: Date.now() },
    draft: { nodes: [], edges: [], v2Canvas: normalizeCanvasDraft({}) },
  }
}

/**
 * Goes one above the highest number in use and leaves gaps alone: 画布 1 and 画布 4 give 画布 5. A title
 * of another form, or with more than six digits, counts as 0. The extra 0 keeps Math.max from
 * answering -Infinity for an empty list, which therefore gives 画布 1.
 */
function nextCanvasTitle(canvases: readonly WorkflowSummary[]): string {
  const numbers = canvases.map(({ title }) => Number(/^画布 (\d{1,6})$/.exec(title)?.[1] ?? 0))
  return `画布 ${Math.max(0, ...numbers) + 1}`
}

/** Throws the sentence of a project that is not there or cannot be read. */
export function present(project: Project): Project {
  if (project.status !== 'ready') throw new Error(project.error)
  return project
}

/** The requests about a project's canvases. Each throws the sentence of its failure and keeps the library true. */
export function createProjectCommands(
  bridge: DesktopBridge,
  library: Library,
  toasts: Pick<Toasts, 'show'>,
  waitingCopies: Pick<WaitingCopies, 'receiptFor'>,
) {
  /** The folder may have been renamed since it was listed. */
  async function located(listed: ProjectLocation): Promise<Project> {
    // Callers must go on with the project returned here, because its folderPath can differ from
    // the listed one.
    return present(await library.refreshProject(listed))
  }

  /** Only personal canvases are restored by the application; in a project's folder the user does it. */
  function pointToBackup(folderPath: string, fileName: string): void {
    // A refused answer makes succeeded throw, so it ends in the same toast as a call that rejects.
    const show = () =>
      void bridge
        .showInFolder(`${folderPath}/.tessary/backups/workflows/${fileName}.bak`)
        .then(succeeded)
        .catch(() => toasts.show({ tone: 'failure', text: '没有找到备份，请检查项目文件夹。' }))
    toasts.show({
      tone: 'failure',
      text: '画布文件无法读取，可能已损坏，请把它的备份去掉“.bak”后放回项目文件夹再打开。',
      action: { label: '显示备份', run: show },
    })
  }

  // Null means that the user has already been pointed to the backup. Other failures, a missing
  // file among them, reach the caller as errors.
  async function load(project: Project, workflow: WorkflowSummary): Promise<HandedCanvas | null> {
    try {
      // The await is needed: without it a rejection would pass by the catch below.
      return await read(project, workflow)
    } catch (error) {
      if (!isDamaged(error)) throw error
      pointToBackup(project.folderPath, workflow.fileName)
      return null
    }
  }

  // For callers to whom an absent file is a failure, such as createWith right after it has made
  // one.
  async function read(project: Project, workflow: Pick<WorkflowSummary, 'fileName'>): Promise<HandedCanvas> {
    const found = await readIfPresent(project, workflow)
    if (!found) throw new Error('画布文件已不存在。')
    return found
  }

  // The file name finds the canvas, but the id is taken from the loaded payload, since the listed
  // one can be out of date. A damaged file rejects here, and each caller decides what that means.
  async function readIfPresent({ folderPath, canvases }: Project, { fileName }: Pick<WorkflowSummary, 'fileName'>) {
    const loaded = await bridge.loadProjectCanvas(folderPath, fileName, { prepareActivation: true })
    // An answer without an activation id counts as absent too, so a canvas that is handed on has
    // one.
    if (!loaded?.storageActivationId) return null
    const { storageActivationId, isOwnVersion, ...payload } = loaded
    const { id } = payload.workflow
    // A copy that another program made gets an id of its own when it is opened.
    if (!canvases.some((listed) => listed.id === id)) library.noteProjectCanvas(folderPath, payload.workflow)
    // In a project the canvas and its workflow share one id, unlike a personal canvas, which has a
    // canvasId of its own. The receipt is undefined unless a copy was noted under this folder and
    // id.
    return {
      identity: {
        storageKind: 'project',
        canvasId: id,
        rootPath: folderPath,
        workflowId: id,
        workflowFileName: fileName,
      },
      payload,
      storageActivationId,
      isOwnVersion,
      copied: waitingCopies.receiptFor(folderPath, id),
    } satisfies HandedCanvas
  }

  /** Where the project of a shown canvas is now. */
  function locatedAt(folderPath: string): Promise<Project> {
    // A folder that is not in the listing is still looked up, by its path.
    const listed = library.getSnapshot().projects.find((project) => project.folderPath === folderPath)
    return located(listed ?? { folderPath, identityKey: '' })
  }

  // The title is counted from the refreshed list, so canvases added to the folder since the last
  // listing are taken into account.
  async function create(listed: Project): Promise<HandedCanvas> {
    const project = await located(listed)
    return createWith(project, blankCanvas(nextCanvasTitle(project.canvases)))
  }

  // Expects a project that was just looked up, as its folderPath and identityKey go straight to
  // the bridge. The new canvas is noted before it is read, so it is listed even when reading it
  // fails.
  async function createWith(project: Project, request: CanvasCreationRequest): Promise<HandedCanvas> {
    const { folderPath, identityKey } = project
    // identityKey is spread in last and so wins over one in the request. What follows uses the
    // workflow of the answer, not the one that was asked for.
    const { workflow } = succeeded(await bridge.createProjectCanvas(folderPath, { ...request, identityKey }))
    library.noteProjectCanvas(folderPath, workflow)
    return read(project, workflow)
  }

  return Object.freeze({
    create,

    /** Null when the file is gone or damaged. */
    async findAgain({ rootPath, workflowFileName: fileName }: CanvasIdentity): Promise<HandedCanvas | null> {
      const project = await locatedAt(rootPath)
      // Unlike load, this shows no toast for a damaged file; the null alone tells the caller.
      return readIfPresent(project, { fileName }).catch((error: unknown) => {
        if (isDamaged(error)) return null
        throw error
      })
    },

    async keepBeside({ rootPath }: CanvasIdentity, { workflow, draft }: WorkflowPayload): Promise<HandedCanvas> {
      // Only the title and the draft are carried over. The fresh id and file name keep the new
      // canvas apart from the file it is kept beside.
      return createWith(await locatedAt(rootPath), { workflow: blankCanvas(workflow.title).workflow, draft })
    },

    // Throws for a missing or damaged file, where findAgain answers null.
    reopen: async ({ rootPath, workflowFileName: fileName }: CanvasIdentity) =>
      read(await locatedAt(rootPath), { fileName }),
    // Null for a damaged file, after load has shown its toast.
    fetch: async (project: Project, workflow: WorkflowSummary) =>
      load(present(await library.locateProject(project)), workflow),

    /** The project's newest canvas, or a first one. */
    fetchLatest: (project: Project) => (project.canvases[0] ? load(project, project.canvases[0]) : create(project)),

    commitFolder({ candidateId, classification, identityKey }: SelectedFolder) {
      // Folders of these two classes get a first canvas along with the commit; for the others
      // nothing is asked to be written.
      const isNew = classification === 'first-empty' || classification === 'ordinary-nonempty'
      return bridge.commitProjectFolder(
        candidateId,
        isNew ? { bootstrap: { ...blankCanvas(FIRST_CANVAS_TITLE), identityKey } } : {},
      )
    },

    async rename(listed: Project, { id, fileName }: WorkflowSummary, title: string): Promise<void> {
      const project = present(await library.locateProject(listed))
      const { status } = await bridge.renameProjectCanvas({
        folderPath: project.folderPath,
        workflowFileName: fileName,
        workflowId: id,
        title,
      })
      // A rename that did not commit stops here and skips the refresh, whereas remove refreshes
      // whatever the answer was.
      if (status !== 'committed') throw new Error(RENAME_FAILURES[status])
      await library.refreshProject(project)
    },

    /** Answers a hint when something beside the canvas could not be removed. */
    async remove(listed: Project, { fileName }: WorkflowSummary): Promise<string | undefined> {
      const project = present(await library.locateProject(listed))
      const answer = await bridge.deleteProjectCanvas(project.folderPath, fileName)
      // Refreshing comes before succeeded can throw, so the listing follows the folder even after
      // a deletion that failed.
      await library.refreshProject(project)
      // An answer can be a success and still carry an error text, which is the hint.
      return succeeded(answer).error
    },

    async restoreArchived(project: Project): Promise<string> {
      const { status, restored, remaining } = await bridge.restoreArchivedCanvases(project.folderPath)
      if (status === 'busy') throw new Error(RENAME_FAILURES.busy)
      await library.refreshProject(project)
      // A partial result is thrown only after the refresh, so the restored canvases are already
      // listed. With two restored and one remaining, the sentence names both numbers and asks for
      // another try.
      if (remaining > 0) throw new Error(`已恢复 ${restored.length} 张画布，还有 ${remaining} 张未能恢复，请重试。`)
      return restored.length > 0 ? `已恢复 ${restored.length} 张归档画布。` : '没有需要恢复的归档画布。'
    },
  })
}

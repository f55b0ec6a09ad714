import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { PersonalCanvasRecovery, RecoveryChoice } from '#shared/bridge/personal-canvases.ts'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import type { SelectedFolder } from '#shared/bridge/projects.ts'
import { pause, within } from '#shared/kit/waiting.ts'
import { isPopupOpen } from '#pages/ui/focus.ts'
import type { Toasts } from '#pages/ui/toasts.tsx'
import { userSentence } from '#pages/ui/user-sentence.ts'
import type { CanvasIdentity } from '#pages/canvas/core/workspace-host.ts'
import type { CanvasCopy, CanvasPlaces } from '../stage/canvas-file.ts'
import { createRunEvidence } from '../stage/run-evidence.ts'
import type { ShownCanvas } from '../stage/shown-canvas.ts'
import type { Stage } from '../stage/stage.ts'
import { succeeded } from '../state/succeeded.ts'
import { type CanvasEntry, PERSONAL_SPACE_NAME } from './entries.ts'
import type { Library, Project } from './library.ts'
import { createPackageCommands } from './package-commands.ts'
import { createPersonalCommands } from './personal-commands.ts'
import { createProjectCommands } from './project-commands.ts'
import { createWaitingCopies } from './waiting-copies.ts'

export interface CanvasActionsNeeds {
  readonly bridge: DesktopBridge
  readonly library: Library
  readonly stage: Stage
  readonly toasts: Toasts
  readonly storage: Storage
}

const FOLLOW_CHECK_MS = 100
const LONGEST_OPENING_MS = 10_000

const COPY_TEXTS: Record<CanvasCopy['because'], (from: string, title: string) => string> = {
  'foreign-version': (from, title) =>
    `“${from}”的文件已被其他程序改动或移走。你的内容已另存为“${title}”，原文件没有被覆盖。`,
  'folder-takes-no-save': (from, title) =>
    `“${from}”的项目文件夹无法保存。你的内容已另存到“${PERSONAL_SPACE_NAME}”，名为“${title}”。`,
}

export type CanvasActions = ReturnType<typeof createCanvasActions>

/**
 * What a user does with canvases. `rename`, `remove` and `addProject` run under a dialog and throw the sentence of
 * their failure; the others tell the user themselves.
 */
export function createCanvasActions({ bridge, library, stage, toasts, storage }: CanvasActionsNeeds) {
  const waitingCopies = createWaitingCopies()
  const projects = createProjectCommands(bridge, library, toasts, waitingCopies)
  const runEvidence = createRunEvidence(bridge, stage)
  const personal = createPersonalCommands(bridge, library, runEvidence)

  const tellFailure = (fallback: string) => (error: unknown) =>
    toasts.show({ tone: 'failure', text: userSentence(error, fallback) })

  function shownAs({ scopeKey }: CanvasEntry): ShownCanvas | null {
    const { shown } = stage.getSnapshot()
    return shown?.scopeKey === scopeKey ? shown : null
  }

  const packages = createPackageCommands({
    bridge,
    library,
    stage,
    toasts,
    storage,
    runEvidence,
    waitingCopies,
    personal,
    shownAs,
    readFromProject: (rootPath, canvasId) =>
      projects.reopen({
        storageKind: 'project',
        canvasId,
        rootPath,
        workflowId: canvasId,
        workflowFileName: canvasId + WORKFLOW_FILE_SUFFIX,
      }),
  })

  /** Changes a canvas's file; the shown one is saved first. No save comes in between: a folder takes one at a time. */
  async function changeFile(entry: CanvasEntry, change: (shown: ShownCanvas | null) => Promise<void>): Promise<void> {
    const shown = shownAs(entry)
    if (shown && !(await shown.saveAll())) throw new Error('画布未保存，请重试。')
    const { shown: beside } = stage.getSnapshot()
    const isInFolder = entry.kind === 'project' && entry.project.folderPath === beside?.identity.rootPath
    const saved = shown ?? (isInFolder ? beside : null)
    return saved ? saved.autosave.exclusively(() => change(shown)) : change(null)
  }

  /** Another program may have been in the folder. Its canvases are read once the opened one is on the screen. */
  async function relist(project: Project): Promise<void> {
    await within(LONGEST_OPENING_MS, stage.getSnapshot().shown?.surfaceReady ?? Promise.resolve())
    await library.refreshProject(project)
  }

  async function open(entry: CanvasEntry): Promise<void> {
    if (shownAs(entry)) return
    await stage.enter(entry.title, () =>
      entry.kind === 'personal' ? personal.fetch(entry.record.canvasId) : projects.fetch(entry.project, entry.workflow),
    )
    if (entry.kind === 'project') void relist(entry.project)
    // Opening may have finished a recovery.
    if (library.getSnapshot().personal.recoveries.length > 0) await library.refreshPersonal()
  }

  /** The newest place that the shown canvas has moved to, until it is opened from there. */
  let movedTo: CanvasIdentity | null = null

  /**
   * Opens the canvas from its new place. That closes its menus and editors, so it waits until no menu is open and the
   * user has paused long enough for a save.
   */
  async function followCanvas(to: CanvasIdentity, title: string): Promise<void> {
    movedTo = to
    const { shown } = stage.getSnapshot()
    const isAwaited = () => movedTo === to && stage.getSnapshot().shown === shown
    const isBusy = () =>
      stage.getSnapshot().entering !== null || shown?.autosave.getSnapshot().status !== 'saved' || isPopupOpen()
    while (isAwaited() && isBusy()) await pause(FOLLOW_CHECK_MS)
    if (isAwaited())
      await stage.enter(title, () =>
        to.storageKind === 'personal' ? personal.fetch(to.canvasId) : projects.reopen(to),
      )
  }

  const places = Object.freeze<CanvasPlaces>({
    findAgain: (identity) => (identity.storageKind === 'personal' ? personal : projects).findAgain(identity),
    keepBeside: (identity, payload) =>
      (identity.storageKind === 'personal' ? personal : projects).keepBeside(identity, payload),
    keepInPersonal: personal.keep,
    onMoved(to, title, copy) {
      if (copy) toasts.show({ tone: 'warning', text: COPY_TEXTS[copy.because](copy.from, title) })
      void followCanvas(to, title)
    },
  })

  return Object.freeze({
    places,
    packages,
    open,
    openProject: (project: Project) => void stage.enter(project.name, () => projects.fetchLatest(project)),
    createInProject: (project: Project) => void stage.enter(project.name, () => projects.create(project)),
    createPersonal: () => void stage.enter(PERSONAL_SPACE_NAME, personal.create).then(library.refreshPersonal),

    /** For canvases whose folder was moved, or brought along from another machine. */
    locatePersonal: () => personal.locate().catch(tellFailure('这个文件夹暂时无法使用，请检查后重试。')),

    /** Answers the chosen folder, or null when the user backed out. */
    async chooseFolder(): Promise<SelectedFolder | null> {
      const listed = library.getSnapshot().projects.filter(({ status }) => status !== 'missing')
      const selection = await toasts
        .during('正在选择并检查文件夹…', bridge.selectProjectFolder(listed.map(({ folderPath }) => folderPath)))
        .catch(tellFailure('无法选择文件夹，请重试。'))
      return selection?.status === 'selected' ? selection : null
    },

    async addProject(folder: SelectedFolder): Promise<void> {
      const added = succeeded(await projects.commitFolder(folder))
      if (added.status === 'managed-personal') {
        void stage.enter(PERSONAL_SPACE_NAME, () => personal.fetch(added.canvasId))
        return
      }
      const project = await library.refreshProject(added)
      if (project.status === 'ready') void stage.enter(project.name, () => projects.fetchLatest(project))
      else throw new Error(project.error)
    },

    rename: (entry: CanvasEntry, title: string) =>
      changeFile(entry, async (shown) => {
        await (entry.kind === 'personal'
          ? personal.rename(entry.record.canvasId, title)
          : projects.rename(entry.project, entry.workflow, title))
        shown?.adoptTitle(title)
      }),

    remove: (entry: CanvasEntry) =>
      changeFile(entry, async (shown) => {
        const hint = await (entry.kind === 'personal'
          ? personal.remove(entry.record.canvasId)
          : projects.remove(entry.project, entry.workflow))
        if (shown) stage.abandon()
        toasts.show(
          hint ? { tone: 'warning', text: hint } : { tone: 'success', text: `“${entry.title}”已移到回收站。` },
        )
      }),

    async recover(notice: PersonalCanvasRecovery, choice: RecoveryChoice): Promise<void> {
      await stage.enter(PERSONAL_SPACE_NAME, () => personal.recover(notice, choice))
      await library.refreshPersonal()
    },

    /** The way on when the shown canvas's project is gone or takes no save. */
    async moveToPersonal(): Promise<void> {
      const { shown } = stage.getSnapshot()
      await shown?.moveToPersonal().catch(tellFailure('画布没有另存，请重试。'))
    },

    showInFolder: (canvasId: string) =>
      void personal.showInFolder(canvasId).catch(tellFailure('无法打开画布所在文件夹。')),

    openProjectFolder: ({ folderPath }: Project) =>
      void bridge.openPath(folderPath).then(succeeded).catch(tellFailure('无法打开项目文件夹，请确认它还在原处。')),

    /** Says so when nothing has changed: the sentence in the list alone would look like a dead button. */
    async listAgain(project: Project): Promise<void> {
      const { error } = await library.refreshProject(project)
      if (error) toasts.show({ tone: 'failure', text: error })
    },

    restoreArchived(project: Project): void {
      toasts
        .during('正在恢复归档画布…', projects.restoreArchived(project))
        .then((text) => toasts.show({ tone: 'success', text }), tellFailure('归档画布没有恢复，请重试。'))
    },
  })
}

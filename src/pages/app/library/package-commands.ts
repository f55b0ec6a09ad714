/*
 * Runs export, import and copying of canvases and projects, from the user's choice of a file to
 * the message or the canvas on the stage. Choices come back from the bridge as capability ids,
 * which several commands must release. A canvas that is on the stage is saved and then held
 * unchanged while the main process reads it. Finished transactions are acknowledged to the bridge;
 * those cut off before that are taken up by `finishExports`. Refusals are thrown as errors, so
 * false is left for a user who backed out.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { CanvasLocator, CopiedCanvas, ImportedProjectRecord, PackageProgress } from '#shared/bridge/packages.ts'
import type { CanvasExportAnswer, PackagePathAnswer } from '#shared/bridge/personal-canvases.ts'
import { createStore } from '#shared/kit/store.ts'
import type { Toasts } from '#pages/ui/toasts.tsx'
import type { RunEvidence } from '../stage/run-evidence.ts'
import type { HandedCanvas, ShownCanvas } from '../stage/shown-canvas.ts'
import type { Stage } from '../stage/stage.ts'
import { createRemembered, readTexts } from '../state/remembered.ts'
import { succeeded } from '../state/succeeded.ts'
import { type CanvasEntry, PERSONAL_SPACE_NAME } from './entries.ts'
import type { Library, Project } from './library.ts'
import type { createPersonalCommands } from './personal-commands.ts'
import { present } from './project-commands.ts'
import type { WaitingCopies } from './waiting-copies.ts'

export interface PackageCommandNeeds {
  readonly bridge: DesktopBridge
  readonly stage: Stage
  readonly library: Pick<Library, 'locateProject' | 'refreshProject'>
  readonly toasts: Toasts
  readonly storage: Storage
  readonly runEvidence: RunEvidence
  readonly waitingCopies: Pick<WaitingCopies, 'note'>
  readonly personal: Pick<ReturnType<typeof createPersonalCommands>, 'importPackage' | 'takeCopy'>
  readonly readFromProject: (folderPath: string, canvasId: string) => Promise<HandedCanvas>
  readonly shownAs: (entry: CanvasEntry) => ShownCanvas | null
}

/**
 * Answers a capability id, not a path. Null stands for a cancelled choice, which callers turn into
 * false; a real failure throws.
 */
function chosenPath(answer: PackagePathAnswer): string | null {
  if (answer.ok) return answer.capabilityId
  if (answer.cancelled) return null
  throw new Error(answer.error ?? '文件选择失败。')
}

const MOST_TOLD = 100
const CHANGED_COPY = '上次复制画布时中断，项目中的文件之后又有变化，请打开项目核对。'
/**
 * Statuses that are not in this table get the text about changed files instead.
 */
const UNFINISHED_COPIES: Readonly<Record<string, string>> = {
  'recovery-required': '上次复制画布时中断，已经复制的素材留在项目中。请重新复制画布。',
}

/** Handing canvases to others and taking theirs. Each answers false when the user backed out. */
export function createPackageCommands(needs: PackageCommandNeeds) {
  const { bridge, stage, library, toasts, runEvidence, waitingCopies, personal, readFromProject, shownAs } = needs
  const progress = createStore<PackageProgress | null>(null)
  const told = createRemembered(needs.storage, 'tessary.shell.told-recoveries.v1', readTexts)
  // Progress is one store for all commands here, so each resets it to null before its own work
  // begins.
  bridge.onPackageProgress(progress.set)

  /** Nobody can settle it, and it is found at every start. */
  function warnOnce(recoveryId: string, text: string): void {
    if (told.getSnapshot().includes(recoveryId)) return
    // Keeps the newest 100 ids. With a 101st the oldest is forgotten, and its warning would show
    // again if that recovery were still found.
    told.set([...told.getSnapshot(), recoveryId].slice(-MOST_TOLD))
    toasts.show({ tone: 'warning', text })
  }

  /** The file may not change before the main process has read it: its first word says that it has. */
  function untilRead(work: Promise<unknown>): Promise<void> {
    // Settles at the first progress change or at the end of the work, whichever comes first. The
    // end counts on failure too, or a request that reports nothing would block saving. The error
    // is not lost: the caller holds the same promise.
    return new Promise((settle) => {
      const unsubscribe = progress.subscribe(finish)
      function finish() {
        unsubscribe()
        settle()
      }
      work.then(finish, finish)
    })
  }

  /** A shown canvas is saved first, and takes no further save until the main process has read it. */
  async function whileUnchanged<Answer>(shown: ShownCanvas | null, send: () => Promise<Answer>): Promise<Answer> {
    // Must come before the subscription in `untilRead`, or the reset itself could pass for the
    // first word of progress.
    progress.set(null)
    if (!shown) return send()
    if (!(await shown.saveAll())) throw new Error('画布未保存，请重试。')
    let answer: Promise<Answer> | undefined
    // `send` starts inside the exclusive span, so no save can slip in between. The span ends once
    // the file is read, while the answer may take much longer.
    await shown.autosave.exclusively(() => untilRead((answer = send())))
    // Awaited outside the span: saving goes on while the package is still being written, and a
    // rejection reaches the caller from here.
    return answer!
  }

  /** The folder may have been renamed since it was listed. */
  const located = async (project: Project) => present(await library.locateProject(project))

  async function locatorOf(entry: CanvasEntry): Promise<CanvasLocator> {
    if (entry.kind === 'personal') return { storageKind: 'personal', canvasId: entry.record.canvasId }
    // For a project canvas, the folder path where the project is now serves as its project id.
    const { folderPath: projectId } = await located(entry.project)
    return { storageKind: 'project', canvasId: entry.workflow.id, projectId }
  }

  /** For a request that reads the canvas: it wants a fresh report. */
  async function askAbout<Answer>(
    entry: CanvasEntry,
    ask: (source: CanvasLocator) => Promise<Answer>,
  ): Promise<Answer> {
    const shown = shownAs(entry)
    const locator = await locatorOf(entry)
    // The report is made inside `send`, after the save and with further saves held back, so it
    // describes the same canvas that the request then reads.
    return whileUnchanged(shown, async () => {
      await runEvidence.reportBeforeExport(locator, shown)
      return ask(locator)
    })
  }

  // Authorizes the folder as a source, reports run evidence for each listed canvas and sends the
  // tokens along with the export request.
  async function requestProjectExport(listed: Project, outputCapabilityId: string) {
    const { folderPath, name: projectName } = await located(listed)
    const { capabilityId: sourceCapabilityId } = succeeded(await bridge.authorizeProjectPackageSource(folderPath))
    const { shown } = stage.getSnapshot()
    // The shown canvas may still name the folder as it was listed.
    const isOfProject =
      shown?.identity.storageKind === 'project' && [listed.folderPath, folderPath].includes(shown.identity.rootPath)
    // Runs after the shown canvas was saved, so the list is read from the folder as it is then.
    // Files a and b give two tokens, keyed by file name; one refused report throws and stops the
    // export.
    const send = async () => {
      const { workflows } = await bridge.listProjectCanvases(folderPath)
      const evidenceTokensByWorkflow: Record<string, string> = {}
      for (const { fileName } of workflows) {
        // At most the canvas on the stage is reported as shown; the project's other files are
        // reported with null.
        const shownNow = isOfProject && shown.identity.workflowFileName === fileName ? shown : null
        const report = runEvidence.observeProjectCanvas(shownNow)
        const sent = { ...report, sourceCapabilityId, workflowFileName: fileName }
        evidenceTokensByWorkflow[fileName] = succeeded(await bridge.reportProjectRunEvidence(sent)).evidenceToken
      }
      const workflowFileNames = workflows.map(({ fileName }) => fileName)
      const request = { sourceCapabilityId, outputCapabilityId, projectName, workflowFileNames }
      return bridge.exportProjectPackage({ ...request, evidenceTokensByWorkflow })
    }
    // If the stage shows a canvas from elsewhere, null is passed and nothing is saved or held
    // back. The source is released on success and on failure alike.
    return whileUnchanged(isOfProject ? shown : null, send).finally(() =>
      bridge.releaseProjectCapability(sourceCapabilityId),
    )
  }

  /** What the user chose is given back when it was not used: a window may hold only a few choices. */
  async function exportAs(
    kind: 'canvas' | 'project',
    name: string,
    send: (outputCapabilityId: string) => Promise<CanvasExportAnswer>,
  ): Promise<boolean> {
    const outputCapabilityId = chosenPath(await bridge.selectExportTarget(kind, name))
    if (!outputCapabilityId) return false
    progress.set(null)
    // Released before `succeeded` looks at the answer, so a refused export gives the choice back
    // as well as a rejected one.
    const answer = await send(outputCapabilityId).finally(() => bridge.releasePackageCapability(outputCapabilityId))
    const { outputName, recoveryId: transactionId, packageId } = succeeded(answer)
    // Both kinds take the same pair of ids, but each has its own acknowledgement.
    const acknowledge = kind === 'project' ? bridge.acknowledgeProjectExport : bridge.acknowledgeCanvasExport
    // What fails here is done at the next start.
    await acknowledge({ transactionId, packageId }).catch(() => {})
    toasts.show({ tone: 'success', text: `已导出“${outputName}”。` })
    return true
  }

  /** The project joins the list only then: listing it changes its files. */
  async function takeProject(transactionId: string, project: ImportedProjectRecord): Promise<Project> {
    const { projectId, projectDigest, rootPath: folderPath, identityKey } = project
    const receipt = { transactionId, projectId, projectDigest }
    // Order matters: acknowledge first, then finalize, with the same receipt. A refusal at either
    // step throws, and the project is not listed.
    for (const confirm of [bridge.acknowledgeProjectImport, bridge.finalizeProjectImport]) {
      const { ok, error } = await confirm(receipt)
      if (!ok) throw new Error(error)
    }
    return library.refreshProject({ folderPath, identityKey })
  }

  async function finishProjects(): Promise<void> {
    const { startupRecoveries, recoveries } = await bridge.listProjectPackageRecoveries()
    // A recovery found in both lists is handled once. The later entry wins, so the one from
    // `recoveries` replaces its startup twin.
    const latest = new Map([...startupRecoveries, ...recoveries].map((each) => [each.recoveryId, each]))
    for (const { status, recoveryId: transactionId = '', packageId, project } of latest.values()) {
      // An import has to be tested first: 'awaiting-renderer-ack' also begins with this prefix,
      // and a record with a project needs the full confirmation, not an export acknowledgement.
      if (project && status.startsWith('awaiting-renderer')) await takeProject(transactionId, project)
      else if (packageId && status === 'awaiting-renderer-ack') {
        await bridge.acknowledgeProjectExport({ transactionId, packageId })
      } else if (status === 'blocked-evidence') {
        warnOnce(transactionId, '上次导出或导入项目时中断，文件之后又有变化，请检查保存位置。')
      }
    }
  }

  /** A copy that a project holds already only waits for being opened. Personal canvases have notices of their own. */
  async function finishCopies(): Promise<void> {
    const { recoveries } = await bridge.listCopyRecoveries()
    for (const recovery of recoveries) {
      if (!recovery.ok) {
        const { recoveryId = '', locator, status } = recovery
        // Where one is named, the canvas is listed, or has a notice of its own.
        if (!locator) warnOnce(recoveryId, UNFINISHED_COPIES[status] ?? CHANGED_COPY)
      } else if (recovery.status === 'renderer-ack-required' && recovery.locator.storageKind === 'project') {
        // A ready copy in personal space falls through without a message.
        offer(recovery)
      }
    }
  }

  // Notes the copy as waiting and shows a toast that can open it. The canvas is read from the
  // project when the user clicks, not when the toast appears.
  function offer(copied: CopiedCanvas): void {
    const { projectWorkflow, locator } = copied
    waitingCopies.note(copied)
    const title = projectWorkflow?.title ?? ''
    const run = () => void stage.enter(title, () => readFromProject(locator.projectId ?? '', locator.canvasId))
    toasts.show({ text: `画布“${title}”已经复制到项目，还没有打开。`, action: { label: '打开', run } })
  }

  return Object.freeze({
    progress,

    exportProject: (project: Project): Promise<boolean> =>
      exportAs('project', project.name, (outputCapabilityId) => requestProjectExport(project, outputCapabilityId)),

    exportCanvas: (entry: CanvasEntry): Promise<boolean> =>
      exportAs('canvas', entry.title, (outputCapabilityId) =>
        askAbout(entry, (locator) => bridge.exportCanvasPackage({ locator, outputCapabilityId })),
      ),

    async importProject(): Promise<boolean> {
      const sourceCapabilityId = chosenPath(await bridge.selectPackageSource('project'))
      if (!sourceCapabilityId) return false
      const parent = await bridge.selectProjectTargetParent()
      if (!parent.ok) {
        // The package was chosen already, so it is given back whether the second choice was
        // cancelled or failed.
        await bridge.releaseProjectCapability(sourceCapabilityId)
        if (parent.cancelled) return false
        throw new Error(parent.error)
      }
      progress.set(null)
      const request = { sourceCapabilityId, targetParentCapabilityId: parent.capabilityId }
      const { recoveryId, project } = succeeded(await bridge.importProjectPackage(request))
      // The name in the message comes from the project as listed after confirmation, not from the
      // import record.
      const listed = await takeProject(recoveryId, project)
      toasts.show({ tone: 'success', text: `已导入项目“${listed.name}”。` })
      return true
    },

    async copyToPersonal(entry: CanvasEntry): Promise<boolean> {
      const copied = await askAbout(entry, personal.takeCopy)
      // Entering the stage is not awaited: true means that the copy exists, not that it is open
      // yet. The canvas is in hand already, so the loader just returns it.
      if (copied) void stage.enter(PERSONAL_SPACE_NAME, async () => copied)
      return copied !== null
    },

    async copyToProject(entry: CanvasEntry, listed: Project): Promise<boolean> {
      // Located before anything is copied, so that the request and the later read both use the
      // folder's present path.
      const project = await located(listed)
      const { folderPath: targetProjectId } = project
      const ask = (source: CanvasLocator) => bridge.copyPersonalCanvasToProject({ source, targetProjectId })
      const copied = succeeded(await askAbout(entry, ask))
      // Noted before the list is refreshed and the canvas opened, so the copy is on record while
      // both are still to come.
      waitingCopies.note(copied)
      const { name } = await library.refreshProject(project)
      void stage.enter(name, () => readFromProject(targetProjectId, copied.locator.canvasId))
      return true
    },

    async importCanvas(): Promise<boolean> {
      const sourceCapabilityId = chosenPath(await bridge.selectPackageSource('canvas'))
      if (!sourceCapabilityId) return false
      progress.set(null)
      // The source id is handed over to `personal`; null back means that the user backed out
      // there.
      const imported: HandedCanvas | null = await personal.importPackage(sourceCapabilityId)
      if (!imported) return false
      void stage.enter(PERSONAL_SPACE_NAME, async () => imported)
      return true
    },

    /** Ends the exports that a crash cut off after their file was in place, and names what nobody can settle. */
    async finishExports(): Promise<void> {
      // The three kinds of leftovers are independent: a failure with copies or projects is
      // swallowed so that canvas exports still get their turn. An error from the canvas exports
      // themselves reaches the caller.
      await finishCopies().catch(() => {})
      await finishProjects().catch(() => {})
      const { recoveries } = await bridge.listCanvasExportRecoveries()
      for (const { status, recoveryId, packageId = '', outputName = '' } of recoveries) {
        // The file is in place and just the acknowledgement is due. Blocked ones are named once,
        // and other statuses are passed over.
        if (status === 'awaiting-renderer-ack') {
          await bridge.acknowledgeCanvasExport({ transactionId: recoveryId, packageId })
        } else if (status === 'blocked-evidence') {
          warnOnce(recoveryId, `上次导出“${outputName}”时中断，文件之后又有变化，请检查保存位置。`)
        }
      }
    },
  })
}

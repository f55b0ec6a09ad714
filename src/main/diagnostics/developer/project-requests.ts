/*
 * Connects the bridge's diagnostics channels to the stores and to the export. One registration
 * serves saving and clearing, the other exporting and opening, and only the latter demands a
 * developer session. Each request passes through a local `inProject`, which runs the work in the
 * project's scope and turns a busy or out-of-scope project into a failure answer. Records that
 * name an owning canvas have that id rewritten before they are saved.
 */
import type { HostSystem } from '#desktop/host.ts'
import { DIAGNOSTICS_CHANNELS as CHANNELS } from '#shared/bridge/diagnostics.ts'
import type { Failure } from '#shared/bridge/channel.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { DIAGNOSTICS_OWNERS } from '#main/storage/projects/lifecycle/canvas-deletion.ts'
import { type ProjectScopeNeeds, runInProjectScope } from '#main/storage/projects/lifecycle/project-scope.ts'
import { assertLifecycleManagedLayout } from '#main/storage/projects/managed-paths.ts'
import { safeMemoryId } from '#main/storage/projects/memory-files.ts'
import { ensureProjectMemory } from '#main/storage/projects/metadata-folder.ts'
import { PROJECT_BUSY, sentenceOf } from '#main/storage/projects/sentences.ts'
import {
  type CategoryFolder,
  type ClearAssistantDetails,
  clearDeveloperRunDiagnostics,
  saveAgentChatDiagnostic,
  saveCanvasSnapshotDiagnostic,
  saveDeveloperRunDiagnostic,
  saveRendererDiagnostic,
} from './developer-store.ts'
import { exportProjectDiagnostics, projectDiagnosticsFolder, type ProjectExportNeeds } from './project-export.ts'

const DEVELOPERS_ONLY = '仅开发者会话可以导出或打开原始诊断文件。'
const NOT_OPENED = '诊断文件夹没有打开，请重试。'

export interface ProjectRequestNeeds extends ProjectScopeNeeds {
  readonly clearAssistantDetails: ClearAssistantDetails
}

const refused = (error: string): Failure => ({ ok: false, error })
const whenBusy = () => refused(PROJECT_BUSY)

/**
 * Changes one member deep in a record and copies only the records along the path, so the caller's
 * record stays as it was. With the path `a`, `b`, the record `{a: {b: 'x', c: 1}}` becomes `{a:
 * {b: change('x'), c: 1}}`.
 */
function replaceAt(
  record: UnknownRecord,
  [key, ...rest]: readonly string[],
  change: (id: unknown) => unknown,
): UnknownRecord {
  const value = record[key!]
  // An absent member stays absent and `change` is not called for it. An empty path ends here too:
  // its key is undefined, no such member is found, and the record comes back unchanged.
  if (value === undefined) return record
  return { ...record, [key!]: rest.length > 0 ? replaceAt(asRecord(value), rest, change) : change(value) }
}

/** The records of a deleted canvas are found by the name of its memory file, not by the id that the page knows. */
function withOwner(category: CategoryFolder, record: unknown): UnknownRecord {
  // A category without a listed owner gives an empty path, which leaves its record as it is.
  const field = DIAGNOSTICS_OWNERS.find(({ directory }) => directory === category)?.field ?? []
  return replaceAt(asRecord(record), field, (id) => safeMemoryId(id))
}

/** What pages record of a project while its developer diagnostics are on. */
export function registerProjectDiagnosticsIpc(registrar: Registrar, needs: ProjectRequestNeeds): void {
  // The operation receives the metadata folder instead of the project root, because that is what
  // the stores write under.
  const inProject = <Answer>(folder: unknown, operation: (metaPath: string) => Answer) =>
    runInProjectScope<Answer | Failure>(needs, folder, {
      run(root) {
        // Must come before `ensureProjectMemory`, which may create files in the folder.
        assertLifecycleManagedLayout(root)
        return operation(ensureProjectMemory(root).metaPath)
      },
      whenBusy,
      // The extra status lets the page tell a folder outside the project scope from other
      // failures, such as a busy project.
      whenOutOfScope: (error) => ({ ...refused(error), status: 'not-project-scope' }),
    })

  // The four save channels differ only in their store and category. The category has to match the
  // store, since it decides where the owner's id is looked for.
  registrar.handle(CHANNELS.saveRunDiagnostic, (_event, folder, record, retainCount) =>
    inProject(folder, (meta) => saveDeveloperRunDiagnostic(meta, withOwner('runs', record), retainCount)),
  )
  registrar.handle(CHANNELS.saveChatDiagnostic, (_event, folder, record, retainCount) =>
    inProject(folder, (meta) => saveAgentChatDiagnostic(meta, withOwner('agent-chat', record), retainCount)),
  )
  registrar.handle(CHANNELS.saveRendererDiagnostic, (_event, folder, record, retainCount) =>
    inProject(folder, (meta) => saveRendererDiagnostic(meta, withOwner('renderer', record), retainCount)),
  )
  registrar.handle(CHANNELS.saveCanvasSnapshotDiagnostic, (_event, folder, record, retainCount) =>
    inProject(folder, (meta) => saveCanvasSnapshotDiagnostic(meta, withOwner('canvas-snapshots', record), retainCount)),
  )
  // Clearing takes no record, but it needs the caller's `clearAssistantDetails` along with the
  // folder.
  registrar.handle(CHANNELS.clearProjectDiagnostics, (_event, folder) =>
    inProject(folder, (meta) => clearDeveloperRunDiagnostics(meta, needs.clearAssistantDetails)),
  )
}

/**
 * Joins what the scope and the export need with two additions: opening a path on the system and
 * asking about the session.
 */
export interface DiagnosticsExportNeeds extends ProjectScopeNeeds, ProjectExportNeeds {
  readonly system: Pick<HostSystem, 'openPath'>
  readonly isDeveloperSession: () => boolean
}

export function registerDiagnosticsExportIpc(registrar: Registrar, needs: DiagnosticsExportNeeds): void {
  async function inProject<Answer>(folder: unknown, run: (root: string) => Answer): Promise<Answer | Failure> {
    // Asked at each request and before the project scope is entered, so a refused session does not
    // touch the folder. Being async, the function gives this refusal as a promise as well.
    if (!needs.isDeveloperSession()) return refused(DEVELOPERS_ONLY)
    return runInProjectScope<Answer | Failure>(needs, folder, { run, whenBusy, whenOutOfScope: refused })
  }

  registrar.handle(CHANNELS.exportProjectDiagnostics, (_event, folder) =>
    inProject(folder, (root) => exportProjectDiagnostics(needs, root)),
  )
  // Works in two steps: the folder is found, and made if missing, within the project's scope, and
  // is opened after that. If opening fails, the answer still carries `diagnosticsPath`, so the
  // page can show where the files are.
  registrar.handle(CHANNELS.openProjectDiagnostics, async (_event, folder) => {
    const found = await inProject(folder, (root) => ({
      ok: true as const,
      diagnosticsPath: projectDiagnosticsFolder(root),
      error: '',
    }))
    // A refusal of any kind goes back unchanged, and nothing is opened.
    if (!found.ok) return found
    // The gate is free again: a file manager that starts slowly holds up no save.
    return needs.system.openPath(found.diagnosticsPath).then(
      () => found,
      (error: unknown) => ({ ...found, ok: false as const, error: sentenceOf(error, NOT_OPENED) }),
    )
  })
}

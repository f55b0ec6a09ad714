/*
 * Connects the page's requests for project packages to export, import and recovery. A page first
 * obtains capability ids for a project or a target folder and later sends these ids instead of
 * paths, and the handlers that take an id check that the page owns it. Authorizing a source also
 * brings the project's record up to date. One scan starts at registration, and its outcomes are
 * handed over with the first listing of recoveries.
 */
import type { DesktopHost, HostPage } from '#desktop/host.ts'
import { PACKAGE_CHANNELS as CHANNELS, type ProjectRecoveryOutcome } from '#shared/bridge/packages.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { asList, asRecord, asText, isOneOf } from '#shared/kit/values.ts'
import { acquireCanonicalObjects, DEFAULT_GATE_WAIT_MS } from '#main/platform/files/file-gate.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '../../grants/runtime.ts'
import { updateProjectFile } from '../../projects/metadata-folder.ts'
import { PROJECT_BUSY } from '../../projects/sentences.ts'
import type { CapabilityKind, CapabilityStore } from '../capabilities.ts'
import { type CanvasExportNeeds, exportPackage } from '../canvas/canvas-export.ts'
import { packageSentence } from '../sentences.ts'
import type { createPortableProjectRunEvidenceBroker } from './run-evidence.ts'
import type { createProjectImports } from './project-import.ts'
import { exactProjectWorkflowFiles } from './workflow-set.ts'

export interface ProjectPackageNeeds {
  readonly registrar: Registrar
  readonly host: Pick<DesktopHost, 'dialogs' | 'windows'>
  readonly assertVerifiedProjectRoot: (path: string) => string
  readonly capabilities: CapabilityStore
  /** Keeps the grants of the project's open canvases. */
  readonly duringOwnWrite: CanvasStorageRuntime['duringOwnWrite']
  readonly issue: (page: HostPage, kind: CapabilityKind, path: string) => string
  readonly isOwnedBy: (page: HostPage, capabilityId: unknown) => boolean
  readonly exports: CanvasExportNeeds
  readonly imports: ReturnType<typeof createProjectImports>
  readonly evidence: ReturnType<typeof createPortableProjectRunEvidenceBroker>
}

/**
 * Limits what one scan reports, not what it settles.
 */
const MAX_EXPOSED_RECOVERIES = 50
const FAILED = '项目包操作失败。'
const FOREIGN = '项目包路径能力不属于当前窗口。'

/** The record misses a canvas file that was copied into the folder by hand. */
async function refreshStaleRecord({ duringOwnWrite }: ProjectPackageNeeds, root: string): Promise<void> {
  try {
    // Called without a list from the page, so only the folder and its record are compared.
    exactProjectWorkflowFiles(root)
  } catch (error) {
    // Only a differing set of canvases or a missing file is mended by rewriting the record. Other
    // errors, such as an invalid marker, go on to the caller.
    if (!isOneOf(errorCode(error), ['PORTABLE_PROJECT_WORKFLOW_SET_CHANGED', 'ENOENT'])) throw error
    // The project may be in use, so this waits for a limited time and then gives up with the busy
    // sentence.
    const lease = await acquireCanonicalObjects([root], DEFAULT_GATE_WAIT_MS, 'portable-export')
    if (!lease) throw new Error(PROJECT_BUSY)
    // The lease is released whether the update succeeds or fails.
    await duringOwnWrite(root, () => updateProjectFile(root)).finally(lease.release)
  }
}

async function exportProject(needs: ProjectPackageNeeds, page: HostPage, sent: unknown) {
  const { capabilities, evidence, exports, isOwnedBy } = needs
  const request = asRecord(sent)
  const { sourceCapabilityId, outputCapabilityId } = request
  // Ownership is settled before anything is consumed, so a refused request leaves both
  // capabilities as they were.
  if (![sourceCapabilityId, outputCapabilityId].every((id) => isOwnedBy(page, id))) {
    return { ok: false, status: 'write-failed', error: FOREIGN } as const
  }
  let source: ReturnType<CapabilityStore['consume']> | undefined
  try {
    source = capabilities.consume(sourceCapabilityId, 'project-source')
    const rootPath = source.canonicalPath
    const expected = asList(request.workflowFileNames).map((name) => asText(name))
    // The page's own list is compared as well, so a canvas added since the page last looked stops
    // the export.
    const workflowFileNames = exactProjectWorkflowFiles(rootPath, expected)
    // The `await` keeps the source capability and its evidence alive until the export has ended,
    // because the `finally` below gives up both.
    return await exportPackage(exports, {
      page,
      kind: 'project',
      name: asText(request.projectName),
      rootPath,
      workflowFileNames,
      storageKind: 'project',
      outputCapabilityId: asText(outputCapabilityId),
      preflight: evidence.preflight(source, request.evidenceTokensByWorkflow),
    })
  } catch (error) {
    return { ok: false, status: 'write-failed', error: packageSentence(error, FAILED) } as const
  } finally {
    // Undefined when consuming the source threw, and then there is nothing to complete.
    if (source) {
      capabilities.complete(source)
      evidence.forgetCapability(source.capabilityId)
    }
  }
}

export function registerPortableProjectIpc(needs: ProjectPackageNeeds): void {
  const { registrar, host, capabilities, issue, isOwnedBy, exports, imports, evidence } = needs
  const blocked = (error: unknown) => ({ ok: false, status: 'blocked', error: errorMessage(error, FAILED) }) as const
  // The page can send anything, so each field is read as text on its own and extra fields are
  // dropped.
  const receiptOf = (sent: unknown) => {
    const { transactionId, projectId, projectDigest, packageId } = asRecord(sent)
    return {
      transactionId: asText(transactionId),
      projectId: asText(projectId),
      projectDigest: asText(projectDigest),
      packageId: asText(packageId),
    }
  }
  async function scan(): Promise<readonly ProjectRecoveryOutcome[]> {
    // Exports are recovered before imports, and the cut falls at the end: with 30 outcomes of each
    // kind the page sees all 30 exports and the first 20 imports.
    return [...(await exports.committer.recover()), ...(await imports.recoverProjectTransactions())].slice(
      0,
      MAX_EXPOSED_RECOVERIES,
    )
  }
  // Starts at once, without waiting for a page to ask. The catch turns a failed scan into a single
  // outcome, so the promise never rejects and the listing below can await it plainly.
  let startup: Promise<readonly ProjectRecoveryOutcome[]> = scan().catch((error: unknown) => [
    { ok: false, status: 'startup-recovery-failed', error: errorMessage(error) },
  ])

  registrar.handle(CHANNELS.authorizeProjectPackageSource, async ({ sender }, folderPath) => {
    try {
      const root = needs.assertVerifiedProjectRoot(asText(folderPath))
      // Has to come before the capability is issued, because the export compares the folder with
      // its record and would refuse a stale one.
      await refreshStaleRecord(needs, root)
      return { ok: true as const, capabilityId: issue(sender, 'project-source', root) }
    } catch (error) {
      return blocked(error)
    }
  })
  registrar.handle(CHANNELS.releaseProjectCapability, ({ sender }, capabilityId) => {
    const released = isOwnedBy(sender, capabilityId) && capabilities.release(capabilityId)
    // Evidence is dropped only if the capability was really released. Otherwise a refused release
    // could take away reports that are still needed.
    if (released) evidence.forgetCapability(asText(capabilityId))
    return { ok: released, status: released ? ('released' as const) : ('not-releasable' as const) }
  })
  registrar.handle(CHANNELS.selectProjectTargetParent, async ({ sender }) => {
    try {
      const parent = host.windows.ofPage(sender)
      const path = await host.dialogs.openFolder({ parent, title: '选择项目包的保存位置' })
      // Closing the dialog is no error, so the text is empty and `cancelled` lets the page tell it
      // from the failure below.
      if (!path) return { ok: false as const, cancelled: true, error: '' }
      return { ok: true as const, capabilityId: issue(sender, 'project-target-parent', path) }
    } catch (error) {
      return { ...blocked(error), cancelled: false }
    }
  })
  registrar.handle(CHANNELS.reportProjectRunEvidence, ({ sender }, report) =>
    isOwnedBy(sender, asRecord(report).sourceCapabilityId)
      ? evidence.report(report)
      : ({ ok: false, status: 'stale-identity', error: FOREIGN } as const),
  )
  registrar.handle(CHANNELS.exportProjectPackage, ({ sender }, request) => exportProject(needs, sender, request))
  // Both ids must belong to the asking page. One foreign id refuses the request before the import
  // starts.
  registrar.handle(CHANNELS.importProjectPackage, ({ sender }, sent) => {
    const { sourceCapabilityId, targetParentCapabilityId } = asRecord(sent)
    const areOwn = [sourceCapabilityId, targetParentCapabilityId].every((id) => isOwnedBy(sender, id))
    if (!areOwn) return { ok: false, status: 'write-failed', error: FOREIGN } as const
    return imports.importProject(sender, asText(sourceCapabilityId), asText(targetParentCapabilityId))
  })
  // The three confirmations carry a receipt, not a capability, and are matched by what it names.
  registrar.handle(CHANNELS.acknowledgeProjectExport, (_event, sent) => exports.committer.acknowledge(receiptOf(sent)))
  registrar.handle(CHANNELS.acknowledgeProjectImport, (_event, sent) => imports.acknowledgeImport(receiptOf(sent)))
  registrar.handle(CHANNELS.finalizeProjectImport, (_event, sent) => imports.finalizeImport(receiptOf(sent)))
  registrar.handle(CHANNELS.listProjectPackageRecoveries, async () => {
    // Waits for the scan from registration to finish, so the new scan below does not overlap with
    // it.
    const startupRecoveries = await startup
    // The startup outcomes are handed over once. A later listing gets an empty list here, while
    // `recoveries` comes from a new scan that tries unsettled records again.
    startup = Promise.resolve([])
    return { ok: true as const, startupRecoveries, recoveries: await scan() }
  })
}

/*
 * Wires the parts that export, import and copy packages around one capability store, one starter
 * of background work and one user data folder. It does so in two steps: `createPackages` builds
 * the port at once, and `registerRequests` later adds the request handlers, which also need the
 * personal canvases and the storage. Capabilities belong to the page they were issued to, and the
 * handlers and the port compare that owner before they pass on an id that a page sent. When a page
 * is destroyed, its capabilities are released.
 */
import type { DesktopHost, HostPage } from '#desktop/host.ts'
import { PACKAGE_CHANNELS as CHANNELS } from '#shared/bridge/packages.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { ManagedCanvasRuntime } from '../personal/register.ts'
import type { PortablePackagePort } from '../personal/requests/packages.ts'
import { realForm } from '../projects/roots/root-registries.ts'
import { exportPackage, type SnapshotNeeds } from './canvas/canvas-export.ts'
import { importCanvas } from './canvas/canvas-import.ts'
import { createProjectSources, type ProjectSourceNeeds } from './canvas/project-sources.ts'
import type { CanvasStorageRuntime } from '../grants/runtime.ts'
import { createPortableCrossOwnershipCopy } from './copies/canvas-copies.ts'
import { registerPortableCrossOwnershipCopyIpc } from './copies/requests.ts'
import { createCapabilityStore } from './capabilities.ts'
import { createExportCommitter } from './transactions/export-commit.ts'
import { createProjectImports, type ProjectImportNeeds } from './project/project-import.ts'
import { registerPortableProjectIpc } from './project/requests.ts'
import { createPortableProjectRunEvidenceBroker } from './project/run-evidence.ts'
import { removeLeftWork } from './transactions/temporary-files.ts'
import { createFileCarrier } from './work/file-carrier.ts'
import { BUILT_PACKAGE_WORKER_PATH, createPackageWork } from './work/package-work.ts'

export interface PackageNeeds
  extends
    Pick<ProjectSourceNeeds, 'assertVerifiedProjectRoot' | 'isAssistantAtWork'>,
    Pick<ProjectImportNeeds, 'addApprovedProjectRoot' | 'addVerifiedProjectRoot'>,
    Required<SnapshotNeeds> {
  readonly host: Pick<DesktopHost, 'application' | 'dialogs' | 'windows'>
  /** Absent in tests, whose jobs run in their own process. */
  readonly workerPath?: string
}

/**
 * Needed only for the request handlers; the port works without any of these.
 */
export interface PackageRequestNeeds {
  readonly registrar: Registrar
  readonly personal: Pick<
    ManagedCanvasRuntime,
    'managedCanvasLifecycle' | 'ensurePersonalStorage' | 'handOver' | 'checkRuns'
  >
  readonly storage: Pick<CanvasStorageRuntime, 'duringOwnWrite' | 'finalizeExternalCanvasSwitch'>
}

export type Packages = ReturnType<typeof createPackages>

export function createPackages({ host, workerPath = BUILT_PACKAGE_WORKER_PATH, ...needs }: PackageNeeds) {
  // Resolved once, so that the committers, imports and copies all work with the same form of the
  // path.
  const userDataPath = realForm(host.application.folder('userData'))
  // Shared by the port and the handlers, so that an id issued through one is found by the other.
  const capabilities = createCapabilityStore()
  const startWork = createPackageWork({ workerPath })
  const committer = createExportCommitter({ userDataPath, kind: 'export-commit', startWork })
  const sources = createProjectSources({ ...needs, startWork })
  // Pages that already have their listener. Held weakly, so this set does not keep a closed page
  // in memory.
  const boundOwners = new WeakSet<HostPage>()
  // What a crash left must not keep the application from starting.
  ignoringFailure(() => removeLeftWork(userDataPath))

  const ownerKeyOf = (page: HostPage) => `webcontents:${page.id}`
  function bindOwner(page: HostPage): string {
    // One listener for each page is enough, since it releases everything under the owner key.
    // Without the check, every issued capability would add another.
    if (!boundOwners.has(page)) page.on('destroyed', () => void capabilities.releaseOwner(ownerKeyOf(page)))
    boundOwners.add(page)
    return ownerKeyOf(page)
  }

  const port: PortablePackagePort = {
    carrier: createFileCarrier(startWork),
    // The owner is bound as part of issuing, so no capability is given out that would outlive its
    // page.
    issueCapability: (page, kind, canonicalPath) =>
      capabilities.issue({ kind, canonicalPath, ownerKey: bindOwner(page) }),
    releaseCapability(page, capabilityId, kinds) {
      // An id that is unknown or belongs to another page answers false and releases nothing.
      const isOwn = capabilities.records.get(capabilityId)?.ownerKey === ownerKeyOf(page)
      return isOwn && capabilities.release(capabilityId, kinds)
    },
    resolveCanvasSource: sources.resolveSource,
    async exportCanvas(request) {
      // A check that the caller brings takes precedence; otherwise the evidence reported for this
      // canvas is used.
      const { preflight } = request
      // The id of another page's output is not passed on to the export.
      const isOwn = capabilities.records.get(request.outputCapabilityId)?.ownerKey === ownerKeyOf(request.page)
      return exportPackage(
        { ...needs, userDataPath, capabilities, committer, startWork },
        {
          ...request,
          kind: 'canvas',
          workflowFileNames: [request.workflowFileName],
          outputCapabilityId: isOwn ? request.outputCapabilityId : '',
          preflight: preflight ?? sources.preflight(request.locator, request),
        },
      )
    },
  }

  const isOwnedBy = (page: HostPage, capabilityId: unknown) =>
    capabilities.records.get(asText(capabilityId))?.ownerKey === ownerKeyOf(page)

  function registerRequests({ registrar, personal, storage }: PackageRequestNeeds): void {
    // Separate from the committer for single canvases: each reads only the records of its own
    // kind, so listing the recoveries of canvas exports does not touch those of projects.
    const projectCommitter = createExportCommitter({ userDataPath, kind: 'project-export', startWork })
    registerPortableProjectIpc({
      ...needs,
      registrar,
      host,
      capabilities,
      duringOwnWrite: storage.duringOwnWrite,
      isOwnedBy,
      // Goes through the same binding as the port, so these capabilities end with their page too.
      issue: (page, kind, canonicalPath) => capabilities.issue({ kind, canonicalPath, ownerKey: bindOwner(page) }),
      exports: { ...needs, userDataPath, capabilities, committer: projectCommitter, startWork },
      imports: createProjectImports({ ...needs, userDataPath, capabilities, startWork }),
      evidence: createPortableProjectRunEvidenceBroker({ ...needs, capabilities }),
    })
    const { managedCanvasLifecycle: lifecycle, checkRuns } = personal
    const copies = createPortableCrossOwnershipCopy({
      ...needs,
      userDataPath,
      startWork,
      lifecycle,
      personal: lifecycle,
      duringOwnWrite: storage.duringOwnWrite,
      resolveProjectRoot: sources.resolveProjectRoot,
      async resolveCanvasSource(locator) {
        // Project canvases are looked up through the reported sources, personal ones by id in the
        // lifecycle. The storage kind is added so that the evidence below can be chosen by it.
        if (locator.storageKind === 'project')
          return { storageKind: 'project', ...(await sources.resolveSource(locator)) }
        const canvas = lifecycle.getCanvas(locator.canvasId)
        // A canvas that is not found is handed back as it is, without a storage kind.
        return canvas && { ...canvas, storageKind: 'personal' }
      },
      takeRunEvidence: (locator, source) =>
        source.storageKind === 'project'
          ? sources.preflight(locator, source)
          : async () => {
              // Looked up again when the check runs, not when it is made, so a canvas that has
              // disappeared since then comes out as unverified.
              const canvas = lifecycle.getCanvas(locator.canvasId)
              const { ok, status } = canvas ? await checkRuns(canvas) : { ok: false, status: 'state-unverified' }
              // Narrows the answer to three: a passed check is terminal, a running task keeps its
              // name, and every other refusal becomes unverified.
              return ok ? 'terminal' : status === 'running-task' ? status : 'state-unverified'
            },
    })
    registerPortableCrossOwnershipCopyIpc({ registrar, personal, storage, copies })
    registrar.handle(CHANNELS.reportCanvasRunEvidence, (_event, report) => sources.report(report))
    registrar.handle(CHANNELS.acknowledgeCanvasExport, (_event, sent) => {
      // The sent value is unchecked, so both ids are read as text. The committer then compares
      // them with its record before it removes the old file.
      const { transactionId, packageId } = asRecord(sent)
      return committer.acknowledge({ transactionId: asText(transactionId), packageId: asText(packageId) })
    })
    // Listing also does the recovering: open records are finished or undone on the way. The outer
    // `ok` speaks for the list alone, and each entry carries its own.
    registrar.handle(CHANNELS.listCanvasExportRecoveries, async () => ({
      ok: true as const,
      recoveries: await committer.recover(),
    }))
    registrar.handle(CHANNELS.importCanvasPackage, async (event, sent) => {
      // Comes before the package is touched: if the personal storage is not ready, its refusal is
      // the answer and nothing is imported.
      const location = await personal.ensurePersonalStorage(event)
      if (!location.ok) return location
      const id = asText(asRecord(sent).sourceCapabilityId)
      const isOwn = isOwnedBy(event.sender, id)
      const importNeeds = { capabilities, lifecycle: personal.managedCanvasLifecycle, startWork }
      const answer = await importCanvas(importNeeds, event.sender, isOwn ? id : '')
      // Only a successful import is handed over; a failed one goes back to the page unchanged.
      return answer.ok ? personal.handOver(event, answer) : answer
    })
  }

  return Object.freeze({ port, registerRequests })
}

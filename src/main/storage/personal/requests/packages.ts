/*
 * Answers the page's requests about portable packages: choosing a file to read or write, giving up
 * that choice, and exporting a canvas. The main process opens the dialogs and turns a chosen path
 * into a capability id, so later requests name the id and not the path. An export first finds out
 * whether the canvas is personal or belongs to a project, gets its source from the matching place
 * and passes both to the same package port.
 */
import { basename, dirname, extname } from 'node:path'
import type { DesktopHost, HostPage } from '#desktop/host.ts'
import {
  type CanvasExportAnswer,
  type ManagedCanvasRecord,
  type PackagePathAnswer,
  PERSONAL_CANVAS_CHANNELS as CHANNELS,
} from '#shared/bridge/personal-canvases.ts'
import { exactRecord, orNull, refuse } from '#shared/kit/records.ts'
import { asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { RunPreflightResult } from '../../references/run-preflight.ts'
import { sentenceOf } from '../../projects/sentences.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { uniqueTargetPath } from '../../user-files/unique-target.ts'
import { CANVAS_UNREADABLE, demand, refusal } from '../answers.ts'
import type { FileCarrier } from '../lifecycle/draft-copy.ts'
import type { ManagedCanvasLifecycle } from '../lifecycle/lifecycle.ts'

export type RunPreflightStatus = RunPreflightResult['status']

type CapabilityKind = 'package-source' | 'export-target'
/**
 * The part of a canvas record that an export needs, so that project canvases can supply it without
 * being managed canvases.
 */
type CanvasSource = Pick<ManagedCanvasRecord, 'rootPath' | 'workflowFileName' | 'primaryDigest'>

export interface CanvasExport extends CanvasSource {
  readonly canvasId: string
  readonly locator: UnknownRecord
  readonly storageKind: 'personal' | 'project'
  readonly outputCapabilityId: string
  /** Shown how far the export is. */
  readonly page: HostPage
  /** For a personal canvas; the packages keep the reports about project canvases themselves. */
  readonly preflight?: () => Promise<RunPreflightStatus>
}

/** What the page's package requests need of the portable packages. */
export interface PortablePackagePort {
  /** Copies the files of a canvas that is made of what a page holds. */
  readonly carrier?: FileCarrier
  /** A one-use grant for the path. It belongs to this page and ends with it. */
  readonly issueCapability: (owner: HostPage, kind: CapabilityKind, path: string) => string
  /** False for a capability of another page or kind. */
  readonly releaseCapability: (owner: HostPage, capabilityId: string, kinds: readonly CapabilityKind[]) => boolean
  /**
   * Optional: without it, exports of project canvases are refused while personal ones still work.
   */
  readonly resolveCanvasSource?: (projectLocator: UnknownRecord) => Promise<CanvasSource | null>
  readonly exportCanvas: (request: CanvasExport) => Promise<CanvasExportAnswer>
}

export interface PackageRequestNeeds {
  readonly registrar: Registrar
  readonly host: Pick<DesktopHost, 'dialogs' | 'windows'>
  readonly lifecycle: Pick<ManagedCanvasLifecycle, 'getCanvas'>
  /**
   * Its `status` is a plain string; the export narrows it to the statuses that the packages know.
   */
  readonly preflight: (canvas: ManagedCanvasRecord) => Promise<{ readonly ok: boolean; readonly status: string }>
  readonly packages: PortablePackagePort
}

const PROJECT_PACKAGE = { extension: 'tessary', filterName: 'Tessary项目包', defaultName: '项目' }
const CANVAS_PACKAGE = { extension: 'kelpflow', filterName: 'Tessary画布包', defaultName: '画布' }
const LOCATOR_KEYS = ['storageKind', 'canvasId', 'projectId']

/**
 * Anything but `project`, including a missing kind, is treated as a canvas package.
 */
const packageOf = (kind: unknown) => (kind === 'project' ? PROJECT_PACKAGE : CANVAS_PACKAGE)
/**
 * Refuses keys outside the list but requires none of them, so callers still have to check that the
 * values they need are there. A refusal becomes null.
 */
const withOnly = (value: unknown, keys: readonly string[]) =>
  orNull(() => exactRecord(value, [], refuse('PORTABLE_REQUEST_INVALID'), keys))

/** Some systems' dialogs leave a name as it was typed. They confirmed replacing that name only, so a completed one is new. */
function packagePath(chosen: string, extension: string): string {
  // The case of the extension is ignored: for `kelpflow`, `plan.KELPFLOW` is kept as chosen.
  // `plan.v2` becomes `plan.v2.kelpflow` in the same folder, by way of `uniqueTargetPath`, because
  // nobody agreed to replace a file of that longer name.
  const isComplete = extname(chosen).toLowerCase() === `.${extension}`
  return isComplete ? chosen : uniqueTargetPath(dirname(chosen), `${basename(chosen)}.${extension}`)
}

async function grantChosenPath(
  choose: () => Promise<string | null | undefined>,
  issue: (path: string) => string,
): Promise<PackagePathAnswer> {
  try {
    const path = await choose()
    // An empty or missing path means that the user closed the dialog, which is no error.
    // Exceptions from the dialog or from issuing the grant are answered below with `cancelled:
    // false`, so that the page can tell the two apart.
    return path ? { ok: true, capabilityId: issue(path) } : { ok: false, cancelled: true }
  } catch (error) {
    return { ok: false, cancelled: false, error: sentenceOf(error, '文件选择失败。') }
  }
}

async function exportProjectCanvas(
  packages: PortablePackagePort,
  page: HostPage,
  sent: unknown,
  outputCapabilityId: string,
) {
  try {
    // The locator comes from the page and is checked before it is used to look anything up.
    const locator = withOnly(sent, LOCATOR_KEYS)
    demand(locator, '项目画布导出 locator 格式无效。')
    demand(packages.resolveCanvasSource, '项目画布导出身份尚未完成主进程登记。')
    // Root, file name and digest come from this lookup and not from the page, which only says
    // which canvas it means.
    const source = await packages.resolveCanvasSource(locator)
    demand(source, '项目画布不存在或无法严格复读。')
    const canvasId = asText(locator.canvasId)
    return await packages.exportCanvas({
      ...source,
      canvasId,
      locator,
      storageKind: 'project',
      outputCapabilityId,
      page,
    })
  } catch (error) {
    return refusal('blocked', sentenceOf(error, '项目画布导出身份无效。'))
  }
}

async function exportCanvasPackage(needs: PackageRequestNeeds, page: HostPage, sent: unknown) {
  const { packages, lifecycle, preflight } = needs
  const request = withOnly(sent, ['locator', 'outputCapabilityId'])
  if (!request) return refusal('blocked', '画布导出请求格式无效。')
  const outputCapabilityId = asText(request.outputCapabilityId)
  // Only the storage kind is read loosely, to choose the route. Each route then checks the whole
  // locator strictly for itself.
  if (asRecord(request.locator).storageKind === 'project') {
    return exportProjectCanvas(packages, page, request.locator, outputCapabilityId)
  }
  const locator = withOnly(request.locator, LOCATOR_KEYS)
  const isPersonal = locator?.storageKind === 'personal' && typeof locator.canvasId === 'string'
  // A personal canvas belongs to no project: `projectId` may be absent or null, but any other
  // value is refused, even an empty string.
  if (!isPersonal || (locator.projectId ?? null) !== null) return refusal('not-supported', '当前画布归属不支持导出。')
  const canvas = lifecycle.getCanvas(locator.canvasId)
  if (!canvas) return refusal('blocked', CANVAS_UNREADABLE)
  return packages.exportCanvas({
    ...canvas,
    locator,
    storageKind: 'personal',
    outputCapabilityId,
    page,
    // Handed over as a function, so the check runs when the packages ask for it and not when the
    // request arrives.
    async preflight() {
      const { ok, status } = await preflight(canvas)
      // An `ok` result becomes `terminal` whatever its status says. Otherwise `running-task` is
      // kept, and every other status is reported as `state-unverified`.
      return ok ? 'terminal' : status === 'running-task' ? status : 'state-unverified'
    },
  })
}

export function registerPackageRequests(needs: PackageRequestNeeds): void {
  const { registrar, host, packages } = needs
  // The dialog is attached to the window of the page that asked, and offers only the extension of
  // the chosen package kind.
  const dialogFor = (sender: HostPage, { filterName, extension }: typeof CANVAS_PACKAGE) => ({
    parent: host.windows.ofPage(sender),
    filters: [{ name: filterName, extensions: [extension] }],
  })

  // Only the first chosen file counts. An empty choice gives undefined, which `grantChosenPath`
  // reports as cancelled.
  registrar.handle(CHANNELS.selectPackageSource, ({ sender }, kind) =>
    grantChosenPath(
      async () => (await host.dialogs.openFiles(dialogFor(sender, packageOf(kind))))[0],
      (path) => {
        // Checked again after the dialog, whose filter does not bind the result. It throws inside
        // `issue`, so a mismatch reaches the page as an error and no capability is issued.
        demand(extname(path).toLowerCase() === `.${packageOf(kind).extension}`, '文件类型与包类型不匹配。')
        return packages.issueCapability(sender, 'package-source', path)
      },
    ),
  )
  registrar.handle(CHANNELS.selectExportTarget, ({ sender }, kind, suggestedName) => {
    const chosen = packageOf(kind)
    // With no suggested name, a canvas is offered as `画布.kelpflow`.
    const defaultPath = `${asText(suggestedName) || chosen.defaultName}.${chosen.extension}`
    return grantChosenPath(
      () => host.dialogs.saveFile({ ...dialogFor(sender, chosen), defaultPath }),
      (path) => packages.issueCapability(sender, 'export-target', packagePath(path, chosen.extension)),
    )
  })
  // `ok` only says that the request was handled; `released` tells whether a capability was in fact
  // given up.
  registrar.handle(CHANNELS.releasePackageCapability, ({ sender }, capabilityId) => ({
    ok: true as const,
    released: packages.releaseCapability(sender, asText(capabilityId), ['package-source', 'export-target']),
  }))
  registrar.handle(CHANNELS.exportCanvasPackage, ({ sender }, request) => exportCanvasPackage(needs, sender, request))
}

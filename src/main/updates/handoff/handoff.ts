/*
 * Takes an update from a recorded attempt to a separate helper process that stands ready, and then
 * commits the installation to that process or cancels it. Preparing reads the transaction, fetches
 * and checks the installer, copies the helper, writes the manifest and starts the helper on it.
 * The helper that answered is kept in memory under its attempt, where launching and cancelling
 * look it up, so they need the same hand-off object that prepared it. The manifest's digest ties
 * the steps together: a prepared result with another digest is turned away.
 */
import { type ChildProcess, spawn, type SpawnOptions } from 'node:child_process'
import { mkdir } from 'node:fs/promises'
import { resolve } from 'node:path'
import { assertExpectedSha256 } from '#shared/updates/installer-checks.ts'
import { digestFile } from '#main/platform/files/file-digest.ts'
import { samePath } from '#main/platform/files/paths.ts'
import type { Installation } from '#main/platform/installation.ts'
import { downloadInstaller } from '../download/download.ts'
import { atomicWriteJson, resolveInside } from '../files/file-kit.ts'
import { installerFileName, normalizeVersion } from '../files/installer-names.ts'
import { type HelperHandoff, UPDATE_FILES, type UpdateHelperManifest } from '../protocol.ts'
import type { AppUpdateHandoff, PrepareAppUpdateContext, PreparedAppUpdate, UpdateDownloadProgress } from '../types.ts'
import { AppUpdateInstallerError, finalFailure } from './failures.ts'
import {
  type ActiveHelper,
  hasEnded,
  notReady,
  terminateUnreadyHelper,
  waitForHelperAccepted,
  waitForHelperReadyOrStop,
} from './helper-answers.ts'
import { copyVerifiedHelper, resolveBundledHelperPaths } from './helper-copy.ts'
import { assertTransactionForHelper, createHelperManifest } from './helper-manifest.ts'
import { assertInstallRootOutsidePersonalCanvases } from './path-boundary.ts'

/**
 * More patient than the 2,000 ms that terminateUnreadyHelper waits by default.
 */
const CANCEL_WAIT_MS = 5_000

type UpdateRequest = Parameters<AppUpdateHandoff['prepareAppUpdateInstall']>[0]
type ReportProgress = (progress: UpdateDownloadProgress) => void

export interface AppUpdateHandoffNeeds {
  readonly installation: Pick<Installation, 'isPackaged' | 'resourcesFolder' | 'root' | 'updatePlatform'>
  /** The user's documents folder, where canvases lie when no other place was chosen. */
  readonly documentsFolder: () => string
  /** The hosts that installers may come from. */
  readonly updateDownloadHosts: readonly string[]
  /** Puts the page on which the helper shows its progress into the folder. An update goes on without it. */
  readonly writeUpdateWindowFiles: (files: { readonly updateDir: string; readonly latestVersion: string }) => unknown
  /**
   * Left out, the real downloader is used; startProgram falls back to spawn in the same way.
   */
  readonly download?: typeof downloadInstaller
  readonly startProgram?: (path: string, args: readonly string[], options: SpawnOptions) => ChildProcess
}

/**
 * The version is the normalised one, and sizeBytes is the size that the download reported, not the
 * one that was asked for.
 */
interface VerifiedInstaller {
  readonly installer: Pick<UpdateHelperManifest['installer'], 'path' | 'sha256' | 'sizeBytes'>
  readonly version: string
}

/**
 * Called after long steps, which may succeed although the signal was aborted meanwhile. The
 * failure stays retryable, unlike those from finalFailure.
 */
function refuseWhenCancelled(signal: AbortSignal | undefined): void {
  if (!signal?.aborted) return
  throw new AppUpdateInstallerError('UPDATE_DOWNLOAD_CANCELLED', '更新下载已取消，当前版本保持不变。')
}

/**
 * Whatever the check throws becomes a final failure with a sentence for the user, and the original
 * error is kept as its cause.
 */
function assertBoundary(documentsPath: string, installRoot: string): void {
  try {
    assertInstallRootOutsidePersonalCanvases(documentsPath, installRoot)
  } catch (error) {
    throw finalFailure(
      'UPDATE_USER_DATA_BOUNDARY',
      '程序安装目录与“我的画布”作品目录重叠，已停止更新；作品不会被移动或删除。',
      error,
    )
  }
}

export function createAppUpdateHandoff(needs: AppUpdateHandoffNeeds): AppUpdateHandoff {
  const { installation, download = downloadInstaller, startProgram = spawn } = needs
  /**
   * The last helper of each attempt, also once it has ended. The token of a hand-off is only here and in the manifest:
   * no later process can commit it.
   */
  const activeHelpers = new Map<string, ActiveHelper>()

  // Downloads the installer into the attempt's folder under a name made from the version: 1.2.3
  // gives tessary-corvelune-1.2.3-setup.exe.
  async function fetchInstaller(
    request: UpdateRequest,
    folder: string,
    onProgress: ReportProgress | undefined,
    { allowedRoot, signal }: PrepareAppUpdateContext,
  ): Promise<VerifiedInstaller> {
    const version = normalizeVersion(request.latestVersion)
    const sha256 = assertExpectedSha256(request.sha256)
    const path = resolveInside(folder, installerFileName(version))
    const downloaded = await download(request.downloadUrl, path, sha256, onProgress, {
      allowedHosts: needs.updateDownloadHosts,
      allowedRoot,
      etag: request.etag,
      expectedBytes: request.sizeBytes,
      signal,
      version,
    })
    const { resumed, size } = downloaded
    // Both later steps report the finished download, so the progress stays full: a size of 9 gives
    // 9 of 9 bytes and 100 percent.
    const complete = { percent: 100, resumed, totalBytes: size, transferredBytes: size }
    onProgress?.({ phase: 'verifying', ...complete })
    // The digest is compared here once more: a result that says it is verified but names other
    // bytes must not reach the manifest.
    if (downloaded.sha256 !== sha256 || downloaded.sha256Verified !== true) {
      throw finalFailure('UPDATE_DOWNLOAD_SHA_MISMATCH', '更新包校验没有完成，当前版本不会退出。')
    }
    onProgress?.({ phase: 'helper_preparing', ...complete })
    return { installer: { path, sha256, sizeBytes: size }, version }
  }

  async function writeWindow(updateDir: string, latestVersion: string): Promise<void> {
    try {
      // Awaited inside the try, so a throw and a rejected promise are both swallowed.
      await needs.writeUpdateWindowFiles({ updateDir, latestVersion })
    } catch {
      // The helper installs just as well without its window.
    }
  }

  function startHelper(helperPath: string, folder: string, args: readonly string[]): ChildProcess {
    try {
      // Detached and without shared streams, the helper can outlive the application that it is
      // about to replace.
      return startProgram(helperPath, args, { cwd: folder, detached: true, stdio: 'ignore', windowsHide: true })
    } catch (error) {
      // Covers a start that throws at once. One that fails later is reported through the child's
      // error event, which waitForHelperReady listens to.
      throw notReady('更新接管程序启动失败，当前版本不会退出。', error)
    }
  }

  /** Starts the helper and waits until it is ready. From here on it ends by itself when no hand-off follows. */
  async function activateHelper(
    helperPath: string,
    folder: string,
    manifest: UpdateHelperManifest,
    signal?: AbortSignal,
  ): Promise<ActiveHelper> {
    const manifestPath = resolveInside(folder, UPDATE_FILES.manifest)
    // Has to be on the disk before the start, because the helper is given just its path and
    // digest.
    await atomicWriteJson(manifestPath, manifest)
    // Of the bytes as they lie on the disk: every later file of this hand-off names them.
    const { digest: manifestSha256 } = await digestFile(manifestPath)
    // The last point at which the signal is looked at. Once the helper runs,
    // cancelPreparedAppUpdateInstall is the way to stop it.
    refuseWhenCancelled(signal)

    const child = startHelper(helperPath, folder, ['--manifest', manifestPath, '--manifest-sha256', manifestSha256])
    // On a failure this stops the helper and throws, so a helper that never got ready is not kept
    // in activeHelpers.
    await waitForHelperReadyOrStop(child, manifest, manifestSha256)
    // From now on the running helper no longer keeps the application's event loop alive, so the
    // application can exit.
    child.unref()
    const helper: ActiveHelper = { child, helperPath, manifest, manifestSha256 }
    activeHelpers.set(manifest.attemptId, helper)
    return helper
  }

  return Object.freeze<AppUpdateHandoff>({
    async prepareAppUpdateInstall(request, onProgress, context) {
      if (installation.updatePlatform !== 'win32') {
        throw finalFailure('UPDATE_PLATFORM_UNSUPPORTED', '当前只支持 Windows 安装包更新。')
      }
      const { documentsPath = needs.documentsFolder(), journal, signal } = context
      // Trimmed here, in launching and in cancelling alike, so that all three use the same key; a
      // blank one is refused below.
      const attemptId = context.attemptId.trim()
      const folder = resolve(context.transactionDirectory)
      if (attemptId === '' || !journal) {
        throw finalFailure('UPDATE_TRANSACTION_INVALID', '更新事务尚未建立，当前版本不会退出。')
      }
      await mkdir(folder, { recursive: true })
      const transaction = assertTransactionForHelper(await journal.read(attemptId), attemptId, folder)
      // Before the download, so an installation that overlaps the user's works is refused without
      // fetching anything.
      assertBoundary(documentsPath, transaction.installRoot)

      const { installer, version } = await fetchInstaller(request, folder, onProgress, context)
      refuseWhenCancelled(signal)
      // Comes after the installer is verified, so a refused or cancelled download leaves no helper
      // in the folder.
      const { helperPath, identity } = await copyVerifiedHelper(
        resolveBundledHelperPaths(context, installation),
        folder,
      )
      await writeWindow(folder, request.latestVersion)
      const manifest = createHelperManifest(transaction, folder, installer)
      const { child, manifestSha256 } = await activateHelper(helperPath, folder, manifest, signal)

      // The pid is certain to be there: it is missing only when the start failed, and
      // activateHelper has thrown by then.
      return Object.freeze<PreparedAppUpdate>({
        ok: true,
        ack: transaction.ack,
        expected: transaction.expected,
        helper: {
          buildSha256: identity.sha256,
          manifestSha256,
          outcomePath: manifest.outcome.path,
          pid: child.pid!,
          readyPath: manifest.ready.path,
        },
        helperPath,
        helperReady: true,
        installerPath: installer.path,
        latestVersion: version,
        sha256Verified: true,
        size: installer.sizeBytes,
      })
    },

    // True means that the helper has accepted and the application may exit. On false it has to
    // stay, whether nothing matched or the helper did not accept in time.
    async launchPreparedAppUpdateInstall(helperPath, { attemptId, prepared }) {
      const helper = activeHelpers.get(attemptId.trim())
      // The path, the digest and the running process must all fit; a helper that has ended could
      // no longer take the hand-off.
      const isPrepared =
        helper &&
        samePath(helperPath, helper.helperPath) &&
        prepared.helperReady === true &&
        prepared.helper.manifestSha256 === helper.manifestSha256 &&
        !hasEnded(helper.child)
      if (!isPrepared) return false
      // The token and the path come from the manifest kept in memory, not from the result that the
      // caller passes in.
      const { handoff, ...manifest } = helper.manifest
      // This write commits the hand-off. It is not taken back when the helper then fails to
      // accept.
      await atomicWriteJson(handoff.path, {
        schemaVersion: 1,
        attemptId: manifest.attemptId,
        committedAt: new Date().toISOString(),
        helperPid: helper.child.pid!,
        manifestSha256: helper.manifestSha256,
        status: 'committed',
        token: handoff.token,
      } satisfies HelperHandoff)
      return waitForHelperAccepted(helper)
    },

    // Returns whether the helper has ended. One that has already ended by itself counts as
    // cancelled too.
    async cancelPreparedAppUpdateInstall(prepared, context) {
      const attemptId = context.attemptId.trim()
      const helper = activeHelpers.get(attemptId)
      if (!helper || prepared.helper.manifestSha256 !== helper.manifestSha256) return false
      const hasStopped = await terminateUnreadyHelper(helper.child, CANCEL_WAIT_MS)
      // Another preparation may have stored a new helper for the attempt during the wait, and that
      // one must stay. A helper that did not stop is kept as well, so cancelling can be tried
      // again.
      if (hasStopped && activeHelpers.get(attemptId) === helper) activeHelpers.delete(attemptId)
      return hasStopped
    },
  })
}

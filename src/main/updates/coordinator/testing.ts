/*
 * Builds a coordinator whose journal writes to a real folder, while the service, the helper, the
 * save and the exit are played. The needs look up play at the moment of each call, so a test may
 * replace a behaviour after the coordinator exists, and steps keeps the order in which the noted
 * ones were called. playUpdates returns the needs alone; startUpdates adds a coordinator and a
 * fake window to install from. Passing an earlier rootPath lets a second coordinator meet the
 * records left by a first.
 */
import { join } from 'node:path'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import type { UpdateSnapshot } from '#shared/updates/attempt.ts'
import { buildDefaultCloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import type { CloudAppVersion } from '#main/account/cloud/app-version.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { atomicWriteJson } from '../files/file-kit.ts'
import { createAppUpdateJournal } from '../files/journal.ts'
import type { HelperOutcome } from '../protocol.ts'
import type { AppUpdateHandoff, AppUpdateJournal, AppUpdateTransaction } from '../types.ts'
import { type CoordinatorNeeds, createAppUpdateCoordinator } from './coordinator.ts'
import type { SavedPage } from './install-run.ts'

const SERVICE = 'https://api.nimbrel.example'
/**
 * Used for the prepared helper and again in writeOutcome, so that the outcome names the same
 * manifest as the helper.
 */
export const MANIFEST_SHA256 = 'd'.repeat(64)

/**
 * The values fit the rest of the play: 1.2.4 is above the installed 1.2.3, the host is among
 * updateDownloadHosts, and the size equals what prepareAppUpdateInstall reports.
 */
const OFFER = {
  ok: true,
  updateAvailable: true,
  latestVersion: '1.2.4',
  signatureStatus: 'unsigned',
  buildCommit: 'c'.repeat(40),
  downloadUrl: 'https://download.test/setup.exe',
  etag: '"7"',
  sha256: 'a'.repeat(64),
  sizeBytes: 4_000_000,
}

/** What the service, the helper, the page and the disk do in a test; each may be replaced. */
export interface Behaviour extends AppUpdateHandoff {
  offer: () => Promise<object>
  save: () => Promise<Pick<SavedPage, 'ok'>>
  exit: () => Promise<boolean>
  /**
   * Covers writing alone; reading and listing still go to the disk.
   */
  write: AppUpdateJournal['write']
}

/** What the coordinator of version 1.2.3 needs: its journal is on the disk, the rest is played. */
export function playUpdates(rootPath = join(temporaryFolder(), 'attempts')) {
  const journal = createAppUpdateJournal({ rootPath })
  const steps: string[] = []
  // The mapping takes readonly away, which lets a test assign a behaviour of its own.
  const play: { -readonly [Step in keyof Behaviour]: Behaviour[Step] } = {
    offer: async () => OFFER,
    async prepareAppUpdateInstall(request, onProgress, { attemptId, transactionDirectory }) {
      // Both come from the record on the disk, so the attempt must have been written before this
      // step runs.
      const { ack, expected } = await journal.read(attemptId)
      const size = 4_000_000
      for (const phase of ['downloading', 'verifying', 'helper_preparing'] as const) {
        // Each phase is reported once and as complete, with all 4,000,000 bytes transferred, so a
        // test sees the order of phases but no partial progress.
        onProgress?.({ phase, percent: 100, resumed: false, totalBytes: size, transferredBytes: size })
      }
      // The paths are only named: no file is made here, and an outcome exists only once
      // writeOutcome has been called.
      return {
        ok: true,
        ack,
        expected,
        helper: {
          buildSha256: 'e'.repeat(64),
          manifestSha256: MANIFEST_SHA256,
          outcomePath: join(transactionDirectory, 'helper-outcome.json'),
          pid: 7,
          readyPath: join(transactionDirectory, 'helper-ready.json'),
        },
        helperPath: join(transactionDirectory, 'helper.exe'),
        helperReady: true,
        installerPath: join(transactionDirectory, 'setup.exe'),
        latestVersion: request.latestVersion,
        sha256Verified: true,
        size,
      }
    },
    launchPreparedAppUpdateInstall: async () => true,
    cancelPreparedAppUpdateInstall: async () => true,
    save: async () => ({ ok: true }),
    exit: async () => true,
    write: journal.write,
  }

  // Takes a function that fetches the step, not the step itself. Given play.exit directly, it
  // would keep the first behaviour and miss a later replacement. The name is noted before the step
  // runs, so a step that fails is in the list too.
  const noted =
    <Step extends (...args: never[]) => unknown>(name: string, step: () => Step) =>
    (...args: Parameters<Step>) => {
      steps.push(name)
      return step()(...args) as ReturnType<Step>
    }
  const needs: CoordinatorNeeds = {
    journal: { ...journal, write: (transaction) => play.write(transaction) },
    executablePath: '/program/Tessary Hub.exe',
    launchAttemptId: '',
    installation: { isPackaged: true, updatePlatform: 'win32', version: '1.2.3' },
    getPackageChannelInfo: () => ({ appVersion: '', channel: 'unified' }),
    readSettingsFromDisk: () => ({ cloud: { ...buildDefaultCloudSettings(SERVICE), credentialRef: '' } }),
    // The played offer may be any object, so the cast also lets a test send an answer of the wrong
    // shape.
    getCloudAppVersion: async () => (await play.offer()) as CloudAppVersion,
    defaultCloudBaseUrl: SERVICE,
    updateDownloadHosts: ['download.test'],
    prepareAppUpdateInstall: noted('prepare', () => play.prepareAppUpdateInstall),
    launchPreparedAppUpdateInstall: noted('launch', () => play.launchPreparedAppUpdateInstall),
    cancelPreparedAppUpdateInstall: noted('stop helper', () => play.cancelPreparedAppUpdateInstall),
    // The save is noted at once, but 'exit' only when the coordinator calls scheduleExit. A run
    // that stops after the save thus shows no exit in steps.
    async requestSaveBeforeInstall() {
      steps.push('save')
      return { ...(await play.save()), scheduleExit: noted('exit', () => play.exit) }
    },
  }
  return { journal, rootPath, play, steps, needs }
}

/** The coordinator at work, asked by a page of its own. */
export function startUpdates(changes: Partial<CoordinatorNeeds> = {}, rootPath?: string) {
  const played = playUpdates(rootPath)
  const { journal } = played
  // The changes come last and win over the played needs. A need replaced this way is no longer
  // noted in steps.
  const coordinator = createAppUpdateCoordinator({ ...played.needs, ...changes })
  const events: UpdateSnapshot[] = []
  coordinator.subscribe((snapshot) => events.push(snapshot))
  const window = createFakeHost().openWindow()

  return {
    ...played,
    coordinator,
    events,
    install: (latestVersion = '1.2.4') => coordinator.install({ latestVersion }, { sender: window.page, window }),
    /** As the journal holds it. */
    async recorded(): Promise<AppUpdateTransaction | undefined> {
      // Takes the first record listed, which is enough for one attempt; an empty journal gives
      // undefined.
      return (await journal.list())[0]
    },
    reachPhase: (phase: UpdateSnapshot['phase']) =>
      new Promise<void>((resolve) => {
        // Only a snapshot published after this call counts, so call it before starting what leads
        // to the phase. Without such a snapshot the promise stays open. It unsubscribes before
        // resolving, so a later return to the phase has no effect.
        const stop = coordinator.subscribe((snapshot) => {
          if (snapshot.phase !== phase) return
          stop()
          resolve()
        })
      }),
    /** The helper's last word. */
    writeOutcome: ({ attemptId, fromVersion, toVersion }: AppUpdateTransaction, changes: Partial<HelperOutcome>) =>
      atomicWriteJson(join(journal.transactionDirectory(attemptId), 'helper-outcome.json'), {
        schemaVersion: 1,
        attemptId,
        fromVersion,
        toVersion,
        manifestSha256: MANIFEST_SHA256,
        status: 'committed',
        reasonCode: 'UPDATE_COMMITTED',
        ...changes,
      }),
  }
}

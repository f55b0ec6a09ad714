// Takes the application's place in an installed program. It hands an update over and acknowledges one with the
// application's own code, but has no window, for which Wine would need a browser.
import { randomBytes } from 'node:crypto'
import { appendFileSync, copyFileSync, mkdirSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { defaultUserDataFolder } from '#desktop/folders.ts'
import { getPackageChannelInfo } from '#main/account/settings/package-channel.ts'
import { readUpdateAckOptions } from '#main/application/shell/launch/launch-options.ts'
import { digestFile } from '#main/platform/files/file-digest.ts'
import { readInstallation } from '#main/platform/installation.ts'
import { readBuildMetadata, writeUpdateReadyAck } from '#main/updates/acknowledgement/ready-ack.ts'
import { installerFileName } from '#main/updates/files/installer-names.ts'
import { createAppUpdateJournal } from '#main/updates/files/journal.ts'
import { updateTransaction } from '#main/updates/files/testing.ts'
import { createAppUpdateHandoff } from '#main/updates/handoff/handoff.ts'
import { ACK_TIMEOUT_MS, UPDATE_FILES } from '#main/updates/protocol.ts'

/**
 * Both the version and the resources folder are found from where this script lies, so each
 * installed version reports its own.
 */
const installation = readInstallation(import.meta.url)
const userDataFolder = defaultUserDataFolder()
/**
 * The program file is the runtime that executes this script, so its folder is the root of the
 * installation. Every version started there adds to the same list.
 */
const installRoot = dirname(process.execPath)

/** Whoever started it reads here which versions have run. */
appendFileSync(join(installRoot, 'UserData', 'started'), `${installation.version}\n`)

/**
 * Brings about the state in which an update has been downloaded, then has the application's own
 * code prepare and launch it. The result becomes the exit status below.
 */
async function update(installer: string, version: string, attemptId: string): Promise<boolean> {
  // The test looks for the outcome under this same root, in the folder named after the attempt id
  // it passed in.
  const journal = createAppUpdateJournal({ rootPath: join(userDataFolder, 'updates', 'transactions') })
  const folder = journal.transactionDirectory(attemptId)
  mkdirSync(folder, { recursive: true })
  // An installer that is there and verified is not downloaded.
  const path = join(folder, installerFileName(version))
  copyFileSync(installer, path)
  // Taken from the copy, which is the file that gets installed, so the digest and the size further
  // down describe the same bytes.
  const { digest: sha256 } = await digestFile(path)
  const buildCommit = readBuildMetadata(installation.resourcesFolder)
  const candidate = { ...updateTransaction().candidate, buildCommit, latestVersion: version, sha256 }
  // The handoff is given this journal and attempt id, so the record has to be there before it
  // prepares anything. The token is new for each attempt: 32 random bytes make 43 characters of
  // base64url.
  await journal.write(
    updateTransaction({
      attemptId,
      fromVersion: installation.version,
      toVersion: version,
      installRoot,
      targetExeName: basename(process.execPath),
      candidate,
      expected: { buildCommit, channel: 'unified' },
      ack: {
        path: join(folder, UPDATE_FILES.acknowledgement),
        timeoutMs: ACK_TIMEOUT_MS,
        token: randomBytes(32).toString('base64url'),
      },
    }),
  )
  const handoff = createAppUpdateHandoff({
    installation,
    documentsFolder: () => join(userDataFolder, 'documents'),
    updateDownloadHosts: ['download.nimbrel.example'],
    // There is no update window here, so there are no files to write for it.
    writeUpdateWindowFiles() {},
  })
  const request = { ...candidate, sizeBytes: statSync(path).size }
  const prepared = await handoff.prepareAppUpdateInstall(request, undefined, {
    attemptId,
    transactionDirectory: folder,
    journal,
  })
  return handoff.launchPreparedAppUpdateInstall(prepared.helperPath, { attemptId, prepared })
}

const launchOptions = readUpdateAckOptions(process.argv)
const [installer, version, attemptId] = process.argv.slice(2)
// A start for the proof comes first and needs no other arguments. One with neither these options
// nor all three arguments has logged its version above and simply ends.
if (launchOptions) {
  // Leaves before the acknowledgement is written, so the version named in the variable fails its
  // proof.
  if (process.env['TESSARY_BROKEN_VERSION'] === installation.version) process.exit(3)
  const channel = () => getPackageChannelInfo([installation.resourcesFolder])
  writeUpdateReadyAck({ installation, userDataFolder, getPackageChannelInfo: channel, launchOptions })
} else if (installer && version && attemptId) {
  // Exiting is part of the handover, as the installer changes nothing while the program runs.
  process.exit((await update(installer, version, attemptId)) ? 0 : 1)
}

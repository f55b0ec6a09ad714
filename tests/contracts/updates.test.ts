/*
 * Runs an update from offer to finished download against a service started with one package. A
 * second package is offered through the remote control, three version questions are asked, and the
 * answer to the last supplies the address, hash, etag and size for the download. The two download
 * attempts share one target file, so their order matters: the second continues from what the first
 * left on disk.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { openExchange } from '#main/platform/http/exchange.ts'
import { downloadInstaller } from '#main/updates/download/download.ts'
import { installerBytes } from '#main/updates/download/testing.ts'
import { remoteControl } from '#service/control/remote-control.ts'
import { connectSignedIn } from './connection.ts'

const COMMIT = 'c'.repeat(40)
const INSTALLER = installerBytes(1_500_000)

function packageFolder(version: string): string {
  const folder = temporaryFolder()
  const resources = join(folder, 'Tessary Hub', 'resources')
  mkdirSync(resources, { recursive: true })
  const channel = { appVersion: version, channel: 'unified', releaseNotes: '更快的画布。' }
  writeFileSync(join(resources, 'package-channel.json'), JSON.stringify(channel))
  writeFileSync(join(resources, 'build-metadata.json'), JSON.stringify({ buildCommit: COMMIT }))
  writeFileSync(join(folder, `tessary-hub-${version}-setup.exe`), INSTALLER)
  return folder
}

it('offers a package, and hands out its installer from where a download was cut off', async () => {
  const { service, cloud, session } = await connectSignedIn({ updateFolder: packageFolder('1.9.1') })
  const ask = (platform: string, currentVersion: string) =>
    cloud.getCloudAppVersion(session(), { platform, currentVersion })
  // Compared as text, "1.10.0" sorts before "1.9.1" and "1.9.0"; compared as numbers, 10 is above
  // 9. A textual comparison would therefore fail the offer below.
  await remoteControl(service).offerUpdate(packageFolder('1.10.0'))

  expect(await ask('win32', '1.10.0')).toMatchObject({ ok: true, latestVersion: '1.10.0', updateAvailable: false })
  // A platform without a package gets its own version back as the latest, not an error.
  expect(await ask('linux', '1.9.0')).toMatchObject({ ok: true, latestVersion: '1.9.0', updateAvailable: false })
  const offer = await ask('win32', '1.9.0')
  // Narrows the answer's type, so that the download fields can be read below.
  if (!offer.updateAvailable) throw new Error('Nothing is offered.')
  expect(offer).toMatchObject({ latestVersion: '1.10.0', releaseNotes: '更快的画布。', buildCommit: COMMIT })

  const folder = temporaryFolder()
  const target = join(folder, 'setup.exe')
  const ca = readFileSync(service.updateCertificate!)
  const download = () =>
    downloadInstaller(offer.downloadUrl, target, offer.sha256, undefined, {
      allowedHosts: ['127.0.0.1'],
      client: (address, request) => openExchange(address, { ...request, ca }),
      etag: offer.etag,
      expectedBytes: offer.sizeBytes,
    })
  service.addFault({ path: '/updates/*', kind: 'cut-off' })
  await expect(download()).rejects.toMatchObject({ code: 'UPDATE_DOWNLOAD_NETWORK' })
  expect(await download()).toMatchObject({ resumed: true })
  expect(readFileSync(target).equals(INSTALLER)).toBe(true)
  // The first request asked for the whole file and got 200 before it was cut; the 206 shows that
  // the second fetched a part and did not start over.
  expect(service.requests({ path: '/updates/*' }).map(({ status }) => status)).toEqual([200, 206])
})

/*
 * Offers one package of the application at a time and hands out its installer over an HTTPS
 * listener of its own. `offerUpdate` reads the package folder, starts the listener at the first
 * offer and then replaces `offered`, on which the answers to clients, the download and the
 * certificate path depend. A client learns of the version through `offerFor` and fetches the
 * installer from the URL given there. Later offers keep the listener, its port and its
 * certificate.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { RequestListener } from 'node:http'
import { createServer } from 'node:https'
import { join } from 'node:path'
import { type Fail, matching, text } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { type Listener, listenOn } from '../http/listen.ts'
import { type Answer, refusal, type Route, type ServiceRequest } from '../http/route.ts'
import { sha256Hex } from '../ids.ts'
import { replaceFile } from '../store.ts'
import { makeCertificate } from './certificate.ts'

/** Only there does the application update itself. */
const PLATFORM = 'win32'

/**
 * What is known of a package is read once, when it is offered. The hash later serves as the ETag
 * of the download, too.
 */
interface OfferedPackage {
  readonly folder: string
  readonly installer: string
  readonly version: string
  readonly releaseNotes: string
  readonly buildCommit: string
  readonly sha256: string
  readonly sizeBytes: number
}

/**
 * It throws, so it can stand to the right of `??` and can be handed to the checking functions.
 */
const fail: Fail = (reason) => {
  throw new Error(`An update is offered by the folder of its package: ${reason}.`)
}

export interface Updates {
  /** Offers a package, by the folder that `npm run package` has made for it. It takes the place of an earlier one. */
  readonly offerUpdate: (folder: string) => Promise<void>
  /** What a client is told of the offered version, when that is newer than its own. */
  readonly offerFor: (platform: string | null, currentVersion: string | null) => object | undefined
  /** Whoever downloads an installer has to trust this certificate. There is none before the first offer. */
  readonly certificateFile: () => string | undefined
  readonly close: () => Promise<void>
}

export interface UpdatesNeeds {
  readonly dataFolder: string
  readonly serve: (routes: readonly Route[]) => RequestListener
}

/** A package says itself what it is. */
function readPackage(folder: string): OfferedPackage {
  const names = readdirSync(folder)
  // The first matching name in the listing wins, for the installer as for the program folder, so a
  // package folder should hold one of each.
  const installer = names.find((name) => name.endsWith('-setup.exe')) ?? fail('no installer there')
  const program = names.find((name) => statSync(join(folder, name)).isDirectory()) ?? fail('no program there')
  const read = (name: string) =>
    asRecord(JSON.parse(readFileSync(join(folder, program, 'resources', name), 'utf8')) as unknown)
  const { appVersion, releaseNotes } = read('package-channel.json')
  // The installer is read whole, because its hash and its size are both told to clients.
  const bytes = readFileSync(join(folder, installer))
  // A version has to be three plain numbers, so `1.2.3-beta` is refused, and the commit has to be
  // 40 lowercase hex digits. Release notes may be empty.
  return {
    folder,
    installer,
    version: matching(appVersion, /^\d+\.\d+\.\d+$/, fail),
    releaseNotes: text(releaseNotes, { allowEmpty: true }, fail),
    buildCommit: matching(read('build-metadata.json').buildCommit, /^[0-9a-f]{40}$/, fail),
    sha256: sha256Hex(bytes),
    sizeBytes: bytes.length,
  }
}

/**
 * Digits are compared as numbers, so 1.10.0 is newer than 1.9.0. An equal version is not newer.
 */
const isNewer = (version: string, than: string): boolean => version.localeCompare(than, 'en', { numeric: true }) > 0

/** New versions of the application. Their installers are handed out over HTTPS: clients accept nothing else. */
export function createUpdates({ dataFolder, serve }: UpdatesNeeds): Updates {
  const certificateFile = join(dataFolder, 'update-certificate.pem')
  // The promise is kept and not the listener, so two offers at the same time share one start.
  let listening: Promise<Listener> | undefined
  let offered: (OfferedPackage & { readonly downloadUrl: string }) | undefined

  async function download({ parameter, headers }: ServiceRequest): Promise<Answer> {
    // Only the installer now on offer is handed out. One from an earlier offer under another name
    // is answered with 404.
    if (parameter('file') !== offered?.installer) throw refusal(404, 'INSTALLER_NOT_FOUND', '没有这个安装包。')
    const { folder, installer, sha256 } = offered
    const bytes = await readFile(join(folder, installer))
    const etag = `"${sha256}"`
    // A range counts only when `if-range` names the present hash; otherwise the download starts
    // from the beginning, so that parts of two installers are never joined. Only the open form is
    // understood: for 1000 bytes, `bytes=500-` gives 500-999/1000.
    const start = headers['if-range'] === etag ? Number(/^bytes=(\d+)-$/.exec(headers.range ?? '')?.[1] ?? 0) : 0
    // A start at or past the end gives the whole file with status 200, and so does a start at 0.
    const isPart = start > 0 && start < bytes.length
    return {
      status: isPart ? 206 : 200,
      headers: {
        'content-type': 'application/octet-stream',
        etag,
        ...(isPart && { 'content-range': `bytes ${start}-${bytes.length - 1}/${bytes.length}` }),
      },
      body: isPart ? bytes.subarray(start) : bytes,
    }
  }

  async function listen(): Promise<Listener> {
    const { key, cert } = makeCertificate()
    // The certificate is on disk before the listener opens, so whoever learns the URL can already
    // load it. Each new listener overwrites the file of the one before.
    replaceFile(certificateFile, cert)
    return listenOn(createServer({ key, cert }, serve([{ method: 'GET', path: '/updates/:file', answer: download }])))
  }

  return Object.freeze<Updates>({
    async offerUpdate(folder) {
      // The package is read before anything else changes, so a bad folder leaves an earlier offer
      // in place and starts no listener.
      const found = readPackage(folder)
      const { port } = await (listening ??= listen())
      // Set last and in one piece, so clients see either the old offer or the complete new one.
      offered = { ...found, downloadUrl: `https://127.0.0.1:${port}/updates/${found.installer}` }
    },
    offerFor(platform, currentVersion) {
      // No offer, another platform and a version that is not older all give undefined, and the
      // caller has nothing to tell the client.
      if (!offered || platform !== PLATFORM || !isNewer(offered.version, currentVersion ?? '')) return undefined
      const { version, releaseNotes, buildCommit, downloadUrl, sha256, sizeBytes } = offered
      return {
        latestVersion: version,
        updateAvailable: true,
        releaseNotes,
        buildCommit,
        signatureStatus: 'unsigned',
        downloadUrl,
        etag: `"${sha256}"`,
        sha256,
        sizeBytes,
      }
    },
    // The path is fixed from the beginning, but it is given out only once a package is on offer.
    certificateFile: () => offered && certificateFile,
    // Without an offer there is no listener, and closing does nothing. A listener that is still
    // starting is awaited first.
    close: async () => (await listening)?.close(),
  })
}

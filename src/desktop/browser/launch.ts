import { spawn } from 'node:child_process'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord } from '#shared/kit/values.ts'
import { within } from '#shared/kit/waiting.ts'
import { HOST_UNAVAILABLE, type EngineSettings } from '../host.ts'
import { createConnection, type Connection } from './connection.ts'
import { findBrowser } from './find-browser.ts'
import { handOverFolder } from './hand-over.ts'
import { sweepAfter } from './leftovers.ts'

export interface LaunchOptions {
  readonly profileFolder: string
  readonly settings: EngineSettings
  /** For hidden pages: no screen, no network, and a profile that is thrown away. */
  readonly hidden: boolean
  /** Also listen for a second client on the loopback interface. */
  readonly debuggingPort: boolean
}

export interface BrowserProcess extends Connection {
  readonly pid: number
  readonly profileFolder: string
  readonly version: { readonly product: string; readonly jsVersion: string }
  /** Makes the running browser open a window without tabs and address bar; no protocol command can. */
  readonly requestWindow: (url: string) => void
  readonly stop: () => Promise<void>
}

const PROFILE_NAME = 'Default'
const START_ATTEMPTS = 5
const START_RETRY_MS = 300
const START_LIMIT_MS = 60_000
const STOP_LIMIT_MS = 5000

const DISABLED_FEATURES = [
  'AutofillServerCommunication',
  'BackForwardCache',
  'DialMediaRouteProvider',
  'GlobalMediaControls',
  'InterestFeedContentSuggestions',
  'LocalNetworkAccessChecks',
  'MediaRouter',
  'OptimizationHints',
  'OverscrollHistoryNavigation',
  'Translate',
  // Processes for an address bar and further tabs that no window here has: a second of work at every start.
  'PreloadTopChromeWebUI',
  'SpareRendererForSitePerProcess',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxPopup',
]

const COMMON_FLAGS = [
  '--allow-file-access-from-files',
  '--disable-background-networking',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-breakpad',
  '--disable-client-side-phishing-detection',
  '--disable-component-update',
  '--disable-default-apps',
  // After its graphics process has ended twice, the browser would give the pages no WebGL until it is started anew.
  '--disable-domain-blocking-for-3d-apis',
  '--disable-domain-reliability',
  '--disable-extensions',
  '--disable-pinch',
  '--disable-pings',
  '--disable-renderer-backgrounding',
  '--disable-search-engine-choice-screen',
  '--disable-session-crashed-bubble',
  '--disable-sync',
  // On Windows the browser may start itself anew, and would lose its pipe by that.
  '--do-not-de-elevate',
  '--edge-skip-compat-layer-relaunch',
  // The pages' local storage names the user's projects. Else it reaches the disk up to a minute later.
  '--enable-aggressive-domstorage-flushing',
  '--enable-unsafe-swiftshader',
  '--force-dark-mode',
  '--hide-crash-restore-bubble',
  // Whenever a page rests, the browser would pack its memory, which holds a large canvas for a fifth of a second.
  '--js-flags=--no-memory-reducer',
  '--metrics-recording-only',
  '--no-default-browser-check',
  '--no-first-run',
  '--no-service-autorun',
  '--password-store=basic',
  '--use-mock-keychain',
  `--disable-features=${DISABLED_FEATURES.join(',')}`,
  `--profile-directory=${PROFILE_NAME}`,
]

/** The browser neither draws a title bar of its own nor offers to keep passwords, fill forms or translate. */
const PREFERENCES = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  browser: { custom_chrome_frame: false, enable_spellchecking: false },
  credentials_enable_service: false,
  translate: { enabled: false },
}

function sharedFlags(profileFolder: string): string[] {
  // The browser refuses to run as root with its sandbox on; the second flag hides its warning about that.
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
  return [...COMMON_FLAGS, ...asRoot, `--user-data-dir=${profileFolder}`]
}

function startFlags({ profileFolder, settings, hidden, debuggingPort }: LaunchOptions): string[] {
  return [
    ...sharedFlags(profileFolder),
    '--remote-debugging-pipe',
    '--no-startup-window',
    debuggingPort && '--remote-debugging-port=0',
    hidden && ['--headless=new', '--mute-audio', '--no-proxy-server', '--host-resolver-rules=MAP * ~NOTFOUND'],
    (hidden || settings.autoplayWithoutGesture) && '--autoplay-policy=no-user-gesture-required',
    settings.preciseHeapSizes && '--enable-precise-memory-info',
    settings.hardwareAcceleration === false && '--disable-gpu',
    !hidden && settings.diskCacheFolder !== undefined && `--disk-cache-dir=${settings.diskCacheFolder}`,
    settings.diskCacheBytes !== undefined && `--disk-cache-size=${settings.diskCacheBytes}`,
  ]
    .flat()
    .filter((flag) => typeof flag === 'string')
}

async function writePreferences(profileFolder: string): Promise<void> {
  const file = join(profileFolder, PROFILE_NAME, 'Preferences')
  const stored = await readFile(file, 'utf8')
    .then((text) => asRecord(JSON.parse(text)))
    .catch(() => asRecord(null))
  const ours = Object.entries(PREFERENCES).map(([key, value]) => [
    key,
    typeof value === 'object' ? { ...asRecord(stored[key]), ...value } : value,
  ])
  await mkdir(dirname(file), { recursive: true, mode: 0o700 })
  await writeFile(file, JSON.stringify({ ...stored, ...Object.fromEntries(ours) }))
}

const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 5 })

/** Under a name of its own, so that the removal of an earlier profile cannot hit it. */
async function throwawayProfile(folder: string): Promise<string> {
  await removeFolder(folder)
  await mkdir(folder, { recursive: true })
  return mkdtemp(join(folder, 'profile-'))
}

async function startOnce(program: string, options: LaunchOptions): Promise<BrowserProcess> {
  // In a process group of its own, a Ctrl+C reaches it only as the end of its pipe, on which it shuts down in order.
  const child = spawn(program, startFlags(options), {
    stdio: ['ignore', 'pipe', 'pipe', 'pipe', 'pipe'],
    detached: process.platform !== 'win32',
  })
  let lastOutput = ''
  child.stderr?.on('data', (chunk: Buffer) => (lastOutput = (lastOutput + chunk.toString()).slice(-1000)))
  const exited = new Promise<true>((resolve) =>
    child.once('exit', () => resolve(true)).on('error', () => resolve(true)),
  )
  const connection = createConnection(child.stdio[3] as Writable, child.stdio[4] as Readable)

  async function stop(): Promise<void> {
    connection.browser.tell('Browser.close', {})
    if (!(await within(STOP_LIMIT_MS, exited))) child.kill('SIGKILL')
    await exited
    if (options.hidden) await removeFolder(options.profileFolder)
  }

  function requestWindow(url: string): void {
    spawn(program, [...sharedFlags(options.profileFolder), `--app=${url}`], { stdio: 'ignore' }).on('error', () => {})
  }

  const version = await within(START_LIMIT_MS, connection.browser.send('Browser.getVersion', {})).catch(() => undefined)
  if (!version || !child.pid) {
    await sweepAfter(child, { profileFolder: options.profileFolder, withProfile: false })
    await stop()
    throw codedError(HOST_UNAVAILABLE, `${program} did not start. ${lastOutput.trim()}`)
  }
  await sweepAfter(child, { profileFolder: options.profileFolder, withProfile: options.hidden })
  return Object.freeze({
    ...connection,
    pid: child.pid,
    profileFolder: options.profileFolder,
    version,
    requestWindow,
    stop,
  })
}

export async function launchBrowser(options: LaunchOptions): Promise<BrowserProcess> {
  const program = findBrowser()
  if (!program) throw codedError(HOST_UNAVAILABLE, 'Install Chrome, Chromium or Edge, or name one in TESSARY_BROWSER.')
  const profileFolder = options.hidden ? await throwawayProfile(options.profileFolder) : options.profileFolder
  await rm(debuggingPortFile(profileFolder), { force: true })
  await removeFolder(handOverFolder(profileFolder))
  await writePreferences(profileFolder)
  // The browser of a process that was just killed may still hold the profile for a moment.
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await startOnce(program, { ...options, profileFolder })
    } catch (error) {
      if (attempt === START_ATTEMPTS) throw error
      await delay(START_RETRY_MS * attempt)
    }
  }
}

export const debuggingPortFile = (profileFolder: string): string => join(profileFolder, 'DevToolsActivePort')

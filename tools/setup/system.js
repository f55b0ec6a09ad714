import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { run, stopWith } from './project.js'

const BROWSER_COMMANDS = ['google-chrome', 'google-chrome-stable', 'chromium', 'chromium-browser', 'microsoft-edge']

function commandPath(command) {
  return (process.env.PATH ?? '')
    .split(path.delimiter)
    .map((folder) => path.join(folder, command))
    .find(existsSync)
}

/** A browser for the tools' own use; the application looks for its own, in more places. */
export function toolBrowser() {
  return process.env.TESSARY_BROWSER ?? BROWSER_COMMANDS.map(commandPath).find(Boolean)
}

function hasChineseFont() {
  return Boolean(spawnSync('fc-list', [':lang=zh-cn', 'family'], { encoding: 'utf8' }).stdout?.trim())
}

/** On Linux, installs (Debian, as root) or names what is missing of the browser, fonts, screen and keyring. */
export async function ensureSystem({ virtualScreen, ownKeyring }) {
  if (process.platform !== 'linux') return
  const missing = {
    chromium: !toolBrowser(),
    xvfb: virtualScreen && !commandPath('Xvfb'),
    openbox: virtualScreen && !commandPath('openbox'),
    dbus: ownKeyring && !commandPath('dbus-daemon'),
    'gnome-keyring': ownKeyring && !commandPath('gnome-keyring-daemon'),
    'fonts-noto-cjk': !hasChineseFont(),
  }
  await installMissing(missing)
}

/** What writes an installer for Windows. */
export const ensureInstallerTools = () => installMissing({ nsis: !commandPath('makensis') })

/** What runs a program for Windows. */
export const ensureWine = () => installMissing({ wine: !commandPath('wine'), wine64: !commandPath('wine') })

/** Installs the packages of which something is missing, or names them where that cannot be done. */
async function installMissing(packages) {
  const missing = Object.entries(packages).flatMap(([name, isMissing]) => (isMissing ? [name] : []))
  if (missing.length === 0) return
  if (process.getuid() !== 0 || !existsSync('/etc/debian_version')) {
    stopWith(`Please install these packages (Debian's names) and try again: ${missing.join(' ')}.`)
  }
  console.log(`Installing with apt-get: ${missing.join(' ')}…`)
  const options = { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }, stdio: ['ignore', 'ignore', 'inherit'] }
  await run('apt-get', ['update', '-qq'], options)
  const code = await run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...missing], options)
  if (code !== 0) stopWith(`These packages could not be installed: ${missing.join(' ')}.`)
}

/*
 * Lists candidate paths for the platform and picks the first that is an executable file. The order
 * of the list is therefore the order of preference, and nothing is run to test a candidate.
 */
import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

type Environment = Readonly<Record<string, string | undefined>>

// The real programs come before their wrapper scripts, which add flags and extensions of their own.
const LINUX_PROGRAMS = [
  '/opt/google/chrome/chrome',
  '/usr/lib/chromium/chromium',
  '/usr/lib/chromium-browser/chromium-browser',
  '/usr/lib64/chromium-browser/chromium-browser',
  '/opt/microsoft/msedge/msedge',
]
const LINUX_COMMANDS = ['google-chrome', 'google-chrome-stable', 'chromium', 'chromium-browser', 'microsoft-edge']
const MAC_APPLICATIONS = ['Google Chrome', 'Chromium', 'Microsoft Edge']
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
]

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    // Folders usually carry the execute permission too, so the access check alone would accept
    // them.
    return statSync(path).isFile()
  } catch {
    return false
  }
}

function below(folders: readonly (string | undefined)[], names: readonly string[]): string[] {
  // Names lead and folders follow: folders A and B with names x and y give A/x, B/x, A/y, B/y. A
  // preferred browser in a later folder thus beats a lesser one in an earlier folder. Unset
  // folders are skipped.
  return names.flatMap((name) => folders.flatMap((folder) => (folder ? [join(folder, name)] : [])))
}

function usualPlaces(env: Environment, platform: string): string[] {
  if (platform === 'win32') {
    return below([env['PROGRAMFILES'], env['PROGRAMFILES(X86)'], env['LOCALAPPDATA']], WINDOWS_PROGRAMS)
  }
  if (platform === 'darwin') {
    const programs = MAC_APPLICATIONS.map((name) => `${name}.app/Contents/MacOS/${name}`)
    return below(['/Applications', env['HOME'] && join(env['HOME'], 'Applications')], programs)
  }
  // On `PATH`, too, the order of the commands counts before that of the folders.
  return [...LINUX_PROGRAMS, ...below(env['PATH']?.split(delimiter) ?? [], LINUX_COMMANDS)]
}

/** The program named by `TESSARY_BROWSER`, else Chrome, Chromium or Edge in their usual places; null without one. */
export function findBrowser(env: Environment = process.env, platform: string = process.platform): string | null {
  const chosen = env['TESSARY_BROWSER']
  // A chosen program stands alone in the list, so a wrong path gives null and not another browser.
  return (chosen ? [chosen] : usualPlaces(env, platform)).find(isProgram) ?? null
}

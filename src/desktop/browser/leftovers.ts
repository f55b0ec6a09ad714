import { spawn, type ChildProcess } from 'node:child_process'
import { readlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'

// The browser's output ends when the last of its processes does.
const SWEEP = `cat >/dev/null
  [ -z "$1" ] || { rm -f -- "$1/SingletonSocket" "$1/SingletonCookie"; rmdir -- "$1"; }
  [ -z "$2" ] || rm -rf -- "$0"`

/** A browser that does not end in order leaves this among the system's temporary files. Null: it has none. */
async function socketFolder({ pid }: ChildProcess, profileFolder: string): Promise<string | null> {
  const target = (name: string) => readlink(join(profileFolder, name)).catch(() => '')
  const [lock, socket] = await Promise.all([target('SingletonLock'), target('SingletonSocket')])
  return socket && lock.endsWith(`-${pid}`) ? dirname(socket) : null
}

/** Removes what a browser leaves when it has ended, also if this process has been killed by then. */
export async function sweepAfter(
  browser: ChildProcess,
  { profileFolder, withProfile }: { readonly profileFolder: string; readonly withProfile: boolean },
): Promise<void> {
  const folder = await socketFolder(browser, profileFolder)
  if (process.platform === 'win32') return void browser.stdout?.resume()
  const output = browser.stdout?.readable ? browser.stdout : 'ignore'
  const args = [profileFolder, folder ?? '', withProfile ? 'with-profile' : '']
  spawn('/bin/sh', ['-c', SWEEP, ...args], { stdio: [output, 'ignore', 'ignore'], detached: true })
    .on('error', () => {})
    .unref()
}

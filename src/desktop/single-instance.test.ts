/*
 * Checks `claimSingleInstance` with real sockets and pipes, in temporary folders removed after
 * each test. The first test follows a folder from holder to holder within one process. The second,
 * for Linux, leaves a dead socket behind and lets five claims race for it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { defer } from '#shared/kit/waiting.ts'
import { claimSingleInstance } from './single-instance.ts'

function newFolder(name: string): string {
  const root = mkdtempSync(join(tmpdir(), 'instance-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  return join(root, name)
}

const claim = (folder: string, onSecondLaunch: (launchArguments: readonly string[]) => void = () => {}) =>
  claimSingleInstance(folder, ['--open', '画布 1'], onSecondLaunch)

// The long name is 7 characters of 3 bytes, 8 times over: 168 bytes, beyond the 100 allowed for a
// socket path on Linux, so that case goes through the short path of an open folder.
test.each(['data', `${'很长的文件夹名'.repeat(8)}`])(
  'one process has the folder %s at a time and hears of later launches',
  async (name) => {
    const folder = newFolder(name)
    const heard = defer<readonly string[]>()
    const releaseFirst = await claim(folder, heard.resolve)
    expect(await claim(folder)).toBeNull()
    expect(await heard.promise).toEqual(['--open', '画布 1'])
    const releaseOther = await claim(`${folder}-other`)
    releaseFirst?.()
    const releaseNext = await claim(folder)

    // The calls with `?.` would pass over a refused claim in silence; this line catches it.
    expect([releaseFirst, releaseOther, releaseNext]).not.toContain(null)
    releaseOther?.()
    releaseNext?.()
  },
)

test.runIf(process.platform === 'linux')('one of several gets the folder of a killed process', async () => {
  const folder = newFolder('data')
  const release = await claim(folder)
  const socket = join(folder, 'instance')
  expect(statSync(socket).isSocket()).toBe(true)
  release?.()
  // A process ended by SIGKILL cannot remove its socket, so the file stays with nobody listening.
  const listening = `require('net').createServer().listen(${JSON.stringify(socket)}, () => console.log('ready'))`
  const killed = spawn(process.execPath, ['-e', listening])
  await once(killed.stdout, 'data')
  killed.kill('SIGKILL')
  await once(killed, 'exit')

  const claims = await Promise.all(Array.from({ length: 5 }, () => claim(folder)))
  expect(claims.filter((each) => each !== null)).toHaveLength(1)
  for (const each of claims) each?.()
})

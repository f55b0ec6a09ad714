import { mkdirSync, readdirSync, readFileSync, readlinkSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { PROGRAM_FILE } from '#shared/updates/install-entries.ts'
import { leftUnflushed, temporaryFolder } from '#main/platform/files/testing.ts'
import { mirrorProgram } from './program-files.ts'

const IS_WINDOWS = process.platform === 'win32'

function programWith(text: string): string {
  const folder = temporaryFolder()
  for (const name of ['main', 'node_modules/.bin', 'UserData']) mkdirSync(join(folder, name), { recursive: true })
  writeFileSync(join(folder, PROGRAM_FILE), text)
  writeFileSync(join(folder, 'main', 'start.js'), 'the same')
  writeFileSync(join(folder, 'UserData', 'canvas.json'), text)
  if (!IS_WINDOWS) symlinkSync(text, join(folder, 'node_modules', '.bin', 'tool'))
  return folder
}

it("brings back what differs, on the disk when it returns, and leaves the rest and the user's files alone", async () => {
  const [backup, installed] = [programWith('old'), programWith('new')]
  writeFileSync(join(installed, 'main', 'surplus.js'), '')
  // An installer that was killed has left its folders. It would take an entry in the second one back.
  for (const name of ['Tessary Hub.new', 'Tessary Hub.old/main']) mkdirSync(join(installed, name), { recursive: true })
  const { ino } = statSync(join(installed, 'main', 'start.js'))

  expect(await leftUnflushed(() => mirrorProgram(backup, installed))).toEqual([])
  expect(readdirSync(installed).toSorted()).toEqual([PROGRAM_FILE, 'UserData', 'main', 'node_modules'])
  expect(readFileSync(join(installed, PROGRAM_FILE), 'utf8')).toBe('old')
  expect(readFileSync(join(installed, 'UserData', 'canvas.json'), 'utf8')).toBe('new')
  expect(readdirSync(join(installed, 'main'))).toEqual(['start.js'])
  expect(statSync(join(installed, 'main', 'start.js')).ino).toBe(ino)
  if (!IS_WINDOWS) expect(readlinkSync(join(installed, 'node_modules', '.bin', 'tool'))).toBe('old')
})

it('writes nothing where nothing differs, so that it succeeds on a full disk', async () => {
  const [backup, installed] = [programWith('old'), programWith('old')]
  const { mtimeMs } = statSync(installed)
  await mirrorProgram(backup, installed)
  expect(statSync(installed).mtimeMs).toBe(mtimeMs)
})

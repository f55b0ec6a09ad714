import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import {
  INSTALLER_FOLDERS,
  PROGRAM_ENTRIES,
  PROGRAM_FILE,
  UNINSTALLER_FILE,
} from '../../src/shared/updates/install-entries.ts'
import { windowsIcon } from './icon.ts'
import { runQuietly } from './paths.ts'

const NAMES = {
  PROGRAM: PROGRAM_FILE,
  UNINSTALLER: UNINSTALLER_FILE,
  INCOMING: INSTALLER_FOLDERS.incoming,
  OUTGOING: INSTALLER_FOLDERS.outgoing,
}

/** `folder` is the whole program, as it will lie on the user's disk. */
export async function writeWindowsInstaller(folder: string, version: string, installer: string): Promise<void> {
  const [icon, entries] = [`${installer}.ico`, `${installer}.nsh`]
  writeFileSync(icon, await windowsIcon('resources/assets/icon.png'))
  const steps = PROGRAM_ENTRIES.map((entry) => `!insertmacro \${STEP} "${entry}"`)
  writeFileSync(entries, ['!macro EachEntry STEP', ...steps, '!macroend', ''].join('\n'))
  const given = { ...NAMES, OUTPUT: path.resolve(installer), FOLDER: path.resolve(folder), ICON: path.resolve(icon) }
  const defines = Object.entries({ ...given, VERSION: version }).map(([name, value]) => `-D${name}=${value}`)
  const script = path.resolve('tools/package/windows-installer.nsi')
  try {
    const options = ['-V2', '-WX', '-INPUTCHARSET', 'UTF8', ...defines, `-X!include "${path.resolve(entries)}"`]
    await runQuietly('makensis', [...options, script])
  } finally {
    for (const file of [icon, entries]) rmSync(file)
  }
}

const SIGNATURE_AT = 64

/**
 * A shell script with the files behind it, that looks like a Windows program to whoever checks its form: `sh INSTALLER
 * /S /D=FOLDER` installs it on Linux.
 */
export async function writeRehearsalInstaller(folder: string, installer: string): Promise<void> {
  const header = Buffer.alloc(SIGNATURE_AT + 5, ' ')
  header.write('MZ=1\n#')
  header.writeUInt32LE(SIGNATURE_AT, 60)
  header.write('PE\0\0\n', SIGNATURE_AT)
  const names = Object.entries({ ...NAMES, ENTRIES: PROGRAM_ENTRIES.join('\n') }).map(
    ([name, value]) => `${name}='${value}'`,
  )
  const script = readFileSync('tools/package/rehearsal-installer.sh', 'utf8')
  const withStart = (start: number) => `START=${String(start).padStart(6, '0')}\n${names.join('\n')}\n${script}`
  const start = header.length + Buffer.byteLength(withStart(0)) + 1
  writeFileSync(installer, Buffer.concat([header, Buffer.from(withStart(start))]))
  // The fastest compression: the file is read once.
  await runQuietly('sh', ['-c', 'tar -C "$0" -c . | gzip -1 >>"$1"', path.resolve(folder), path.resolve(installer)])
}

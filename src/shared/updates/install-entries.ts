/**
 * What lies in the folder that the program is installed in. Build, installer, uninstaller and helper touch these
 * entries and nothing else there: a Windows user's canvases lie beside them, in `UserData`. An entry that a version no
 * longer has stays in the list, so that an update removes it.
 */
export const PROGRAM_FILE = 'Tessary Hub.exe'

/** Written by the installer itself. */
export const UNINSTALLER_FILE = 'Uninstall Tessary Hub.exe'

export const PROGRAM_ENTRIES = [
  PROGRAM_FILE,
  UNINSTALLER_FILE,
  'package.json',
  'main',
  'dist',
  'standalone',
  'resources',
  'node_modules',
] as const

/**
 * Where the installer unpacks the new entries, and where it puts the old ones until all new ones are in place. Both are
 * gone when it ends. After a broken-off installation they are left, and may be removed once `PROGRAM_ENTRIES` are whole.
 */
export const INSTALLER_FOLDERS = { incoming: 'Tessary Hub.new', outgoing: 'Tessary Hub.old' } as const

/**
 * Arguments of a silent installation: `setup.exe /S /D=C:\Users\a b\Tessary Hub`. The folder comes last, without quotes
 * or a final separator, whatever blanks it holds: on Windows, start the installer with `windowsVerbatimArguments`. It
 * asks nothing, starts nothing, and ends with one of `INSTALLER_STATUS`.
 */
export const silentInstallArguments = (installRoot: string): string[] => ['/S', `/D=${installRoot}`]

/** After any status but `installed`, the entries are as they were before, unless the installer was killed. */
export const INSTALLER_STATUS = {
  installed: 0,
  canceled: 1,
  /** The program runs, a file is locked, the disk is full, or the folder belongs to something else. */
  failed: 2,
} as const

/*
 * Lists the installed font families by running a system program and keeps the result for a while.
 * fontQuery pairs the program for the platform with the parser for its output, runQuery runs it
 * within limits of time and size, and cleanFonts checks whatever the parser returns. The cache and
 * the running request live in the closure of createFontCatalog, so each catalog has its own.
 */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { list, text, type Fail } from '#shared/kit/records.ts'
import { unique } from '#shared/kit/values.ts'

export interface FontQuery {
  readonly program: string
  readonly args: readonly string[]
  readonly env: Readonly<Record<string, string>>
  /** The names in the program's output. */
  readonly read: (output: string) => unknown
}

const MAX_FONTS = 4_096
const LIFETIME_MS = 60_000
/**
 * Past this time or the output limit, execFile ends the program and rejects, which load reports as
 * a failed reading.
 */
const TIME_LIMIT_MS = 8_000
const MAX_OUTPUT_BYTES = 1_048_576

const badList: Fail = () => {
  throw new Error('字体列表无效。')
}

/**
 * One bad name fails the whole list instead of being dropped. Trimming only detects blank names; a
 * name is kept with its outer spaces.
 */
export function cleanFonts(value: unknown): string[] {
  const readName = (name: unknown) => {
    const read = text(name, { maxLength: 128, noControls: true }, badList)
    return read.trim() ? read : badList()
  }
  return unique(list(value, { max: MAX_FONTS }, readName, badList)).toSorted(new Intl.Collator('zh-CN').compare)
}

/** Each family by its own name, its English and its Chinese one. */
const WINDOWS_QUERY = `[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
Add-Type -AssemblyName System.Drawing
$fonts = New-Object Drawing.Text.InstalledFontCollection
try {
  $names = foreach ($family in $fonts.Families) { $family.Name; $family.GetName(1033); $family.GetName(2052) }
  ConvertTo-Json -Compress -InputObject @($names | Sort-Object -Unique)
} finally { $fonts.Dispose() }`

/**
 * JSON.parse rejects a leading byte order mark.
 */
const stripMark = (output: string) => output.replace(/^\uFEFF/, '')

export function fontQuery(
  platform = process.platform,
  systemRoot = process.env['SystemRoot'] || 'C:\\Windows',
): FontQuery {
  if (platform === 'win32') {
    return {
      program: join(systemRoot, 'System32/WindowsPowerShell/v1.0/powershell.exe'),
      args: ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', WINDOWS_QUERY],
      env: { SystemRoot: systemRoot, WINDIR: systemRoot },
      read: (output) => JSON.parse(stripMark(output)) as unknown,
    }
  }
  // The program gets this environment in place of the parent's. It needs PATH because fc-list is
  // named without a folder.
  const { PATH = '/usr/bin:/bin', HOME = '/' } = process.env
  // A line such as "SimSun,宋体" yields two names, and backslashes are removed, so "A\-B" becomes
  // "A-B".
  return {
    program: 'fc-list',
    args: [':', 'family'],
    env: { PATH, HOME },
    // A family's names in several languages stand on one line.
    read: (output) =>
      unique(output.split(/[\n,]/).map((name) => name.replaceAll('\\', '').trim())).filter((name) => name !== ''),
  }
}

const runQuery = async ({ program, args, env }: FontQuery): Promise<string> => {
  const options = {
    env,
    windowsHide: true,
    timeout: TIME_LIMIT_MS,
    maxBuffer: MAX_OUTPUT_BYTES,
    encoding: 'utf8',
  } as const
  return (await promisify(execFile)(program, args, options)).stdout
}

/** The names of the installed fonts, read again at most once a minute. */
export function createFontCatalog({
  execute = runQuery,
  query = fontQuery(),
  now = Date.now,
}: {
  readonly execute?: (query: FontQuery) => Promise<string>
  readonly query?: FontQuery
  readonly now?: () => number
} = {}): () => Promise<string[]> {
  let cached: { readonly fonts: readonly string[]; readonly expiresAt: number } | null = null
  let pending: Promise<readonly string[]> | null = null

  async function load(): Promise<readonly string[]> {
    try {
      const fonts = cleanFonts(query.read(await execute(query)))
      // Set only after cleaning has succeeded, and counted from the end of the run, not from its
      // start.
      cached = { fonts, expiresAt: now() + LIFETIME_MS }
      return fonts
    } catch {
      throw new Error('字体列表读取失败。')
    } finally {
      // Cleared after a failure too, or later callers would keep receiving the same rejected
      // promise.
      pending = null
    }
  }

  return async () => {
    // Callers get a copy, so sorting or changing it cannot touch the cache.
    if (cached && cached.expiresAt > now()) return [...cached.fonts]
    // Whoever comes while a run is going waits for that run instead of starting another.
    return [...(await (pending ??= load()))]
  }
}

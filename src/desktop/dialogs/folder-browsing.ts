// The disk's side of the host's own path dialog.
import type { Stats } from 'node:fs'
import { mkdir, readdir, stat } from 'node:fs/promises'
import { basename, dirname, extname, join, resolve } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { compareTexts } from '#shared/kit/values.ts'
import type { FileFilter } from '../host.ts'
import type { FolderEntry, FolderListing, PathChoice, PathVerdict } from '../page-side/dialog-contract.ts'
import type { PathRequest } from './dialogs.ts'

type Wanted = Pick<PathRequest, 'mode' | 'filters'>

const SIZE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

const statOrNull = (path: string): Promise<Stats | null> => stat(path).catch(() => null)
export const isFolder = async (path: string): Promise<boolean> => (await statOrNull(path))?.isDirectory() ?? false

function admits(filter: FileFilter | undefined, name: string): boolean {
  const matches = (extension: string) => extension === '*' || name.toLowerCase().endsWith(`.${extension.toLowerCase()}`)
  return filter?.extensions.some(matches) ?? true
}

function describeSize(bytes: number): string {
  const power = Math.min(SIZE_UNITS.length - 1, Math.floor(Math.log2(Math.max(1, bytes)) / 10))
  return `${Number((bytes / 1024 ** power).toFixed(1))} ${SIZE_UNITS[power]}`
}

export async function listFolder(
  { mode, filters }: Wanted,
  folder: string,
  filterIndex: number,
): Promise<FolderListing> {
  const time = new Intl.DateTimeFormat('zh-CN', {
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
  })

  async function describe(name: string): Promise<FolderEntry[]> {
    const path = join(folder, name)
    const facts = name.startsWith('.') ? null : await statOrNull(path)
    if (!facts || (!facts.isDirectory() && (mode === 'folder' || !admits(filters[filterIndex], name)))) return []
    const size = facts.isDirectory() ? '' : describeSize(facts.size)
    return [{ name, path, isFolder: facts.isDirectory(), size, modified: time.format(facts.mtime) }]
  }

  const entries = (await Promise.all((await readdir(folder)).map(describe))).flat()
  entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || compareTexts(a.name, b.name, 'zh-CN'))
  return { folder, parent: dirname(folder), entries }
}

export async function makeFolder(parent: string, name: string): Promise<string> {
  if (name === '' || basename(name) !== name) throw codedError('DESKTOP_FOLDER_NAME_INVALID')
  await mkdir(join(parent, name))
  return join(parent, name)
}

async function judgeSaving(
  typed: string,
  filter: FileFilter | undefined,
  replace: string | undefined,
): Promise<PathVerdict> {
  const [extension = '*'] = filter?.extensions ?? []
  const path = extname(typed) === '' && extension !== '*' ? `${typed}.${extension}` : typed
  if (!(await isFolder(dirname(path)))) return { outcome: 'refused', error: '找不到这个文件夹。' }
  const existing = await statOrNull(path)
  if (existing?.isDirectory()) return { outcome: 'enter', path }
  return existing && replace !== path ? { outcome: 'confirm-replace', path } : { outcome: 'chosen', paths: [path] }
}

/** What pressing the dialog's button means for what is typed or selected. */
export async function judgeChoice({ mode, filters }: Wanted, choice: PathChoice): Promise<PathVerdict> {
  const paths = choice.names.map((name) => resolve(choice.folder, name))
  const [first = choice.folder] = paths
  if (mode === 'folder') {
    return (await isFolder(first))
      ? { outcome: 'chosen', paths: [first] }
      : { outcome: 'refused', error: '找不到这个文件夹。' }
  }
  if (paths.length === 0) return { outcome: 'refused', error: mode === 'save' ? '请输入文件名。' : '请选择文件。' }
  if (paths.length === 1 && (await isFolder(first))) return { outcome: 'enter', path: first }
  if (mode === 'save') return judgeSaving(first, filters[choice.filterIndex], choice.replace)
  const facts = await Promise.all(paths.map(statOrNull))
  const files = paths.filter((_, index) => facts[index]?.isFile())
  return files.length > 0 ? { outcome: 'chosen', paths: files } : { outcome: 'refused', error: '找不到这个文件。' }
}

import { isAbsolute, join, parse } from 'node:path'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { HOST_UNAVAILABLE } from '../host.ts'
import type { FileFilter, HostDialogs, HostWindow, MessageBoxOptions, OpenFilesOptions } from '../host.ts'

/** The three path dialogs as one request, with every default filled in. */
export interface PathRequest {
  readonly mode: 'files' | 'folder' | 'save'
  readonly parent?: HostWindow | null
  readonly title: string
  readonly buttonLabel: string
  readonly folder: string
  readonly fileName: string
  readonly filters: readonly FileFilter[]
  readonly multiple: boolean
}

export type MessageRequest = Required<Omit<MessageBoxOptions, 'parent'>> & Pick<MessageBoxOptions, 'parent'>

/** One way to show dialogs. Where the machine lacks it, it rejects with `HOST_UNAVAILABLE` and the next is tried. */
export interface DialogMeans {
  /** Empty when cancelled. */
  readonly choosePaths: (request: PathRequest, signal: AbortSignal) => Promise<readonly string[]>
  readonly showMessage?: (request: MessageRequest, signal: AbortSignal) => Promise<number>
}

export interface DialogNeeds {
  readonly means: readonly DialogMeans[]
  readonly applicationName: () => string
  readonly homeFolder: string
  readonly isFolder: (path: string) => Promise<boolean>
  /** Ends every open dialog when the application does. */
  readonly signal: AbortSignal
}

const DEFAULT_TEXTS = {
  files: { title: '打开文件', buttonLabel: '打开' },
  folder: { title: '选择文件夹', buttonLabel: '选择文件夹' },
  save: { title: '另存为', buttonLabel: '保存' },
}

export function createDialogs({ means, applicationName, homeFolder, isFolder, signal }: DialogNeeds): HostDialogs {
  let lastFolder = homeFolder

  async function firstAvailable<Answer>(show: (each: DialogMeans) => Promise<Answer> | undefined): Promise<Answer> {
    for (const each of means) {
      try {
        const answer = await show(each)
        if (answer !== undefined) return answer
      } catch (error) {
        if (errorCode(error) !== HOST_UNAVAILABLE) throw error
      }
    }
    throw codedError(HOST_UNAVAILABLE, 'dialog')
  }

  async function startingPoint(defaultPath = ''): Promise<Pick<PathRequest, 'folder' | 'fileName'>> {
    const path = isAbsolute(defaultPath) ? defaultPath : join(lastFolder, defaultPath)
    if (await isFolder(path)) return { folder: path, fileName: '' }
    const { dir, base } = parse(path)
    return { folder: (await isFolder(dir)) ? dir : homeFolder, fileName: defaultPath && base }
  }

  async function choosePaths(mode: PathRequest['mode'], options: OpenFilesOptions): Promise<readonly string[]> {
    const request: PathRequest = {
      mode,
      parent: options.parent,
      title: options.title ?? DEFAULT_TEXTS[mode].title,
      buttonLabel: options.buttonLabel ?? DEFAULT_TEXTS[mode].buttonLabel,
      filters: options.filters ?? [],
      multiple: options.multiple ?? false,
      ...(await startingPoint(options.defaultPath)),
    }
    const paths = await firstAvailable((each) => each.choosePaths(request, signal))
    if (paths[0]) lastFolder = parse(paths[0]).dir
    return paths
  }

  return Object.freeze<HostDialogs>({
    openFiles: (options) => choosePaths('files', options),
    openFolder: async (options) => (await choosePaths('folder', options))[0] ?? null,
    saveFile: async (options) => (await choosePaths('save', options))[0] ?? null,
    showMessage({
      kind = 'info',
      title = applicationName(),
      detail = '',
      defaultButton = 0,
      cancelButton = 0,
      ...rest
    }) {
      const request = { ...rest, kind, title, detail, defaultButton, cancelButton }
      return firstAvailable((each) => each.showMessage?.(request, signal))
    },
  })
}

/** Patterns that match an extension in either case. */
export function filterPatterns({ extensions }: FileFilter): string[] {
  const eitherCase = (extension: string) =>
    extension.toLowerCase().replace(/[a-z]/g, (letter) => `[${letter}${letter.toUpperCase()}]`)
  return extensions.map((extension) => (extension === '*' ? '*' : `*.${eitherCase(extension)}`))
}

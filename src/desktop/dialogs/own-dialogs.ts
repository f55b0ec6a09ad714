import { mkdir, writeFile } from 'node:fs/promises'
import { join, parse, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { createQueue, defer } from '#shared/kit/waiting.ts'
import type { HostApplication, HostMessages, HostWindow, Size, WindowOptions } from '../host.ts'
import { createMessageRegistry, type MessageRegistry } from '../message-registry.ts'
import type { MessageDialogView, PathChoice, PathDialogView } from '../page-side/dialog-contract.ts'
import { showMessageDialog } from '../page-side/message-dialog.ts'
import { showPathDialog } from '../page-side/path-dialog.ts'
import type { DialogMeans, MessageRequest, PathRequest } from './dialogs.ts'
import { isFolder, judgeChoice, listFolder, makeFolder } from './folder-browsing.ts'
import { MESSAGE_DOCUMENT, PATH_DOCUMENT } from './own-documents.ts'

export interface OwnDialogNeeds {
  readonly folder: HostApplication['folder']
  /** A window that the application does not know of, whose messages go to this registry alone. */
  readonly openPrivateWindow: (options: WindowOptions, registry: MessageRegistry) => HostWindow
}

interface Dialog<Answer> {
  readonly parent?: HostWindow | null
  readonly title: string
  readonly size: Size
  readonly markup: string
  /** An expression that fills the loaded document. */
  readonly script: string
  readonly cancelled: Answer
  readonly serve: (messages: HostMessages, finish: (answer: Answer) => void) => void
}

const PLACES = [
  ['主文件夹', 'home'],
  ['桌面', 'desktop'],
  ['文档', 'documents'],
  ['下载', 'downloads'],
  ['图片', 'pictures'],
] as const
const PATH_DIALOG_SIZE = { width: 820, height: 560 }
const MESSAGE_BOX = { width: 480, emptyHeight: 150, lineHeight: 22, charactersInLine: 28, mostLines: 20 }

function messageBoxSize({ message, detail }: MessageRequest): Size {
  const { width, emptyHeight, lineHeight, charactersInLine, mostLines } = MESSAGE_BOX
  const lines = [message, ...detail.split('\n')].reduce(
    (sum, line) => sum + Math.ceil(line.length / charactersInLine),
    0,
  )
  return { width, height: emptyHeight + lineHeight * Math.min(lines, mostLines) }
}

async function centreOver(parent: HostWindow | null | undefined, size: Size): Promise<WindowOptions['position']> {
  const over = parent?.isVisible() && !parent.isMinimized() ? await parent.bounds().catch(() => null) : null
  if (!over) return undefined
  return {
    x: over.x + Math.round((over.width - size.width) / 2),
    y: over.y + Math.round((over.height - size.height) / 2),
  }
}

/** The last resort, in a window of the host's own. */
export function createOwnDialogs({ folder, openPrivateWindow }: OwnDialogNeeds): Required<DialogMeans> {
  // One at a time: they share their document's file, and they would cover each other.
  const oneAtATime = createQueue()

  async function writeDocument(markup: string): Promise<string> {
    const file = join(folder('browsingData'), 'dialog.html')
    await mkdir(folder('browsingData'), { recursive: true })
    await writeFile(file, markup)
    return pathToFileURL(file).href
  }

  async function show<Answer>({
    parent,
    title,
    size,
    markup,
    script,
    cancelled,
    serve,
  }: Dialog<Answer>): Promise<Answer> {
    const [url, position] = await Promise.all([writeDocument(markup), centreOver(parent, size)])
    const bridgeScript = `addEventListener('DOMContentLoaded', () => {
      document.querySelector('header').textContent = document.title
      ;${script}
    })`
    const registry = createMessageRegistry()
    const answer = defer<Answer>()
    const cancel = () => answer.resolve(cancelled)
    const store = createDisposalStore()
    serve(registry.messages, answer.resolve)
    registry.messages.listen('cancel', cancel)

    const look = { title, size, position, minimumSize: size, frameless: true, backgroundColor: '#16181b' }
    const window = openPrivateWindow({ ...look, url, bridgeScript }, registry)
    store.add(window.destroy)
    if (parent) store.add(parent.on('closed', cancel))
    window.on('closed', cancel)
    window.page.on('crashed', cancel)
    window.show()
    window.setAlwaysOnTop(true)
    window.focus()
    try {
      await Promise.race([window.loaded, answer.promise])
      return await answer.promise
    } finally {
      store.dispose()
    }
  }

  async function places(): Promise<PathDialogView['places']> {
    const all = PLACES.map(([label, which]) => ({ label, path: folder(which) }))
    const exists = await Promise.all(all.map(({ path }) => isFolder(path)))
    return [...all.filter((_, index) => exists[index]), { label: '此电脑', path: parse(folder('home')).root }]
  }

  async function choosePaths(request: PathRequest): Promise<readonly string[]> {
    const { parent, title, filters, ...shown } = request
    const view: PathDialogView = { ...shown, filterNames: filters.map(({ name }) => name), places: await places() }
    return show<readonly string[]>({
      parent,
      title,
      size: PATH_DIALOG_SIZE,
      markup: PATH_DOCUMENT,
      script: `(${String(showPathDialog)})(hostTransport, ${JSON.stringify(view)})`,
      cancelled: [],
      serve(messages, finish) {
        messages.handle('list', (_event, from, to, filterIndex) =>
          listFolder(request, resolve(String(from), String(to)), Number(filterIndex)),
        )
        messages.handle('make-folder', (_event, within, name) => makeFolder(String(within), String(name)))
        messages.handle('choose', async (_event, choice) => {
          const verdict = await judgeChoice(request, choice as PathChoice)
          if (verdict.outcome === 'chosen') finish(verdict.paths)
          return verdict
        })
      },
    })
  }

  function showMessage(request: MessageRequest): Promise<number> {
    const { parent, title, cancelButton, ...view } = request
    return show<number>({
      parent,
      title,
      size: messageBoxSize(request),
      markup: MESSAGE_DOCUMENT,
      script: `(${String(showMessageDialog)})(hostTransport, ${JSON.stringify(view satisfies MessageDialogView)})`,
      cancelled: cancelButton,
      serve: (messages, finish) => void messages.listen('chosen', (_event, index) => finish(Number(index))),
    })
  }

  return {
    choosePaths: (request) => oneAtATime(() => choosePaths(request)),
    showMessage: (request) => oneAtATime(() => showMessage(request)),
  }
}

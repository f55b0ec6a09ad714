import type { HostLine } from './contract.ts'

export interface FilePaths {
  readonly pathOfFile: (file: unknown) => string
  /** How the main process gets at a file whose path is wanted. */
  readonly heldFile: (index: number) => unknown
}

/**
 * Only the main process can learn a file's path, and not while the page waits for it. So an event that brings files
 * is held back until their paths are known, and then sent again.
 */
export function watchFilePaths(host: HostLine): FilePaths {
  const paths = new WeakMap<object, string>()
  const held = new Map<number, File>()
  const resent = new WeakSet<Event>()
  let nextIndex = 0

  async function learnPaths(files: File[]): Promise<void> {
    const first = nextIndex
    for (const file of files) held.set(nextIndex++, file)
    try {
      const found = (await host.call('request', 'held-file-paths', first, files.length)) as string[]
      files.forEach((file, index) => paths.set(file, found[index] ?? ''))
    } finally {
      files.forEach((_, index) => held.delete(first + index))
    }
  }

  function holdBack(event: Event, fileList: FileList | null | undefined, copy: () => Event): void {
    const files = Array.from(fileList ?? [])
    if (files.length === 0 || resent.has(event)) return
    event.stopImmediatePropagation()
    const target = event.composedPath()[0]
    const again = copy()
    resent.add(again)
    // A drop zone may have left the document in the meantime.
    const isGone = () => event instanceof DragEvent && target instanceof Node && !target.isConnected
    void learnPaths(files).finally(() => (isGone() ? document.body : target)?.dispatchEvent(again))
  }

  /** An event's own data is emptied when the event ends. */
  function lastingCopy(data: DataTransfer | null): DataTransfer {
    const copy = new DataTransfer()
    for (const type of data?.types ?? []) if (type !== 'Files') copy.setData(type, data?.getData(type) ?? '')
    for (const file of data?.files ?? []) copy.items.add(file)
    return copy
  }

  const flow = { bubbles: true, cancelable: true, composed: true }

  function onDrop(event: DragEvent): void {
    if (!event.isTrusted || !event.dataTransfer?.files.length) return
    event.preventDefault()
    const { clientX, clientY, screenX, screenY, altKey, ctrlKey, metaKey, shiftKey } = event
    const pointer = { clientX, clientY, screenX, screenY, altKey, ctrlKey, metaKey, shiftKey }
    const dataTransfer = lastingCopy(event.dataTransfer)
    holdBack(
      event,
      dataTransfer.files,
      () => new DragEvent('drop', { ...flow, ...pointer, view: window, dataTransfer }),
    )
  }

  function onPaste(event: ClipboardEvent): void {
    if (!event.isTrusted || !event.clipboardData?.files.length) return
    const clipboardData = lastingCopy(event.clipboardData)
    holdBack(event, clipboardData.files, () => new ClipboardEvent('paste', { ...flow, clipboardData }))
  }

  function onPick(event: Event): void {
    const input = event.composedPath()[0]
    if (input instanceof HTMLInputElement) holdBack(event, input.files, () => new Event(event.type, flow))
  }

  // An input that is in no document sends no event past the window.
  for (const method of ['click', 'showPicker'] as const) {
    const original = HTMLInputElement.prototype[method]
    HTMLInputElement.prototype[method] = function (this: HTMLInputElement) {
      if (this.type === 'file') this.addEventListener('change', onPick, true)
      original.call(this)
    }
  }
  addEventListener('drop', onDrop, true)
  addEventListener('paste', onPaste, true)
  addEventListener('change', onPick, true)

  return { pathOfFile: (file) => paths.get(file as object) ?? '', heldFile: (index) => held.get(index) }
}

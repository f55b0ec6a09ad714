export interface HandOver {
  /** The main process puts a file into it. It is in no document, so the page's own scripts never meet it. */
  readonly fileInput: () => HTMLInputElement
  /** With `groupEnds` the file holds the groups of a long list, each an array as JSON, which end there. */
  readonly receiveFile: (groupEnds?: readonly number[]) => Promise<void>
}

/** Reading a given file is no request: it needs nothing of the page's content policy and tells the page no path. */
export function createHandOver(receive: (content: Uint8Array | readonly unknown[]) => void): HandOver {
  /** A long list is read over several tasks, so that the page stays at work. */
  const LONGEST_READ_MS = 8
  const { parse } = JSON
  const decoder = new TextDecoder()
  const input = Object.assign(document.createElement('input'), { type: 'file' })

  function nextTask(): Promise<void> {
    const { port1, port2 } = new MessageChannel()
    return new Promise((resolve) => {
      port1.onmessage = () => {
        port1.close()
        resolve()
      }
      port2.postMessage(null)
    })
  }

  async function readGroups(bytes: Uint8Array, ends: readonly number[]): Promise<unknown[]> {
    const items: unknown[] = []
    let start = 0
    let startedAt = performance.now()
    for (const end of ends) {
      for (const item of parse(decoder.decode(bytes.subarray(start, end))) as unknown[]) items.push(item)
      start = end
      if (performance.now() - startedAt < LONGEST_READ_MS) continue
      await nextTask()
      startedAt = performance.now()
    }
    return items
  }

  return {
    fileInput: () => input,
    async receiveFile(groupEnds) {
      const file = input.files![0]!
      input.value = ''
      const bytes = new Uint8Array(await file.arrayBuffer())
      receive(groupEnds ? await readGroups(bytes, groupEnds) : bytes)
    },
  }
}

export interface HandOver {
  /** The main process puts a file into it. It is in no document, so the page's own scripts never meet it. */
  readonly fileInput: () => HTMLInputElement
  readonly receiveFile: () => Promise<void>
}

/** Reading a given file is no request: it needs nothing of the page's content policy and tells the page no path. */
export function createHandOver(receive: (bytes: Uint8Array) => void): HandOver {
  const input = Object.assign(document.createElement('input'), { type: 'file' })
  return {
    fileInput: () => input,
    async receiveFile() {
      const file = input.files![0]!
      input.value = ''
      receive(new Uint8Array(await file.arrayBuffer()))
    },
  }
}

/** A source is decoded whole: a larger file could end the page. */
const LARGEST_SOURCE_BYTES = 256 * 1024 * 1024

/** The bytes of a picture or sound. `fetch` does not read file addresses. */
export function readSourceFile(address: string, signal: AbortSignal): Promise<Blob> {
  const request = new XMLHttpRequest()
  const abort = () => request.abort()
  signal.addEventListener('abort', abort)
  return new Promise<Blob>((resolve, reject) => {
    signal.throwIfAborted()
    request.responseType = 'blob'
    request.onprogress = ({ loaded, total }) => Math.max(loaded, total) > LARGEST_SOURCE_BYTES && abort()
    request.onloadend = () => (request.response ? resolve(request.response) : reject(new Error('unreadable source')))
    request.open('GET', address)
    request.send()
  }).finally(() => signal.removeEventListener('abort', abort))
}

import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import type { WriteVideo } from './video.ts'

/** Keeps the service answering (a cancel has one second) while a clip is written. Needs the built worker file. */
export function videoWriterIn(workerFile: URL): WriteVideo {
  return async (clip) => {
    const [bytes] = await once(new Worker(workerFile, { workerData: clip }), 'message')
    return bytes as Uint8Array
  }
}

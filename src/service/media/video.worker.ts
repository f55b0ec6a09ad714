import { parentPort, workerData } from 'node:worker_threads'
import { type Clip, writeVideo } from './video.ts'

parentPort?.postMessage(writeVideo(workerData as Clip))

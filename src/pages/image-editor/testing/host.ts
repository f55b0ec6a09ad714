// Plays the application around the editor's frame, to look at the editor by itself:
//   npx vite --config src/pages/image-editor/testing/vite.config.ts
// `?width=4096&height=4096` sets the picture's size, `?blank` begins with nothing. What was saved is opened again when the
// page's own script calls `reopen()`, or `resume('request-1')` for a save that was broken off. Pixel jobs run here with the
// loops that the application's worker runs. `chooseFile(file)` sets what file dialogs answer.

import {
  CONNECT_MESSAGE,
  type ExtensionInput,
  type FrameMessage,
  type HostMessage,
} from '#shared/extensions/messages.ts'
import type { SelectedFile } from '#shared/extensions/editor/formats.ts'
import type { ImageEditorJob } from '#shared/extensions/editor/jobs.ts'
import { bandsOf, type PixelLoop } from '#shared/extensions/editor/pixels/loop.ts'
import { maskLoop } from '#shared/extensions/editor/pixels/mask.ts'
import { mergeLoop } from '#shared/extensions/editor/pixels/merge.ts'
import { resampleLoop } from '#shared/extensions/editor/pixels/resample.ts'
import { shadowLoop } from '#shared/extensions/editor/pixels/shadow.ts'
import { sketchLoop } from '#shared/extensions/editor/pixels/sketch.ts'
import { toneLoop } from '#shared/extensions/editor/pixels/tone.ts'
import { warpLoop } from '#shared/extensions/editor/pixels/warp.ts'
import type { BrushLibrary } from '#shared/extensions/editor/parameters/types.ts'
import { nextTask } from '#shared/kit/slices.ts'
import { convertRoughly, roughly } from './stand-ins.ts'

const frame = document.querySelector('iframe')!
const wishes = new URLSearchParams(location.search)
/**
 * Without parameters the picture is 1600 by 1000.
 */
const size = { width: Number(wishes.get('width') ?? 1600), height: Number(wishes.get('height') ?? 1000) }

let brushes: BrushLibrary = { version: 1, revision: 0, presets: [] }
let clipboard: ArrayBuffer | null = null
/**
 * File dialogs answer as cancelled until chooseFile sets something else.
 */
let chosenFile: SelectedFile = { canceled: true }
/**
 * What the frame receives when it reports ready. Start fills it before the first open, and each
 * accepted save replaces its state and document.
 */
let input: ExtensionInput
/**
 * Request ids that the frame has cancelled; a running job looks itself up here between bands.
 */
const canceled = new Set<string>()

/** A landscape with soft and hard edges, fine detail and all colours. */
async function picture(): Promise<ArrayBuffer> {
  const { width, height } = size
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  const sky = context.createLinearGradient(0, 0, 0, height)
  for (const [at, color] of [
    [0, '#1d2b53'],
    [0.45, '#e38b6d'],
    [0.62, '#ffd9a0'],
  ] as const) {
    sky.addColorStop(at, color)
  }
  context.fillStyle = sky
  context.fillRect(0, 0, width, height)
  context.fillStyle = '#fff3d6'
  context.beginPath()
  // An angle of 7 is more than a full turn, so the circle closes.
  context.arc(width * 0.68, height * 0.5, height * 0.07, 0, 7)
  context.fill()
  // Runs from far to near: each ridge starts 8% of the height lower and is 7 points darker, from
  // 42% to 14%, and covers part of the one before.
  for (let ridge = 0; ridge < 5; ridge++) {
    context.fillStyle = `hsl(${230 + ridge * 12} ${30 - ridge * 3}% ${42 - ridge * 7}%)`
    context.beginPath()
    context.moveTo(0, height)
    for (let x = 0; x <= width; x += 4) {
      // A broad wave plus a fine one at 0.14 of its strength. Together they stay within 1.14 *
      // 0.045, about 5% of the height.
      const wave = Math.sin(x / (width / (3 + ridge * 2)) + ridge * 2) + Math.sin(x / (width / 31) + ridge) * 0.14
      context.lineTo(x, height * (0.6 + ridge * 0.08 + wave * 0.045))
    }
    // The outline began at the lower left, so ending at the lower right lets the fill close along
    // the bottom edge.
    context.lineTo(width, height)
    context.fill()
  }
  return (await canvas.convertToBlob({ type: 'image/png' })).arrayBuffer()
}

function loopOf(job: ImageEditorJob): PixelLoop | null {
  const { operation, width, height, parameters, inputs } = job
  const bytes = inputs as Record<string, ArrayBuffer | null>
  const data = (name: string) => new Uint8Array(bytes[name]!)
  const pixels = { width, height, data: data('pixels') }
  // Most operations can do without a mask; the mask operation itself requires one.
  const mask = bytes['mask'] ? { width, height, data: data('mask') } : null
  switch (operation) {
    case 'tone':
      return toneLoop(pixels, parameters, mask)
    case 'merge':
      return mergeLoop(pixels, { width, height, data: data('layer') }, parameters, mask)
    case 'mask':
      return maskLoop(pixels, mask!, parameters)
    case 'warp':
      return warpLoop(pixels, parameters)
    case 'resample':
      return resampleLoop(pixels, parameters)
    case 'shadow':
      return shadowLoop(pixels, parameters)
    case 'sketch':
      return sketchLoop(pixels, parameters)
    default:
      return roughly(job)
  }
}

async function process(job: ImageEditorJob): Promise<HostMessage> {
  const { requestId, revision } = job
  const loop = loopOf(job)
  if (!loop) return { type: 'job-error', requestId, code: 'EDITOR_JOB_PROCESSING_FAILED' }
  let isBusy = 0
  // Going through the bands is what does the work; their values are not needed.
  for (const _band of bandsOf(loop)) {
    // Gives way before bands 0, 8, 16 and so on. Without these pauses a cancel message could not
    // be handled until the job had finished.
    if (isBusy++ % 8 === 0) await nextTask()
    if (canceled.has(requestId)) return { type: 'job-canceled', requestId }
  }
  const { width, height, data } = loop.output
  // The whole underlying buffer is sent, so the output has to fill it from its first byte.
  return { type: 'job-result', requestId, revision, width, height, bytes: data.buffer as ArrayBuffer }
}

/**
 * Gives the reply to one message, or null when nothing is to be sent back.
 */
async function answer(message: FrameMessage): Promise<HostMessage | null> {
  switch (message.type) {
    case 'process':
      return process(message.job)
    case 'cancel-job':
      // No reply from here: the job itself reports that it was cancelled once it notices the id.
      canceled.add(message.requestId)
      return null
    case 'brush-library':
      return { type: 'brush-library-result', requestId: message.requestId, library: brushes }
    case 'save-brush-library':
      // The revision counts up from the one held here, whatever number the frame sent.
      brushes = { ...message.library, revision: brushes.revision + 1 }
      return { type: 'brush-library-result', requestId: message.requestId, library: brushes }
    case 'clipboard-write':
      clipboard = message.bytes
      return { type: 'clipboard-result', requestId: message.requestId, result: { kind: 'written' } }
    case 'clipboard-read': {
      const result = clipboard
        ? ({ kind: 'image', mimeType: 'image/png', bytes: clipboard.slice(0), width: 1, height: 1 } as const)
        : ({ kind: 'empty' } as const)
      return { type: 'clipboard-result', requestId: message.requestId, result }
    }
    case 'submit':
    case 'submit-batch': {
      const { requestId, state, document } = message
      Object.assign(globalThis, { saved: message })
      // Refused before the input is touched, so reopening still shows the last accepted save.
      if (wishes.has('refuse')) return { type: 'error', requestId, message: '磁盘空间不足，画板未保存。' }
      // Bounds are cleared because the saved state now describes the design. Fonts and the picture
      // carry over.
      input = { ...input, bounds: null, state, document: document ?? null }
      return { type: 'result', requestId, status: 'saved' }
    }
    case 'select-file':
      return { type: 'file-result', requestId: message.requestId, file: chosenFile }
    case 'format-convert': {
      const { requestId, value } = message
      const result = convertRoughly(value)
      if (!result) return { type: 'format-error', requestId, code: 'EDITOR_FORMAT_RUNTIME' }
      return { type: 'format-result', requestId, result }
    }
    case 'export-file':
      // Nothing is written to disk: the value is put on the global object to look at, and the
      // frame is told that the export was cancelled.
      Object.assign(globalThis, { exported: message.value })
      return { type: 'export-result', requestId: message.requestId, result: { canceled: true } }
    default:
      return null
  }
}

function open(): void {
  // Assigned as a property, so opening again replaces the handler instead of adding a second one.
  // Each load gets a fresh channel.
  frame.onload = () => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = async ({ data }: MessageEvent<FrameMessage>) => {
      // The input waits for the frame's ready message, so it is not sent before the frame can take
      // it.
      if (data.type === 'ready') port1.postMessage({ type: 'input', ...input })
      if (data.type === 'close') frame.dataset['closed'] = 'true'
      const answered = await answer(data)
      // The pixels of a job result are transferred rather than copied, and cannot be used here
      // afterwards. Other replies are cloned.
      if (answered) port1.postMessage(answered, answered.type === 'job-result' ? [answered.bytes] : [])
    }
    frame.contentWindow!.postMessage({ type: CONNECT_MESSAGE, hostApi: 3 }, '*', [port2])
  }
  delete frame.dataset['closed']
  // Set last, once the handler is in place. Assigning the same address again loads the frame anew.
  frame.src = '../editor.html'
}

async function start(): Promise<void> {
  const image = { bytes: await picture(), mimeType: 'image/png' }
  const bounds = wishes.has('blank') ? { x: 0, y: 0, ...size } : null
  const fonts = ['Noto Sans CJK SC', 'DejaVu Sans', 'DejaVu Serif']
  // A blank start has bounds and no source; otherwise the picture is the source and bounds are
  // null.
  input = { image, bounds, state: null, document: null, fonts, hasSource: !bounds, resume: null }
  // Needs an earlier save, because the state it reads the artboards from is null until then.
  const resume = (requestId: string) => {
    const artboards = [...(input.state as { artboards: { id: string; name: string }[] }).artboards]
    input = { ...input, resume: { requestId, artboards: artboards.map(({ id, name }) => ({ artboardId: id, name })) } }
    open()
  }
  const chooseFile = (file: SelectedFile) => void (chosenFile = file)
  // Makes the helpers callable from the page's own scripts.
  Object.assign(globalThis, { reopen: open, resume, chooseFile })
  open()
}

void start()

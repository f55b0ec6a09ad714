import { readFileSync } from 'node:fs'
import path from 'node:path'
import { createCompanionFolder, startCompanion } from './companion.js'

export function hasScreen() {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

/** A virtual screen of its own with a window manager, so that windows have focus and states. */
export async function startVirtualScreen({ width = 1600, height = 1000 } = {}) {
  const { path: folder, remove } = createCompanionFolder('tessary-screen-')
  const size = `${width}x${height}x24`
  const server = startCompanion('Xvfb', [
    '-displayfd',
    '1',
    '-screen',
    '0',
    size,
    '-fbdir',
    folder,
    '-nolisten',
    'tcp',
    '-noreset',
  ])
  const env = { DISPLAY: `:${await server.firstLine()}`, WAYLAND_DISPLAY: '' }
  const manager = startCompanion('openbox', ['--sm-disable', '--startup', 'echo ready'], {
    env: { ...process.env, ...env, XDG_CACHE_HOME: folder },
  })
  await manager.firstLine()
  return {
    env,
    capture: () => readScreenDump(readFileSync(path.join(folder, 'Xvfb_screen0'))),
    async stop() {
      await manager.stop()
      await server.stop()
      await remove()
    },
  }
}

/** The server's frame buffer: a header, a colour table, then blue, green, red and a spare byte for each pixel. */
function readScreenDump(dump) {
  const [width, height] = [dump.readUInt32BE(16), dump.readUInt32BE(20)]
  const start = dump.readUInt32BE(0) + dump.readUInt32BE(76) * 12
  const pixels = Buffer.alloc(width * height * 3)
  for (let pixel = 0; pixel < width * height; pixel += 1) {
    for (let channel = 0; channel < 3; channel += 1) pixels[pixel * 3 + channel] = dump[start + pixel * 4 + 2 - channel]
  }
  return { width, height, pixels }
}

export async function savePicture({ width, height, pixels }, file) {
  const { default: sharp } = await import('sharp')
  await sharp(pixels, { raw: { width, height, channels: 3 } })
    .png()
    .toFile(file)
}

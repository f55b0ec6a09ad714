/*
 * Fills the media folder below `dist` from one list of shipped media, once the client's files are
 * written. Clips are copied, while sounds and pictures are generated on the spot.
 */
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Plugin } from 'vite'
import { writePicture } from '../../src/service/media/picture.ts'
import { writeWav } from '../../src/service/media/sound.ts'
import { MEDIA_FOLDER, SHIPPED_MEDIA } from '../../src/shared/measuring/shipped-media.ts'

const CLIPS = 'src/pages/measuring/clips'
const SOUND_SECONDS = 3

/** Puts the media of the measured canvases beside the built pages. The clips are ready-made: nothing here encodes video. */
export function measuredMedia(dist: string): Plugin {
  const folder = path.join(dist, MEDIA_FOLDER)
  return {
    name: 'measured-media',
    // Once is enough, and the client is the environment that writes the pages.
    applyToEnvironment: ({ name }) => name === 'client',
    async writeBundle() {
      mkdirSync(folder, { recursive: true })
      for (const { kind, name, width, height } of SHIPPED_MEDIA) {
        const file = path.join(folder, name)
        // Whatever is neither video nor audio is drawn as a JPEG of the listed size, with its name
        // as both prompt and seed.
        if (kind === 'video') copyFileSync(path.join(CLIPS, name), file)
        else if (kind === 'audio') writeFileSync(file, writeWav(name, SOUND_SECONDS).bytes)
        else writeFileSync(file, await writePicture({ width, height, prompt: name, seed: name }, 'jpeg'))
      }
    },
  }
}

import { readFile } from 'node:fs/promises'
import { pathToFileURL } from 'node:url'
import type { DesktopHost } from '../../desktop/host.ts'
import { POSTER_DRAWN } from '../../shared/bridge/materials.ts'
import { createDisposalStore } from '../../shared/disposal.ts'
import { createKeyedLock } from '../files/keyed-lock.ts'
import { type Installation, standalonePath } from '../shell/installation.ts'
import type { PosterNeeds } from './video-poster.ts'

const TIME_LIMIT_MS = 30_000

export interface PosterPageNeeds {
  readonly host: Pick<DesktopHost, 'windows' | 'messages'>
  readonly installation: Pick<Installation, 'root'>
}

/** Each video is decoded in a hidden page of its own, one at a time: a canvas may ask for dozens of posters at once. */
export function createPosterDrawer({ host, installation }: PosterPageNeeds): PosterNeeds['drawPoster'] {
  const inTurn = createKeyedLock()

  async function draw(videoPath: string): Promise<Uint8Array | null> {
    const window = host.windows.openHidden({
      url: pathToFileURL(standalonePath(installation, 'video-poster.html')).href,
      bridgeScript: await readFile(standalonePath(installation, 'video-poster.js'), 'utf8'),
      launchArguments: [pathToFileURL(videoPath).href],
      timeLimitMs: TIME_LIMIT_MS,
    })
    const held = createDisposalStore()
    held.add(window.destroy)
    return new Promise<Uint8Array | null>((answer) => {
      const giveUp = () => answer(null)
      window.loaded.catch(giveUp)
      held.add(window.on('closed', giveUp))
      held.add(window.page.on('crashed', giveUp))
      // Not through the trusted registrar: this page is no document of the application, and is known by its identity.
      const stopListening = host.messages.listen(POSTER_DRAWN.name, ({ sender }, jpeg) => {
        if (sender === window.page) answer(jpeg instanceof Uint8Array ? jpeg : null)
      })
      held.add(stopListening)
    }).finally(held.dispose)
  }

  return (videoPath) => inTurn('poster', () => draw(videoPath))
}

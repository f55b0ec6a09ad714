import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import { createPlayerCommands } from '#pages/canvas/features/media/players/player-commands.ts'
import { isHostable } from '#pages/canvas/features/media/sessions/media-entry.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { nextFrame } from './frames.ts'

const LONGEST_START_MS = 5_000

/** Those in view first, videos before sounds. */
function choose({ workspace }: MeasuredCanvas): MediaPresentation | undefined {
  const visible = new Set(workspace.engine.getSnapshot()?.getVisibleNodeIds())
  const rank = ({ nodeId, kind }: MediaPresentation) => (visible.has(nodeId) ? 0 : 2) + (kind === 'video' ? 0 : 1)
  const [first] = workspace.media.presentations
    .getSnapshot()
    .filter(isHostable)
    .toSorted((a, b) => rank(a) - rank(b))
  return first
}

/** Plays one clip of the canvas without sound, over and over. Answers what stops it; a clip that cannot play is left. */
export async function playOneClip(canvas: MeasuredCanvas): Promise<() => void> {
  const { sessionStore, grants } = canvas.workspace.media
  const clip = choose(canvas)
  if (!clip) return () => {}
  const { sessionKey } = clip
  const commands = createPlayerCommands(sessionStore, clip, grants.request)
  const isPlaying = () => sessionStore.getPublicState(sessionKey)?.playing === true
  const setRepeating = (isOn: boolean) => {
    const element = sessionStore.getMediaElement(sessionKey)
    if (element) Object.assign(element, { muted: isOn, loop: isOn })
  }
  // The element may come only after it has been asked to play.
  const stopWatching = sessionStore.subscribe(() => setRepeating(true))

  setRepeating(true)
  commands.send({ kind: 'play' })
  const latest = performance.now() + LONGEST_START_MS
  while (!isPlaying() && !sessionStore.getPublicState(sessionKey)?.failed && performance.now() < latest)
    await nextFrame()
  return () => {
    stopWatching()
    commands.dropPending()
    if (isPlaying()) sessionStore.togglePlayback(sessionKey)
    setRepeating(false)
  }
}

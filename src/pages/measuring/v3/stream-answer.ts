/*
 * Streams a long answer into the chat in small pieces and counts the commits, projections and
 * scrolling that go with it. One piece is sent ahead and left to settle, so the cost of opening
 * the answer stays out of the figures. Commits and projections are running totals read before and
 * after; scrolling is counted by putting own properties on the chat's element. At the end, or
 * after an error in the stream, these are taken off and the answer is ended.
 */
import { codedError } from '#shared/kit/errors.ts'
import { pause } from '#shared/kit/waiting.ts'
import type { AssistantPresentationMetrics } from '#shared/measuring/v3-report.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { rest } from '../script/stage.ts'

const PIECES = 40
const PIECE_MS = 50
const SETTLE_MS = 600
const PIECE = '镜头缓缓推近，湖面映出第一缕阳光。'

/** Counts how often the conversation's place is read and set, as long as nobody calls the answered function. */
function watchScrolling() {
  const counts = { scrollMeasures: 0, scrollWrites: 0 }
  const element = document.querySelector('.chat-scroll')
  if (!element) throw codedError('SCRIPT_INCOMPLETE')
  // The height is a getter on the prototype. It is fetched here and called on the element, because
  // reading `element.scrollHeight` inside the own getter would call that getter again without end.
  const { get: readHeight } = Object.getOwnPropertyDescriptor(Element.prototype, 'scrollHeight')!
  // Taken before the element gets its own `scrollTo`, so the counting one can pass the call on.
  const { scrollTo } = element
  const own = {
    scrollHeight: {
      configurable: true,
      get() {
        counts.scrollMeasures += 1
        return readHeight!.call(element) as number
      },
    },
    scrollTo: {
      configurable: true,
      value(options: ScrollToOptions) {
        counts.scrollWrites += 1
        Reflect.apply(scrollTo, element, [options])
      },
    },
  }
  // Own properties hide those of the prototype for this one element. They are configurable, as
  // they could not be deleted otherwise, and deleting them brings the prototype's back.
  Object.defineProperties(element, own)
  return { counts, stop: () => Object.keys(own).forEach((name) => Reflect.deleteProperty(element, name)) }
}

/** An answer grows beside the canvas, which is no concern of the canvas or the shell. */
export async function streamAnswer(canvas: MeasuredCanvas): Promise<AssistantPresentationMetrics> {
  const { getCommits, getProjections } = canvas
  canvas.streamAnswer(PIECE)
  await pause(SETTLE_MS)
  const scrolling = watchScrolling()
  const [commits, projections] = [getCommits(), getProjections()]
  try {
    for (let piece = 0; piece < PIECES; piece += 1) {
      // Every fifth piece ends a paragraph, so the 40 pieces make eight of them.
      canvas.streamAnswer(piece % 5 === 4 ? `${PIECE}\n\n` : PIECE)
      await pause(PIECE_MS)
    }
    // Work that lags behind the last piece still belongs to the answer, so the totals are read
    // after this wait.
    await pause(SETTLE_MS)
    const [after, told] = [getCommits(), getProjections()]
    return {
      agentChatCommits: after.chat - commits.chat,
      appShellCommits: after.shell - commits.shell,
      canvasCoreCommits: after.workspace - commits.workspace,
      projectionPublishes: told.published - projections.published,
      projectionReads: told.read - projections.read,
      ...scrolling.counts,
    }
  } finally {
    scrolling.stop()
    canvas.endAnswer()
    await rest(canvas)
  }
}

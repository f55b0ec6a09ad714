// Runs before the page of a hidden view and gives it its one object. The transport itself stays out of the page's reach.
import type { PageTransport } from '#shared/bridge/transport.ts'
import { answerMessage, jobMessage, type ViewBridge } from '#shared/media/decoding/jobs.ts'

declare const hostTransport: PageTransport

const [view = ''] = hostTransport.launchArguments

const bridge: ViewBridge<object> = {
  receive(handler) {
    const stopListening = hostTransport.subscribe(jobMessage(view), (job) => {
      stopListening()
      handler(job as { id: string })
    })
  },
  result: (answer) => hostTransport.send(answerMessage(view), answer),
}

Object.defineProperty(globalThis, view, { value: Object.freeze(bridge) })

import type { PageTransport } from '#shared/bridge/transport.ts'
import type { CallKind, FrameState, HostLine, HostMessage, PageMessage, PageSettings } from './contract.ts'
import type { Piece, Wire } from './wire.ts'

export interface PageLink {
  readonly transport: Omit<PageTransport, 'pathOfFile'>
  readonly host: HostLine
  readonly receive: (piece: Piece<readonly unknown[]>) => void
}

export function createPageLink(post: (piece: string) => void, wire: Wire, settings: PageSettings): PageLink {
  /** A long message is posted over several tasks, so that the page stays at work. */
  const LONGEST_POST_MS = 4
  type Answer = Extract<HostMessage, { kind: 'answer' }>
  const Request = XMLHttpRequest
  const idPrefix = crypto.randomUUID()
  const waiting = new Map<string, (answer: Answer) => void>()
  const subscriptions = new Map<string, Set<{ listener: (payload: unknown) => void }>>()
  const read = wire.createReader()
  let lastId = 0

  // Messages arrive in the order of their calls. The line of those under way is linked by hand: the page can replace
  // the methods of lists, and would see a heading there.
  interface Outgoing {
    readonly heading: string
    readonly pieces: Iterator<string>
    next: Outgoing | null
  }
  let first: Outgoing | null = null
  let last: Outgoing | null = null
  const turn = new MessageChannel()
  let turnAsked = false

  function postUntil(isOver: () => boolean): void {
    while (first && !isOver()) {
      const { heading, pieces } = first
      const piece = pieces.next()
      if (piece.done) first = first.next
      else post(heading + piece.value)
    }
    if (!first) last = null
    else if (!turnAsked) {
      turnAsked = true
      turn.port2.postMessage(null)
    }
  }

  function postForAWhile(): void {
    const startedAt = performance.now()
    postUntil(() => performance.now() - startedAt >= LONGEST_POST_MS)
  }

  turn.port1.onmessage = () => {
    turnAsked = false
    postForAWhile()
  }
  const postAll = () => postUntil(() => false)
  addEventListener('pagehide', postAll)

  function valueOf({ value, failure }: Answer): unknown {
    if (!failure) return value
    throw Object.assign(new Error(failure.message), failure.code === undefined ? {} : { code: failure.code })
  }

  // The call has gone the way of all messages, so it keeps its place among them; only its answer is fetched.
  function fetchAnswer(id: string): Answer {
    const readAnswer = wire.createReader()
    for (;;) {
      const request = new Request()
      request.open('GET', settings.syncAddress + id, false)
      request.send()
      if (request.status !== 200) throw new Error('The main process did not answer.')
      const complete = readAnswer(request.responseText)
      if (complete) return complete.message as Answer
    }
  }

  function call(kind: CallKind, to: PageMessage['to'], name: string, args: readonly unknown[]): unknown {
    const id = `${idPrefix}-${(lastId += 1)}`
    // The page can replace the built-ins that encode the arguments. The heading is made without any, so that it
    // can never send under a name of its own choice.
    const heading = `${kind} ${to} ${id} ${name}\n`
    const outgoing: Outgoing = { heading, pieces: wire.asTexts(wire.encode(args))[Symbol.iterator](), next: null }
    const isAlone = last === null
    if (last) last.next = outgoing
    else first = outgoing
    last = outgoing
    if (kind === 'sync') {
      postAll()
      return valueOf(fetchAnswer(id))
    }
    if (isAlone) postForAWhile()
    return kind === 'request' ? new Promise<Answer>((resolve) => waiting.set(id, resolve)).then(valueOf) : undefined
  }

  function subscribe(key: string, listener: (payload: unknown) => void): () => void {
    const subscription = { listener }
    const others = subscriptions.get(key) ?? new Set()
    subscriptions.set(key, others.add(subscription))
    return () => void others.delete(subscription)
  }

  function receive(piece: Piece<readonly unknown[]>): void {
    const message = read(piece)?.message as HostMessage | undefined
    if (message?.kind === 'answer') {
      waiting.get(message.id)?.(message)
      waiting.delete(message.id)
    } else if (message) {
      for (const { listener } of Array.from(subscriptions.get(`${message.from} ${message.name}`) ?? [])) {
        try {
          listener(message.payload)
        } catch (error) {
          reportError(error)
        }
      }
    }
  }

  return {
    receive,
    transport: {
      request: async (name, ...args) => call('request', 'application', name, args),
      send: (name, ...args) => void call('send', 'application', name, args),
      callSync: (name, ...args) => call('sync', 'application', name, args),
      subscribe: (name, listener) => subscribe(`application ${name}`, listener),
      launchArguments: Object.freeze(settings.launchArguments),
    },
    host: {
      call: (kind, name, ...args) => call(kind, 'host', name, args),
      onFrameState: (listener) => void subscribe('host frame-state', (state) => listener(state as FrameState)),
    },
  }
}

/*
 * Sends commands to pages and matches the answers to them by request id. A sent command stays in a
 * map until its promise ends, which happens through an answer from the same sender and frame, a
 * failed push, a revoked actor or the time limit. The first of these decides and later ones change
 * nothing.
 */
import { randomUUID } from 'node:crypto'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import { isWritingKind, wireOperationOf } from '#shared/assistant/formats/canvas-operations.ts'
import { cleanMainCanvasRequest, cleanMainCanvasResponse } from '#shared/assistant/formats/main-canvas-wire.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { codedError } from '#shared/kit/errors.ts'
import { defer, within } from '#shared/kit/waiting.ts'
import { pushEvent, type Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasActor, CanvasCommandKind, CommandMode, PendingCommand } from './broker.ts'
import { failBroker } from './canvas-actors.ts'

/**
 * A page has one minute to answer; after that the command fails and its canvas can be freed.
 */
const ANSWER_MS = 60_000

export interface SentCommand extends PendingCommand {
  /** Ends with the page's answer, or when none can come any more. */
  readonly over: Promise<unknown>
}

export interface CommandExchange {
  readonly send: (command: {
    readonly source: ToolSource
    readonly kind: CanvasCommandKind
    readonly payload: unknown
    readonly actor: CanvasActor
    readonly mode: CommandMode
  }) => SentCommand
  readonly find: (requestId: string) => SentCommand | undefined
  /** Resolves when the commands that this page has been sent are over. */
  readonly drain: (pageId: number) => Promise<void>
  /** No answer of this actor counts any more. */
  readonly giveUp: (actor: CanvasActor) => void
  readonly dispose: Release
}

/** Commands to the pages, and their answers. Only the page that got a command can answer it. */
export function createCommandExchange({ handle }: Pick<Registrar, 'handle'>): CommandExchange {
  const sent = new Map<string, SentCommand & { readonly settle: (answer: Promise<unknown>) => void }>()
  const lost = () => Promise.reject(codedError('HARNESS_CANVAS_BROKER_UNAVAILABLE'))

  const dispose = handle(ASSISTANT_CHANNELS.answerAssistantMainCanvasRequest, ({ sender, frame }, value) => {
    try {
      const response = cleanMainCanvasResponse(value)
      const command = sent.get(response.requestId)
      // An unknown id gives no actor, so it is refused by the same comparison.
      if (command?.actor.sender !== sender || command.actor.frame !== frame) return { ok: false }
      command.settle(
        response.ok
          ? Promise.resolve(response.payload)
          : Promise.reject(codedError(response.reasonCode ?? 'RENDERER_COMMAND_FAILED')),
      )
      return { ok: true }
    } catch {
      return { ok: false }
    }
  })

  return Object.freeze<CommandExchange>({
    send({ source, kind, payload, actor, mode }) {
      const requestId = `main-canvas-${randomUUID()}`
      const { scope, sourceDigest } = source
      const operation = wireOperationOf(kind)
      // Cleaned before anything is stored: a payload that is turned down here leaves no entry
      // behind.
      const request = cleanMainCanvasRequest({ requestId, operation, scope, sourceDigest, payload: payload ?? null })
      const { promise: answer, resolve: settle } = defer<unknown>()
      // Wrapped so that an answer whose value is undefined or false can be told from no answer in
      // time.
      const answered = answer.then((value) => ({ value }))
      const over = within(ANSWER_MS, answered)
        .then((answerInTime) => (answerInTime ? answerInTime.value : failBroker('UNANSWERED')))
        .finally(() => sent.delete(requestId))
      // Its caller may have gone.
      over.catch(() => {})
      const committedWrite = isWritingKind(kind)
      const command = {
        requestId,
        source,
        actor,
        mode,
        committedWrite,
        claimed: false,
        clientAborted: false,
        over,
        settle,
      }
      // Stored before the push, so an answer can find it however soon it comes.
      sent.set(requestId, command)
      if (!pushEvent(actor.sender, ASSISTANT_CHANNELS.onAssistantMainCanvasRequest, request)) settle(lost())
      return command
    },
    find: (requestId) => sent.get(requestId),
    async drain(pageId) {
      // A snapshot: commands sent to the page after this point are not waited for.
      const ofPage = [...sent.values()].filter(({ actor }) => actor.sender.id === pageId)
      // A failed command is over too, so it must not make the drain reject.
      await Promise.allSettled(ofPage.map(({ over }) => over))
    },
    giveUp(actor) {
      // Entries are not deleted here; that follows when their promise ends.
      for (const command of sent.values()) if (command.actor === actor) command.settle(lost())
    },
    dispose,
  })
}

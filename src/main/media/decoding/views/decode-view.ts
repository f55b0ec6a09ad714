import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { pathToFileURL } from 'node:url'
import type { DesktopHost, HostWindow } from '#desktop/host.ts'
import { answerMessage, jobMessage, type ViewName } from '#shared/media/decoding/jobs.ts'
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { type Installation, standalonePath } from '#main/platform/installation.ts'

export interface ViewNeeds {
  readonly host: Pick<DesktopHost, 'application' | 'windows' | 'messages'>
  readonly installation: Pick<Installation, 'root'>
}

export interface ViewKind {
  readonly name: ViewName
  /** A page of `src/pages/documents/decoding`. */
  readonly page: string
  /** How many views of this kind may exist at once. */
  readonly slots: number
  readonly partition: (jobId: string) => string
  readonly timeLimitMs: number
  /** Ends the page's process at the time limit, for pages whose work may never yield. */
  readonly terminates: boolean
  readonly codes: Readonly<Record<'unavailable' | 'timeout' | 'cancelled' | 'failed', string>>
}

/** Checks a successful answer; whatever it throws ends the call with the kind's `failed` code. */
type AnswerReader<Value> = (answer: UnknownRecord) => Value | Promise<Value>

export interface DecodeView {
  readonly assertAvailable: (signal?: AbortSignal) => void
  /** Throws at once when no view can be had: there is no queue, and taking turns is up to the callers. */
  readonly run: <Value>(job: object, read: AnswerReader<Value>, signal?: AbortSignal) => Promise<Value>
}

/** Each job gets a hidden page of its own, which sees nothing but the job and is gone when the call ends. */
export function createDecodeView({ host, installation }: ViewNeeds, kind: ViewKind): DecodeView {
  let running = 0
  let bridgeScript: string | undefined

  function assertAvailable(signal?: AbortSignal): void {
    if (!host.application.isReady() || running >= kind.slots || signal?.aborted) {
      throw codedError(kind.codes.unavailable)
    }
  }

  function open(jobId: string): HostWindow {
    try {
      bridgeScript ??= readFileSync(standalonePath(installation, 'view-bridge.js'), 'utf8')
      const url = pathToFileURL(standalonePath(installation, kind.page)).href
      const partition = kind.partition(jobId)
      return host.windows.openHidden({ url, bridgeScript, launchArguments: [kind.name], partition })
    } catch (cause) {
      throw codedError(kind.codes.unavailable, undefined, { cause })
    }
  }

  async function runAdmitted<Value>(job: object, read: AnswerReader<Value>, signal?: AbortSignal): Promise<Value> {
    const id = randomUUID()
    const window = open(id)
    const { page } = window
    const held = createDisposalStore()
    running += 1
    held.add(() => (running -= 1))
    held.add(window.destroy)

    return new Promise<Value>((resolve, reject) => {
      const failWith = (code: string) => () => reject(codedError(code))
      const failed = failWith(kind.codes.failed)
      const cancelled = failWith(kind.codes.cancelled)
      const timer = setTimeout(() => {
        reject(codedError(kind.codes.timeout))
        if (kind.terminates) page.terminate()
      }, kind.timeLimitMs)
      held.add(() => clearTimeout(timer))
      signal?.addEventListener('abort', cancelled, { once: true })
      held.add(() => signal?.removeEventListener('abort', cancelled))
      held.add(page.on('crashed', failed))
      held.add(window.on('closed', failed))

      // Not through the trusted registrar: this page is no document of the application, and is known by its identity.
      const stopListening = host.messages.listen(answerMessage(kind.name), ({ sender, frame }, value) => {
        const answer = asRecord(value)
        if (sender !== page || frame !== page.mainFrame() || answer.id !== id) return
        stopListening()
        if (answer.ok === true) Promise.resolve(answer).then(read).then(resolve, failed)
        else failed()
      })
      held.add(stopListening)
      window.loaded.then(() => held.isDisposed() || page.send(jobMessage(kind.name), { id, ...job })).catch(failed)
    }).finally(held.dispose)
  }

  return Object.freeze<DecodeView>({
    assertAvailable,
    run(job, read, signal) {
      assertAvailable(signal)
      return runAdmitted(job, read, signal)
    },
  })
}

import type { ChildProcess } from 'node:child_process'
import { Console } from 'node:console'
import { startChildProgram } from '#desktop/child-programs.ts'
import { PSD_LIMITS } from '#shared/extensions/editor/clean-format.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { messageOf, readMessage } from './byte-messages.ts'
import { type ConversionOptions, failResult, reducedEnvironment, startConversion, untilEnded } from './child-process.ts'
import { fail } from './file-kinds.ts'

// Layered and paged documents are read and written in a process of their own, which is gone before the outcome is told.

/** What such a process may report, and how it reads. */
const SENTENCES = {
  EDITOR_PSD_UNREADABLE: 'PSD文件无法读取，它可能已损坏或使用了不支持的颜色模式。',
  EDITOR_PSD_LIMIT: 'PSD的文件、图层或像素数量超过限制。',
  EDITOR_PSD_ENCODE: 'PSD文件无法写入。',
  EDITOR_PDF_UNREADABLE: 'PDF文件无法读取，它可能已损坏。',
  EDITOR_PDF_ENCRYPTED: 'PDF文件已加密。',
  EDITOR_PDF_LIMIT: 'PDF的页数或大小超过限制。',
  EDITOR_PDF_PAGE: 'PDF没有这一页。',
} as const
type DocumentFailure = keyof typeof SENTENCES

const isFailure = (code: string): code is DocumentFailure => Object.hasOwn(SENTENCES, code)

export const failDocument = (code: DocumentFailure): never => fail(code, SENTENCES[code])

/** More than any document may hold. */
const MAX_MESSAGE_BYTES = 4 * PSD_LIMITS.totalPixels + 2 * PSD_LIMITS.bytes

/** In the child: answers the one request that it gets. */
export async function serveDocument<Request extends object>(
  convert: (request: Request) => object | Promise<object>,
  failureOf: (request: Request) => DocumentFailure,
): Promise<void> {
  // The answer has the output to itself, whatever a library wants to say.
  globalThis.console = new Console(process.stderr)
  const request = (await readMessage(process.stdin, MAX_MESSAGE_BYTES)) as Request
  async function answer(): Promise<object> {
    try {
      return { ok: true, result: await convert(request) }
    } catch (error) {
      const code = errorCode(error) ?? ''
      return { ok: false, code: isFailure(code) ? code : failureOf(request) }
    }
  }
  for (const piece of messageOf(await answer())) process.stdout.write(piece)
}

export interface DocumentTerms {
  readonly spawn?: (program: 'psd' | 'pdf') => ChildProcess
  readonly timeoutMs?: number
}

const spawnProgram = (program: 'psd' | 'pdf'): ChildProcess =>
  startChildProgram(program, { env: reducedEnvironment(), stdio: 'pipe' })

export const createDocumentProcess =
  (program: 'psd' | 'pdf', { spawn = spawnProgram, timeoutMs }: DocumentTerms = {}) =>
  async (request: object, options: ConversionOptions): Promise<object> => {
    const child = startConversion(() => spawn(program), options, messageOf(request))
    child.stderr?.resume()
    const reading = child.stdout && readMessage(child.stdout, MAX_MESSAGE_BYTES)
    const answering = Promise.resolve(reading)
      .catch(() => null)
      .finally(() => child.kill('SIGKILL'))
    await untilEnded(child, options, timeoutMs)
    const { ok, result, code } = asRecord(await answering)
    if (ok === true && typeof result === 'object' && result !== null) return result
    return isFailure(asText(code)) ? failDocument(code as DocumentFailure) : failResult()
  }

import type { ChildProcess } from 'node:child_process'
import { startChildProgram } from '#desktop/child-programs.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import {
  type ConversionOptions,
  failCanceled,
  failResult,
  failStart,
  reducedEnvironment,
  untilEnded,
} from './child-end.ts'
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

/** In the child: answers the one request that it gets. */
export function serveDocument<Request>(
  convert: (request: Request) => unknown,
  failureOf: (request: Request) => DocumentFailure,
): void {
  async function answer(request: Request): Promise<void> {
    try {
      const result = await convert(request)
      process.send!({ ok: true, result })
    } catch (error) {
      const code = errorCode(error) ?? ''
      process.send!({ ok: false, code: isFailure(code) ? code : failureOf(request) })
    }
  }
  process.once('message', (request: Request) => void answer(request))
}

export interface DocumentTerms {
  readonly spawn?: (program: 'psd' | 'pdf') => ChildProcess
  readonly timeoutMs?: number
}

const spawnProgram = (program: 'psd' | 'pdf'): ChildProcess =>
  startChildProgram(program, { env: reducedEnvironment(), stdio: 'messages' })

export const createDocumentProcess =
  (program: 'psd' | 'pdf', { spawn = spawnProgram, timeoutMs }: DocumentTerms = {}) =>
  async (request: object, { signal }: ConversionOptions): Promise<object> => {
    if (signal.aborted) return failCanceled()
    let child: ChildProcess
    try {
      child = spawn(program)
    } catch {
      return failStart()
    }
    const end = () => child.kill('SIGKILL')
    let answer: unknown
    child.once('message', (message) => {
      answer = message
      end()
    })
    child.once('spawn', () => child.send(request, (failure) => failure && end()))
    await untilEnded(child, { signal }, timeoutMs)
    const { ok, result, code } = asRecord(answer)
    if (ok === true && typeof result === 'object' && result !== null) return result
    return isFailure(asText(code)) ? failDocument(code as DocumentFailure) : failResult()
  }

/*
 * Converts pictures in a codec process that is started anew for each request, and checks what
 * comes back before handing it on. A request is cleaned first, then the codec folder is compared
 * with its build record, and only then is the request sent out as one frame. Output is gathered
 * while the process runs and is parsed after it has ended, together with the exit code. Failures
 * surface as coded errors: a code the codec reported, if it is a known one, or else a general
 * failure.
 */
import type { ChildProcess } from 'node:child_process'
import { join } from 'node:path'
import { startChildProgram } from '#desktop/child-programs.ts'
import { cleanRasterRequest, MAX_FILE_BYTES } from '#shared/extensions/editor/clean-format.ts'
import type { Conversions, FormatRequest } from '#shared/extensions/editor/formats.ts'
import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { openStableOrdinaryFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { assertOrdinaryAbsolutePath } from '#main/platform/files/owned-paths.ts'
import { sha256 } from '#primitives'
import {
  type ConversionOptions,
  failResult,
  proveWanted,
  reducedEnvironment,
  startConversion,
  untilEnded,
} from '../child-process.ts'
import { fail } from '../file-kinds.ts'
import { CODEC_PROGRAM, CODEC_RECORD } from './codec-files.ts'
import { frameOf, MAX_HEADER_BYTES, readFrame } from './frames.ts'

export type ImageRequest = FormatRequest<'decode' | 'tiff'>
export type ImageResult = Conversions['decode' | 'tiff']['result']

export interface CodecTerms {
  /** The folder of the codec and its build record. */
  readonly directory: string
  readonly spawn?: (directory: string) => ChildProcess
  readonly timeoutMs?: number
}

const MAX_PROGRAM_BYTES = 1_048_576
const MAX_RECORD_BYTES = 8_192
/**
 * The largest frame that can be valid: 4 bytes of length, the longest header and the largest file.
 */
const MAX_ANSWER_BYTES = MAX_FILE_BYTES + 4 + MAX_HEADER_BYTES
const MAX_COMPLAINT_BYTES = 8_192
/**
 * Only these codes pass from the codec to the caller. An unknown one ends as the general failure.
 */
const REPORTED = ['PROTOCOL', 'LIMIT', 'DECODE', 'PROFILE', 'ORIENTATION', 'PAGES', 'ENCODE'].map(
  (suffix) => `EDITOR_FORMAT_${suffix}`,
)

/** Proves that the codec is the one that was built, and gives its folder. */
export function checkedRuntime(folder: string): string {
  const directory = assertOrdinaryAbsolutePath(folder, { expectDirectory: true }).canonicalPath
  const read = (name: string, maxBytes: number) =>
    readAndClose(openStableOrdinaryFile(join(directory, name), { maxBytes }))
  const record = asRecord(JSON.parse(read(CODEC_RECORD, MAX_RECORD_BYTES).toString('utf8')))
  const program = read(CODEC_PROGRAM, MAX_PROGRAM_BYTES)
  // The hash ties the program's bytes to the record, and the architecture must be that of the
  // running process. The source hash is checked for its form only, as there is nothing here to
  // compare it with.
  const isBuilt =
    record.schemaVersion === 1 &&
    record.architecture === process.arch &&
    record.managedRuntime === 'node' &&
    matches(record.sourceSha256, HEX64_PATTERN) &&
    record.helperSha256 === sha256(program)
  return isBuilt ? directory : fail('EDITOR_FORMAT_RUNTIME', '图像格式组件无法校验。')
}

export const cleanImageRequest = (value: unknown): ImageRequest =>
  cleanRasterRequest(value, {
    invalid: () => fail('EDITOR_FORMAT_INVALID', '图像格式参数无效。'),
    tooLarge: () => fail('EDITOR_FORMAT_LIMIT', '图片为空或超过32MB。'),
  })

/**
 * All three streams are pipes because the request goes in through stdin, the answer comes from
 * stdout and complaints are counted on stderr.
 */
const spawnCodec = (directory: string): ChildProcess =>
  startChildProgram('codec', { env: reducedEnvironment(), cwd: directory, stdio: 'pipe' })

/**
 * The length lets the codec notice a payload that was cut short. Pixels for a TIFF do not tell
 * their own size, so width, height and dpi travel with them, while a file to decode describes
 * itself.
 */
function headerOf(request: ImageRequest): object {
  const { operation, bytes } = request
  const length = bytes.byteLength
  if (operation === 'decode') return { operation, length }
  const { width, height, dpi } = request
  return { operation, width, height, dpi, length }
}

/**
 * Both ends count as valid, so an orientation may be 1 or 8. Zero, fractions, NaN and numbers
 * given as text are refused.
 */
const isWhole = (value: unknown, max: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 1 && (value as number) <= max

function readAnswer(answer: Buffer | null, exitCode: number | null, request: ImageRequest): ImageResult {
  const { header, payload } = (answer && readFrame(answer)) ?? failResult()
  const { ok, code, width, height, length, kind, orientation, profileConverted } = asRecord(header)
  // Looked at before the exit code, so a reported reason is kept however the process ended.
  if (ok === false && isOneOf(code, REPORTED)) return fail(code, '图像格式处理失败。')
  // A process ended by a signal has a null exit code and fails here even if its frame is complete.
  // The announced length must equal the bytes received, which catches a payload that was cut short
  // or has something after it.
  const isPicture =
    exitCode === 0 &&
    ok === true &&
    isWhole(width, MAX_SIDE) &&
    isWhole(height, MAX_SIDE) &&
    width * height <= MAX_PIXELS &&
    isWhole(length, MAX_FILE_BYTES) &&
    length === payload.length &&
    kind === (request.operation === 'decode' ? 'png' : 'tiff') &&
    isWhole(orientation, 8) &&
    typeof profileConverted === 'boolean'
  if (!isPicture) return failResult()
  // A TIFF must keep the size that was asked for. A decoded file has no such size to compare with.
  if (request.operation === 'tiff' && (width !== request.width || height !== request.height)) {
    return failResult('格式处理尺寸不一致。')
  }
  // The payload is a view that starts behind the header in a larger buffer. The copy gives an
  // ArrayBuffer that holds the picture and nothing else.
  const bytes = new Uint8Array(payload).buffer
  return { width, height, kind, orientation, profileConverted, bytes } as ImageResult
}

/** Collects what the codec answers; null once that, or what it complains about, is more than it may be. */
function collectAnswer(child: ChildProcess): () => Buffer | null {
  let [answered, complained] = [0, 0]
  const chunks: Buffer[] = []
  const isTooMuch = () => answered > MAX_ANSWER_BYTES || complained > MAX_COMPLAINT_BYTES
  const check = () => isTooMuch() && child.kill('SIGKILL')
  child.stdout?.on('data', (chunk: Buffer) => {
    answered += chunk.length
    // The chunk that crosses the limit is counted but not kept, which bounds the memory used. The
    // counts only grow, so an answer that was once too long stays null.
    if (!isTooMuch()) chunks.push(chunk)
    check()
  })
  // The text itself is dropped. Reading it still matters, since a full stderr pipe would block the
  // codec.
  child.stderr?.on('data', (chunk: Buffer) => {
    complained += chunk.length
    check()
  })
  return () => (isTooMuch() ? null : Buffer.concat(chunks))
}

/** Reads picture files and writes TIFFs, in a process of its own. */
export const createImageCodec =
  ({ directory, spawn = spawnCodec, timeoutMs }: CodecTerms) =>
  async (given: ImageRequest, options: ConversionOptions): Promise<ImageResult> => {
    const request = cleanImageRequest(given)
    proveWanted(options)
    const runtime = checkedRuntime(directory)
    const frame = frameOf(headerOf(request), new Uint8Array(request.bytes))
    const child = startConversion(() => spawn(runtime), options, frame)
    // The listeners are attached in the same turn as the start, before the first await, so no
    // output is missed.
    const answer = collectAnswer(child)
    const exitCode = await untilEnded(child, options, timeoutMs)
    return readAnswer(answer(), exitCode, request)
  }

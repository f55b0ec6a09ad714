/*
 * Downloads a remote file into memory with limits on size, time and the number of reads at once. A
 * read parses its address, waits for a slot, resolves the host, connects to the resolved address
 * and collects the body. The slots belong to one reader, so two readers do not hold each other up.
 * Failures leave as coded errors, and those without a code of this reader become UNAVAILABLE.
 */
import { lookup as systemLookup } from 'node:dns/promises'
import type { IncomingMessage } from 'node:http'
import type { RequestOptions } from 'node:https'
import { isIP } from 'node:net'
import { errorCode } from '#shared/kit/errors.ts'
import { createSlots, withTimeLimit } from '#shared/kit/waiting.ts'
import { fitsAnnouncedLength, isWhole, openExchange, readBounded } from '#main/platform/http/exchange.ts'
import * as remoteMediaOrigin from './remote-media-origin.ts'
import {
  error,
  type Lookup,
  type RemoteMediaReason,
  type RemoteSource,
  resolveAddress,
  type ResolvedAddress,
} from './remote-media-origin.ts'

/**
 * 64 × 1024 × 1024 bytes, the highest limit a caller may ask for.
 */
export const MAX_REMOTE_MEDIA_BYTES = 67_108_864

const MAX_TIMEOUT_MS = 60_000
const MAX_ACTIVE = 2
const MAX_WAITING = 16

export interface RemoteMediaOptions {
  /** Admits a host written literally as 127.0.0.1 or ::1, never a name that resolves to one of them. */
  readonly allowLoopback?: boolean
  readonly lookup?: Lookup
  readonly timeoutMs?: number
}

export type RemoteMediaReader = (
  address: string,
  options: { readonly maxBytes: number; readonly signal?: AbortSignal },
) => Promise<Buffer>

const isCount = (value: number, max: number) => Number.isSafeInteger(value) && value >= 1 && value <= max

/**
 * The socket goes to the checked address, while the Host header and the TLS server name keep the
 * original host. Without them a shared server could not pick the site, and the certificate would
 * not be checked against the name. An IP literal gets an empty server name, because TLS allows
 * names only there. URL leaves a default port empty, which becomes 0 here and falls through to 443
 * or 80.
 */
export function requestOptions({ url, hostname }: RemoteSource, { address, family }: ResolvedAddress) {
  return {
    method: 'GET',
    protocol: url.protocol,
    hostname: address,
    family,
    port: Number(url.port) || (url.protocol === 'https:' ? 443 : 80),
    path: `${url.pathname}${url.search}`,
    headers: { Host: url.host, Accept: '*/*', 'Accept-Encoding': 'identity' },
    maxHeaderSize: 16_384,
    insecureHTTPParser: false,
    rejectUnauthorized: true,
    servername: isIP(hostname) ? '' : hostname,
  } satisfies RequestOptions
}

/**
 * Redirects are tested first, as the next line would otherwise report them as HTTP_REJECTED. A 206
 * is refused too, since it holds just part of the file.
 */
function refusalOf({ statusCode = 0, headers }: IncomingMessage, maxBytes: number): RemoteMediaReason | undefined {
  const { 'content-encoding': encoding = 'identity', 'content-length': length } = headers
  if (statusCode >= 300 && statusCode <= 399) return 'REDIRECT'
  if (statusCode !== 200) return 'HTTP_REJECTED'
  if (encoding.toLowerCase() !== 'identity') return 'ENCODING'
  return fitsAnnouncedLength(length, maxBytes) ? undefined : 'LIMIT'
}

async function receive(source: RemoteSource, address: ResolvedAddress, maxBytes: number, signal: AbortSignal) {
  const response = await openExchange(source.url, { ...requestOptions(source, address), signal })
  try {
    const refusal = refusalOf(response, maxBytes)
    if (refusal) throw Object.assign(error(refusal), { httpStatus: response.statusCode })
    const { sizeBytes, bytes } = await readBounded(response, { maxBytes, tooLong: () => error('LIMIT') })
    // An empty body is a failure, and so is one that breaks off: one byte received of four
    // announced is not whole.
    if (sizeBytes === 0 || !isWhole(response, sizeBytes)) throw error('UNAVAILABLE')
    return bytes
  } finally {
    // A response refused by its headers still has an unread body, and destroying it frees the
    // connection.
    response.destroy()
  }
}

/** Downloads one public address into memory: pinned to the checked address, never redirected, bounded in every way. */
export function createRemoteMediaReader(options: RemoteMediaOptions = {}): RemoteMediaReader {
  const { allowLoopback = false, lookup = systemLookup, timeoutMs = MAX_TIMEOUT_MS } = options
  if (typeof allowLoopback !== 'boolean' || typeof lookup !== 'function' || !isCount(timeoutMs, MAX_TIMEOUT_MS)) {
    throw error('OPTIONS')
  }
  const slots = createSlots(MAX_ACTIVE)

  async function takeSlot(signal: AbortSignal): Promise<void> {
    const isFull = slots.taken() >= MAX_ACTIVE && slots.waiting() >= MAX_WAITING
    // A caller that has already stopped is not told BUSY but goes on to the acquire below.
    if (isFull && !signal.aborted) throw error('BUSY')
    if (!(await slots.acquire(signal))) throw error('STOPPED')
  }

  async function download(source: RemoteSource, maxBytes: number, signal: AbortSignal): Promise<Buffer> {
    // Stands outside the try block: if no slot was obtained, the finally block must not release
    // one.
    await takeSlot(signal)
    let lookingUp: Promise<unknown> | undefined
    // Starting inside then turns a synchronous throw of the given look-up into a rejection, and
    // keeping the promise tells the finally block what is still running.
    const trackedLookup: Lookup = (...question) => (lookingUp = Promise.resolve().then(() => lookup(...question)))
    try {
      const address = await resolveAddress(source, trackedLookup, signal, allowLoopback)
      // The look-up is over, so the slot can be released as soon as the download ends.
      lookingUp = undefined
      return await receive(source, address, maxBytes, signal)
    } finally {
      // A look-up cannot be cancelled, so it keeps its slot after its caller has been answered.
      if (lookingUp) void lookingUp.then(slots.release, slots.release)
      else slots.release()
    }
  }

  return async (address, { maxBytes, signal }) => {
    if (!isCount(maxBytes, MAX_REMOTE_MEDIA_BYTES)) throw error('LIMIT')
    const source = remoteMediaOrigin.parse(address)
    // The time limit covers the wait for a slot and the look-up as well as the transfer.
    return withTimeLimit(
      timeoutMs,
      signal,
      (bounded) => download(source, maxBytes, bounded),
      (failure, { isTimeUp, isStopped }) => {
        // Running out of time also aborts the inner signal, so the failure itself may say STOPPED.
        // The flag is what tells the two apart.
        if (isTimeUp) return error('TIMEOUT')
        if (isStopped) return error('STOPPED')
        return errorCode(failure)?.startsWith('HARNESS_REMOTE_MEDIA_') ? failure : error('UNAVAILABLE')
      },
    )
  }
}

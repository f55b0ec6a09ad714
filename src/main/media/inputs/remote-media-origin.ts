/*
 * Decides which remote addresses may be contacted and turns a URL into one checked IP address. The
 * parsed source keeps the full URL for the request and a bare host name for the look-up. Literal
 * addresses skip the look-up but go through the same range check as answers from it. Refusals of
 * either step carry a reason from one shared list.
 */
import { BlockList, isIP } from 'node:net'
import { codedError } from '#shared/kit/errors.ts'
import { orNull, text } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { untilAborted } from '#shared/kit/waiting.ts'

export type RemoteMediaReason =
  | 'OPTIONS'
  | 'LIMIT'
  | 'URL'
  | 'STOPPED'
  | 'BUSY'
  | 'TIMEOUT'
  | 'ADDRESS'
  | 'REDIRECT'
  | 'HTTP_REJECTED'
  | 'ENCODING'
  | 'UNAVAILABLE'

export interface RemoteSource {
  readonly url: URL
  /** Without the brackets of an IPv6 literal. */
  readonly hostname: string
}

export interface ResolvedAddress {
  readonly address: string
  readonly family: number
}

/**
 * The answer is unknown on purpose: resolveAddress checks the list and each record before using
 * them.
 */
export type Lookup = (hostname: string, options: { all: true; order: 'verbatim' }) => Promise<unknown>

const MAX_ADDRESSES = 64
const LOOPBACK_LITERALS = ['127.0.0.1', '::1']

function rangesOf(family: 'ipv4' | 'ipv6', subnets: readonly string[]): BlockList {
  const ranges = new BlockList()
  for (const [network, prefix] of subnets.map((subnet) => subnet.split('/'))) {
    ranges.addSubnet(network!, Number(prefix), family)
  }
  return ranges
}

const REFUSED_V4 = rangesOf('ipv4', [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.88.99.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/4',
  '240.0.0.0/4',
])
/**
 * IPv6 works the other way round: an address must lie in this range and outside the refused ones
 * below. That rules out ::1 and fd00::1 without listing them.
 */
const GLOBAL_V6 = rangesOf('ipv6', ['2000::/3'])
const REFUSED_V6 = rangesOf('ipv6', ['2001::/23', '2001:db8::/32', '2002::/16', '3fff::/20'])

export const error = (reason: RemoteMediaReason): Error => codedError(`HARNESS_REMOTE_MEDIA_${reason}`)

function refuseUrl(): never {
  throw error('URL')
}

export function parse(value: unknown): RemoteSource {
  const address = text(value, { maxBytes: 8192, trimmed: true, noControls: true }, refuseUrl)
  const url = orNull(() => new URL(address)) ?? refuseUrl()
  const isWeb = url.protocol === 'http:' || url.protocol === 'https:'
  // A port of 0 has to be refused here, since requestOptions would take it for a missing port and
  // use the default.
  if (!isWeb || url.username || url.password || !url.hostname || url.port === '0') refuseUrl()
  // isIP does not recognise an IPv6 address in brackets, so they are removed before the host is
  // tested.
  return Object.freeze({ url, hostname: url.hostname.replace(/^\[|\]$/g, '') })
}

/**
 * isIP gives 0 for a name, so names are not public addresses.
 */
export function publicAddress(address: string): boolean {
  const family = isIP(address)
  if (family === 4) return !REFUSED_V4.check(address, 'ipv4')
  return family === 6 && GLOBAL_V6.check(address, 'ipv6') && !REFUSED_V6.check(address, 'ipv6')
}

/** The look-up itself cannot be cancelled; only the waiting for it ends. */
function lookUp(hostname: string, lookup: Lookup, signal: AbortSignal): Promise<unknown> {
  // Whatever makes the look-up fail, the caller sees ADDRESS.
  const answer = lookup(hostname, { all: true, order: 'verbatim' }).catch(() => Promise.reject(error('ADDRESS')))
  return untilAborted(signal, answer, () => error('STOPPED'))
}

/** The connection goes to the answered address: the name is never resolved again. */
export async function resolveAddress(
  { hostname }: RemoteSource,
  lookup: Lookup,
  signal: AbortSignal,
  allowLoopback = false,
): Promise<ResolvedAddress> {
  if (signal.aborted) throw error('STOPPED')
  const literalFamily = isIP(hostname)
  const found = literalFamily ? [{ address: hostname, family: literalFamily }] : await lookUp(hostname, lookup, signal)
  // The signal may have been aborted during the look-up, and no address should be handed on for
  // connecting after that.
  if (signal.aborted) throw error('STOPPED')
  const isAdmittedLoopback = allowLoopback && LOOPBACK_LITERALS.includes(hostname)
  function isUsable(record: unknown): record is ResolvedAddress {
    const { address, family } = asRecord(record)
    return typeof address === 'string' && isIP(address) === family && (publicAddress(address) || isAdmittedLoopback)
  }
  // One unusable record refuses the whole answer, even beside a public one. The test of found[0]
  // is needed for an empty list, for which every returns true.
  if (!Array.isArray(found) || found.length > MAX_ADDRESSES || !found.every(isUsable) || !found[0]) {
    throw error('ADDRESS')
  }
  // The first record in the look-up's order is used; the others are not tried if connecting fails.
  return { address: found[0].address, family: found[0].family }
}

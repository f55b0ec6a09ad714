/*
 * Turns a typed or stored address into a base URL, first cleaning it and then replacing a former
 * remote address with the canonical one.
 */
import { CANONICAL_CLOUD_BASE_URL, LEGACY_REMOTE_CLOUD_BASE_URLS } from './deployment.ts'

const SCHEME = /^[a-z][a-z0-9+.-]*:\/\//i
/**
 * The host must end at a port, a path or the end of the text, so 'localhost.test' is not loopback
 * and gets https.
 */
const LOOPBACK_START = /^(?:127\.0\.0\.1|localhost|\[::1\])(?:[:/]|$)/i

/** A base address as the user typed it, without trailing slashes and with a scheme. */
export function trimTrailingSlash(value: unknown): string {
  const typed = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
  let end = typed.length
  while (typed[end - 1] === '/') end -= 1
  const address = typed.slice(0, end)
  if (address === '' || SCHEME.test(address)) return address
  return `${LOOPBACK_START.test(address) ? 'http' : 'https'}://${address}`
}

export function normalizeCloudBaseUrl(value: unknown): string {
  const address = trimTrailingSlash(value)
  // The listed addresses have no trailing slash, so the lookup needs the trimmed form.
  return LEGACY_REMOTE_CLOUD_BASE_URLS.includes(address) ? CANONICAL_CLOUD_BASE_URL : address
}

export function resolveDefaultCloudBaseUrl(environmentValue: unknown): string {
  return normalizeCloudBaseUrl(environmentValue) || CANONICAL_CLOUD_BASE_URL
}

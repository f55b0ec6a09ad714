import { type BigIntStats, fstatSync, lstatSync } from 'node:fs'
import { basename, isAbsolute, join, parse, relative, resolve, sep } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'

// Path arithmetic and status reads that every proof in this folder is made of.

export const IS_WINDOWS = process.platform === 'win32'

/** Absolute, normalised and, on Windows, lower-cased. */
export function comparablePath(path: string): string {
  return IS_WINDOWS ? resolve(path).toLowerCase() : resolve(path)
}

/** On Windows, to look at such a path is to offer the user's logon to the machine that it names. */
export const isNetworkPath = (path: string, isWindows = IS_WINDOWS): boolean =>
  isWindows && /^[\\/]{2}(?:[.?][\\/]+UNC[\\/]|(?![.?][\\/]))/i.test(path)

export const samePath = (left: string, right: string): boolean => comparablePath(left) === comparablePath(right)

export function isInsideOrSame(root: string, target: string): boolean {
  const step = relative(resolve(root), resolve(target))
  return step !== '..' && !step.startsWith(`..${sep}`) && !isAbsolute(step)
}

/** The root itself does not count. */
export const isInside = (root: string, target: string): boolean =>
  isInsideOrSame(root, target) && !samePath(root, target)

/** One path component: joined to a folder, it names an entry of that very folder. */
export function isSingleName(name: string): boolean {
  return name !== '' && name !== '.' && name !== '..' && basename(name) === name
}

/** The start of a name, without half a character at its end: disks bound names in bytes. */
export const cutName = (name: string, maxBytes: number): string =>
  Buffer.from(name)
    .subarray(0, maxBytes)
    .toString()
    .replace(/\uFFFD+$/, '')

/** Every prefix of a resolved path below the file-system root, shortest first. */
export function pathPrefixes(resolved: string): string[] {
  const { root } = parse(resolved)
  let prefix = root
  return resolved
    .slice(root.length)
    .split(sep)
    .filter(Boolean)
    .map((piece) => (prefix = join(prefix, piece)))
}

/** The status of the entry itself, never of what a link points to. */
export const linkStatus = (path: string): BigIntStats => lstatSync(path, { bigint: true })
export const descriptorStatus = (descriptor: number): BigIntStats => fstatSync(descriptor, { bigint: true })

export function linkStatusIfPresent(path: string): BigIntStats | null {
  try {
    return linkStatus(path)
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null
    throw error
  }
}

export const isSingleLinkFile = (stat: BigIntStats): boolean => stat.isFile() && stat.nlink === 1n

export function sameObject(left: BigIntStats, right: BigIntStats): boolean {
  return left.dev === right.dev && left.ino === right.ino
}

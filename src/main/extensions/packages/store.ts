/*
 * Keeps verified packages under their digests and, in one JSON record, which digest is current for
 * each extension. Changes follow one path: read the record, check the package it names, then
 * publish a complete new record through atomicWrite. Nothing is cached between calls, so each
 * operation reads the record from disk and verifies the packages it needs again. The package must
 * be stored before the record names it.
 */
import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { openStableOwnedFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { ensureOrdinaryOwnedDirectory } from '#main/platform/files/owned-paths.ts'
import type { ExtensionRow } from '#shared/bridge/extensions.ts'
import { canonical, compareVersions, extensionId, MAX_PACKAGE_BYTES, record } from '#shared/extensions/contract.ts'
import { HEX64_PATTERN, isPlainObject, matches } from '#shared/kit/records.ts'
import { atomicWrite } from './atomic-write.ts'
import { type TrustTable, type VerifiedExtensionPackage, verifyPackage } from './package.ts'

export interface InstallRow {
  readonly currentDigest: string
  /** What a rollback returns to. */
  readonly previousDigest: string | null
  readonly enabled: boolean
}

export interface CurrentExtension extends InstallRow {
  readonly pkg: VerifiedExtensionPackage
  readonly builtIn?: true
}

export type ExtensionStore = ReturnType<typeof createExtensionStore>

export interface ExtensionStoreOptions {
  readonly root: string
  readonly trust: TrustTable
  /** Whether a session of that extension is open. */
  readonly isActive?: (id: string) => boolean
  /** Runs just before the install record is published. */
  readonly beforePublish?: () => void
}

type InstallEntries = Readonly<Record<string, InstallRow>>

const MAX_STATE_BYTES = 131_072
const MAX_EXTENSIONS = 64
const STATE_FILE = 'install-state.json'

const isDigest = (value: unknown): value is string => matches(value, HEX64_PATTERN)

function readRow(value: unknown): InstallRow {
  const row = record(value, ['currentDigest', 'previousDigest', 'enabled'])
  const hasDigests = isDigest(row.currentDigest) && (row.previousDigest === null || isDigest(row.previousDigest))
  if (!hasDigests || typeof row.enabled !== 'boolean') throw new Error('扩展安装记录无效。')
  return row as unknown as InstallRow
}

export function createExtensionStore(options: ExtensionStoreOptions) {
  const { trust, isActive = () => false, beforePublish } = options
  const { root } = options
  const packages = join(root, 'packages')
  const ensureFolders = () => ensureOrdinaryOwnedDirectory(dirname(root), [basename(root), 'packages'])
  // A folder that cannot be made keeps extensions from being used, never the application from starting.
  ignoringFailure(ensureFolders)
  const statePath = join(root, STATE_FILE)
  // The digest becomes part of a path, which is why readPackage first insists on 64 hexadecimal
  // characters.
  const packagePath = (digest: string) => join(packages, `${digest}.kelpex`)
  const read = (path: string, maxBytes: number) => readAndClose(openStableOwnedFile(root, path, { maxBytes }))

  function parseState(): unknown {
    try {
      return JSON.parse(read(statePath, MAX_STATE_BYTES).toString('utf8'))
    } catch {
      // Unreadable, oversized and malformed records end in the same sentence, and the file is left
      // as it is.
      throw new Error('扩展安装记录无法读取，原记录已保留。')
    }
  }

  function readEntries(): InstallEntries {
    ensureFolders()
    // A missing record means that nothing is installed yet. An unreadable one throws instead, so
    // that a later publish cannot replace it with an almost empty table.
    if (!existsSync(statePath)) return {}
    const { schemaVersion, entries } = record(parseState(), ['schemaVersion', 'entries'])
    if (schemaVersion !== 1 || !isPlainObject(entries) || Object.keys(entries).length > MAX_EXTENSIONS) {
      throw new Error('扩展安装记录无效。')
    }
    // One invalid id or row makes the whole read throw; no row is silently dropped, since the next
    // publish would lose it for good.
    return Object.fromEntries(Object.entries(entries).map(([id, row]) => [extensionId(id), readRow(row)]))
  }

  // Replaces the whole record, so callers must pass the entries they want to keep as well. The
  // beforePublish hook is handed over here and not when a package is stored.
  function publish(entries: InstallEntries): void {
    const bytes = Buffer.from(canonical({ schemaVersion: 1, entries }))
    atomicWrite({ root, destination: statePath, bytes, beforePublish })
  }

  function readPackage(digest: string): VerifiedExtensionPackage {
    if (!isDigest(digest)) throw new Error('扩展内容身份无效。')
    const pkg = verifyPackage(read(packagePath(digest), MAX_PACKAGE_BYTES), trust)
    // A valid signature is not enough: another signed package under this name would pass it, but
    // its digest would differ.
    if (pkg.digest !== digest) throw new Error('扩展内容已变化，已停止加载。')
    return pkg
  }

  /** A copy that is there already is verified, never replaced. */
  function keep(pkg: VerifiedExtensionPackage): VerifiedExtensionPackage {
    ensureFolders()
    const destination = packagePath(pkg.digest)
    if (existsSync(destination)) return readPackage(pkg.digest)
    atomicWrite({ root, destination, bytes: pkg.bytes })
    return pkg
  }

  function currentOf(entries: InstallEntries, id: string): CurrentExtension {
    // The own-property check keeps inherited object names from looking like installed extensions.
    if (!Object.hasOwn(entries, extensionId(id))) throw new Error('扩展尚未安装。')
    const row = entries[id]!
    const pkg = readPackage(row.currentDigest)
    // The record's key and the signed manifest have to name the same extension.
    if (pkg.manifest.id !== id) throw new Error('扩展安装身份不一致。')
    return { ...row, pkg }
  }

  function refuseWhileOpen(id: string): void {
    if (isActive(id)) throw new Error('扩展正在使用，请先关闭其编辑窗口。')
  }

  function install(bytes: Uint8Array): CurrentExtension {
    const pkg = verifyPackage(bytes, trust)
    const entries = readEntries()
    const { id, version } = pkg.manifest
    const row = Object.hasOwn(entries, id) ? entries[id]! : null
    refuseWhileOpen(id)
    if (!row && Object.keys(entries).length >= MAX_EXTENSIONS) throw new Error('当前最多安装64个扩展。')
    // Installing the current package again writes nothing, so its enabled state and its rollback
    // target stay.
    if (row?.currentDigest === pkg.digest) return currentOf(entries, id)
    // The same version with different bytes is refused too, since a comparison of 0 counts as not
    // higher.
    if (row && compareVersions(currentOf(entries, id).pkg.manifest.version, version) >= 0) {
      throw new Error('请选择更高版本的扩展包；旧版本可通过回退恢复。')
    }
    // Storing comes first: if publishing then fails, an unreferenced package file remains, but the
    // record never names a package that was not stored.
    keep(pkg)
    // One step back is remembered. After versions 1, 2 and 3 the row names 3 and 2, and the digest
    // of 1 is no longer recorded. An update keeps the enabled state; a first install starts
    // enabled.
    const installed: InstallRow = {
      currentDigest: pkg.digest,
      previousDigest: row?.currentDigest ?? null,
      enabled: row?.enabled ?? true,
    }
    publish({ ...entries, [id]: installed })
    // The answer is read back from disk, so it reflects the published record and the stored file.
    return currentOf(readEntries(), id)
  }

  function setEnabled(id: string, enabled: unknown): void {
    extensionId(id)
    refuseWhileOpen(id)
    if (typeof enabled !== 'boolean') throw new Error('扩展状态无效。')
    const entries = readEntries()
    // Going through currentOf means that an extension whose package fails verification cannot be
    // switched either way.
    const { currentDigest, previousDigest } = currentOf(entries, id)
    // The row is built from its three fields, because readRow accepts the stored form and the
    // loaded package must not get into it.
    publish({ ...entries, [id]: { currentDigest, previousDigest, enabled } })
  }

  function rollback(id: string): void {
    extensionId(id)
    refuseWhileOpen(id)
    const entries = readEntries()
    const { currentDigest, previousDigest, enabled } = currentOf(entries, id)
    if (previousDigest === null) throw new Error('没有可回退的版本。')
    // The older package is verified before the record changes, so a damaged one leaves the current
    // version in place.
    if (readPackage(previousDigest).manifest.id !== id) throw new Error('回退版本身份不一致。')
    // The digests trade places, so a second rollback returns to the newer version.
    publish({ ...entries, [id]: { currentDigest: previousDigest, previousDigest: currentDigest, enabled } })
  }

  // Failures are caught for each extension, so one damaged package becomes an unavailable row and
  // the others are still listed. A failure to read the record itself happens earlier, in list, and
  // is thrown.
  function rowOf(entries: InstallEntries, id: string): ExtensionRow {
    try {
      const { pkg, enabled, previousDigest } = currentOf(entries, id)
      return { ...pkg.manifest, enabled, canRollback: previousDigest !== null, available: true }
    } catch {
      const description = '扩展文件无法校验，原记录已保留。'
      return { id, title: id, version: '', description, enabled: false, canRollback: false, available: false }
    }
  }

  function list(): ExtensionRow[] {
    const entries = readEntries()
    // Sorting by id makes the order independent of how the record's keys are arranged.
    return Object.keys(entries)
      .toSorted()
      .map((id) => rowOf(entries, id))
  }

  return Object.freeze({
    install,
    setEnabled,
    rollback,
    list,
    current: (id: string) => currentOf(readEntries(), id),
    readPackage,
    /** Keeps a package without installing it. */
    cachePackage: (bytes: Uint8Array) => keep(verifyPackage(bytes, trust)),
  })
}

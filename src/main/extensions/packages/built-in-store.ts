/*
 * Presents the package shipped with the application and the packages a user has installed as one
 * store. The shipped package is read and checked once, when the store is created, and then stays
 * in memory. If that check fails the map is empty, and the reserved id gets an unavailable row
 * instead of stopping the caller. Requests that change the reserved id are refused, while other
 * ids go on to the installed store.
 */
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { ExtensionRow } from '#shared/bridge/extensions.ts'
import { IMAGE_EDITOR_ID, MAX_PACKAGE_BYTES, record } from '#shared/extensions/contract.ts'
import { HEX64_PATTERN, matches, orNull } from '#shared/kit/records.ts'
import { hash, type TrustTable, type VerifiedExtensionPackage, verifyPackage } from './package.ts'
import type { CurrentExtension, ExtensionStore } from './store.ts'

export type BuiltInExtensionStore = ReturnType<typeof createBuiltInExtensionStore>

const PACKAGE_FILE = 'image-editor.kelpex'
const UNAVAILABLE = '内置图片编辑资源无法校验，请修复或更新Corvelune。原工程保持不变。'
const RECORDS_UNREADABLE = ' 原有扩展记录暂不可读，原记录已保留。'

/** The packages that lie in the application's own folder, by id. */
export function loadBuiltIns(directory: string, trust: TrustTable): ReadonlyMap<string, VerifiedExtensionPackage> {
  const catalog = record(JSON.parse(readFileSync(join(directory, 'catalog.json'), 'utf8')), [
    'schemaVersion',
    'entries',
  ])
  const { schemaVersion, entries } = catalog
  if (schemaVersion !== 1 || !Array.isArray(entries) || entries.length !== 1) throw new Error('内置工具目录无效。')
  const { id, file, sha256 } = record(entries[0], ['id', 'file', 'sha256'])
  if (id !== IMAGE_EDITOR_ID || file !== PACKAGE_FILE || !matches(sha256, HEX64_PATTERN)) {
    throw new Error('内置工具身份无效。')
  }
  const path = join(directory, PACKAGE_FILE)
  // The size is taken before reading, so an oversized file is refused without being loaded into
  // memory.
  const { size } = statSync(path)
  if (size < 1 || size > MAX_PACKAGE_BYTES) throw new Error('内置工具文件大小无效。')
  const bytes = readFileSync(path)
  // The catalog pins these exact bytes. A different package with a valid signature would pass
  // verifyPackage but stops here.
  if (hash(bytes) !== sha256) throw new Error('内置工具内容已变化。')
  const pkg = verifyPackage(bytes, trust)
  // The map key comes from the catalog, so it has to agree with the id in the signed manifest.
  if (pkg.manifest.id !== id) throw new Error('内置工具身份不一致。')
  return new Map([[id, pkg]])
}

/** What the application brings and what the user has installed, as one store. */
export function createBuiltInExtensionStore({
  directory,
  trust,
  installed,
}: {
  readonly directory: string
  readonly trust: TrustTable
  readonly installed: ExtensionStore
}) {
  // A failed load becomes an empty map, which builtInRow and current treat as an unavailable
  // editor. The load is not tried again during the life of this store.
  const builtIns = orNull(() => loadBuiltIns(directory, trust)) ?? new Map<string, VerifiedExtensionPackage>()
  const isReserved = (id: unknown) => id === IMAGE_EDITOR_ID

  function builtInRow(): ExtensionRow {
    const shared = { builtIn: true, canRollback: false }
    const pkg = builtIns.get(IMAGE_EDITOR_ID)
    if (pkg) return { ...pkg.manifest, ...shared, enabled: true, available: true }
    const unknown = { id: IMAGE_EDITOR_ID, title: '图片编辑', version: '', description: UNAVAILABLE }
    return { ...unknown, ...shared, enabled: false, available: false }
  }

  function current(id: string): CurrentExtension {
    if (!isReserved(id)) return installed.current(id)
    const pkg = builtIns.get(id)
    if (!pkg) throw new Error(UNAVAILABLE)
    // An edit made with this version can then still be opened after an update.
    installed.cachePackage(pkg.bytes)
    // With no previous digest there is nothing to go back to, in line with rollback refusing this
    // id.
    return { pkg, currentDigest: pkg.digest, previousDigest: null, enabled: true, builtIn: true }
  }

  function list(): ExtensionRow[] {
    const row = builtInRow()
    const others = orNull(() => installed.list())
    // When the installed records cannot be listed, the notice is attached to the built-in row, so
    // the list still has one row to show it on.
    if (!others) return [{ ...row, description: `${row.description}${RECORDS_UNREADABLE}` }]
    // An installed record under the reserved id is dropped, otherwise that id would appear twice.
    return [row, ...others.filter(({ id }) => !isReserved(id))]
  }

  function refuseReserved(id: unknown, sentence: string): void {
    if (isReserved(id)) throw new Error(sentence)
  }

  return Object.freeze({
    current,
    list,
    readPackage: (digest: string): VerifiedExtensionPackage =>
      [...builtIns.values()].find((pkg) => pkg.digest === digest) ?? installed.readPackage(digest),
    install(bytes: Uint8Array): CurrentExtension {
      // The id is taken from verified bytes, so the package is verified here and again inside
      // installed.install.
      refuseReserved(verifyPackage(bytes, trust).manifest.id, '此工具由Corvelune内置提供，随Corvelune更新。')
      return installed.install(bytes)
    },
    setEnabled(id: string, enabled: unknown): void {
      refuseReserved(id, '内置工具默认可用，无需安装或启用。')
      installed.setEnabled(id, enabled)
    },
    rollback(id: string): void {
      refuseReserved(id, '内置工具随Corvelune版本管理。')
      installed.rollback(id)
    },
  })
}

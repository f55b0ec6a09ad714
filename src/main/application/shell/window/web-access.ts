import { fileURLToPath } from 'node:url'
import { isInsideOrSame } from '#main/platform/files/paths.ts'

export interface WebAccessNeeds {
  readonly readServiceAddress: () => string
  /** Where the user's canvases and this application's data lie. Some of it may be on another machine. */
  readonly listOwnFolders: () => readonly string[]
}

export type WebAccess = ReturnType<typeof createWebAccess>

/**
 * What the main page may load from the network. A canvas can come from a stranger: opening it must not tell anybody
 * that it was opened, nor offer the user's logon to a machine that it names.
 */
export function createWebAccess({ readServiceAddress, listOwnFolders }: WebAccessNeeds) {
  const results = new Set<string>()

  function isOwnFile(url: string): boolean {
    try {
      const path = fileURLToPath(url)
      return listOwnFolders().some((folder) => isInsideOrSame(folder, path))
    } catch {
      // Only Windows has paths to other machines.
      return false
    }
  }

  return Object.freeze({
    allows(url: string): boolean {
      if (url.startsWith('file:')) return isOwnFile(url)
      const service = readServiceAddress()
      return results.has(url) || (URL.canParse(service) && new URL(url).origin === new URL(service).origin)
    },
    /** A paid result can lie at an address alone, on any host. */
    admitResult(address: string): void {
      if (URL.canParse(address)) results.add(new URL(address).href)
    },
  })
}

import { failAt } from '#shared/registry/failure.ts'

/** What the system keeps in a canvas's folder for itself never travels. */
export const EXCLUDED_PREFIXES = Object.freeze(
  ['runs', 'cache', 'diagnostics', 'memory', 'backups'].map((folder) => `.tessary/${folder}/`),
)

/** `relativePath` has forward slashes. */
export function refuseManagedPath(relativePath: string, jsonPath?: string): void {
  const lowered = relativePath.toLocaleLowerCase('en-US')
  if (EXCLUDED_PREFIXES.some((prefix) => lowered.startsWith(prefix))) failAt('PORTABLE_REFERENCE_EXCLUDED', jsonPath)
  if (/^\.tessary\/(?!artifacts\/)|^[^/]*\.kelpflow(?:\.json)?$/.test(lowered)) {
    failAt('PORTABLE_REFERENCE_FORBIDDEN_MANAGED', jsonPath)
  }
}

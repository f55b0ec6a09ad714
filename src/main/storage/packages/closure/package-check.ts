/*
 * Compares the paths that packaged canvases name with the entries of a manifest, in both
 * directions and including their kinds. declaredReferences gives one side as a map from path to
 * kind, and entriesByPath gives the other with the workflows taken out. checkMaterial then holds
 * the two against each other. A project passes through one more step, which takes out its single
 * metadata entry first. Each mismatch throws, so a returned list means that both sides agree.
 */
import { failAt } from '#shared/registry/failure.ts'
import type { RegistryOptions } from '#shared/registry/portable-canvas-schema-registry.ts'
import { ordinalCompare, validatePortablePath } from '../../references/portable-paths.ts'
import type { PortableManifestEntry, PortablePackageManifest } from '../container/manifest.ts'
import { mergePortableReferenceKind, referenceLocations } from './reference-locations.ts'

// The reverse of the closure: what the canvases of a package name and what the package holds must be the same.

export type ReferencedPaths = ReadonlyMap<string, string>

/** The files that packaged canvases name, each with its strongest kind. */
export function declaredReferences(payloads: readonly unknown[], validators?: RegistryOptions): ReferencedPaths {
  const declared = new Map<string, string>()
  for (const { object, key, jsonPath, kind, required } of payloads.flatMap((each) =>
    referenceLocations(each, validators),
  )) {
    const value = object[key]
    // An optional reference may be empty or absent and then declares nothing.
    if (typeof value !== 'string' || value === '') {
      if (required) failAt('PORTABLE_CLOSURE_REFERENCE_MISSING', jsonPath)
      continue
    }
    // The form is checked before the place: workflows/canvas.json is a valid path and fails only
    // at the next line.
    const path = validatePortablePath(value)
    if (!path.startsWith('files/')) failAt('PORTABLE_CLOSURE_REFERENCE_UNSCOPED', jsonPath)
    declared.set(path, mergePortableReferenceKind(declared.get(path), kind))
  }
  return declared
}

function entriesByPath(manifest: PortablePackageManifest, workflowPaths: readonly string[]) {
  const entries = new Map<string, PortableManifestEntry>()
  for (const entry of manifest.entries) {
    // The map would otherwise let the later entry replace the earlier one unnoticed.
    if (entries.has(entry.path)) failAt('PORTABLE_CLOSURE_ENTRY_DUPLICATE', entry.path)
    entries.set(entry.path, entry)
  }
  for (const path of workflowPaths) {
    if (entries.get(path)?.kind !== 'workflow') failAt('PORTABLE_CLOSURE_WORKFLOW_ENTRY_INVALID', path)
    // Canvases are not named by references, so a workflow left in the map would count as
    // unreferenced. The removal also makes a workflow path listed twice fail, since the second
    // lookup finds nothing.
    entries.delete(path)
  }
  return entries
}

function checkMaterial(declared: ReferencedPaths, material: ReadonlyMap<string, PortableManifestEntry>): string[] {
  for (const [path, kind] of declared) {
    const entry = material.get(path) ?? failAt('PORTABLE_CLOSURE_ENTRY_MISSING', path)
    if (entry.kind !== kind) failAt('PORTABLE_CLOSURE_ENTRY_KIND', path)
  }
  // The loop above finds what the package lacks; this one finds what it holds without need.
  for (const path of material.keys()) if (!declared.has(path)) failAt('PORTABLE_CLOSURE_ENTRY_UNREFERENCED', path)
  // Sorted, so the answer does not depend on the order in which the canvases name their files.
  return [...declared.keys()].sort(ordinalCompare)
}

/** For a package that is about to be written: no import could read one that fails here. */
export function validatePackagedFiles(referencedPaths: ReferencedPaths, manifest: PortablePackageManifest): void {
  // A canvas manifest names one workflow and a project manifest a list, so only the second goes
  // through the metadata check.
  if (manifest.kind === 'canvas') {
    checkMaterial(referencedPaths, entriesByPath(manifest, [manifest.entry.workflowPath]))
  } else validatePortableProjectClosurePaths(referencedPaths, manifest, manifest.entry.workflowPaths)
}

/** Each answers the paths that are referenced. */
export function validatePortableClosure(
  payload: unknown,
  manifest: PortablePackageManifest,
  workflowPath: string,
  validators?: RegistryOptions,
): readonly string[] {
  return checkMaterial(declaredReferences([payload], validators), entriesByPath(manifest, [workflowPath]))
}

export function validatePortableProjectClosurePaths(
  referencedPaths: ReferencedPaths,
  manifest: PortablePackageManifest,
  workflowPaths: readonly string[],
): readonly string[] {
  if (workflowPaths.length === 0) failAt('PORTABLE_PROJECT_CLOSURE_INVALID')
  const material = entriesByPath(manifest, workflowPaths)
  const metadata = [...material.values()].filter(({ kind }) => kind === 'project-metadata')
  // Exactly one is required: none and two both fail. It is then removed, because no canvas refers
  // to it.
  if (metadata.length !== 1) failAt('PORTABLE_PROJECT_METADATA_COUNT_INVALID')
  material.delete(metadata[0]!.path)
  return checkMaterial(referencedPaths, material)
}

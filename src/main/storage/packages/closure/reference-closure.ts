/*
 * Walks the file references of one or more canvases of the same owner, proves each file and writes
 * its package path into a copy of the canvas. A collector keeps its state across the canvases:
 * digests already computed, items by file identity and items by package path. Each add first drops
 * the strict records that cannot travel whole, then rewrites, removes or compares the remaining
 * references one by one. items is read after the last add, since a later canvas can add files or
 * raise the kind of one already taken. collectPortableClosure is the short way for a single
 * canvas.
 */
import type { ControlledActionValidators } from '#shared/registry/controlled-actions.ts'
import { failAt } from '#shared/registry/failure.ts'
import type { ReferenceKind } from '#shared/registry/fields.ts'
import {
  type DescriptorReference,
  type MutableRecord,
  validateRawAndCloneWorkflowPayloadWithReferences,
} from '#shared/registry/portable-canvas-schema-registry.ts'
import type { RecordPlace } from '#shared/registry/record-check.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { asText, isOneOf } from '#shared/kit/values.ts'
import { sha256 } from '../container/manifest.ts'
import { byPackagePath, collisionKey } from '../../references/portable-paths.ts'
import {
  canonicalFileReference,
  type FileReferenceOptions,
  type KnownFiles,
  portablePathAt,
  type PortableFileReference,
  takeOwnerEvidence,
} from './file-reference.ts'
import {
  isAlias,
  isVacant,
  locationOf,
  mergePortableReferenceKind,
  type PortableReferenceLocation,
} from './reference-locations.ts'

// Which files belong to a canvas that leaves its owner: each proven to lie in the owner's folder, each taken once, and
// a copy of the canvas that names them by their place in the package.

export interface PortableClosureItem {
  /**
   * The first 24 characters of a digest over the owner's and the file's identity. It does not
   * depend on the file's name or content.
   */
  readonly referenceId: string
  readonly owner: string
  readonly sourceRelativePath: string
  readonly packagePath: string
  readonly byteLength: number
  readonly sha256: string
  readonly kind: ReferenceKind
  /**
   * The canonical path on the disk, from which the bytes can be read again later.
   */
  readonly sourcePath: string
  readonly sourceIdentityKey: string
}

export interface PortableClosure {
  readonly clone: MutableRecord
  /** By package path. */
  readonly items: readonly PortableClosureItem[]
}

export interface ClosureRequest extends ControlledActionValidators {
  readonly ownerRoot: string
  readonly storageKind: 'personal' | 'project'
  /**
   * Defaults to files. The package check accepts only references below files/, so canvases
   * collected with another prefix would not pass it.
   */
  readonly packagePrefix?: string
  readonly fileReferenceOptions?: FileReferenceOptions
}

export interface ClosureCollector {
  /** Answers the copy of one more canvas of the owner. */
  readonly add: (rawPayload: unknown) => MutableRecord
  readonly items: () => readonly PortableClosureItem[]
}

/**
 * With one of these codes an optional field is removed and the canvas still travels. Other codes,
 * such as that for a file that changed, stop the collection even when the field is optional.
 */
const OPTIONAL_STRIP_CODES = [
  'PORTABLE_REFERENCE_EXCLUDED',
  'PORTABLE_REFERENCE_EXTERNAL',
  'PORTABLE_REFERENCE_MISSING',
]
/** The layers of an edited picture may lie in the editor's own folder: then the picture travels without them. */
const LEFT_BEHIND_CODES = [...OPTIONAL_STRIP_CODES, 'PORTABLE_REFERENCE_FORBIDDEN_MANAGED']

/**
 * Paths are not compared: two spellings that lead to the same inode with the same content are one
 * file.
 */
const sameFile = (left: PortableFileReference, right: PortableFileReference) =>
  left.identityKey === right.identityKey && left.sha256 === right.sha256 && left.byteLength === right.byteLength

interface CollectedItem extends PortableClosureItem {
  /**
   * Not readonly, because a later reference to the same file can raise it.
   */
  kind: ReferenceKind
  /** Which canvas named it first. */
  readonly canvas: number
}

export function createClosureCollector({
  ownerRoot,
  storageKind,
  packagePrefix = 'files',
  fileReferenceOptions,
  ...validators
}: ClosureRequest): ClosureCollector {
  if (!isOneOf(storageKind, ['personal', 'project'])) failAt('PORTABLE_REFERENCE_OWNER_UNKNOWN')
  const owner = takeOwnerEvidence(ownerRoot)
  const knownFiles: KnownFiles = new Map()
  const byIdentity = new Map<string, CollectedItem>()
  const byCollision = new Map<string, CollectedItem>()
  // Raised at the start of each add, so the first canvas is number 1.
  let canvas = 0

  const prove = (value: unknown, jsonPath: string) =>
    canonicalFileReference(owner, value, jsonPath, { knownFiles, ...fileReferenceOptions })

  function itemFor(file: PortableFileReference, { kind, jsonPath }: PortableReferenceLocation): CollectedItem {
    const known = byIdentity.get(file.identityKey)
    if (known) {
      if (known.sha256 !== file.sha256 || known.byteLength !== file.byteLength) {
        // Within one canvas a new digest means that the file changed during the collection, and
        // the user is told the field. Across canvases it is a conflict over a shared file, and the
        // user is told the file.
        const isOfThisCanvas = known.canvas === canvas
        failAt(
          isOfThisCanvas ? 'PORTABLE_REFERENCE_CHANGED' : 'PORTABLE_PROJECT_SHARED_IDENTITY_CONFLICT',
          isOfThisCanvas ? jsonPath : file.sourceRelativePath,
        )
      }
      known.kind = mergePortableReferenceKind(known.kind, kind)
      return known
    }
    // Checked again with the prefix, because the whole package path has to be portable and not
    // just the part below the owner's folder.
    const packagePath = portablePathAt(`${packagePrefix}/${file.sourceRelativePath}`, jsonPath)
    const key = collisionKey(packagePath)
    const namesake = byCollision.get(key)
    // Here the identity is new but the place is taken: two different files would land on package
    // paths that collide. The number of the canvas again decides which code is raised.
    if (namesake?.canvas === canvas) failAt('PORTABLE_REFERENCE_PACKAGE_COLLISION', jsonPath, packagePath)
    if (namesake) failAt('PORTABLE_PROJECT_SHARED_IDENTITY_CONFLICT', file.sourceRelativePath)
    const item: CollectedItem = {
      referenceId: sha256(`${owner.ownerIdentityKey}\0${file.identityKey}`).slice(0, 24),
      owner: `${storageKind}:${owner.ownerIdentityKey}`,
      sourceRelativePath: file.sourceRelativePath,
      packagePath,
      byteLength: file.byteLength,
      sha256: file.sha256,
      kind,
      sourcePath: file.canonicalPath,
      sourceIdentityKey: file.identityKey,
      canvas,
    }
    byIdentity.set(file.identityKey, item)
    byCollision.set(key, item)
    return item
  }

  function rewrite(reference: DescriptorReference): void {
    const { object, key } = reference
    const location = locationOf(reference, object)
    try {
      object[key] = itemFor(prove(object[key], location.jsonPath), location).packagePath
      // The address still points at the source on this machine, so it must not stay beside the new
      // path.
      if (key === 'filePath') delete object.objectUrl
    } catch (error) {
      if (location.required || !isOneOf(errorCode(error), OPTIONAL_STRIP_CODES)) throw error
      delete object[key]
    }
  }

  function proveAlias({ rawObject, key, jsonPath }: DescriptorReference): void {
    // Both values are read from the raw payload, because filePath in the copy may already hold a
    // package path. The pattern replaces the last part of the JSON path, so a path ending in
    // data.objectUrl ends in data.filePath.
    const original = prove(rawObject.filePath, jsonPath.replace(/[^.]*$/, 'filePath'))
    if (!sameFile(original, prove(rawObject[key], jsonPath))) failAt('PORTABLE_REFERENCE_ALIAS_MISMATCH', jsonPath)
  }

  /** The strict records of which a file cannot come along. */
  function leaveIncomplete(references: readonly DescriptorReference[]): ReadonlySet<RecordPlace> {
    const left = new Set<RecordPlace>()
    for (const { wholeRecord, object, key, jsonPath } of references) {
      // One file that cannot come along settles the fate of the whole record, so its other
      // references need no proof.
      if (!wholeRecord || left.has(wholeRecord)) continue
      try {
        // Only success or failure matters here. The digest stays in the map of known files, so the
        // later rewrite does not read the bytes again.
        prove(object[key], jsonPath)
      } catch (error) {
        if (!isOneOf(errorCode(error), LEFT_BEHIND_CODES)) throw error
        delete wholeRecord.owner[wholeRecord.key]
        left.add(wholeRecord)
      }
    }
    return left
  }

  return Object.freeze<ClosureCollector>({
    add(rawPayload) {
      canvas += 1
      const { clone, references } = validateRawAndCloneWorkflowPayloadWithReferences(rawPayload, validators)
      // Must run before the loop below. It proves the paths as they were written, and a file taken
      // for a record that is dropped afterwards would stay among the items with nothing naming it.
      const left = leaveIncomplete(references)
      for (const reference of references) {
        // The record is already gone from the copy, but its references are still in the list and
        // would bring their files in.
        if (reference.wholeRecord && left.has(reference.wholeRecord)) continue
        if (isVacant(reference)) delete reference.object[reference.key]
        else if (isAlias(reference)) {
          proveAlias(reference)
          delete reference.object[reference.key]
        } else rewrite(reference)
      }
      return clone
    },
    // Gives new objects without the canvas number, so a list handed out earlier does not change
    // when a later add raises a kind.
    items: () => [...byIdentity.values()].map(({ canvas: _, ...item }) => item).sort(byPackagePath),
  })
}

/** What a canvas is called inside a package, whatever it was called before. */
export function nameInPackage(clone: MutableRecord, number: number): { readonly id: string; readonly title: string } {
  // Padded to at least four digits: 7 gives canvas-0007, and 12345 gives canvas-12345.
  const id = `canvas-${String(number).padStart(4, '0')}`
  const workflow = clone.workflow as MutableRecord
  // Changes the copy in place. The title in the copy stays as it is, even when the returned one
  // falls back to the default.
  workflow.id = id
  workflow.fileName = `${id}.kelpflow.json`
  return { id, title: asText(workflow.title) || '画布' }
}

/**
 * Takes fresh evidence of the owner folder for each call, and the only canvas gets the number 1.
 */
export function collectPortableClosure(rawPayload: unknown, request: ClosureRequest): PortableClosure {
  const collector = createClosureCollector(request)
  const clone = collector.add(rawPayload)
  nameInPackage(clone, 1)
  return { clone, items: collector.items() }
}

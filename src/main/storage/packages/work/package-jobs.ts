/*
 * Gathers the heavy package operations in one table, so that a caller can start them by name. The
 * entries share one shape, with the progress callback first and the job's own arguments after it.
 * `performPackageJob` looks a job up and runs it, while the request and message types describe the
 * same call when it crosses to another thread. Argument and result types are derived from the
 * table, so a new entry extends the typed interface by itself.
 */
import { type ContentFileIdentity, stableFileIdentity } from '#main/platform/files/stable-reads.ts'
import { type CarriedFile, collectCarriedFiles } from '../../references/carried-files.ts'
import { copyClosureFiles, type CopyClosureRequest } from '../../references/closure-files.ts'
import { type ReferencedPaths, validatePackagedFiles } from '../closure/package-check.ts'
import { createManifest, type ManifestRequest } from '../container/manifest.ts'
import { assertFreeSpace, writtenPackageSize } from '../container/package-size.ts'
import { readPackageFile } from '../container/package-reader.ts'
import { type OnBytes, writePackageFile } from '../container/package-writer.ts'
import { assembleCanvases, snapshotCanvas } from './assembly.ts'
import { judgeCanvasPackage, stageCanvasPackage, verifyStagedPackage } from './canvas-staging.ts'
import { copyFrames, readCopiedCanvas, writeCopiedCanvas } from './copy-staging.ts'
import { readCanvasHeads } from './project-canvases.ts'
import { judgeProjectPackage, stageProjectPackage, verifyImportedProject } from './project-staging.ts'

// The work that grows with the size of a canvas's files. It runs the same in either thread.

export interface PackageFileEvidence extends ContentFileIdentity {
  readonly packageId: string
}

/** Reads the whole file, as a package and for its digest. */
function packageEvidence(path: string): PackageFileEvidence {
  const { packageId } = readPackageFile(path).manifest
  return { ...stableFileIdentity(path), packageId }
}

function writePackage(
  tempPath: string,
  request: ManifestRequest,
  referencedPaths: ReferencedPaths,
  onBytes: OnBytes,
): PackageFileEvidence {
  const manifest = createManifest(request)
  // References and free space are checked before writing starts, so either failure comes before
  // the package's bytes are written.
  validatePackagedFiles(referencedPaths, manifest)
  assertFreeSpace(tempPath, String(writtenPackageSize(manifest)))
  writePackageFile(tempPath, manifest, request.entries, onBytes)
  // The evidence comes from the finished file, read back, and not from the manifest in memory. A
  // package that the reader rejects therefore never becomes a result.
  return packageEvidence(tempPath)
}

/**
 * Gives a job the table's shape by accepting the callback and dropping it, so such a job reports
 * no bytes while it runs.
 */
const withoutProgress =
  <Args extends unknown[], Value>(job: (...args: Args) => Value) =>
  (_onBytes: OnBytes, ...args: Args) =>
    job(...args)

/**
 * The keys travel as `name` in a request. Arguments and results must survive structured cloning to
 * pass between threads, so they can hold a `Map` but no function; the callback is therefore
 * supplied by the side that runs the job.
 */
export const PACKAGE_JOBS = Object.freeze({
  snapshotCanvas: withoutProgress(snapshotCanvas),
  readCanvasHeads: withoutProgress(readCanvasHeads),
  fileEvidence: withoutProgress((path: string) => stableFileIdentity(path)),
  packageEvidence: withoutProgress(packageEvidence),
  judgeCanvasPackage: withoutProgress(judgeCanvasPackage),
  verifyStagedPackage: withoutProgress(verifyStagedPackage),
  collectCarriedFiles: withoutProgress(collectCarriedFiles),
  // `void` drops what the copier returns, so this job answers `undefined`.
  copyCarriedFiles: (onBytes: OnBytes, request: CopyClosureRequest<CarriedFile>) =>
    void copyClosureFiles({ ...request, onBytes }),
  writeCopiedCanvas: withoutProgress(writeCopiedCanvas),
  readCopiedCanvas: withoutProgress(readCopiedCanvas),
  copyFrames: (onBytes: OnBytes, request: Parameters<typeof copyFrames>[0]) => copyFrames(request, onBytes),
  judgeProjectPackage: withoutProgress(judgeProjectPackage),
  verifyImportedProject: withoutProgress(verifyImportedProject),
  stageProjectPackage: (onBytes: OnBytes, request: Parameters<typeof stageProjectPackage>[0]) =>
    stageProjectPackage(request, onBytes),
  assembleCanvases: (onBytes: OnBytes, request: Parameters<typeof assembleCanvases>[0]) =>
    assembleCanvases(request, onBytes),
  writePackage: (onBytes: OnBytes, tempPath: string, request: ManifestRequest, referencedPaths: ReferencedPaths) =>
    writePackage(tempPath, request, referencedPaths, onBytes),
  stageCanvasPackage: (onBytes: OnBytes, request: Parameters<typeof stageCanvasPackage>[0]) =>
    stageCanvasPackage(request, onBytes),
})

export type PackageJobs = typeof PACKAGE_JOBS
export type PackageJobName = keyof PackageJobs
/**
 * Strips the leading callback, which callers do not pass: for `writePackage` it leaves `[tempPath,
 * request, referencedPaths]`.
 */
type ArgsOf<Job> = Job extends (onBytes: OnBytes, ...args: infer Args) => unknown ? Args : never
export type RunPackageJob = <Name extends PackageJobName>(
  name: Name,
  ...args: ArgsOf<PackageJobs[Name]>
) => Promise<ReturnType<PackageJobs[Name]>>

export interface PackageJobRequest {
  readonly id: number
  readonly name: PackageJobName
  readonly args: readonly unknown[]
}

/**
 * Plain fields instead of the error itself, since structured cloning does not keep an `Error`'s
 * own extra properties such as `canvasPath`.
 */
export interface PackageJobFailure {
  readonly message: string
  readonly code?: string
  /** The place in a canvas that the failure is about, and the copy of that canvas. */
  readonly jsonPath?: string
  readonly canvasPath?: string
}

/**
 * `bytes` is the running total of the job, not the latest step. A `value` or a `failure` ends the
 * job with that id.
 */
export type PackageJobMessage = { readonly id: number } & (
  | { readonly bytes: number }
  | { readonly value: unknown }
  | { readonly failure: PackageJobFailure }
)

/**
 * The cast gives up the check of arguments against the name, so whoever builds the request has to
 * keep the two matched, as `RunPackageJob` demands.
 */
export const performPackageJob = (name: PackageJobName, onBytes: OnBytes, args: readonly unknown[]): unknown =>
  (PACKAGE_JOBS[name] as (onBytes: OnBytes, ...rest: readonly unknown[]) => unknown)(onBytes, ...args)

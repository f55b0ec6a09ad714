/** Below the application's resources. */
export const CODEC_FOLDER = 'image-editor-codec'
/** Reads and writes picture files in a process of its own. */
export const CODEC_PROGRAM = 'tessary-image-codec.mjs'
/** Says what the program beside it was built from and what it runs on. */
export const CODEC_RECORD = `${CODEC_PROGRAM}.build.json`

export interface CodecBuildRecord {
  readonly schemaVersion: 1
  readonly architecture: string
  readonly managedRuntime: 'node'
  readonly sourceSha256: string
  readonly helperSha256: string
}

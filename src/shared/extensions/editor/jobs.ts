// What the image editor asks to have computed. Pixels are RGBA in sRGB, not premultiplied; a mask has one byte a pixel.

import type { SketchParameters, ShadowParameters, ToneAdjustment } from './parameters/types.ts'
import type { BlendMode } from './parameters/blend-modes.ts'

/** From source to output, row by row. */
export type Projection = readonly [number, number, number, number, number, number, number, number, number]

export interface Size {
  readonly width: number
  readonly height: number
}

export interface Box extends Size {
  readonly x: number
  readonly y: number
}

interface Operations {
  readonly tone: { readonly parameters: ToneAdjustment; readonly inputs: 'pixels' | 'mask?' }
  /** `pixels` lie below `layer`. */
  readonly merge: {
    readonly parameters: { readonly blend: BlendMode; readonly opacity: number; readonly clipping: boolean }
    readonly inputs: 'pixels' | 'layer' | 'mask?'
  }
  readonly mask: { readonly parameters: { readonly inverted: boolean }; readonly inputs: 'pixels' | 'mask' }
  readonly warp: { readonly parameters: Size & { readonly projection: Projection }; readonly inputs: 'pixels' }
  readonly resample: { readonly parameters: Size; readonly inputs: 'pixels' }
  /** `left` and `top` are the source's place in the output. */
  readonly shadow: {
    readonly parameters: Size & { readonly left: number; readonly top: number; readonly shadow: ShadowParameters }
    readonly inputs: 'pixels'
  }
  readonly sketch: { readonly parameters: SketchParameters; readonly inputs: 'pixels' }
  readonly heal: { readonly parameters: { readonly seed: number }; readonly inputs: 'pixels' | 'mask' }
  readonly proof: { readonly parameters: { readonly profileLength: number }; readonly inputs: 'pixels' | 'profile' }
  /** `marks` is a mask: 0 leaves open, 1 keeps, 2 removes. */
  readonly cutout: { readonly parameters: { readonly box: Box }; readonly inputs: 'pixels' | 'marks?' }
}

export type EditorOperation = keyof Operations

type InputsOf<Names extends string> = {
  readonly [Name in Names as Name extends `${infer Bare}?` ? Bare : Name]: Name extends `${string}?`
    ? ArrayBuffer | null
    : ArrayBuffer
}

/** As it crosses the bridge. */
export type ImageEditorJob<Operation extends EditorOperation = EditorOperation> = {
  readonly [Name in Operation]: Size & {
    readonly protocol: 'tessary-image-editor-job-v1'
    readonly requestId: string
    readonly revision: number
    readonly operation: Name
    readonly parameters: Operations[Name]['parameters']
    readonly inputs: InputsOf<Operations[Name]['inputs']>
  }
}[Operation]

/** `memoryBytes` is what the job needs while it runs: inputs, output and working buffers. */
export type CleanedEditorJob<Operation extends EditorOperation = EditorOperation> = ImageEditorJob<Operation> & {
  readonly memoryBytes: number
}

export interface EditorJobResult extends Size {
  readonly requestId: string
  readonly revision: number
  readonly bytes: ArrayBuffer
}

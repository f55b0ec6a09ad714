/** The part of the colour library that print previews use. The library itself brings no types. */
declare module 'lcms-wasm' {
  export const INTENT_PERCEPTUAL: number
  export const INTENT_RELATIVE_COLORIMETRIC: number
  export const TYPE_RGBA_8: number
  export const cmsFLAGS_BLACKPOINTCOMPENSATION: number
  export const cmsFLAGS_COPY_ALPHA: number
  export const cmsFLAGS_SOFTPROOFING: number
  export const cmsSigCmykData: number
  export function instantiate(options: { readonly wasmBinary: Uint8Array }): Promise<{
    readonly HEAPU8: Uint8Array
    _malloc(bytes: number): number
    ccall(name: string, returns: 'number', types: readonly 'number'[], values: readonly number[]): number
  }>
}

/*
 * Publishes the SDK as a global `TessaryExtension` that scripts cannot reassign.
 */
import { createExtensionSdk } from './sdk.ts'

Object.defineProperty(globalThis, 'TessaryExtension', { value: createExtensionSdk(window), enumerable: true })

import type { TrustTable } from './package.ts'

/** Put in by the build. */
declare const EXTENSION_TRUST: TrustTable | undefined

/** Whose packages may be installed. */
export const trust: TrustTable = Object.freeze(typeof EXTENSION_TRUST === 'undefined' ? {} : EXTENSION_TRUST)

/*
 * Turns a protocol id into the core that the image-run validators take as their first argument. It
 * joins the general value rules with the settings of that version, and gives failures a code that
 * starts with IMAGE_RUN_.
 */
import { codedError } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { createValueRules } from '../value-rules.ts'

export const IMAGE_RUN_PROTOCOLS = Object.freeze(['image-run-v1', 'image-run-v2'] as const)

export type ImageRunProtocol = (typeof IMAGE_RUN_PROTOCOLS)[number]
export type ImageCore = ReturnType<typeof createImageCore>

/** All that tells the two versions apart, besides their ids. A funded run is paid from the assistant's model task. */
const VERSIONS = {
  'image-run-v1': {
    identity: 'owner-app-clientRunId',
    isFunded: false,
    path: '/runtime/image-runs',
    quoteHeader: 'X-Tessary-Image-Quote',
  },
  'image-run-v2': {
    identity: 'owner-app-version-clientRunId',
    isFunded: true,
    path: '/runtime/v2/image-runs',
    quoteHeader: 'X-Tessary-Image-Quote-V2',
  },
}

const MAX_ID_LENGTH = 128

/**
 * The never return type lets callers write `return fail()` in a function that returns a value.
 */
export function fail(reason = 'CONTRACT'): never {
  throw codedError(`IMAGE_RUN_${reason}`)
}

export function createImageCore(protocol: unknown) {
  if (!isOneOf(protocol, IMAGE_RUN_PROTOCOLS)) return fail('PROTOCOL')
  const rules = createValueRules({
    // Drops whatever reason the value rules pass, so a failed basic rule ends as
    // IMAGE_RUN_CONTRACT.
    fail: () => fail(),
    digestLabel: `tessary-${protocol}`,
    digestDomains: ['request', 'quote', 'result'],
    shortTimes: true,
    idPattern: /^(?!\.\.?$)[A-Za-z0-9._:-]+$/,
  })
  const id = (value: unknown) => rules.id(value, MAX_ID_LENGTH)
  // The members after the spreads win, so this fail and the id with its length cap replace those
  // of the value rules.
  return Object.freeze({ ...rules, ...VERSIONS[protocol], PROTOCOL: protocol, fail, id })
}

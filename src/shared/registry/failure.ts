import type { CodedError } from '#shared/kit/errors.ts'

export type RegistryFailure = CodedError & { readonly jsonPath: string }

/** A failure names the value that it is about, so that the user can be told which node it was. */
export function failAt(code: string, jsonPath = '', detail = ''): never {
  const message = code + (jsonPath && ` at ${jsonPath}`) + (detail && `: ${detail}`)
  throw Object.assign(new Error(message), { code, jsonPath })
}

export type FailAt = typeof failAt

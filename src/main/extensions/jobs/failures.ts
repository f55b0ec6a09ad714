/**
 * Gives an Error a code for programs to read beside its sentence; failJob throws what jobFailure
 * builds.
 */
export function jobFailure(code: string, sentence: string): Error & { readonly code: string } {
  return Object.assign(new Error(sentence), { code })
}

export function failJob(code: string, sentence: string): never {
  throw jobFailure(code, sentence)
}

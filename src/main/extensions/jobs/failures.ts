export function jobFailure(suffix: string, sentence: string): Error & { readonly code: string } {
  return Object.assign(new Error(sentence), { code: `EDITOR_JOB_${suffix}` })
}

export function failJob(suffix: string, sentence: string): never {
  throw jobFailure(suffix, sentence)
}

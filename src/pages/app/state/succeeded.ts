/** The answer of a request that went well; a failure is thrown with its sentence. */
export function succeeded<Answer extends { readonly ok: boolean; readonly error?: string }>(
  answer: Answer,
): Exclude<Answer, { readonly ok: false }> {
  if (!answer.ok) throw new Error(answer.error)
  return answer as Exclude<Answer, { readonly ok: false }>
}

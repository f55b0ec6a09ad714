/**
 * Throws an error whose message and code are the same: failTask('RUN_MISSING') gives
 * HARNESS_TASK_RUN_MISSING.
 */
export function failTask(reason: string): never {
  const code = `HARNESS_TASK_${reason}`
  throw Object.assign(new Error(code), { code })
}

import type { ChildProgram } from '#desktop/child-programs.ts'

/** Each runs as soon as it is loaded, and serves the one job that its parent sends. */
const PROGRAMS: Readonly<Partial<Record<ChildProgram, () => Promise<unknown>>>> = {
  cutout: async () => (await import('./jobs/cutout/cutout-child.ts')).serveCutout(),
}

/** Never a path: a name that is not in the table ends the process with a failure. */
export async function runChildProgram(name: string): Promise<void> {
  const load = Object.hasOwn(PROGRAMS, name) ? PROGRAMS[name as ChildProgram] : undefined
  if (!load) process.exit(1)
  await load()
}

// What the system starts: the application, or one of the programs that it starts itself. A child loads nothing else.
import { childProgramOf } from '#desktop/child-programs.ts'

const name = childProgramOf(process.argv)
if (name === null) await import('./main.ts')
else await (await import('./extensions/child-programs.ts')).runChildProgram(name)

// What the system starts: the application, one of the programs that it starts itself, or the window that is there while
// an update is installed. Neither of the last two loads anything else, or touches what belongs to the application.
import { childProgramOf } from '#desktop/child-programs.ts'
import { readUpdateWindowOptions } from './application/shell/launch/launch-options.ts'

const name = childProgramOf(process.argv)
const updateWindow = readUpdateWindowOptions(process.argv)
if (name !== null) await (await import('./extensions/child-programs.ts')).runChildProgram(name)
else if (updateWindow) (await import('./updates/window/run.ts')).runUpdateWindow(updateWindow)
else await import('./main.ts')

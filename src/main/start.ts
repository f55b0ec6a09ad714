// What the system starts: the application, one of the programs that it starts itself, the window that is there while an
// update is installed, or a measurement. None of the last three loads the rest, or touches what belongs to it.
import { childProgramOf } from '#desktop/child-programs.ts'
import { readUpdateWindowOptions } from './application/shell/launch/launch-options.ts'
import { readLaunch } from './application/shell/launch/launch.ts'

const name = childProgramOf(process.argv)
const updateWindow = readUpdateWindowOptions(process.argv)
if (name !== null) await (await import('./extensions/child-programs.ts')).runChildProgram(name)
else if (updateWindow) (await import('./updates/window/run.ts')).runUpdateWindow(updateWindow)
else {
  const launch = readLaunch(process.argv)
  if (launch.canvasPerformance) await (await import('./measure.ts')).measure(launch, launch.canvasPerformance)
  else await import('./main.ts')
}

/*
 * Asks the desktop bridge which measurement is wanted, runs it with the shared producers and hands
 * the result back; without a context for either kind it does nothing.
 */
import '#pages/ui/base.css'
import { desktop } from '#pages/bridge/desktop.ts'
import { PRODUCERS } from './all-producers.ts'
import { openMeasuredCanvas } from './application/open-canvas.tsx'
import { measureStandard, measureV3 } from './runner.ts'

async function start(): Promise<void> {
  const main = desktop()
  const standard = await main.getCanvasPerformanceTestContext()
  const v3 = standard ? null : await main.getCanvasV3PerformanceTestContext()
  if (standard) {
    // Passed on as a function, so the runner decides when the canvas is opened.
    const open = () => openMeasuredCanvas(main, standard)
    await main.finishCanvasPerformanceTest(await measureStandard(standard, open, PRODUCERS))
  }
  if (v3) {
    const open = () => openMeasuredCanvas(main, v3)
    await main.finishCanvasV3PerformanceTest(await measureV3(v3, open, PRODUCERS))
  }
}

void start()

/*
 * Works out the title and address of the main page from the launch. A self-test takes precedence
 * over a measurement in both the title and the parameters.
 */
import { builtPageUrl, type Installation } from '#main/platform/installation.ts'
import { PRODUCT_TITLE, type Launch } from '../launch/launch.ts'

export function mainWindowTitle({ selfTest, canvasPerformance }: Launch): string {
  if (selfTest) return 'Tessary Hub Self Test'
  return canvasPerformance ? `Tessary Hub Performance · ${canvasPerformance.scenarioId}` : PRODUCT_TITLE
}

/** Self-tests and measurements always run on a built page, and a measurement on its own. */
export function mainPageUrl(installation: Pick<Installation, 'root' | 'devServerUrl'>, launch: Launch): string {
  const document = launch.canvasPerformance ? 'measuring.html' : 'index.html'
  // The development server is used in a normal launch that has one; otherwise the address is that
  // of the built document.
  const url = new URL((launch.isNormal && installation.devServerUrl) || builtPageUrl(installation, document))
  for (const [name, value] of Object.entries(pageParameters(launch))) url.searchParams.set(name, value)
  return url.href
}

function pageParameters({ selfTest, canvasPerformance: measured }: Launch): Record<string, string> {
  if (selfTest) return { selfTest: selfTest.mode }
  if (!measured) return {}
  // Spreading a false condition adds nothing, so the grid and mini-map entries exist for v3
  // surfaces alone. The order here is the order in the address, and the window test compares that
  // whole query string.
  return {
    ...(measured.mode === 'long-memory' && { canvasPerformanceMode: measured.mode }),
    ...(measured.surfaceKind === 'v3' && {
      canvasPerformanceGrid: measured.gridSnapEnabled ? 'on' : 'off',
      canvasPerformanceMiniMap: measured.miniMapVisible ? 'on' : 'off',
    }),
    canvasPerformanceRuns: String(measured.runs),
    canvasPerformanceTest: measured.scenarioId,
  }
}

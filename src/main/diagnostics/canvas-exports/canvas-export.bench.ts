import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Benchmark, longestStall } from '#shared/kit/benchmark.ts'
import { pause } from '#shared/kit/waiting.ts'
import { updateProjectFile } from '#main/storage/projects/metadata-folder.ts'
import { putFile, testCanvas } from '#main/storage/projects/testing.ts'
import { createCanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { Sender } from '#main/storage/grants/types.ts'
import type { SafeDiagnosticsCaptureCandidate } from '#shared/diagnostics/capture.ts'
import { createLedgerAccess } from '../ledger/safe-ledger.ts'
import { STAGES } from '../ledger/types.ts'
import { createSafeDiagnosticsMainRuntime } from './main-runtime.ts'

const FILE = 'a.kelpflow.json'
const ROUNDS = 20
const STALL_LIMIT_MS = 100
const TIMELINE_BYTES = 512 * 1024

/** Opens a canvas of 20 MB with a full ledger, and exports its diagnostics as its page does. */
const benchmark: Benchmark = async () => {
  // The system's temporary folder can itself be a link, as on macOS, so the root is resolved to
  // its real path before anything is derived from it.
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  try {
    // 'rain, ' has 6 characters, so each text has 1,020 and 20,000 nodes come to about 20.4 MB
    // before ids and JSON syntax.
    const nodes = Array.from({ length: 20_000 }, (_, index) => ({ id: `node-${index}`, text: 'rain, '.repeat(170) }))
    putFile(join(root, FILE), testCanvas('a', { v2Canvas: { nodes } }))
    updateProjectFile(root)
    const userData = `${root}-user-data`
    mkdirSync(userData)
    const storage = createCanvasStorageRuntime({ assertVerifiedProjectRoot: () => root })
    const page: Sender = { id: 1, on: () => () => undefined, isDestroyed: () => false }
    const { storageActivationId: activationId } = storage.prepareProjectActivation({ sender: page }, root, FILE)
    const { grantId } = storage.authority.activateIssued(page, { activationId })

    const openLedger = createLedgerAccess()
    // Forty attempts are the most that the ledger schema admits; a forty-first is refused.
    for (let attempt = 0; attempt < 40; attempt += 1) {
      const about = {
        storageKind: 'project',
        workflowId: 'a',
        nodeId: `node-${attempt}`,
        generationAttemptId: `${attempt}`,
      }
      // Every attempt gets every stage, whether or not a real run could pass through them all,
      // because the amount of evidence matters here and not the verdict.
      const events = STAGES.map((stage) => ({ ...about, stage, status: 'succeeded', reasonCode: 'NONE' }))
      openLedger(root).recordGenerationEvents(events.slice(0, 8))
      openLedger(root).recordGenerationEvents(events.slice(8))
    }
    // 512 KiB / 64 gives 8,192 events. Each takes about 53 bytes as JSON, so the timeline comes to
    // some 434 KB and stays below the constant.
    const timeline = { events: Array.from({ length: TIMELINE_BYTES / 64 }, () => ({ stage: 'x'.repeat(40) })) }
    const { broker } = createSafeDiagnosticsMainRuntime({
      storage,
      openLedger,
      readAssistantMaterial: () => ({ availability: 'recorded', evidenceTruncated: false, timeline, summary: [] }),
      readBuildMetadata: () => ({ buildCommit: '0'.repeat(40), buildDirty: true }),
      appVersion: '1.0.0',
      system: { showInFolder: async () => {} },
      application: {
        folder: () => userData,
        versions: () => ({ runtime: '', webEngine: '', scriptEngine: '' }),
        isHardwareAccelerated: () => true,
      },
    })
    // The first 40 of these name attempts that the ledger holds; the other 1,960 make the search
    // through the nodes longer.
    const imageNodes = Array.from({ length: 2_000 }, (_, index) => ({
      nodeId: `node-${index}`,
      generationAttemptId: `${index}`,
      runStatus: 'success' as const,
      inputChanged: false,
    }))
    async function capture(): Promise<void> {
      // Each round needs its own begin, since the candidate must carry the boundary that belongs
      // to its token.
      const { captureToken, captureBoundary } = await broker.begin(page, { rootGrantId: grantId })
      const candidate: SafeDiagnosticsCaptureCandidate = {
        schemaVersion: 1,
        captureBoundary,
        semanticRevisionBefore: 1,
        semanticRevision: 1,
        semanticRevisionAfter: 1,
        mountKey: 'mount',
        scopeKey: 'project:a',
        nodeCount: nodes.length,
        edgeCount: 0,
        imageNodes,
      }
      // With feedback the runtime takes the local feedback path and does not write an archive into
      // the canvas root.
      const feedback = { schemaVersion: 1, category: 'canvas', occurredAt: '', description: 'slow', steps: '' }
      await broker.complete(page, { captureToken, candidate, feedback })
    }

    /** The loop has to turn before and after, or its longest stop is not seen. */
    async function exportOnce(): Promise<void> {
      await pause(5)
      await capture()
      await pause(5)
    }

    let longest = 0
    // The maximum is kept and not the mean: rounds of 12, 95 and 30 ms count as 95, since one long
    // stop is what a user would notice.
    for (let round = 0; round < ROUNDS; round += 1) longest = Math.max(longest, await longestStall(exportOnce))
    rmSync(userData, { recursive: true })
    return [
      {
        name: "an export of a 20 MB canvas's diagnostics holds the main loop, against what nobody notices",
        value: longest,
        baseline: STALL_LIMIT_MS,
        limit: 1,
      },
    ]
  } finally {
    rmSync(root, { recursive: true })
  }
}

export default benchmark

/*
 * Tests the checks that judge measured evidence: link drags, memory after long browsing, and media
 * that leave the view and return. Each group has builders that make evidence which passes, often
 * exactly at its limits, and the cases override single parts to show what tips the result. The
 * builders derive sums and differences from the same input, so a changed count does not also break
 * the arithmetic by accident. Contradictions are therefore put in on purpose, by overriding a
 * derived part.
 */
import { describe, expect, it } from 'vitest'
import {
  CONNECTION_PREVIEW_FRAME_COUNTS,
  CONNECTION_PREVIEW_GESTURE_BOUNDARIES,
  CONNECTION_PREVIEW_POINTER_MOVE_COUNTS,
  CONNECTION_PREVIEW_ROUTE_COUNTS,
  GROUP_PREVIEW_CONTRACT,
  hasValidConnectionPreviewPerformanceEvidence,
  validateConnectionPreviewPerformanceCompletion,
} from './connection-preview-checks.ts'
import { expectedLongMemorySummary, validateLongMemoryCompletion } from './long-memory.ts'
import { readMediaLifecycleEvidence, validateMediaLifecycleCompletion } from './media-lifecycle-checks.ts'
import { CONNECTION_TRACE_COUNTERS } from './standard-report.ts'

type Changes = Readonly<Record<string, unknown>>

describe('the evidence of link drags', () => {
  // Sits on the limits: 240 moves are required exactly, 160 flushes and 100 root renders are the
  // most allowed, and 40 snaps the least. Counters not named here become 0 in trace.
  const DELTA: Readonly<Record<string, number>> = {
    acceptedPointerUpdates: 240,
    pointerMoveInputs: 240,
    previewRenders: 160,
    previewRafRequests: 160,
    previewRafFlushes: 160,
    snapTargetTransitions: 40,
    workspaceRootRenders: 100,
  }

  // Builds a trace whose ends agree with its difference. Starting at 7 rather than 0 shows that
  // the difference is judged and not the end value: 240 accepted updates run from 7 to 247.
  function trace(changes: Readonly<Record<string, number>> = {}) {
    const counters = (valueOf: (name: string) => number) =>
      Object.fromEntries(CONNECTION_TRACE_COUNTERS.map((name) => [name, valueOf(name)]))
    // The changes go in before the end is worked out, so a changed counter is refused for its size
    // and not for bad subtraction. A name that is no trace counter, such as "more", lands in delta
    // alone and breaks its key set.
    const delta = { ...counters((name) => DELTA[name] ?? 0), ...changes }
    return { start: counters(() => 7), end: counters((name) => 7 + delta[name]!), delta }
  }

  // The script revision and the plain numbers are written out rather than imported, so changing
  // such a constant in the checks makes these tests fail. Changes come last and replace a whole
  // top-level member; nested records have to be spread by the caller.
  const evidence = (changes: Changes = {}) => ({
    schemaVersion: 1,
    scriptRevision: '030-connection-preview-v2',
    observationKind: 'automatic',
    gestureCount: 20,
    pointerMoveCount: 240,
    quiescenceMs: 260,
    routeFixtureReady: true,
    frameCounts: CONNECTION_PREVIEW_FRAME_COUNTS,
    gestureBoundaries: CONNECTION_PREVIEW_GESTURE_BOUNDARIES,
    pointerMoveCounts: CONNECTION_PREVIEW_POINTER_MOVE_COUNTS,
    routeCounts: CONNECTION_PREVIEW_ROUTE_COUNTS,
    animationFrames: 204,
    durationMs: 3400,
    completed: true,
    graphUnchanged: true,
    graphSignatures: { start: 'sha256-1', end: 'sha256-1' },
    renderTrace: trace(),
    groupPreviewContract: GROUP_PREVIEW_CONTRACT,
    ...changes,
  })

  it('is proven with every count at its limit', () => {
    // An unknown member at the top is tolerated, whereas the same addition inside a count record
    // or a trace is refused below.
    expect(hasValidConnectionPreviewPerformanceEvidence(evidence({ more: 1 }))).toBe(true)
  })

  const { total: _total, ...withoutTotal } = CONNECTION_PREVIEW_FRAME_COUNTS
  // Each row departs from the accepted evidence in one top-level member. Flushes and requests rise
  // to 161 together so that they still balance and only the limit of 160 is broken; raising
  // requests alone breaks the balance instead. The row with edgeDraws joins the difference of one
  // trace to the ends of another. Empty signatures are equal to each other, so it is their
  // emptiness that is refused.
  it.each<[string, Changes]>([
    ['a write of the draft', { renderTrace: trace({ draftSyncs: 1 }) }],
    ['a new link', { renderTrace: trace({ relationshipWrites: 1 }) }],
    ['too few snaps', { renderTrace: trace({ snapTargetTransitions: 39 }) }],
    ['a frame too many', { renderTrace: trace({ previewRafFlushes: 161, previewRafRequests: 161 }) }],
    ['a frame that is not accounted for', { renderTrace: trace({ previewRafRequests: 161 }) }],
    ['a component state that follows the pointer', { renderTrace: trace({ pointerStateCommits: 1 }) }],
    ['too many commits', { renderTrace: trace({ workspaceRootRenders: 101 }) }],
    ['a difference that its ends do not have', { renderTrace: { ...trace(), delta: trace({ edgeDraws: 1 }).delta } }],
    ['one counter more', { renderTrace: trace({ more: 0 }) }],
    ['one frame count more', { frameCounts: { ...CONNECTION_PREVIEW_FRAME_COUNTS, more: 0 } }],
    ['one frame count less', { frameCounts: withoutTotal }],
    ['empty signatures', { graphSignatures: { start: '', end: '' } }],
    ['two answers to one frame', { groupPreviewContract: { ...GROUP_PREVIEW_CONTRACT, snapNotifications: 2 } }],
    ['an infinite time', { durationMs: Infinity }],
  ])('is refused with %s', (_, changes) => {
    expect(hasValidConnectionPreviewPerformanceEvidence(evidence(changes))).toBe(false)
  })

  it('of the earlier script counts only where that is allowed, and needs no more than the common counts', () => {
    // Breaks three rules of the current script at once: no flushes against 160 requests, 240 state
    // commits, and no group contract. The common counts stay intact, which is all that the earlier
    // script is held to.
    const earlier = evidence({
      scriptRevision: '029-connection-preview-v1',
      groupPreviewContract: undefined,
      renderTrace: trace({ previewRafFlushes: 0, pointerStateCommits: 240 }),
    })
    // Without the option the revision itself is refused, before any count is read.
    expect(hasValidConnectionPreviewPerformanceEvidence(earlier)).toBe(false)
    expect(hasValidConnectionPreviewPerformanceEvidence(earlier, { allowBaselineRevision: true })).toBe(true)
  })

  const NAME = 'connectionPreviewMeasured'
  // Called without an argument it leaves the member undefined, which differs from null: an early
  // report of the measured scenario may have either, while a scenario that does not measure must
  // have null unless the legacy allowance applies and there is no verdict.
  const run = (connectionPreviewPerformance?: unknown) => ({ connectionPreviewPerformance })
  // The columns are the title, the report, its scenario, the legacy allowance and the exact errors
  // in their order. The second row has one good run and one null run, so the message has to name
  // index 1. The last two rows differ in the verdict: claiming one makes an early report answer
  // for its runs, and without it the same runs pass.
  it.each<[string, Changes, string, boolean, readonly string[]]>([
    [
      'without the required check',
      { verdicts: { [NAME]: 'pass' }, runs: [run(evidence())] },
      'planning-100-v1',
      false,
      [`requiredChecks must include ${NAME} for planning-100-v1`],
    ],
    [
      'with evidence that proves nothing',
      { requiredChecks: [NAME], verdicts: { [NAME]: 'fail' }, runs: [run(evidence()), run(null)] },
      'planning-100-v1',
      false,
      [
        `verdicts.${NAME} must equal pass for planning-100-v1`,
        'runs[1].connectionPreviewPerformance must complete the isolated 20 gesture / 240 pointer-move probe without changing the graph',
      ],
    ],
    ['of an early time', { runs: [run()] }, 'planning-100-v1', true, []],
    [
      'of an early time, with evidence that it does not declare',
      { runs: [run(evidence())] },
      'planning-100-v1',
      true,
      [`runs[0].connectionPreviewPerformance requires the ${NAME} report declaration`],
    ],
    [
      'of another scenario that claims to have measured',
      { verdicts: { [NAME]: 'pass' }, runs: [{}] },
      'planning-30-v1',
      true,
      [
        `verdicts.${NAME} must equal unmeasured for planning-30-v1`,
        'runs[0].connectionPreviewPerformance must equal null for planning-30-v1',
      ],
    ],
    ['of another scenario, of an early time', { runs: [{}] }, 'planning-30-v1', true, []],
  ])('is judged in a report %s', (_, report, scenarioId, allowLegacy, errors) => {
    const judged = validateConnectionPreviewPerformanceCompletion({ report, scenarioId, allowLegacy })
    // The expected flag can be the opposite of allowLegacy only because the strict rows all use
    // the measuring scenario and no legacy row declares the check for it. A legacy row that does
    // declare it would need an expectation of its own.
    expect(judged).toEqual({ declaresConnectionPreview: !allowLegacy, errors })
  })
})

describe('the memory after long browsing', () => {
  // What a case may change about one round; whatever it leaves out keeps a value with which the
  // round passes.
  interface Round {
    readonly browseMs?: number
    readonly firstMs?: number
    readonly count?: number
    readonly stepMs?: number
    readonly stable?: number
    readonly idle?: number
    readonly idleAtMs?: number
    readonly processId?: number
    readonly member?: string
  }

  // By default 21 browsing samples lie 1 s apart from 100,000 to 120,000 ms, so they span exactly
  // 20 s. The resting sample at 150,500 ms comes exactly 30 s after the measurement's end at
  // 120,500, and its 120 bytes against 100 give a ratio of 1.2.
  function round(settings: Round = {}) {
    const { browseMs = 120_000, firstMs = 100_000, count = 21, stepMs = 1000, stable = 100, idle = 120 } = settings
    const { idleAtMs = 150_500, processId = 7, member = 'rendererPrivateBytes' } = settings
    // The byte count is stored under a computed name, so one builder serves both private bytes and
    // the resident set.
    const sample = (atMs: number, bytes: number, sampleKind: string) => ({
      atMs,
      rendererProcessId: processId,
      [member]: bytes,
      sampleKind,
    })
    const browsing = Array.from({ length: count }, (_, index) => sample(firstMs + index * stepMs, stable, 'browse'))
    return {
      interactionScript: {
        panZoomDurationMs: browseMs,
        idleDurationMs: 30_000,
        measurementDurationMs: 120_500,
        panZoomFrames: 1200,
      },
      capture: { memorySamples: [...browsing, sample(idleAtMs, idle, 'idle-final')] },
    }
  }

  // The environment names process 7, the one that the samples must come from. Two rounds that
  // agree on process 8 are therefore still unmeasured.
  const report = (...runs: readonly unknown[]) => ({ environment: { renderer: { memory: { processId: 7 } } }, runs })
  const verdictOf = (...runs: readonly unknown[]) => expectedLongMemorySummary(report(...runs)).verdict

  // The rows isolate one condition each. Nineteen samples 1.2 s apart span 21.6 s, so only their
  // number falls short; twenty samples 1 s apart span 19 s, so only their span does. Starting at
  // 101,000 ms puts the last sample at 121,000, one second past the browsing, where it still
  // counts. One millisecond later it drops out and leaves 20 samples over 19 s. An idle value just
  // above 120 is measured but fails, which is different from unmeasured.
  it.each<[string, string, readonly unknown[]]>([
    ['passes at the limit', 'pass', [round(), round()]],
    ['fails above it', 'fail', [round(), round({ idle: 120.000_01 })]],
    ['needs 20 samples', 'unmeasured', [round({ count: 19, stepMs: 1200, firstMs: 95_000 }), round()]],
    ['needs them over 20 s', 'unmeasured', [round({ count: 20 }), round()]],
    ['needs two minutes of browsing', 'unmeasured', [round({ browseMs: 119_999 }), round()]],
    ['counts a sample one second later', 'pass', [round({ firstMs: 101_000 }), round()]],
    ['counts none after that', 'unmeasured', [round({ firstMs: 101_001 }), round()]],
    ['needs 30 s of rest', 'unmeasured', [round(), round({ idleAtMs: 150_499 })]],
    ['needs one process', 'unmeasured', [round(), round({ processId: 8 })]],
    ['needs the process that was measured', 'unmeasured', [round({ processId: 8 }), round({ processId: 8 })]],
    ['takes the resident set instead', 'pass', Array(2).fill(round({ member: 'rendererResidentSetBytes' }))],
    ['compares like with like', 'unmeasured', [round(), round({ member: 'rendererResidentSetBytes' })]],
    ['needs a second round', 'unmeasured', [round()]],
    ['ignores a third', 'pass', [round(), round(), round({ idle: 999 })]],
  ])('%s', (_, verdict, runs) => {
    expect(verdictOf(...runs)).toBe(verdict)
  })

  it('is the middle of all that was measured', () => {
    // Starts one second earlier with one sample more, so the browsing samples cover 21 s instead
    // of 20.
    const run = round({ count: 22, firstMs: 99_000 })
    // The 22 browsing samples get 0 to 210 and the resting one 220. The middle pair, 100 and 110,
    // gives 105. Counting the resting sample, or only the last 20 s of browsing, would give 110.
    const samples = run.capture.memorySamples.map((sample, index) => ({ ...sample, rendererPrivateBytes: index * 10 }))
    const { rounds } = expectedLongMemorySummary(report({ ...run, capture: { memorySamples: samples } }))
    expect(rounds[0]?.stableValueBytes).toBe(105)
  })

  it('is held against what the runs prove', () => {
    const proven = report(round(), round())
    const longMemory = expectedLongMemorySummary(proven)
    // Starts from the summary that the runs prove and changes only the claim, so an error can come
    // from nothing but the difference between the two.
    const claim = (changes: Changes) =>
      validateLongMemoryCompletion(
        { ...proven, longMemory: { ...longMemory, ...changes }, verdicts: { longMemoryStable: 'pass' } },
        'long-memory',
      )
    expect(claim({})).toEqual([])
    expect(claim({ ratio: 1 })).toEqual(['longMemory.ratio must equal what the runs prove'])
    // The first round is left as proven, so the error has to point to the second one and to the
    // member within it.
    expect(claim({ rounds: [longMemory.rounds[0], { ...longMemory.rounds[1], memorySamples: [] }] })).toEqual([
      'longMemory.rounds[1].memorySamples must equal what the runs prove',
    ])
    // In another scenario the mere presence of a summary is one error, even though its figures are
    // right; without one there is nothing to tell.
    expect(validateLongMemoryCompletion({ longMemory }, 'standard')).toHaveLength(1)
    expect(validateLongMemoryCompletion({}, 'standard')).toEqual([])
  })
})

describe('the evidence of media that are left and seen again', () => {
  // Takes the kinds in the order audio, image, video and works out the total, so a count record
  // made here always adds up.
  const counts = (audio = 0, image = 0, video = 0) => ({ audio, image, video, total: audio + image + video })
  const NONE = counts()
  // Sums each figure over the nodes by kind. An empty list gives zeros throughout, which is the
  // state expected while the media are out of view.
  const snapshot = (nodes: readonly ReturnType<typeof entry>[]) => {
    const sum = (figure: 'elements' | 'playing' | 'ready' | 'recognizable') =>
      counts(
        ...(['audio', 'image', 'video'] as const).map((kind) =>
          nodes.reduce((all, node) => all + node[figure][kind], 0),
        ),
      )
    return {
      elements: sum('elements'),
      playing: sum('playing'),
      ready: sum('ready'),
      recognizable: sum('recognizable'),
      nodes,
    }
  }
  // Recognizable is a parameter of its own because an element and what it stands for can differ in
  // kind: the clip v holds an image element, yet is recognized as a video. Ready follows the
  // elements, and nothing plays.
  const entry = (nodeId: string, elements: typeof NONE, recognizable = elements) => ({
    nodeId,
    elements,
    playing: NONE,
    ready: elements,
    recognizable,
  })
  // Both the list of nodes and the counts by level come from the same levels, so they cannot
  // disagree.
  const activity = (levels: Readonly<Record<string, string>>) => {
    const nodes = Object.entries(levels).map(([nodeId, level]) => ({ nodeId, level, viewportLevel: level }))
    const count = (level: string) => nodes.filter((node) => node.level === level).length
    return {
      counts: {
        active: count('active'),
        visible: count('visible'),
        near: count('near'),
        offscreen: count('offscreen'),
      },
      nodes,
    }
  }
  // One node of each kind: a for audio, i for an image and v for a video. Their number is the 3
  // that the evidence expects.
  const AWAY = activity({ a: 'offscreen', i: 'offscreen', v: 'offscreen' })
  const BACK = activity({ a: 'visible', i: 'visible', v: 'visible' })
  // The clip is recognized by its poster.
  const SHOWN = snapshot([entry('a', counts(1)), entry('i', counts(0, 1)), entry('v', counts(0, 1), counts(0, 0, 1))])
  // Both times sit on their limit of 500 ms, the first as a minimum of waiting and the second as a
  // maximum for recovery. The two arguments change one half each and leave the other passing.
  const evidence = (offscreenIdle: Changes = {}, recovery: Changes = {}) => ({
    offscreenIdle: {
      passed: true,
      observationDelayMs: 500,
      expectedNodeCount: 3,
      activity: AWAY,
      dom: snapshot([]),
      ...offscreenIdle,
    },
    recovery: { passed: true, timedOut: false, recoveryMs: 500, activity: BACK, dom: SHOWN, ...recovery },
  })

  // A late recovery that says so is a failed result in sound evidence, so wellFormed stays true.
  const [GOOD, LATE] = [
    { offscreenPassed: true, recoveryPassed: true, wellFormed: true },
    { offscreenPassed: true, recoveryPassed: false, wellFormed: true },
  ]
  // Evidence that contradicts itself loses wellFormed as well as the verdict of the half in which
  // the contradiction lies; the other half keeps its own.
  const ILL_RECOVERY = { ...LATE, wellFormed: false }
  const ILL_REST = { ...GOOD, offscreenPassed: false, wellFormed: false }
  // A recovery at 500.1 ms appears twice: with passed set to false it is merely late, with passed
  // left true it contradicts itself. The row with wrong sums claims three image elements where the
  // nodes add up to two. A clip that is only near the view cannot prove its recovery, but the
  // evidence admits that and stays well formed.
  it.each<[string, typeof GOOD, ReturnType<typeof evidence>]>([
    ['at both limits', GOOD, evidence()],
    ['observed too early', ILL_REST, evidence({ observationDelayMs: 499.9 })],
    ['with an element that is still held', ILL_REST, evidence({ dom: snapshot([entry('a', counts(1))]) })],
    ['recovered too late', LATE, evidence({}, { passed: false, recoveryMs: 500.1 })],
    ['recovered too late, but called passed', ILL_RECOVERY, evidence({}, { recoveryMs: 500.1 })],
    ['both timed out and recovered', ILL_RECOVERY, evidence({}, { timedOut: true })],
    ['never recovered', LATE, evidence({}, { passed: false, timedOut: true, recoveryMs: undefined })],
    [
      'with the only clip beside the view',
      LATE,
      evidence({}, { passed: false, activity: activity({ a: 'visible', i: 'visible', v: 'near' }) }),
    ],
    [
      'with two pictures recognized in one node',
      ILL_RECOVERY,
      evidence({}, { dom: snapshot([entry('i', counts(0, 2))]) }),
    ],
    ['with a node without elements', ILL_RECOVERY, evidence({}, { dom: snapshot([entry('i', NONE)]) })],
    ['with a node that is not there', ILL_RECOVERY, evidence({}, { dom: snapshot([entry('x', counts(0, 1))]) })],
    [
      'with sums that are not theirs',
      ILL_RECOVERY,
      evidence({}, { dom: { ...SHOWN, elements: counts(1, 3), ready: counts(1, 3) } }),
    ],
  ])('is read %s', (_, outcome, read) => {
    expect(readMediaLifecycleEvidence(read, 3)).toEqual(outcome)
  })

  it('binds the verdicts of its report', () => {
    const pass = { offscreenMediaIdle: 'pass', mediaRecoveryWithin500Ms: 'pass' }
    // Only the time is changed, so the evidence still calls itself passed at 501 ms. That is why
    // two errors are expected below: one for the contradiction and one for the verdict.
    const late = { mediaLifecycle: evidence({}, { recoveryMs: 501 }) }
    expect(validateMediaLifecycleCompletion([{ mediaLifecycle: evidence() }], pass, 3)).toEqual([])
    expect(validateMediaLifecycleCompletion([], pass, 3)).toEqual([])
    expect(validateMediaLifecycleCompletion([late], pass, 3)).toEqual([
      'runs[0].mediaLifecycle must contain internally consistent offscreen and recovery evidence',
      'verdicts.mediaRecoveryWithin500Ms must equal fail',
    ])
    // An empty list of runs gives no error, but a value that is no list gives one.
    expect(validateMediaLifecycleCompletion(null, pass, 3)).toHaveLength(1)
  })
})

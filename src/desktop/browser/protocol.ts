// The part of the DevTools protocol that the host speaks: each command with its parameters and its result.

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

/**
 * Reading a window gives the full set, while setting takes any part of it. The browser refuses a
 * minimized, maximized or fullscreen state together with a position or size, so these need
 * separate commands.
 */
export interface WindowBounds {
  left: number
  top: number
  width: number
  height: number
  windowState: WindowState
}

/**
 * Positions share one coordinate space across the screens, so left and top can be negative for a
 * screen left of or above the primary one.
 */
export interface ScreenInfo {
  id: string
  isPrimary: boolean
  devicePixelRatio: number
  left: number
  top: number
  width: number
  height: number
  /**
   * The part of the screen that system bars leave free. With a bar 40 high at the bottom of a
   * screen of 1080, availHeight is 1040 and availTop equals top.
   */
  availLeft: number
  availTop: number
  availWidth: number
  availHeight: number
}

export interface TargetInfo {
  targetId: string
  type: string
  url: string
  /**
   * Absent when no other target opened this one.
   */
  openerId?: string
}

export interface PausedRequest {
  /**
   * The request stands still until this id is continued, failed or fulfilled, so each pause needs
   * an answer.
   */
  requestId: string
  /**
   * For a main frame this equals the id of its target, which lets an owner be looked up directly.
   */
  frameId: string
  /**
   * "Document" covers the documents of child frames as well as those of the main frame.
   */
  resourceType: string
  request: { url: string; method: string }
}

/**
 * A script that throws does not make the command fail: the error arrives in exceptionDetails, so a
 * caller has to look there before using the result.
 */
interface Evaluation {
  /**
   * An object comes back as an objectId unless its value was asked for. The browser keeps that
   * object alive until it is released or its context ends.
   */
  result: { value?: unknown; objectId?: string }
  exceptionDetails?: { text: string; exception?: { description?: string } }
}

/**
 * Admits an empty object and turns a stray parameter into a type error.
 */
type Nothing = Record<string, never>
/**
 * For contents that are not spelled out here; their readers have to check the fields themselves.
 */
type Loose = Record<string, unknown>

/**
 * The first entry of each pair is what is sent, the second what comes back. A result of type
 * unknown is one that callers cannot read without a check. These types are gone at run time, so an
 * answer of another shape raises no error here.
 */
export interface Commands {
  'Browser.close': [Nothing, unknown]
  'Browser.getVersion': [Nothing, { product: string; jsVersion: string }]
  'Browser.getWindowForTarget': [{ targetId: string }, { windowId: number; bounds: WindowBounds }]
  'Browser.grantPermissions': [{ permissions: readonly string[]; browserContextId?: string }, unknown]
  'Browser.setDownloadBehavior': [{ behavior: 'deny'; browserContextId?: string }, unknown]
  'Browser.setWindowBounds': [{ windowId: number; bounds: Partial<WindowBounds> }, unknown]
  'DOM.getFileInfo': [{ objectId: string }, { path: string }]
  'DOM.setFileInputFiles': [{ objectId: string; files: string[] }, unknown]
  'Emulation.getScreenInfos': [Nothing, { screenInfos: ScreenInfo[] }]
  'Emulation.setDefaultBackgroundColorOverride': [{ color: { r: number; g: number; b: number } }, unknown]
  'Emulation.setDeviceMetricsOverride': [
    { width: number; height: number; deviceScaleFactor: number; mobile: boolean },
    unknown,
  ]
  'Emulation.setFocusEmulationEnabled': [{ enabled: boolean }, unknown]
  'Fetch.continueRequest': [{ requestId: string }, unknown]
  'Fetch.enable': [{ patterns: readonly { urlPattern: string; resourceType?: string }[] }, unknown]
  'Fetch.failRequest': [{ requestId: string; errorReason: 'Aborted' }, unknown]
  'Fetch.fulfillRequest': [
    { requestId: string; responseCode: number; responseHeaders: { name: string; value: string }[]; body: string },
    unknown,
  ]
  'Input.dispatchKeyEvent': [Loose, unknown]
  'Input.dispatchMouseEvent': [Loose, unknown]
  'Input.insertText': [{ text: string }, unknown]
  'Inspector.enable': [Nothing, unknown]
  'Page.addScriptToEvaluateOnNewDocument': [{ source: string }, unknown]
  'Page.bringToFront': [Nothing, unknown]
  'Page.captureScreenshot': [{ format: 'png'; clip?: Loose }, { data: string }]
  'Page.crash': [Nothing, unknown]
  'Page.enable': [Nothing, unknown]
  'Page.getFrameTree': [Nothing, unknown]
  'Page.getLayoutMetrics': [Nothing, { cssLayoutViewport: { clientWidth: number; clientHeight: number } }]
  'Page.handleJavaScriptDialog': [{ accept: boolean }, unknown]
  'Page.navigate': [{ url: string }, { errorText?: string }]
  'Page.reload': [Nothing, unknown]
  'Runtime.addBinding': [{ name: string }, unknown]
  'Runtime.callFunctionOn': [
    { functionDeclaration: string; uniqueContextId: string; arguments: { value: unknown }[]; awaitPromise: boolean },
    Evaluation,
  ]
  'Runtime.enable': [Nothing, unknown]
  'Runtime.evaluate': [
    { expression: string; userGesture?: boolean; awaitPromise?: boolean; returnByValue?: boolean },
    Evaluation,
  ]
  /** The script engine's own heap, that of the page's elements, and the buffers that scripts hold. */
  'Runtime.getHeapUsage': [Nothing, { usedSize: number; embedderHeapUsedSize?: number; backingStorageSize?: number }]
  'Runtime.runIfWaitingForDebugger': [Nothing, unknown]
  'Runtime.releaseObject': [{ objectId: string }, unknown]
  'Target.attachToTarget': [{ targetId: string; flatten: true }, { sessionId: string }]
  'Target.closeTarget': [{ targetId: string }, unknown]
  'Target.createBrowserContext': [Nothing, { browserContextId: string }]
  'Target.createTarget': [{ url: string; browserContextId: string; newWindow: true }, { targetId: string }]
  'Target.disposeBrowserContext': [{ browserContextId: string }, unknown]
  'Target.setAutoAttach': [
    {
      /**
       * The literal types fix these three switches to true, so a call that turns one off does not
       * compile.
       */
      autoAttach: true
      /**
       * A new target stands still until Runtime.runIfWaitingForDebugger reaches its session;
       * without that command its frame would hang.
       */
      waitForDebuggerOnStart: true
      /**
       * Child sessions then share the one connection and are told apart by their sessionId.
       */
      flatten: true
      /**
       * The first entry that matches decides, and one without a type matches any target, so an
       * exclusion of the rest belongs at the end.
       */
      filter: readonly { type?: string; exclude?: boolean }[]
    },
    unknown,
  ]
  'Target.openDevTools': [{ targetId: string }, unknown]
  'Target.setDiscoverTargets': [{ discover: true }, unknown]
  'Tracing.end': [Nothing, unknown]
  'Tracing.start': [{ transferMode: 'ReportEvents'; traceConfig: { includedCategories: readonly string[] } }, unknown]
}

/**
 * Each entry holds the one payload that a listener receives. Optional fields really can be
 * missing: unreachableUrl is there only when a document failed to load, and auxData need not come
 * with a context.
 */
export interface Events {
  'Fetch.requestPaused': [PausedRequest]
  'Inspector.targetCrashed': [Nothing]
  'Page.frameAttached': [{ frameId: string }]
  'Page.frameDetached': [{ frameId: string; reason: 'remove' | 'swap' }]
  'Page.frameNavigated': [{ frame: { id: string; unreachableUrl?: string } }]
  'Page.frameStartedNavigating': [{ frameId: string; navigationType: string }]
  'Page.frameStoppedLoading': [{ frameId: string }]
  'Page.javascriptDialogOpening': [{ type: 'alert' | 'confirm' | 'prompt' | 'beforeunload' }]
  'Page.loadEventFired': [Nothing]
  'Page.navigatedWithinDocument': [{ frameId: string; url: string }]
  'Page.windowOpen': [{ url: string }]
  'Runtime.bindingCalled': [{ name: string; payload: string; executionContextId: number }]
  'Runtime.executionContextCreated': [
    { context: { id: number; uniqueId: string; auxData?: { isDefault?: boolean; frameId?: string } } },
  ]
  'Target.attachedToTarget': [{ sessionId: string }]
  'Target.detachedFromTarget': [{ sessionId: string }]
  'Target.targetCreated': [{ targetInfo: TargetInfo }]
  'Target.targetDestroyed': [{ targetId: string }]
  'Tracing.dataCollected': [{ value: readonly Loose[] }]
  'Tracing.tracingComplete': [Loose]
}

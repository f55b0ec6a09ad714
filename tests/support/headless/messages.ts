import type { FakeDialogAnswer } from '#desktop/testing/fake-host.ts'

// What travels between a test and the main process that it started.

/** The page's calls, and what the user does outside the page. */
export type Order =
  | { readonly kind: 'request'; readonly id: number; readonly name: string; readonly args: readonly unknown[] }
  | { readonly kind: 'send'; readonly name: string; readonly args: readonly unknown[] }
  | { readonly kind: 'subscribe'; readonly name: string }
  | { readonly kind: 'answer-dialog'; readonly answer: Exclude<FakeDialogAnswer, Error> }
  | { readonly kind: 'click-tray'; readonly label?: string }
  /** Answers with the longest time, in milliseconds, for which the process was held since it was asked last. */
  | { readonly kind: 'longest-pause'; readonly id: number }

export type Report =
  /** The main window has been opened. Only these synchronous calls exist, and their answers never change. */
  | { readonly kind: 'opened'; readonly syncAnswers: Readonly<Record<string, unknown>> }
  | { readonly kind: 'answer'; readonly id: number; readonly value: unknown }
  | { readonly kind: 'failure'; readonly id: number; readonly message: string; readonly code?: string }
  | { readonly kind: 'event'; readonly name: string; readonly payload: unknown }
  | { readonly kind: 'dialog'; readonly dialog: string; readonly options: object }

import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { CaptureSend } from './control/channel/send-diagnostic.ts'
import type { StoreCall } from './store/router/router.ts'
import type { VerifiedBinding } from './store/router/bindings.ts'

export interface RoutedScope {
  readonly input: RunScope
  readonly binding: VerifiedBinding
}

export interface ModelFailure {
  readonly scope: RunScope
  readonly turnId: string
  readonly error: unknown
}

/** Onlookers of the assistant's work. They take no part in it: what fails in them fails nowhere else. */
export interface AssistantWatch {
  readonly observeStore: <Result>(call: StoreCall, operation: () => Promise<Result>) => Promise<Result>
  readonly followModelFailures: (routeContext: (scope: RunScope) => RoutedScope) => (failure: ModelFailure) => void
  readonly captureSendDiagnostic: CaptureSend
}

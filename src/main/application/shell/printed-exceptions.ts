import type { HostMessages } from '#desktop/host.ts'

/** A page learns only message and code of an exception, and mostly shows neither: here is its stack. */
export function printExceptions(messages: HostMessages): HostMessages {
  return {
    ...messages,
    handle: (name, handler) =>
      messages.handle(name, async (event, ...args) => {
        try {
          return await handler(event, ...args)
        } catch (error) {
          console.error(`${name}:`, error)
          throw error
        }
      }),
  }
}

export * from '#shared/kit/runtime-scopes.ts'

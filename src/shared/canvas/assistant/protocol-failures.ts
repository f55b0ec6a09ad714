export const FAILURE_CATEGORIES = [
  'absent',
  'malformed',
  'missing-field',
  'invalid-value',
  'mixed',
  'unknown',
  'retired',
  'type-mismatch',
  'unbound-proposal',
  'protected-contract-overflow',
  'execution-block',
  'permission-block',
] as const

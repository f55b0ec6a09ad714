/*
 * Checks the tool definitions of a run and builds a frozen lookup table from them; one bad entry
 * fails the whole table. Each entry keeps its definition and gains a frozen declaration with the
 * name, description and parameters alone, without risk or functions.
 */
import { isOneOf } from '#shared/kit/values.ts'
import { failTool, frozenToolData, isHarnessIdentifier } from './clean.ts'
import {
  type HarnessTool,
  type HarnessToolDeclaration,
  type HarnessToolDefinition,
  type HarnessTools,
  TOOL_RISKS,
} from './types.ts'

const MAX_TOOLS = 32

function tableEntry(definition: HarnessToolDefinition): HarnessTool {
  const { name, description, parameters, risk, validateArguments, prepare, execute, recover } = definition
  const operations = [validateArguments, prepare, execute, recover]
  if (!isHarnessIdentifier(name) || !isOneOf(risk, TOOL_RISKS)) failTool()
  if (!operations.every((operation) => typeof operation === 'function')) failTool()
  const declaration = frozenToolData({ name, description, parameters }) as HarnessToolDeclaration
  return Object.freeze({ ...definition, declaration })
}

export function createHarnessTools(definitions: readonly HarnessToolDefinition[]): HarnessTools {
  if (!Array.isArray(definitions) || definitions.length > MAX_TOOLS) failTool()
  const tools = new Map(definitions.map((definition) => [definition.name, tableEntry(definition)]))
  // The map keeps one entry per name: two definitions called `a` give size 1 against length 2.
  if (tools.size !== definitions.length) failTool()
  return Object.freeze({
    get: (name: string) => tools.get(name),
    declarations: Object.freeze([...tools.values()].map(({ declaration }) => declaration)),
  })
}

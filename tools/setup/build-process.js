// One development build: the settings are read at once, and the order to build comes when something has changed. A
// process that goes on building gets slower with every build.
import { createBuilder } from 'vite'

const builder = await createBuilder({ mode: 'development', logLevel: 'warn' })
const { build } = builder
/** The modules of each part; none of one that failed. */
const modules = {}

builder.build = async (part) => {
  modules[part.name] = []
  try {
    const output = await build(part)
    const chunks = [output].flat().flatMap((each) => each.output)
    modules[part.name] = chunks.flatMap((chunk) => chunk.moduleIds ?? []).map((id) => id.replace(/\?.*$/, ''))
  } catch (error) {
    console.error(error.message)
  }
}

async function run(parts) {
  if (parts) await Promise.all(parts.map((name) => builder.build(builder.environments[name])))
  else await builder.buildApp()
  process.send(modules, () => process.exit())
}

process.on('disconnect', () => process.exit()).once('message', ({ parts }) => void run(parts))

import { asRecord } from '#shared/kit/values.ts'
import { createMainGraphPlanCodec, SCHEMA as GRAPH_SCHEMA, type MainGraphPlan } from './graph-plan.ts'
import { AUTO_SCHEMA, createMainLayoutPlanCodec, isLayoutPlan, type MainLayoutPlan } from './layout-plan.ts'
import { SCHEMA as LITERAL_SCHEMA } from './literal-replacement.ts'
import { createMainMutationPlanCodec, type MainMutationPlan } from './mutation-plan.ts'
import { createCodec, isPlan, type NodeSettingsPlan } from './node-settings-plan.ts'
import { DIGEST_PORTS } from './plan-checks.ts'
import { createMainTablePlanCodec, SCHEMA as TABLE_SCHEMA, type MainTablePlan } from './table-plan.ts'

/** Every change that the loop's tools plan and the page carries out. */
export type MainPlan = MainMutationPlan | NodeSettingsPlan | MainTablePlan | MainGraphPlan | MainLayoutPlan

/** The page trusts no plan that it is handed: it checks each as strictly as the main process did. */
export function cleanMainPlan(plan: unknown): MainPlan {
  const { schema, source } = asRecord(plan)
  if (isPlan(plan)) return createCodec(DIGEST_PORTS).clean(plan)
  if (schema === GRAPH_SCHEMA) return createMainGraphPlanCodec(DIGEST_PORTS).clean(plan)
  if (schema === TABLE_SCHEMA) return createMainTablePlanCodec(DIGEST_PORTS).clean(plan)
  if (isLayoutPlan(plan)) return createMainLayoutPlanCodec(DIGEST_PORTS, schema === AUTO_SCHEMA).clean(plan)
  const literalReplacement = schema === LITERAL_SCHEMA
  return createMainMutationPlanCodec(DIGEST_PORTS, asRecord(source).toolName, { literalReplacement }).clean(plan)
}

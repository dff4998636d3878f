import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import type { VendasJson } from "#schema/config/sales_pb.js";
import { newConfig } from "../../../../src/core/config/model.ts";
import type { Context } from "../../../core/context.ts";

/** The company's settings for sales. */
export const salesSettings = (context: Context): VendasJson =>
  (context.records(ConfigSchema).find(context.orgId) ?? (newConfig() as ConfigJson)).vendas ?? {};

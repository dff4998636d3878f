import type { ChatConfigJson } from "#schema/ai/chat/config_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { Context } from "../../../core/context.ts";

/** The company's settings for its assistant; by default it may use tools. */
export function chatConfig(context: Context): ChatConfigJson {
  const stored = context.records(ConfigSchema).find(context.orgId)?.aiChat;
  return stored && Object.keys(stored).length ? { enableTools: false, ...stored } : { enableTools: true, tools: [] };
}

/** A tool is on until somebody switches it off. */
export const maySeeTool = ({ tools = [] }: ChatConfigJson, name: string): boolean => {
  const setting = tools.find((tool) => tool.name === name);
  return !setting || Boolean(setting.enabled);
};

import type { ConfigJson } from "#schema/config/config_pb.js";

/** What the company calls its membership cards; empty where it has no name of its own. */
export const ownCardName = (config?: Pick<ConfigJson, "vendasAutorizadas"> | null): string =>
  config?.vendasAutorizadas?.carteirinhaName?.trim() ?? "";

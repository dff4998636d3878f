/*
 * Reads and changes the grants of outside applications, their scopes and the list of disabled
 * tools, with a single request per method. The reading methods fall back to empty values, while
 * `setScopes` and `setConfig` may give undefined.
 */
import { McpService as mcp } from "#schema/mcp/mcp_calls.js";
import type { McpConfigJson } from "#schema/mcp/mcp_pb.js";
import { GrantService as grants } from "#schema/oauth2/grants_calls.js";
import { BaseService } from "@/core/services/BaseService";
import { OnceKey } from "@/core/services/once";

/** Applications of others, and what they may do with the company's data. */
export class AiExternalService extends BaseService {
  async getInfo() {
    return (await this.call(mcp.getInfo, {})) ?? {};
  }
  async listTools() {
    return (await this.call(mcp.listTools, {}))?.tools ?? [];
  }
  async listConnections() {
    return (await this.call(grants.list, {}))?.oAuth2GrantList ?? [];
  }
  async revokeConnection(id: string): Promise<void> {
    await this.call(grants.revoke, { id });
  }
  async setScopes(id: string, scopes: string[]) {
    return (await this.call(grants.setScopes, { id, scopes }))?.oAuth2Grant;
  }
  async getConfig(): Promise<McpConfigJson> {
    return (await this.call(mcp.getConfig, {}))?.mcpConfig ?? { disabledTools: [] };
  }
  /** `seen`: as the page had read them. */
  async setConfig(disabledTools: string[], seen: string[]) {
    // Both lists go out in the same shape; no difference between them is worked out here.
    const request = { mcpConfig: { disabledTools }, seen: { disabledTools: seen } };
    return (await this.call(mcp.setConfig, request))?.mcpConfig;
  }
  /**
   * The key belongs to the caller, who must also renew it, since nothing here does.
   */
  authorize(clientName: string, scopes: string[], once: OnceKey) {
    return this.call(grants.authorize, { clientName, scopes }, { once });
  }
}
